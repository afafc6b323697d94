/*
 * Builds one node with each node factory and has the canvas decoder accept them together as a
 * single document, then checks details such as rounding, default sizes, host ids and agent
 * launches. The same nodes feed the later tests of edge grants and short texts, which pick them by
 * index.
 */
import { describe, expect, it } from 'vitest'
import { decodeCanvasDoc } from '../../../shared/canvas/decode-canvas.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { describeConnectPreview, GRANTLESS_LABEL } from './edge-grants.ts'
import * as make from './factories.ts'
import { hostOf, nodeDetail, nodeTypeLabel, searchText } from './node-text.ts'
import { canvas, note } from './page.fixture.ts'

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/

/**
 * Tests below address these by position: 3 is the region, 4 the task queue, 8 the herdr node, 9
 * the page and 10 the claude agent. A new sample belongs at the end, or those indexes shift.
 */
const nodes: readonly CanvasNode[] = [
  make.makeTextNode(10.5, -2.5),
  make.makeFileNode(0, 0),
  make.makeLinkNode(0, 0),
  make.makeGroupNode(0, 0, { width: 300.4 }),
  make.makeTasksNode(0, 0, ' box '),
  make.makeRequestsNode(0, 0),
  make.makeArtifactsNode(0, 0),
  make.makeTerminalNode(0, 0),
  make.makeHerdrNode(0, 0, { host: 'build box', paneId: 'p1' }),
  make.makePageNode(0, 0, 'https://a.test', { profile: ' ' }),
  make.makeManagedAgentNode(0, 0, { harness: 'claude', host: 'local' }),
]

describe('node factories', () => {
  it('make nodes that can be saved, each with an id of its own', () => {
    const decoded = decodeCanvasDoc(canvas(...nodes))
    expect(decoded).toMatchObject({ ok: true })
    expect(new Set(nodes.map(({ id }) => id)).size).toBe(nodes.length)
    // Halves round towards positive infinity: 10.5 becomes 11, but -2.5 becomes -2.
    expect(nodes[0]).toMatchObject({ x: 11, y: -2, width: 240, height: 100 })
    expect(nodes[3]).toMatchObject({ width: 300, height: 320 })
    expect(nodes[4]!.devev?.host).toBe('box')
    // A host with a space is no station host id, so the factory leaves it out of `devev.host`; the
    // title still joins it with the pane id.
    expect(nodes[8]).toMatchObject({ text: 'build box · p1', devev: { herdr: { onDelete: 'detach' } } })
    // The blank profile trims to an empty string, which `||` replaces with the default.
    expect(nodes[9]!.devev?.browser).toEqual({ profile: 'personal', onDelete: 'kill-session' })
  })

  it('write the launch of an agent down, with a pinned session where the tool takes one', () => {
    const claude = nodes[10]!.devev!.terminal!
    expect(claude.sessionId).toMatch(UUID)
    expect(claude.launch?.argv).toEqual([
      'claude',
      '--permission-mode',
      'default',
      '--session-id',
      claude.sessionId,
    ])

    const codex = make.makeManagedAgentNode(0, 0, {
      harness: 'codex',
      host: 'local',
      profile: '',
      model: 'M',
    })
    // The empty profile is filtered out before joining, so no stray separator stands between the
    // tool and the model.
    expect(codex.text).toBe('Codex · M')
    expect(codex.devev).toMatchObject({ entity: { kind: 'agent', name: 'local:codex' } })
    // The key has to be absent, not merely undefined, which is why the factory spreads it in
    // conditionally.
    expect(codex.devev?.terminal).not.toHaveProperty('sessionId')

    const hermes = make.makeManagedAgentNode(0, 0, {
      harness: 'hermes',
      host: 'local',
      agentHost: 'box',
      profile: 'coder',
      cwd: '/srv',
    })
    // For hermes the profile names the agent, and `agentHost` goes before the node's own host.
    expect(hermes.devev?.entity?.name).toBe('box:coder')
    expect(hermes.devev?.terminal?.launch).toEqual({
      kind: 'harness',
      argv: ['hermes', 'chat', '--tui', '--profile', 'coder'],
      cwd: '/srv',
    })
  })

  it.each(['', '-box', 'a b'])('refuse the host id %j', (host) => {
    expect(() => make.makeTasksNode(0, 0, host)).toThrow(`invalid station host id: ${JSON.stringify(host)}`)
    // An empty `agentHost` is not nullish, so `??` does not fall back to the valid `host` and the
    // check still throws.
    expect(() =>
      make.makeManagedAgentNode(0, 0, { harness: 'codex', host: 'local', agentHost: host }),
    ).toThrow()
  })
})

it('previews what an edge will grant', () => {
  const [text, queue, agent] = [nodes[0]!, nodes[4]!, nodes[10]!]
  expect(describeConnectPreview(agent, queue)).toMatchObject({
    fromRole: 'actor',
    toRole: 'sink',
    label: 'will grant: tasks.list, tasks.claim, tasks.update, msg.list, msg.send',
  })
  // From whichever end it is drawn, the agent is the caller.
  expect(describeConnectPreview(queue, agent)).toEqual(describeConnectPreview(agent, queue))
  expect(describeConnectPreview(text, agent)).toMatchObject({ ports: [], label: GRANTLESS_LABEL })
  expect(describeConnectPreview(agent, agent).ports).toEqual([])
})

it('describes nodes in a few words', () => {
  const named = note('n', {
    text: 'One Line',
    devev: { entity: { kind: 'task', name: 'N' }, flags: ['parked'] },
  })
  expect(nodeDetail(named)).toBe('One Line')
  const agent = { ...named, devev: { entity: { kind: 'agent', name: 'N' } } }
  expect(nodeDetail(agent)).toBe('agent · N')
  // Once there is text below the title line, it replaces the kind and name; blank lines drop out
  // and the rest are joined with spaces.
  expect(nodeDetail({ ...agent, text: 'title\n\nmore\ntext' })).toBe('more text')
  expect([nodeTypeLabel(named), nodeTypeLabel(note('n')), nodeTypeLabel(nodes[3]!)]).toEqual([
    'task',
    'note',
    'region',
  ])
  expect(searchText(named)).toBe('text tasks one line     task n parked')
  // The port stays, a missing scheme is tolerated, and an address without a host comes back whole.
  const hosts = ['https://a.test:81/x', 'a.test/x', 'mailto:a@b.test'].map(hostOf)
  expect(hosts).toEqual(['a.test:81', 'a.test', 'mailto:a@b.test'])
})
