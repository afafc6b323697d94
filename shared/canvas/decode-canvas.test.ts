/*
 * Pins down which canvas documents the decoder accepts, how it words its refusals and what text a
 * decoded document is written as. Small builders wrap one fragment in an otherwise valid document,
 * so that a failure can come only from that fragment. The last part feeds decoded input to the
 * serialiser, because the order of nested keys comes from the decoder and that of the outer ones
 * from the serialiser.
 */
import { describe, expect, it } from 'vitest'
import { serializeCanvas } from './canonical-text.ts'
import { decodeCanvasDoc } from './decode-canvas.ts'

const box = { x: 0, y: 0, width: 10, height: 10 }
const note = { id: 'n', type: 'text', ...box, text: '' }
const withNode = (node: object) => ({ nodes: [node], edges: [] })
const withDevev = (devev: object) => withNode({ ...note, devev })
/**
 * The extra members come last in the spread, so a case can also override the id or the ends.
 */
const withEdge = (edge: object) => ({ nodes: [], edges: [{ id: 'e', fromNode: 'a', toNode: 'b', ...edge }] })
/**
 * Builds lists within lists from text, without recursion in the test itself: a depth of 3 gives
 * `[[[]]]`.
 */
const nested = (depth: number): unknown => JSON.parse('['.repeat(depth) + ']'.repeat(depth))
const message = (parts: unknown[]) => ({ messages: { items: [{ messageId: 'm', role: 'user', parts }] } })
/**
 * `members` can replace the valid state. Setting it to "working" without `claimedBy` breaks a rule
 * that spans two members.
 */
const task = (members: object) => ({
  tasks: { items: [{ id: 't', state: 'submitted', history: [], ...members }] },
})

/**
 * Throws the decoder's message, so a document refused by mistake shows its reason in the test
 * output.
 */
function decoded(input: unknown) {
  const result = decodeCanvasDoc(input)
  if (!result.ok) throw new Error(result.message)
  return result.value
}

describe('accepts', () => {
  // Several cases mark the edge of a rule. A work role of three blanks passes because blanks count
  // as characters, while an empty one is refused further down. Edges may point to missing nodes
  // and ids may repeat, so code that reads a decoded document cannot rely on either. The metadata
  // is 200 levels deep and stays below the limit of 256.
  it.each([
    ['the empty document', { nodes: [], edges: [] }],
    ['an unknown entity kind', withDevev({ entity: { kind: 'mystery' } })],
    ['an agent without a harness', withDevev({ entity: { kind: 'agent' }, terminal: { bindingId: 'b' } })],
    ['a host id', withDevev({ host: 'box-2' })],
    ['a blank work role', withDevev({ workRole: '   ' })],
    ['the default session of a pane', withDevev({ herdr: { host: 'h', session: null } })],
    ['an empty port list', withEdge({ devev: { ports: [] } })],
    ['an edge to nowhere, and twice the same id', { ...withEdge({}), nodes: [note, note] }],
    ['free metadata', withDevev(task({ metadata: { title: 'x', deep: nested(200) } }))],
    ['a data part with null', withDevev(message([{ kind: 'data', data: null }]))],
  ])('%s', (_, input) => {
    expect(decoded(input)).toEqual(input)
  })

  it('leaves out members that are undefined, as values handed over in memory have them', () => {
    // `url` is no known key of a text node and is refused when it has a value, yet it passes here
    // because it is undefined.
    const given = withNode({ ...note, color: undefined, url: undefined, devev: { host: undefined } })
    // `toStrictEqual` is needed, since `toEqual` treats an undefined member like a missing one and
    // would pass even if the decoder kept them.
    expect(decoded(given)).toStrictEqual(withDevev({}))
  })
})

