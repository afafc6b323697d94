/**
 * One text for equal values, whatever the order of their members: the text that is hashed, stored and compared.
 * It is written and not copied into a sorted object, where a member "10" would come before "9", and "__proto__" get lost.
 */
export function canonicalJson(value: unknown): string {
  if (typeof value === 'string' || typeof value === 'boolean' || value === null) return JSON.stringify(value)
  if (typeof value === 'number' && Number.isFinite(value)) return JSON.stringify(value)
  if (typeof value !== 'object') throw new Error('Work record must be JSON-serializable')
  if (Array.isArray(value)) return `[${value.map(canonicalJson).join(',')}]`

  const source = value as Readonly<Record<string, unknown>>
  const members: string[] = []
  for (const name of Object.keys(source).sort()) {
    if (source[name] !== undefined) members.push(`${JSON.stringify(name)}:${canonicalJson(source[name])}`)
  }
  return `{${members.join(',')}}`
}

export const sameJson = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)
