import type { HerdrOpResult, HerdrSession } from '../../../shared/ipc/records/herdr.ts'
import { onHerdrMirrorChange } from '../mirror.ts'

/** A list of a host that can be shown again at once, while it is asked for anew. */
export interface BrowseKey {
  readonly list: 'sessions' | 'workspaces' | 'tabs' | 'panes'
  readonly hostId: string
  readonly session: HerdrSession
  /** The workspace of tabs and panes. */
  readonly parentId?: string
}

const HERDR_BROWSE_TTL_MS = 60_000
/** No session can have this name. */
const DEFAULT_SESSION = '\0default'

interface Entry {
  readonly hostId: string
  readonly rows: readonly unknown[]
  readonly at: number
}

const herdrBrowseCache = new Map<string, Entry>()

const keyOf = ({ list, hostId, session, parentId = '' }: BrowseKey): string =>
  [list, hostId, session ?? DEFAULT_SESSION, parentId].join('\0')

export function peekHerdrBrowse<Row>(key: BrowseKey): readonly Row[] | undefined {
  const entry = herdrBrowseCache.get(keyOf(key))
  const isLive = entry && Date.now() - entry.at <= HERDR_BROWSE_TTL_MS
  return isLive ? (entry.rows as readonly Row[]) : undefined
}

/** Without a host all of them. */
export function invalidateHerdrBrowse(hostId?: string): void {
  for (const [key, entry] of herdrBrowseCache) {
    if (hostId === undefined || entry.hostId === hostId) herdrBrowseCache.delete(key)
  }
}

/** Throws when there is no list to show. */
export async function askHerdrBrowse<Row>(
  key: BrowseKey,
  ask: (() => Promise<HerdrOpResult<readonly Row[]>>) | undefined,
): Promise<readonly Row[]> {
  if (!ask) throw new Error('herdr API unavailable')
  const answer = await ask()
  if (!answer.ok) throw new Error(answer.message || `herdr list ${key.list} failed`)
  herdrBrowseCache.set(keyOf(key), { hostId: key.hostId, rows: answer.data, at: Date.now() })
  return answer.data
}

let unsubscribe: (() => void) | undefined

/** What a host has changed is not shown from memory. */
export function subscribeHerdrBrowseInvalidation(): void {
  unsubscribe ??= onHerdrMirrorChange(({ kind, hostId }) => {
    if (kind === 'change') invalidateHerdrBrowse(hostId)
  })
}
