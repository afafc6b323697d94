import { readFile, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { AgentIdentity } from '../../shared/ipc/records/chat.ts'
import { isDefaultHermesProfile, parseAgentKey } from './agent-keys.ts'

export const MAX_AVATAR_BYTES = 4 * 1024 * 1024

/** Who the agent is, as the files of its profile say. Nothing for agents of other machines. */
export async function readIdentity(agentKey: string, selfHost: string): Promise<AgentIdentity | null> {
  const folder = profileFolder(agentKey, selfHost)
  if (!folder || !(await isThere(folder))) return null
  const [brief, ownBrief, env] = await Promise.all([
    readText(join(folder, 'assets/identity-brief.md')),
    readText(join(folder, 'identity-brief.md')),
    readText(join(folder, '.env')),
  ])
  const displayName = displayNameIn(brief) || displayNameIn(ownBrief)
  const matrixUserId = valueIn(env, /^MATRIX_USER_ID=(.*)$/m)
  const homeRoomName = valueIn(env, /^MATRIX_HOME_ROOM_NAME=(.*)$/m)
  return {
    key: agentKey,
    ...(displayName && { displayName }),
    ...(matrixUserId && { matrixUserId }),
    ...(homeRoomName && { homeRoomName }),
    hasAvatar: await isThere(avatarFile(folder)),
  }
}

/** A data URI. */
export async function readAvatar(agentKey: string, selfHost: string): Promise<string | null> {
  const folder = profileFolder(agentKey, selfHost)
  if (!folder) return null
  try {
    const { size } = await stat(avatarFile(folder))
    if (size === 0 || size > MAX_AVATAR_BYTES) return null
    return `data:image/png;base64,${await readFile(avatarFile(folder), 'base64')}`
  } catch {
    return null
  }
}

function profileFolder(agentKey: string, selfHost: string): string | undefined {
  const target = parseAgentKey(agentKey)
  if (target?.host !== selfHost) return undefined
  const home = join(homedir(), '.hermes')
  return isDefaultHermesProfile(target.profile) ? home : join(home, 'profiles', target.profile)
}

const avatarFile = (folder: string) => join(folder, 'assets/profile-picture.png')

const displayNameIn = (brief: string) => valueIn(brief, /Display name\/code:(.*)$/m)

const valueIn = (text: string, pattern: RegExp) => pattern.exec(text)?.[1]?.trim()

const readText = (path: string) => readFile(path, 'utf8').catch(() => '')

const isThere = (path: string) =>
  stat(path).then(
    () => true,
    () => false,
  )
