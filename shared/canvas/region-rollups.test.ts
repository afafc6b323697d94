/*
 * Checks how flags, graph reasons, agent permissions and terminal states add up to the severity of
 * a member, and how members are sorted and counted for their region. Every case goes through the
 * same helper, which puts the given nodes into one region with fixed activity, so the id or name
 * of a node decides which facts reach it.
 */
import { expect, it } from 'vitest'
import { agent, canvas, edge, note, queue, region } from './fixtures.ts'
import { deriveRegionRollups, herdrAgentStatusActivity } from './region-rollups.ts'
import type { CanvasNode } from './types.ts'

const context = { canvasName: 'factory', resolveActorRef: () => undefined }
/**
 * The approval edge is there in every case but stops only a node with the id "stopped".
 */
const rollup = (...members: CanvasNode[]) =>
  deriveRegionRollups({
    ...context,
    doc: canvas(
      [region('R', { label: ' ' }), ...members],
      [edge('x', 'stopped', { criteria: { mode: 'approval', step: 's' } })],
    ),
    agentActivity: new Map([['local:asks', { permissionPending: true }]]),
    terminalStatusByNodeId: new Map([
      ['busy', herdrAgentStatusActivity('WORKING')],
      ['done', herdrAgentStatusActivity('Done')],
      ['odd', herdrAgentStatusActivity('constructor')],
    ]),
  })[0]!

it.each<[CanvasNode, string, string[]]>([
  [
    agent('a', { flags: ['parked', 'blocker'] }),
    'blocked',
    ['flag:blocker', 'seed:blocker flag on a', 'flag:parked'],
  ],
  [note('n', { flags: ['blocker'] }), 'blocked', ['flag:blocker']],
  [
    agent('stopped', { flags: ['attention'] }),
    'blocked',
    ['edge:missing human approval for step "s"', 'flag:attention'],
  ],
  [agent('asks'), 'attention', ['permission:pending']],
  [note('n', { entity: { kind: 'page', name: 'local:asks' } }), 'idle', []],
  [note('done'), 'attention', ['activity:attention']],
  [note('busy', { flags: ['parked'] }), 'working', ['activity:working', 'flag:parked']],
  [note('odd'), 'idle', []],
])('%j is %s', (node, severity, reasons) => {
  // Reasons are compared in order, tier by tier, and lower tiers stay listed.
  expect(rollup(node).members[0]).toMatchObject({ severity, reasons })
})

it('puts the worst first, then agents, then work, then the rest', () => {
  const { members, ...region } = rollup(
    note('note'),
    queue('queue'),
    agent('agent'),
    note('parked', { flags: ['parked'] }),
    note('busy'),
    agent('asks'),
    agent('second'),
  )
  // The last four are all idle: "agent" and "second" tie and keep document order.
  expect(members.map(({ nodeId }) => nodeId)).toEqual([
    'asks',
    'busy',
    'parked',
    'agent',
    'second',
    'queue',
    'note',
  ])
  // Parked and idle members show only in the total.
  expect(region).toEqual({
    regionId: 'R',
    label: 'unnamed region',
    severity: 'attention',
    counts: { total: 7, blocked: 0, attention: 1, working: 1 },
  })
})
