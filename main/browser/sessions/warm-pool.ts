import { BROWSER_MAX_WARM_SESSIONS_HARD } from '../../../shared/settings/bounds.ts'

export interface WarmPage {
  readonly key: string
  readonly attached: boolean
  readonly lastActiveAt: number
}

export const boundedWarmSessions = (limit: number): number =>
  Number.isFinite(limit) ? Math.min(BROWSER_MAX_WARM_SESSIONS_HARD, Math.max(1, Math.floor(limit))) : 1

/** Which pages have to go so that the new one has room: those that nobody sees, the longest unused first. */
export function warmPoolEvictions(
  pool: readonly WarmPage[],
  incomingKey: string,
  maxWarmSessions: number,
): readonly string[] {
  if (pool.some(({ key }) => key === incomingKey)) return []
  const overBy = pool.length + 1 - boundedWarmSessions(maxWarmSessions)
  return pool
    .filter(({ attached }) => !attached)
    .toSorted((a, b) => a.lastActiveAt - b.lastActiveAt)
    .slice(0, Math.max(0, overBy))
    .map(({ key }) => key)
}
