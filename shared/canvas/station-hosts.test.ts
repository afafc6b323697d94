/*
 * Checks how a node gets its host, how the host names on a canvas translate to machines as seen
 * from a station, and which agents a watcher reaches. The tables run from the simple parts, agent
 * keys and node fields, to the translation for both roles, and the last test joins these with the
 * edges of a canvas.
 */
import { expect, it } from 'vitest'
import { agent, canvas, edge, note } from './fixtures.ts'
import {
  agentsReachedFrom,
  hostIdFromAgentKey,
  hostOfMachine,
  machineOfHost,
  resolveNodeHostId,
  runsElsewhere,
} from './station-hosts.ts'

// The first colon ends the host, and a part that is missing or unfit as a host gives undefined.
it.each([
  ['local:reviewer', 'local'],
  ['a:b:c', 'a'],
  [':reviewer', undefined],
  ['reviewer', undefined],
  ['-x:reviewer', undefined],
  [42, undefined],
])('the host of the agent key %j is %s', (key, host) => expect(hostIdFromAgentKey(key)).toBe(host))

// The node's own host wins over the herdr one, that over the prefix of an agent's name, and
// "local" is the last resort.
it.each([
  [undefined, 'local'],
  [{ host: 'box-2', herdr: { host: 'h1' } }, 'box-2'],
  [{ herdr: { host: 'h1' }, entity: { kind: 'agent', name: 'box-3:coder' } }, 'h1'],
  [{ entity: { kind: 'agent', name: 'box-3:coder' } }, 'box-3'],
  [{ entity: { kind: 'agent', name: 'coder' } }, 'local'],
  [{ entity: { kind: 'page', name: 'box-3:coder' } }, 'local'],
])('a node with %j stands on %s', (devev, host) => expect(resolveNodeHostId(note('n', devev))).toBe(host))

it.each([
  ['a Ruvoded Center', 'command-center', 'local', { local: 'local', box: 'box' }],
  // What the canvases call "local" is another machine there, and nothing else can be reached.
  ['a Remote', 'remote', 'box', { local: undefined, box: 'local', attic: undefined }],
] as const)('the hosts of cards, seen from %s', (_, role, hostId, machines) => {
  const station = { role, hostId }
  for (const [host, machine] of Object.entries(machines)) {
    expect(machineOfHost(host, station)).toBe(machine)
    if (machine !== undefined) expect(hostOfMachine(machine, station)).toBe(host)
    // The two must agree: a host runs elsewhere exactly when it has no machine here.
    expect(runsElsewhere(host, station) === undefined).toBe(machine !== undefined)
  }
})

it('pulses the agents that the watcher is joined to and may reach', () => {
  const named = (id: string, name: string, host: string) =>
    agent(id, { entity: { kind: 'agent', name }, host })
  const doc = canvas(
    [
      note('w', { entity: { kind: 'watcher' }, host: 'r1' }),
      named('a', 'k1', 'r1'),
      named('b', 'k2', 'r2'),
      named('c', '', 'r1'),
      named('d', 'k1', 'r1'),
      note('n'),
    ],
    [
      edge('b', 'w'),
      edge('w', 'a'),
      edge('w', 'c'),
      edge('d', 'w'),
      edge('w', 'n'),
      edge('w', 'gone'),
      edge('a', 'b'),
    ],
  )
  const reached = (...from: [string, 'command-center' | 'remote', string]) =>
    agentsReachedFrom(doc, ...from).map(({ id }) => id)
  // Edges count in both directions and set the order. "c" has no name and "n" is no agent, while
  // "a" and "d" share a key and both stay.
  expect(reached('w', 'command-center', 'local')).toEqual(['b', 'a', 'd'])
  expect(reached('w', 'remote', 'r1')).toEqual(['a', 'd'])
  // Empty although "b" stands on r2, for the watcher itself is on r1.
  expect(reached('w', 'remote', 'r2')).toEqual([])
  expect(reached('gone', 'command-center', 'local')).toEqual([])
})
