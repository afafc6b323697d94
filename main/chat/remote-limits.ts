// How many agents of other machines are kept at hand, and for how long. The operator may say it in his environment.

const QUARTER_OF_AN_HOUR = 15 * 60_000

/** Zero keeps them for ever. */
export const idleMs = (): number => numberIn('ORLEND_ACP_IDLE_MS', 0, QUARTER_OF_AN_HOUR)

/** For each host. */
export const remoteSessionCeiling = (): number =>
  Math.min(numberIn('ORLEND_ACP_MAX_REMOTE_SESSIONS_PER_HOST', 1, 8), 64)

/** How often to look for those that nobody uses. */
export const sweepMs = (): number => Math.min(Math.max(idleMs() || Infinity, 15_000), 60_000)

function numberIn(name: string, least: number, otherwise: number): number {
  const value = Number(process.env[name])
  return Number.isFinite(value) && value >= least ? Math.floor(value) : otherwise
}
