/** The session ids that agent tools choose themselves, as seen in their output. */
const captured = new Map<string, string>()

export function recordCapturedSessionId(bindingId: string, sessionId: string): void {
  const id = bindingId.trim()
  const session = sessionId.trim()
  if (id && session) captured.set(id, session)
}

export function getCapturedSessionId(bindingId: string): string | undefined {
  return captured.get(bindingId.trim())
}

export function clearCapturedSessionId(bindingId: string): void {
  captured.delete(bindingId.trim())
}

const ID = String.raw`([a-z0-9][a-z0-9_-]{7,})\b`
const LABELS = [
  'session_id',
  'sessionId',
  'CODEX_THREAD_ID',
  'HERMES_SESSION_ID',
  'thread-id',
  'thread_id',
].map((name) => new RegExp(String.raw`(?:(["'])${name}\1|\b${name}\b)\s*[:=]\s*["']?${ID}`, 'i'))
const DISPLAYED = new RegExp(String.raw`\b(?:session(?:\s+id)?|thread)\b(?:\s*[:=]\s*|\s+)${ID}`, 'i')

/** A label counts before a mere mention, wherever in the text they stand. */
export function extractSessionIdFromText(text: string): string | undefined {
  for (const label of LABELS) {
    const id = label.exec(text)?.[2]
    if (id) return id
  }
  return DISPLAYED.exec(text)?.[1]
}
