// What other programs have written is read field by field: a value of another kind counts as none.

export type Json = { readonly [name: string]: unknown }

export const text = (value: unknown) => (typeof value === 'string' ? value : undefined)

export const number = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined

export const record = (value: unknown) =>
  typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Json) : undefined

export const records = (value: unknown) =>
  Array.isArray(value) ? value.map(record).filter((row) => row !== undefined) : []

/** Without the members that are nothing: the record is stored and read back strictly. */
export function present<Record extends object>(record: Record): Record {
  return Object.fromEntries(
    Object.entries(record).filter(([, value]) => value !== undefined && value !== null),
  ) as Record
}
