/** What makes one value another. Large values that both processes know cross as what changed in them. */
export type Changes =
  | { readonly value: unknown }
  /** How much of the old text stays before and after the new piece. */
  | { readonly text: string; readonly before: number; readonly after: number }
  | {
      readonly fields: readonly (readonly [name: string, changes: Changes])[]
      readonly gone: readonly string[]
    }
  | { readonly items: readonly Piece[] }

/** A run of old items as they are, or one item with what changed in it; a new item has no old place. */
type Piece =
  | { readonly from: number; readonly to: number }
  | { readonly place: number; readonly changes: Changes }

type Fields = { readonly [name: string]: unknown }

/** Nothing when both say the same. For plain data; what is the same object on both sides costs nothing. */
export function changesBetween(old: unknown, now: unknown): Changes | undefined {
  if (Object.is(old, now)) return undefined
  if (typeof old === 'string' && typeof now === 'string') return textChanges(old, now)
  if (Array.isArray(old) && Array.isArray(now)) return itemChanges(old, now)
  if (isRecord(old) && isRecord(now)) return fieldChanges(old, now)
  return { value: now }
}

/** What is unchanged stays the same object. */
export function withChanges(old: unknown, changes: Changes | undefined): unknown {
  if (!changes) return old
  if ('value' in changes) return changes.value
  if ('text' in changes) {
    const text = old as string
    return text.slice(0, changes.before) + changes.text + text.slice(text.length - changes.after)
  }
  if ('items' in changes) {
    const items = old as readonly unknown[]
    return changes.items.flatMap((piece) =>
      'from' in piece ? items.slice(piece.from, piece.to) : [withChanges(items[piece.place], piece.changes)],
    )
  }
  const fields = new Map(Object.entries(old as Fields))
  for (const name of changes.gone) fields.delete(name)
  for (const [name, change] of changes.fields) fields.set(name, withChanges(fields.get(name), change))
  return Object.fromEntries(fields)
}

function textChanges(old: string, now: string): Changes {
  const isSame = (a: number, b: number) => old.charCodeAt(a) === now.charCodeAt(b)
  const { before, after } = sameEnds(old, now, isSame)
  return { text: now.slice(before, now.length - after), before, after }
}

function fieldChanges(old: Fields, now: Fields): Changes | undefined {
  const fields = Object.keys(now).flatMap((name) => {
    const changes = Object.hasOwn(old, name) ? changesBetween(old[name], now[name]) : { value: now[name] }
    return changes ? [[name, changes] as const] : []
  })
  const gone = Object.keys(old).filter((name) => !Object.hasOwn(now, name))
  return fields.length + gone.length > 0 ? { fields, gone } : undefined
}

function itemChanges(old: readonly unknown[], now: readonly unknown[]): Changes | undefined {
  const { before, after } = sameEnds(old, now, (a, b) => old[a] === now[b])
  const pieces: Piece[] = []
  let run = { from: 0, to: 0 }
  const keep = (from: number, to: number) => {
    if (from === to) return
    if (pieces.at(-1) === run && run.to === from) run.to = to
    else pieces.push((run = { from, to }))
  }
  keep(0, before)
  const places = new Map<unknown, number>()
  for (let place = before; place < old.length - after; place++) places.set(idOf(old[place]) ?? place, place)
  for (let index = before; index < now.length - after; index++) {
    const place = places.get(idOf(now[index]) ?? index) ?? -1
    const changes = place < 0 ? { value: now[index] } : changesBetween(old[place], now[index])
    if (changes) pieces.push({ place, changes })
    else keep(place, place + 1)
  }
  keep(old.length - after, old.length)
  const isKept = pieces.length === 0 || (pieces.length === 1 && pieces[0] === run)
  return isKept && old.length === now.length ? undefined : { items: pieces }
}

/** How many characters or items are the same at the start and at the end. */
function sameEnds<List extends { readonly length: number }>(
  old: List,
  now: List,
  isSame: (old: number, now: number) => boolean,
) {
  const shorter = Math.min(old.length, now.length)
  let [before, after] = [0, 0]
  while (before < shorter && isSame(before, before)) before++
  while (after < shorter - before && isSame(old.length - 1 - after, now.length - 1 - after)) after++
  return { before, after }
}

/** By it an item is found again after it has moved. Which one is found decides what crosses, never what comes out. */
function idOf(item: unknown): unknown {
  return isRecord(item) ? (item['id'] ?? item['messageId'] ?? item['artifactId']) : undefined
}

const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