describe('refuses', () => {
  // Each message starts with the path to the bad value, and the table gives only the part that
  // matters. The type "constructor" is a name that plain objects inherit, so a lookup that ignores
  // ownership would find something. The `__proto__` case goes through `JSON.parse`, which makes it
  // an own key; in an object literal it would set the prototype and leave no key to refuse.
  it.each<[input: unknown, message: string]>([
    [null, 'expected an object, got null'],
    [[], 'expected an object, got a list'],
    [{ nodes: [] }, 'edges: is missing'],
    [{ nodes: [], edges: [], version: 1 }, 'version: is not a known key'],
    [{ nodes: {}, edges: [] }, 'nodes: expected a list, got an object'],
    [withNode({ ...note, url: 'https://a.example' }), 'nodes[0].url: is not a known key'],
    [
      withNode({ ...note, type: 'image' }),
      'nodes[0].type: expected one of "text", "file", "link", "group", got "image"',
    ],
    [withNode({ ...note, type: 'constructor' }), 'nodes[0].type: expected one of'],
    [withNode({ ...note, x: NaN }), 'nodes[0].x: expected a finite number, got NaN'],
    [withNode({ ...note, width: Infinity }), 'nodes[0].width: expected a finite number, got Infinity'],
    [withNode({ ...note, color: null }), 'nodes[0].color: expected text, got null'],
    [withDevev({ mood: 'good' }), 'nodes[0].devev.mood: is not a known key'],
    [withDevev({ entity: { kind: 'agent', age: 1 } }), 'nodes[0].devev.entity.age: is not a known key'],
    [
      withDevev({ terminal: { bindingId: 'b', harness: 'gemini' } }),
      'nodes[0].devev.terminal.harness: expected one of',
    ],
    [withDevev({ herdr: {} }), 'nodes[0].devev.herdr.host: is missing'],
    [withDevev({ workRole: '' }), 'nodes[0].devev.workRole: must have 1 to 64 characters, has 0'],
    ...['-x', 'a b', '', 'x'.repeat(65), 'box\n'].map((host): [unknown, string] => [
      withDevev({ host }),
      'nodes[0].devev.host: expected a host id',
    ]),
    [withEdge({ devev: { ports: ['fly'] } }), 'edges[0].devev.ports[0]: expected one of'],
    [withEdge({ devev: { criteria: { mode: 'proof' } } }), 'edges[0].devev.criteria.step: is missing'],
    [withDevev(task({ claimedBy: 'seat_1' })), 'nodes[0].devev.tasks.items[0].claimedBy: expected "seat_"'],
    [withDevev(task({ state: 'working' })), 'nodes[0].devev.tasks.items[0]: working tasks require claimedBy'],
    [
      withDevev({ region: { defaults: { paths: { 'a b': 1 } } } }),
      'nodes[0].devev.region.defaults.paths["a b"]: expected text, got 1',
    ],
    [JSON.parse('{"nodes":[],"edges":[],"__proto__":{"x":1}}'), '__proto__: is not a known key'],
    [withDevev(message([{ kind: 'data', data: [-Infinity] }])), 'parts[0].data[0]: expected a finite number'],
  ])('%j', (input, message) => {
    const result = decodeCanvasDoc(input)
    // An accepted input yields the word "accepted", which none of the expected texts are part of,
    // so the case fails with a readable difference.
    expect(result.ok ? 'accepted' : result.message).toContain(message)
  })

  it('values without end', () => {
    const cyclic: Record<string, unknown> = {}
    cyclic['self'] = cyclic
    // Plain recursion could exhaust the stack on the first value and would never finish the
    // second. One depth limit has to stop both with an ordinary refusal.
    for (const data of [nested(100_000), cyclic]) {
      const result = decodeCanvasDoc(withDevev(message([{ kind: 'data', data }])))
      // Only the end is compared, because the path in front of it grows with the depth.
      expect(!result.ok && result.message.endsWith('is nested more than 256 levels deep')).toBe(true)
    }
  })
})

describe('canonical text', () => {
  it('of an empty document', () => {
    expect(serializeCanvas({ nodes: [], edges: [] })).toBe('{\n  "nodes": [],\n  "edges": []\n}\n')
  })

  it('has one order of keys and is a fixed point', () => {
    // The input has its keys out of order and holds values with special spellings. The doubled
    // backslashes leave the escapes for `JSON.parse`, which turns them into a line separator and a
    // lone surrogate.
    const given = JSON.parse(`{
      "edges": [{ "devev": { "ports": ["msg.send"], "criteria": { "step": "s", "mode": "proof" } },
                  "toNode": "b", "fromNode": "n", "id": "e" }],
      "nodes": [{ "text": "é\\u2028\\ud800/", "type": "text", "id": "n", "height": 1e21, "width": 1e-7, "y": -0, "x": 0.000001,
                  "devev": { "terminal": { "launch": { "env": { "b": "1", "10": "2", "2": "3", "__proto__": "4" }, "kind": "shell" },
                                           "bindingId": "x" }, "entity": { "name": "k", "kind": "agent" } } }]
    }`)
    const text = serializeCanvas(decoded(given))
    // Numbers take their JavaScript form: `-0` becomes `0` and `1e21` becomes `1e+21`. The line
    // separator is written as itself, while the lone surrogate stays escaped. In `env`, keys that
    // look like integers come first in rising order, so "2" precedes "10" and then "b", as in any
    // JavaScript object. `__proto__` must survive as an ordinary key.
    expect(text).toBe(`{
  "nodes": [
    {
      "id": "n",
      "type": "text",
      "x": 0.000001,
      "y": 0,
      "width": 1e-7,
      "height": 1e+21,
      "text": "é\u2028\\ud800/",
      "devev": {
        "entity": {
          "kind": "agent",
          "name": "k"
        },
        "terminal": {
          "bindingId": "x",
          "launch": {
            "kind": "shell",
            "env": {
              "2": "3",
              "10": "2",
              "b": "1",
              "__proto__": "4"
            }
          }
        }
      }
    }
  ],
  "edges": [
    {
      "id": "e",
      "fromNode": "n",
      "toNode": "b",
      "devev": {
        "criteria": {
          "mode": "proof",
          "step": "s"
        },
        "ports": [
          "msg.send"
        ]
      }
    }
  ]
}
`)
    // Reading the text back and writing it again must change nothing, or a mere load and save
    // would give the document a new revision.
    expect(serializeCanvas(decoded(JSON.parse(text)))).toBe(text)
  })
})
