import { createHash, randomUUID } from 'node:crypto'
import { mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { type AgentTarget, parseAgentKey } from './agent-keys.ts'
import { currentHostAuthority } from './hermes-hosts.ts'
import type { HermesTransport } from './hermes-transport.ts'
import { fetchAgentIdentity } from './identities.ts'
import { avatarFile, profileFolder } from './profile-files.ts'

export const MAX_AVATAR_BYTES = 4 * 1024 * 1024

const FRESH_MS = 10 * 60_000
/** Clocks of file systems may be a little ahead. */
const AHEAD_MS = 1000

/** Two applications may run at once. */
const RUN = randomUUID()
const generations = new Map<string, number>()

/** The agent's picture as a data URI. Kept on the disk for ten minutes. */
export async function fetchAgentAvatar(
  agentKey: string,
  selfHost: string,
  hermes: HermesTransport,
): Promise<string | null> {
  const target = parseAgentKey(agentKey)
  if (!target) return null
  const { host, profile } = target
  // Earlier runs have left theirs.
  if (!generations.has(host)) await forgetAvatars(host)
  const file = keptFile(target, selfHost)
  if (file === undefined) {
    await forgetAvatars(host)
    return null
  }
  const kept = await readPicture(file, FRESH_MS)
  if (kept) return dataUri(kept)
  const picture =
    host === selfHost
      ? await readPicture(avatarFile(profileFolder(profile)))
      : await fetchPicture(target, selfHost, hermes)
  // Another machine may stand behind the key by now.
  if (!picture || file !== keptFile(target, selfHost)) return null
  await keep(file, picture)
  return dataUri(picture)
}

/** The identities of a host come with one connection, each picture needs its own. */
async function fetchPicture(
  { host, profile }: AgentTarget,
  selfHost: string,
  hermes: HermesTransport,
): Promise<Buffer | undefined> {
  const identity = await fetchAgentIdentity(`${host}:${profile}`, selfHost, hermes)
  if (!identity?.hasAvatar) return undefined
  const picture = Buffer.from((await hermes.avatar(host, profile)) ?? '', 'base64')
  return picture.length > 0 && picture.length <= MAX_AVATAR_BYTES ? picture : undefined
}

export async function forgetAvatars(host: string): Promise<void> {
  generations.set(host, generationOf(host) + 1)
  await rm(hostFolder(host), { recursive: true, force: true }).catch(() => undefined)
}

const generationOf = (host: string): number => generations.get(host) ?? 0

const hostFolder = (host: string): string =>
  join(homedir(), '.orlend/cache/avatars', Buffer.from(host).toString('base64url'))

/** Nothing for a host that cannot be reached. */
function keptFile({ host, profile }: AgentTarget, selfHost: string): string | undefined {
  const authority = currentHostAuthority(host, selfHost)
  if (authority === undefined) return undefined
  const way = createHash('sha256').update(authority).digest('hex').slice(0, 16)
  return join(hostFolder(host), `${encodeURIComponent(profile)}-${way}-${RUN}-g${generationOf(host)}.png`)
}

async function readPicture(file: string, maxAgeMs = Infinity): Promise<Buffer | undefined> {
  try {
    const { size, mtimeMs } = await stat(file)
    const age = Date.now() - mtimeMs
    const isFresh = maxAgeMs === Infinity || (age >= -AHEAD_MS && age < maxAgeMs)
    return isFresh && size > 0 && size <= MAX_AVATAR_BYTES ? await readFile(file) : undefined
  } catch {
    return undefined
  }
}

/** Without it the picture is read again the next time. */
async function keep(file: string, picture: Buffer): Promise<void> {
  try {
    await mkdir(dirname(file), { recursive: true })
    await writeFile(file, picture)
  } catch {
    // The disk may be full.
  }
}

const dataUri = (picture: Buffer): string => `data:image/png;base64,${picture.toString('base64')}`
