import type { CanvasDoc, CanvasEdge, CanvasNode } from '../../../shared/canvas/types.ts'
import { WORK_PROJECTION_KEYS } from '../../../shared/work/canvas-projection.ts'

type Fields = { readonly [name: string]: unknown }

/** Halves go up, also below zero; never minus zero. */
export function wholeNumber(value: number): number {
  return Math.round(value) + 0
}

/**
 * Remembers each answer as long as its item lives. Nodes and edges never change, and one document after the other holds
 * the same ones.
 */
export function onceForEach<Item extends object, Answer>(
  ask: (item: Item) => Answer,
): (item: Item) => Answer {
  const answers = new WeakMap<Item, { readonly answer: Answer }>()
  return (item) => {
    const known = answers.get(item) ?? { answer: ask(item) }
    answers.set(item, known)
    return known.answer
  }
}

/** The form in which documents are written: whole coordinates and sizes, no absent fields. */
export function roundDoc(doc: CanvasDoc): CanvasDoc {
  return { nodes: doc.nodes.map(roundNode), edges: doc.edges.map(roundEdge) }
}

const roundNode = onceForEach((node: CanvasNode): CanvasNode => {
  const x = wholeNumber(node.x)
  const y = wholeNumber(node.y)
  const width = wholeNumber(node.width)
  const height = wholeNumber(node.height)
  const whole = x === node.x && y === node.y && width === node.width && height === node.height
  return withoutAbsent(whole ? node : { ...node, x, y, width, height }) as CanvasNode
})

const roundEdge = onceForEach((edge: CanvasEdge) => withoutAbsent(edge) as CanvasEdge)

/** These may hold thousands of items. They come from the main process, which leaves no absent field in them. */
const workLists: ReadonlySet<string> = new Set(WORK_PROJECTION_KEYS)

/** The same object when it holds no absent field at any depth. */
function withoutAbsent(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) {
    const items = value.map(withoutAbsent)
    return items.every((item, index) => item === value[index]) ? value : items
  }
  let changed = false
  const result: { [name: string]: unknown } = {}
  for (const [name, field] of Object.entries(value)) {
    const clean = workLists.has(name) ? field : withoutAbsent(field)
    if (clean !== field || clean === undefined) changed = true
    if (clean !== undefined) result[name] = clean
  }
  return changed ? result : value
}

/** Compares content: the order of keys does not matter, and an absent field equals a missing one. */
export function sameValue(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null) return false
  if (Array.isArray(a) !== Array.isArray(b)) return false
  if (Array.isArray(a) && a.length !== (b as readonly unknown[]).length) return false
  const [left, right] = [a as Fields, b as Fields]
  for (const name in left) if (!sameValue(left[name], right[name])) return false
  for (const name in right) if (right[name] !== undefined && left[name] === undefined) return false
  return true
}

/** The record without that field; nothing when it was the last one. */
export function without<Value extends object, Name extends keyof Value>(
  record: Value,
  ...names: readonly Name[]
): Omit<Value, Name> | undefined {
  const rest = { ...record }
  for (const name of names) delete rest[name]
  return Object.keys(rest).length > 0 ? rest : undefined
}

/** Where a message comes from is for the log. */
const CHANNEL = /^orlend:[\w-]+: /

const TROUBLES = [
  [/database is (?:locked|busy)/, 'Another program is using the database. Try again in a moment.'],
  [/no space left for the state database/, 'The disk is full. Make room on it and try again.'],
  [
    /exceeds \d+ encoded bytes/,
    'That is too much text. Write less, or put it in a file and say where it is.',
  ],
  [
    /disk can only be read/,
    'The disk can only be read. Systems do that after a fault: check it, and make it writable.',
  ],
  [
    /canvas database head is missing|documents but loaded/,
    'The canvases cannot be read. Export a backup in the settings under "Advanced", quit, and put it in the place of the database.',
  ],
] as const

/** A failure as the operator reads it. What the database system says of itself helps nobody. */
export function plainReason(message: string): string {
  const [, words] = TROUBLES.find(([trouble]) => trouble.test(message)) ?? []
  return words ?? message.replace(CHANNEL, '')
}
