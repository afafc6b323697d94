/*
 * Turns a failed SSH connection into one line that tells the operator what to try. Known phrases
 * are looked up in a table; what matches none is reported by its exit code or its own message.
 */
import { SshExitError, SshInputError } from '../../ssh/failures.ts'

/**
 * The first matching row wins, so order matters: text with both "Permission denied" and "timed
 * out" is reported as a permission problem.
 */
const CAUSES: readonly (readonly [RegExp, string])[] = [
  [
    /Permission denied|publickey|Authentication failed/i,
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
    /Host key verification failed/i,
    'Host key rejected — verify fingerprint then `ssh-keygen -R <host>` if the machine was rebuilt.',
  ],
  [/Connection refused/i, 'Connection refused — sshd not listening on the remote, or wrong port.'],
]

/** What the operator can do about a connection that failed. */
export function describeSshError(error: unknown): string {
  if (error instanceof SshInputError) return `Invalid endpoint: ${error.message}`
  const message = error instanceof Error ? error.message : String(error)
  // What ssh itself printed is in stderr, which just an exit error carries; for other errors the
  // message alone is searched.
  const said = error instanceof SshExitError ? (error.stderr?.trim() ?? '') : ''
  const known = CAUSES.find(([pattern]) => pattern.test(said) || pattern.test(message))
  if (known) return known[1]
  return error instanceof SshExitError ? `ssh exited with code ${error.code}` : message
}
