/*
 * Tells who an agent is from the files of its profile, read directly when its host is this machine
 * and by one remote program otherwise. The agent key gives host and profile, the host gives an
 * authority, and under both the whole host's identities are taken from `known` or read anew before
 * the one profile is picked out. A remembered look is used only while the authority is the same
 * and its time has not run out.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { AgentIdentity } from '../../shared/ipc/records/chat.ts'
import { parseAgentKey } from './agent-keys.ts'
import { currentHostAuthority } from './hermes-hosts.ts'
import type { HermesTransport } from './hermes-transport.ts'
import { avatarFile, hermesHome, isThere, profileFolder, readText } from './profile-files.ts'

const FRESH_MS = 10 * 60_000
/** A host that did not answer is left alone for a while. */
const FAILURE_RETRY_MS = 30_000

/** By profile. */
type Identities = ReadonlyMap<string, AgentIdentity>

/**
 * What one look at a host gave. It holds the promise, not the result, so callers that come while
 * the look is under way wait for the same one.
 */
interface HostIdentities {
  readonly authority: string
  readonly identities: Promise<Identities>
  /**
   * Starts at ten minutes from the beginning of the look and is cut to thirty seconds from its
   * failure.
   */
  staleAt: number
}

const known = new Map<string, HostIdentities>()

/** Who the agent is, as the files of its profile say. */
export async function fetchAgentIdentity(
  agentKey: string,
  selfHost: string,
  hermes: HermesTransport,
): Promise<AgentIdentity | null> {
  const target = parseAgentKey(agentKey)
  if (!target) return null
  const { host, profile } = target
  const authority = currentHostAuthority(host, selfHost)
  if (authority === undefined) {
    forgetHost(host)
    return null
  }
  const read = () => (host === selfHost ? readHere(host) : readThere(host, hermes))
  // A changed authority gives false and an unknown profile gives undefined; both end as null.
  const identities = await identitiesOf(host, authority, read)
  // Another machine may stand behind the key by now.
  return (authority === currentHostAuthority(host, selfHost) && identities.get(profile)) || null
}

/** For a host that is another machine from now on. */
export const forgetHost = (host: string): void => void known.delete(host)

/** One look answers for all agents of the host. */
function identitiesOf(
  host: string,
  authority: string,
  read: () => Promise<Identities | undefined>,
): Promise<Identities> {
  const held = known.get(host)
  // What was read under another authority is not even kept as a fallback, since it may describe
  // other agents.
  const kept = held?.authority === authority ? held : undefined
  if (kept && Date.now() < kept.staleAt) return kept.identities
  // `entry` is declared further down, but this callback cannot run before the current code has
  // finished, so it is set by then.
  const identities = read().then((found) => {
    if (found) return found
    entry.staleAt = Date.now() + FAILURE_RETRY_MS
    // A failed look repeats the last good answer of the same authority, or knows nobody if there
    // was none.
    return kept?.identities ?? new Map()
  })
  const entry: HostIdentities = { authority, identities, staleAt: Date.now() + FRESH_MS }
  // Stored before the look has ended, so that a second caller does not start another.
  known.set(host, entry)
  return identities
}

async function readThere(host: string, hermes: HermesTransport): Promise<Identities | undefined> {
  const printed = await hermes.identityBatch(host)
  if (printed === undefined) return undefined
  const rows = printed.split('\n').map((line) => line.split('\t').map((field) => field.trim()))
  // A row needs a name and at least four more fields, which drops the empty text after the last
  // line break. The fields `work`, three empty ones and `true` become an identity with only its
  // key and `hasAvatar: true`.
  return new Map(
    rows
      .filter(([profile, ...fields]) => profile && fields.length >= 4)
      .map(([profile, displayName, matrixUserId, homeRoomName, hasAvatar]) => [
        profile!,
        identityOf(`${host}:${profile}`, {
          displayName,
          matrixUserId,
          homeRoomName,
          hasAvatar: hasAvatar === 'true',
        }),
      ]),
  )
}

async function readHere(host: string): Promise<Identities> {
  // Without a `profiles` folder there is still the default profile, which is listed whether it has
  // files or not.
  const entries = await readdir(join(hermesHome(), 'profiles'), { withFileTypes: true }).catch(() => [])
  const profiles = ['default', ...entries.filter((entry) => entry.isDirectory()).map(({ name }) => name)]
  return new Map(
    await Promise.all(profiles.map(async (profile) => [profile, await readProfile(host, profile)] as const)),
  )
}

async function readProfile(host: string, profile: string): Promise<AgentIdentity> {
  const folder = profileFolder(profile)
  const [brief, ownBrief, env] = await Promise.all([
    readText(join(folder, 'assets/identity-brief.md')),
    readText(join(folder, 'identity-brief.md')),
    readText(join(folder, '.env')),
  ])
  return identityOf(`${host}:${profile}`, {
    displayName: displayNameIn(brief) || displayNameIn(ownBrief),
    matrixUserId: valueIn(env, /^MATRIX_USER_ID=(.*)$/m),
    homeRoomName: valueIn(env, /^MATRIX_HOME_ROOM_NAME=(.*)$/m),
    hasAvatar: await isThere(avatarFile(folder)),
  })
}

/**
 * An empty rest of the line gives an empty text, which lets the caller's `||` go on to the other
 * brief.
 */
const displayNameIn = (brief: string) => valueIn(brief, /Display name\/code:(.*)$/m)

const valueIn = (text: string, pattern: RegExp) => pattern.exec(text)?.[1]?.trim()

/**
 * Each field must be named but may be undefined, so a caller cannot forget one and need not sort
 * out missing values.
 */
type Fields = { readonly [Name in keyof Omit<AgentIdentity, 'key'>]: AgentIdentity[Name] | undefined }

/** Without the fields that say nothing. */
const identityOf = (
  key: string,
  { displayName, matrixUserId, homeRoomName, hasAvatar = false }: Fields,
): AgentIdentity => ({
  key,
  ...(displayName && { displayName }),
  ...(matrixUserId && { matrixUserId }),
  ...(homeRoomName && { homeRoomName }),
  hasAvatar,
})
