/*
 * Checks the pure decisions behind the agent menu: which hosts are offered, how a profile's model
 * is ordered, which effort list wins and where the columns go. Hosts come from a small factory and
 * the window size is passed in, so the functions run on plain values without a browser.
 */
import { expect, test } from 'vitest'
import type { HostCapability, RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import { actorHostChoicesFromEnrollment, effortsOf, modelChoices, positionFor } from './agent-cascade.ts'

const host = (id: string, label: string, more: Partial<RemoteHost> = {}): RemoteHost => ({
  id,
  label,
  kind: 'remote',
  capabilities: ['terminal'],
  ...more,
})
const configured = { id: 'studio', agentHost: 'settings-key', label: 'studio (unavailable)' }
const only = (capability: HostCapability) => ({ capabilities: [capability] })

test('an enrolled host brings its own agent key, a missing one stays in the list', () => {
  // Three entries share the id b. The first has only the browser capability and is no terminal
  // host; of the other two the earlier wins, so Box stays and Again goes.
  const hosts = [
    host('b', 'Browser only', only('browser')),
    host('studio', 'Studio', { kind: 'local', hermesId: 'own-key' }),
    host('b', 'Box'),
    host('b', 'Again'),
  ]
  expect(actorHostChoicesFromEnrollment(hosts, configured)).toEqual([
    { id: 'b', agentHost: 'b', label: 'Box (remote)' },
    { id: 'studio', agentHost: 'own-key', label: 'Studio' },
  ])
  // Here studio is enrolled but offers no terminal, so the configured entry is put in front
  // unchanged. The empty label of b falls back to its id.
  expect(
    actorHostChoicesFromEnrollment([host('studio', 'Studio', only('browser')), host('b', '')], configured),
  ).toEqual([configured, { id: 'b', agentHost: 'b', label: 'b (remote)' }])
})

test("a profile's model comes first, listed or not", () => {
  const lists = {
    models: [
      { id: 'a', label: 'A' },
      { id: 'b', label: 'B' },
    ],
    efforts: [],
  }
  const ids = (model: string) => modelChoices(lists, { name: 'p', model }).map(({ label }) => label)
  expect([ids('b'), ids('c'), ids('')]).toEqual([
    ['B', 'A'],
    ['c', 'A', 'B'],
    ['A', 'B'],
  ])
})

test('efforts come from the model, else the list, else the harness', () => {
  const model = { id: 'a', label: 'A' }
  const lists = { efforts: ['x'] }
  expect(effortsOf('grok', lists, undefined)).toEqual([])
  expect(effortsOf('grok', lists, { ...model, efforts: ['own'] })).toEqual(['own'])
  // An empty list counts as none, so the search goes on to the list of the harness.
  expect(effortsOf('grok', lists, { ...model, efforts: [] })).toEqual(['x'])
  expect(effortsOf('grok', { efforts: [] }, model)).toEqual(['high', 'medium', 'low'])
  expect(effortsOf('hermes', { efforts: [] }, model)).toEqual([])
})

// The row is 200 wide. At left 500 both sides have 492 and three columns want 558, so they go left
// at floor((492 - 3 - 6) / 3) = 161. At left 450 five columns would get 105 on the wider side,
// below the minimum of 130, so they stack.
test.each([
  ['right of the row', 100, 50, 4, { top: 45, left: 303, direction: 'row' }],
  ['left when there is no room', 900, 50, 2, { top: 45, right: 303, direction: 'row-reverse' }],
  ['not above the window', 100, 2, 1, { top: 8, left: 303, direction: 'row' }],
  ['not below it', 100, 790, 1, { top: 504, left: 303, direction: 'row' }],
  [
    'narrower where neither side has room',
    500,
    50,
    3,
    { top: 45, right: 703, direction: 'row-reverse', width: 161 },
  ],
  [
    'one below the other where even that is too much',
    450,
    500,
    5,
    { top: 495, left: 653, direction: 'column', width: 184 },
  ],
])('%s', (_name, left, top, columns, place) => {
  const anchor = { getBoundingClientRect: () => ({ left, top, right: left + 200 }) as DOMRect }
  expect(positionFor(anchor, columns, { innerWidth: 1200, innerHeight: 800 })).toEqual(place)
})
