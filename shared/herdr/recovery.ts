/** Why a control stream ended, as far as it matters for opening it again. */
export type SessionRecoveryCode =
  | 'unknown'
  | 'pipe_broken'
  | 'overflow'
  | 'child_error'
  | 'stdin_error'
  | 'stdout_error'
  | 'stderr_error'
  | 'client_close'
  | 'renderer_destroyed'
  | 'renderer_process_gone'
  | 'renderer_reloaded'
  | 'renderer_gone'
  | 'scope_release'
  | 'host_revoked'
  | 'superseded'
  | 'exit'
  | 'pane_gone'

/** Reasons that are their own code. */
const PLAIN: ReadonlySet<string> = new Set<SessionRecoveryCode>([
  'pipe_broken',
  'overflow',
  'child_error',
  'client_close',
  'renderer_destroyed',
  'renderer_process_gone',
  'renderer_reloaded',
  'renderer_gone',
  'host_revoked',
  'superseded',
  'exit',
  'pane_gone',
])

/**
 * For reasons with a varying part: "exit_1" becomes `exit`, and "stdin_error" fits its own pattern
 * because the middle may be empty. Each pattern is anchored to a different beginning, so their
 * order does not matter.
 */
const BY_PATTERN: readonly (readonly [RegExp, SessionRecoveryCode])[] = [
  [/^stdin.*_error$/, 'stdin_error'],
  [/^stdout.*_error$/, 'stdout_error'],
  [/^stderr.*_error$/, 'stderr_error'],
  [/^scope_release/, 'scope_release'],
  [/^exit_/, 'exit'],
  [/^closed$/, 'pane_gone'],
]

/**
 * Exact codes are tried first, then the patterns. A missing, empty or unfamiliar reason gives
 * `unknown` instead of an error, and so does a known one in other letter case.
 */
export function sessionRecoveryCodeFromReason(reason?: string): SessionRecoveryCode {
  if (!reason) return 'unknown'
  if (PLAIN.has(reason)) return reason as SessionRecoveryCode
  return BY_PATTERN.find(([pattern]) => pattern.test(reason))?.[1] ?? 'unknown'
}
