/**
 * What a seat is to be told as soon as it can listen, for agent tools that take no system prompt. Each run of a
 * seat hears it once.
 */
const pending = new Map<string, string>()
const delivered = new Set<string>()

export function armFirstTypedMessage(bindingId: string, text: string): void {
  const id = bindingId.trim()
  const message = text.trim()
  if (id && message && !delivered.has(id)) pending.set(id, message)
}

/** Call it once the message is typed: it will not be offered again. */
export function takeFirstTypedMessage(bindingId: string): string | undefined {
  const id = bindingId.trim()
  const message = pending.get(id)
  if (message !== undefined) delivered.add(id)
  pending.delete(id)
  return message
}

export function peekFirstTypedMessage(bindingId: string): string | undefined {
  return pending.get(bindingId.trim())
}

/** For the next run of the seat. */
export function clearFirstTypedMessage(bindingId: string): void {
  pending.delete(bindingId.trim())
  delivered.delete(bindingId.trim())
}
