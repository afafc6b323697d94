import type { HerdrSession } from '../../shared/ipc/records/herdr.ts'

/** Without a name herdr means its default session. */
export function withSession(args: readonly string[], session?: HerdrSession): readonly string[] {
  return session ? ['--session', session, ...args] : args
}

/** The time that a command on another machine gets, by the names that the ssh transport knows. */
export function budgetFor(timeoutMs: number): 'short' | 'status' | 'list' | 'standard' {
  if (timeoutMs <= 6000) return 'short'
  if (timeoutMs <= 8000) return 'status'
  return timeoutMs <= 10_000 ? 'list' : 'standard'
}
