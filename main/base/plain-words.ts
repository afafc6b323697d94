/**
 * A failure of ours says in its message what the operator has to know, and so does one of the system; any other is
 * worth its whole stack.
 */
export function inPlainWords(error: unknown): unknown {
  return error instanceof Error && ('_tag' in error || 'syscall' in error) ? error.message : error
}
