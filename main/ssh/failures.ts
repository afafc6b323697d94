/*
 * Describes how an ssh operation can fail, and turns a failure into one sentence of advice for the
 * operator. The error classes carry data: the endpoint, the step, and the numbers or output that
 * belong to them. `describeSshError` and `isRefusedKey` go down the chain of causes first, so a
 * wrapped error is judged like the bare one. What ssh printed is then held against patterns.
 */
import { Data } from 'effect'
import { messageOf } from '../../shared/message-of.ts'

/** Something was refused before anything ran. Never repeats what was refused. */
export class SshInputError extends Data.TaggedError('SshInputError')<{ readonly message: string }> {}

interface At {
  readonly endpoint: string
  /** The step that failed. */
  readonly operation: SshOperation
}

export type SshOperation =
  | 'one-shot'
  | 'stream'
  | 'transfer'
  | 'transaction'
  | 'forward-master'
  | 'forward-check'
  | 'forward-request'
  | 'forward'
  | 'daemon-handoff'
  | 'master-warm'

export class SshSetupError extends Data.TaggedError('SshSetupError')<{
  readonly endpoint: string
  readonly message: string
}> {}

export class SshSpawnError extends Data.TaggedError('SshSpawnError')<At & { readonly message: string }> {}

export class SshIoError extends Data.TaggedError('SshIoError')<At & { readonly message: string }> {}

export class SshTimeoutError extends Data.TaggedError('SshTimeoutError')<
  At & { readonly timeoutMs: number }
> {
  /**
   * Initialisers of a subclass run after the base constructor, so `timeoutMs` is set by now. The
   * words matter: “timed out” matches an entry of `CAUSES`, so this error gets the advice on
   * unreachable hosts.
   */
  override readonly message = `ssh operation timed out after ${this.timeoutMs}ms`
}

export class SshOutputLimitError extends Data.TaggedError('SshOutputLimitError')<
  At & { readonly stream: 'stdout' | 'stderr'; readonly limitBytes: number }
> {
  override readonly message = `ssh operation printed more than ${this.limitBytes} bytes on ${this.stream}`
}

/** The code is that of the remote command, or 255 when ssh itself failed, or -1 after a signal. */
export class SshExitError extends Data.TaggedError('SshExitError')<
  At & { readonly code: number; readonly stderr?: string }
> {
  override readonly message = `ssh operation exited with code ${this.code}`
}

export class SshForwardError extends Data.TaggedError('SshForwardError')<{
  readonly endpoint: string
  readonly message: string
}> {}

export class SshTransferExitError extends Data.TaggedError('SshTransferExitError')<{
  readonly endpoint: string
  readonly code: number
  readonly stdout: string
  readonly stderr: string
}> {
  override readonly message = `SSH transfer exited with code ${this.code}`
}

/**
 * The first match wins. The pattern for a changed or revoked key must stand before the general
 * “Host key verification failed”, which matches the same output. `[^]*` spans line breaks, too.
 */
const CAUSES: readonly (readonly [RegExp, string])[] = [
  [
    /Permission denied|publickey|authentication fail(?:ed|ures)/i,
    'Permission denied — check SSH keys / ssh-agent (`ssh <endpoint>` interactively).',
  ],
  [
    /Could not resolve hostname|Name or service not known|nodename nor servname/i,
    'Unknown host — add a Host entry in ~/.ssh/config or use a resolvable hostname.',
  ],
  [
    /timed out|ETIMEDOUT|ConnectTimeout/i,
    'Timeout — host unreachable (VPN down, wrong endpoint, or firewall).',
  ],
  [
    /(?:HAS CHANGED|REVOKED HOST KEY)[^]*Host key verification failed/i,
    'Host key rejected — verify fingerprint then `ssh-keygen -R <host>` if the machine was rebuilt.',
  ],
  [
    /Host key verification failed/i,
    'Unknown host key — log in once with `ssh <endpoint>` in a terminal, and accept it there.',
  ],
  [/Connection refused/i, 'Connection refused — sshd not listening on the remote, or wrong port.'],
]

/** The machine was reached, and takes none of the operator's keys. */
export function isRefusedKey(error: unknown): boolean {
  // ssh names the methods in brackets, as in “Permission denied (publickey)”, hence the bracket in
  // the pattern. Without stderr the answer is false.
  const cause = firstCauseOf(error)
  // A command over there may lack a permission, too.
  return (
    cause instanceof SshExitError &&
    cause.code === SSH_FAILED &&
    /Permission denied \(|Too many authentication failures/.test(cause.stderr ?? '')
  )
}
const SSH_FAILED = 255

const LONGEST_LAST_WORDS = 300

/**
 * What the operator can do about a connection that failed. The first cause knows it best. What was mended over there is
 * not seen from here until he chooses `toKnockAgain`.
 */
export function describeSshError(error: unknown, toKnockAgain = '“Test link” in the fleet'): string {
  const cause = firstCauseOf(error)
  if (cause instanceof SshInputError) return `Invalid endpoint: ${cause.message}`
  const message = messageOf(cause)
  const said = cause instanceof SshExitError ? (cause.stderr?.trim() ?? '') : ''
  // The message of an exit error holds just the code, so its stderr is searched as well.
  const known = CAUSES.find(([pattern]) => pattern.test(said) || pattern.test(message))
  if (known) {
    return known[1] + (isRefusedKey(cause) ? ` When that is mended, choose ${toKnockAgain}.` : '')
  }
  if (!(cause instanceof SshExitError)) return message
  // Empty stderr leaves out the colon, too. Code 127 with the lines “a” and “b: not found” gives
  // “ssh exited with code 127: b: not found”.
  const lastWords = said.split('\n').at(-1)!.slice(0, LONGEST_LAST_WORDS)
  return `ssh exited with code ${cause.code}${lastWords && `: ${lastWords}`}`
}

/**
 * Follows `cause` until there is none. A value that is no `Error` ends the search and is returned
 * as it is.
 */
function firstCauseOf(error: unknown): unknown {
  const cause = error instanceof Error ? error.cause : undefined
  return cause === undefined ? error : firstCauseOf(cause)
}
