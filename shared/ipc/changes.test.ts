/*
 * Checks that a difference taken between two values, copied as it would be on its way to another
 * process, turns the old value into the new one. The table runs that round trip over small awkward
 * pairs and looks only at the result. The last test uses one larger nested value and also looks at
 * the size of the difference and at which objects survive, since a correct result alone would not
 * show that unchanged parts were reused.
 */
import { expect, test } from 'vitest'
import { changesBetween, withChanges } from './changes.ts'

/**
 * The rows below reuse these very objects on both sides, so an unchanged item is recognised by
 * identity, while a spread copy such as `{ ...b, text: 'due' }` has to be found again by its id.
 */
const [a, b, c] = [
  { id: 'a', text: 'one', tags: ['x'] },
  { id: 'b', text: 'two' },
  { id: 'c', text: 'three' },
]

// Some rows pin a particular rule. `JSON.parse` makes `__proto__` an own key, which an object
// literal would not, and `constructor` is inherited by `{}`, so only own-key checks see it as new.
// From 'aaaa' to 'aa' the start already matches 2 characters, so the end may match 0 more;
// counting both would overlap. The two emoji share their first UTF-16 unit, so the piece that
// crosses is a lone second half between 2 kept units before and 1 after.
test.each<[string, unknown, unknown]>([
  ['nothing known', undefined, { items: [a] }],
  ['another kind of value', { items: [a] }, { items: { a } }],
  ['nothing instead of a record', { a }, { a: null }],
  ['fields that came, changed and went', { one: 1, two: 2 }, { two: 3, three: undefined, four: 4 }],
  ['names that every record seems to have', {}, JSON.parse('{"__proto__": {"a": 1}, "constructor": 1}')],
  ['an item more, one less, one changed', [a, b], [{ ...b, text: 'due' }, c]],
  ['another order', [a, b, c], [c, a, b]],
  ['the end cut off', [a, b, c], [a, b]],
  ['everything gone', [a, b, c], []],
  ['items with the same id', [a, a, b], [a, { ...a, text: 'other' }, a]],
  ['items without an id', ['x', 'y', ['z']], ['y', 'y', ['z', 'z'], null]],
  ['a text that repeats itself', 'aaaa', 'aa'],
  ['half a character changed', 'x\u{1F600}y', 'x\u{1F601}y'],
])('%s', (_, old, now) => {
  // The clone gives the changes no object in common with `now`, so the result has to be built from
  // `old` and plain copied data. When nothing changed, `undefined` passes through it as well.
  expect(withChanges(old, structuredClone(changesBetween(old, now)))).toEqual(now)
})

test('only what changed crosses, and the rest stays the same objects', () => {
  const tasks = Array.from({ length: 100 }, (_, index) => ({ id: `t${index}`, history: [a, b] }))
  const old = { nodes: [{ id: 'queue', tasks, text: tasks.map(({ id }) => id).join('\n') }] }
  // `with` and `concat` copy the array but not its items, so 99 tasks are still identical. The
  // difference becomes four pieces: old items 0 to 50 as a run, task 50 with its changes, 51 to
  // 100 as a run, and the new item as a whole value.
  const moved = tasks.with(50, { ...tasks[50]!, history: [a, b, c] }).concat({ id: 'new', history: [] })
  const now = { nodes: [{ id: 'queue', tasks: moved, text: moved.map(({ id }) => id).join('\n') }] }
  const changes = structuredClone(changesBetween(old, now))
  // Sending the value whole would repeat all 100 tasks. Here the long text shrinks to '\nnew' with
  // two counts, and the history of task 50 to a kept run and the one added entry.
  expect(JSON.stringify(changes).length).toBeLessThan(500)
  const result = withChanges(old, changes) as typeof old
  expect(result).toEqual(now)
  // The added entries in `result` are clones, so this passes only because objects that differ in
  // identity but agree in content yield no changes.
  expect(changesBetween(result, now)).toBeUndefined()
  // The two are task 50, rebuilt around its new history, and the item at index 100, where `tasks`
  // has nothing to compare with.
  expect(result.nodes[0]!.tasks.filter((task, index) => task !== tasks[index])).toHaveLength(2)
  // Even inside the rebuilt task, the entries that were already there are taken from the old array
  // and not from the clone.
  expect(result.nodes[0]!.tasks[50]!.history[0]).toBe(a)
})
