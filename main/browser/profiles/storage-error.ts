/**
 * Gives storage failures a fixed set of codes, each with one message. The keys of the table are
 * the type of `code`, so a new failure needs an entry here before it can be thrown. The messages
 * name no path; that travels in a field of its own, next to the code that callers and tests
 * compare.
 */
const MESSAGES = {
  session_unavailable: 'browser profile session unavailable',
  session_not_persistent: 'browser profile session is not persistent',
  unsafe_path: 'browser profile storage path rejected',
  root_changed: 'browser profile storage roots changed',
  path_changed: 'browser profile storage identity changed',
  gate_blocked: 'browser profile admission gate unavailable',
  capability_revoke_failed: 'browser profile capability revocation failed',
  quiescence_failed: 'browser profile quiescence failed',
  quiescence_timeout: 'browser profile quiescence timed out',
  storage_clear_failed: 'browser profile storage clear failed',
  storage_clear_timeout: 'browser profile storage clear timed out',
  collision: 'browser profile wipe quarantine collision',
  filesystem_failed: 'browser profile storage filesystem operation failed',
  delete_limit: 'browser profile storage delete limit exceeded',
  gate_commit_failed: 'browser profile deletion gate commit failed',
}

/** Read in the log alone, where it matters which path it was. */
export class BrowserProfileStorageError extends Error {
  override readonly name = 'BrowserProfileStorageError'
  readonly code: keyof typeof MESSAGES
  readonly path: string | undefined

  /**
   * `cause` keeps the underlying error, such as one from the file system, beside the general
   * message.
   */
  constructor(code: keyof typeof MESSAGES, path?: string, cause?: unknown) {
    super(MESSAGES[code], { cause })
    this.code = code
    this.path = path
  }
}
