import { ownValue } from '../../shared/canvas/own-value.ts'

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
  let members = ''
  for (const name of Object.keys(source).sort()) {
    if (source[name] === undefined) continue
    members += `${members && ','}${JSON.stringify(name)}:${canonicalJson(source[name])}`
  }
  return `{${members}}`
}

/** Whether both have the same text, without writing it. */
export function sameJson(a: unknown, b: unknown): boolean {
  if (a === b) return true
  if (!isObject(a) || !isObject(b) || Array.isArray(a) !== Array.isArray(b)) return false
  const names = new Set([...Object.keys(a), ...Object.keys(b)])
  return names.values().every((name) => sameJson(ownValue(a, name), ownValue(b, name)))
}

const isObject = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null
