/** The value when it is an object with exactly these members, else nothing. */
export function exactRecord<Key extends string>(
  value: unknown,
  ...keys: readonly Key[]
): Readonly<Record<Key, unknown>> | undefined {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return undefined
  const exact = Object.keys(value).length === keys.length && keys.every((key) => Object.hasOwn(value, key))
  return exact ? (value as Record<Key, unknown>) : undefined
}
