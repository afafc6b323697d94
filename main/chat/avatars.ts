import { createHash, randomUUID } from 'node:crypto'
import { mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { type AgentTarget, parseAgentKey } from './agent-keys.ts'
import { avatarFile, profileFolder } from './profile-files.ts'

export const MAX_AVATAR_BYTES = 4 * 1024 * 1024

const FRESH_MS = 10 * 60_000
/** Clocks of file systems may be a little ahead. */
const AHEAD_MS = 1000

/** How a host is reached; pictures that came another way are not shown. */
const AUTHORITY = createHash('sha256').update('station-self').digest('hex').slice(0, 16)
/** Two applications may run at once. */
const RUN = randomUUID()
const generations = new Map<string, number>()

/** The agent's picture as a data URI. Kept on the disk for ten minutes. */
export async function readAvatar(agentKey: string, selfHost: string): Promise<string | null> {
  const target = parseAgentKey(agentKey)
  if (!target) return null
  if (target.host !== selfHost) {
    await forgetAvatars(target.host)
    return null
  }
  // Earlier runs have left theirs.
  if (!generations.has(target.host)) await forgetAvatars(target.host)
  const file = keptFile(target)
  const kept = await readPicture(file, FRESH_MS)
  if (kept) return dataUri(kept)
  const picture = await readPicture(avatarFile(profileFolder(target.profile)))
  if (!picture || file !== keptFile(target)) return null
  await keep(file, picture)
  return dataUri(picture)
}

export async function forgetAvatars(host: string): Promise<void> {
  generations.set(host, generationOf(host) + 1)
  await rm(hostFolder(host), { recursive: true, force: true }).catch(() => undefined)
}

const generationOf = (host: string): number => generations.get(host) ?? 0

const hostFolder = (host: string): string =>
  join(homedir(), '.orlend/cache/avatars', Buffer.from(host).toString('base64url'))

const keptFile = ({ host, profile }: AgentTarget): string =>
  join(hostFolder(host), `${encodeURIComponent(profile)}-${AUTHORITY}-${RUN}-g${generationOf(host)}.png`)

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
