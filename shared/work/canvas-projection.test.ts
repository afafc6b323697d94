/*
 * Tests the way of work lists onto the nodes of a canvas and off again: projectWorkSnapshots lays
 * them on, stripRuntimeWorkProjection removes them for storage, and containsWorkProjection tells
 * whether a node holds one. Nodes are compared with toStrictEqual, so a key left behind with the
 * value undefined would fail too.
 */
import { describe, expect, it } from 'vitest'
import { canvas, inbox, note, queue, task } from '../canvas/fixtures.ts'
import type { LinkNode } from '../canvas/types.ts'
import {
  containsWorkProjection,
  projectWorkSnapshots,
  stripRuntimeWorkProjection,
} from './canvas-projection.ts'
import type { Message, WorkSnapshot } from './types.ts'

const mail: Message = { messageId: 'm', role: 'user', parts: [] }
/**
 * The given lists are spread last and replace the empty ones, so a test names only those it cares
 * about.
 */
const snapshot = (nodeId: string, lists: Partial<WorkSnapshot> = {}): WorkSnapshot => ({
  canvasName: 'factory',
  nodeId,
  tasks: { items: [] },
  requests: { items: [] },
  messages: { items: [] },
  artifacts: { items: [] },
  ...lists,
})

// The presence of the key counts and not its value: tasks set to null is work, an entity alone is
// not. Nodes that are null or a number must be passed over without an error.
it.each([
  [[], false],
  [null, false],
  [{}, false],
  [{ nodes: [{ devev: [] }, null, 1] }, false],
  [{ nodes: [{ devev: { entity: {} } }, { devev: { tasks: null } }] }, true],
])('containsWorkProjection(%j) is %s', (input, contained) => {
  expect(containsWorkProjection(input)).toBe(contained)
})

describe('the stored form', () => {
  it('has no work, and the texts of empty lists', () => {
    const page: LinkNode = {
      id: 'p',
      type: 'link',
      x: 0,
      y: 0,
      width: 1,
      height: 1,
      url: 'https://a.example',
      devev: { entity: { kind: 'page' }, messages: { items: [mail] } },
    }
    const stored = stripRuntimeWorkProjection(
      canvas([
        queue('t', [task('a', 'submitted')], { text: 'Do a' }),
        inbox('r', [], { text: '2 pending' }),
        note('n', { messages: { items: [mail] } }),
        page,
      ]),
    )
    expect(containsWorkProjection(stored)).toBe(false)
    // The texts 'Do a' and '2 pending' go back to what empty lists would show. The entity stays,
    // as does the url of the page, while the third note, which held nothing but messages, must
    // equal one made without extras.
    expect(stored.nodes).toStrictEqual([
      note('t', { entity: { kind: 'task' } }, { text: 'tasks' }),
      note('r', { entity: { kind: 'requests' } }, { text: '0 pending' }),
      note('n'),
      { ...page, devev: { entity: { kind: 'page' } } },
    ])
  })

  // Input that is no canvas, or has nodes that are no objects, must come back equal and must not
  // throw.
  it.each([[null], ['text'], [{ edges: [] }], [{ nodes: [3, { id: 'x', devev: 7 }] }]])(
    'leaves %j to the decoder',
    (input) => expect(stripRuntimeWorkProjection(input)).toEqual(input),
  )
})

it('lays the lists of its kind and the inbox onto each node', () => {
  const doc = canvas([
    note('t', { entity: { kind: 'task' } }),
    note('r', { entity: { kind: 'requests' } }),
    note('plain'),
    note('untouched'),
  ])
  const requests = { items: [task('a', 'input-required', 'x'), task('b', 'auth-required', 'x')] }
  // Snapshots find their node by nodeId, and the last note has none. The second one brings a task
  // for a node of requests, which must not appear there.
  const projected = projectWorkSnapshots(doc, [
    snapshot('t', { messages: { items: [mail] } }),
    snapshot('r', { requests, tasks: { items: [task('lost', 'submitted')] } }),
    snapshot('plain', { requests }),
  ])
  // The task node gets its list even though it is empty, while the empty inbox of the second node
  // adds no key. Of the two requests one counts as pending, yet both are listed below the count.
  // The plain note has no entity, so its requests are dropped.
  expect(projected.nodes).toStrictEqual([
    note(
      't',
      { entity: { kind: 'task' }, tasks: { items: [] }, messages: { items: [mail] } },
      { text: 'tasks' },
    ),
    note('r', { entity: { kind: 'requests' }, requests }, { text: '1 pending\nDo a\nDo b' }),
    note('plain', {}),
    note('untouched'),
  ])
})
