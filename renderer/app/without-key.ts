/**
 * Copies a record without one key; when the key is absent, the same object comes back, so nothing
 * looks changed.
 */
export function withoutKey<Value>(record: { readonly [key: string]: Value }, key: string) {
  if (!(key in record)) return record
  const { [key]: _, ...rest } = record
  return rest
}
