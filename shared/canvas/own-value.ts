/** For records by id or name: these are any text, "constructor" among them. */
export const ownValue = <Value>(record: { readonly [id: string]: Value }, id: string): Value | undefined =>
  Object.hasOwn(record, id) ? record[id] : undefined
