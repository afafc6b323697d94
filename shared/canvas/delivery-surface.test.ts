/*
 * Checks that an agent node with a name, a binding and a harness yields its seat, and that a node
 * which lacks one of them, or is no agent, yields none.
 */
import { expect, it } from 'vitest'
import { actorDeliverySurfaceOf } from './delivery-surface.ts'
import { agent, note } from './fixtures.ts'

const terminal = { bindingId: ' b1 ', harness: 'claude' } as const
const entity = { kind: 'agent', name: ' box-2:coder ' }

it('names the seat behind an agent node', () => {
  // The padded inputs must come out trimmed, and the strict comparison would also fail on a
  // `launch` key set to undefined.
  expect(actorDeliverySurfaceOf(agent('a', { entity, terminal }))).toStrictEqual({
    _tag: 'managedAgent',
    nodeId: 'a',
    agentKey: 'box-2:coder',
    bindingId: 'b1',
    harness: 'claude',
    hostId: 'local',
  })
  expect(actorDeliverySurfaceOf(agent('a', { entity, terminal, host: ' box-3 ' }))?.hostId).toBe('box-3')
})

it.each([
  ['an agent without a harness', agent('a', { terminal: { bindingId: 'b' } })],
  ['a card without a terminal', agent('a')],
  ['a nameless agent', agent('a', { entity: { kind: 'agent', name: ' ' }, terminal })],
  ['a plain terminal', note('t', { entity: { kind: 'terminal', name: 'x' }, terminal })],
])('finds none behind %s', (_, node) => expect(actorDeliverySurfaceOf(node)).toBeUndefined())
