/*
 * Runs the kill, delete and recreate actions against small fake bridges and checks what becomes of
 * the card, its edges, its view and its connection. `show` puts one bound node and one plain note
 * into the document and resets the herdr store, so it has to run before a test opens views or sets
 * entries. Bridges differ by test: one closes panes, one knows no such pane, one refuses.
 */
import { beforeEach, expect, test } from 'vitest'
import type { CanvasNode, DevevHerdr } from '../../shared/canvas/types.ts'
import { replaceOrlendApi } from '../app/bridge.ts'
import type { PageBridge } from '../app/bridge.ts'
import { state$ } from '../app/state.ts'
import { connectionStateOf, herdr$, setMetaEntry } from './herdr-store.ts'
import { handleHerdrNodeDelete, killHerdrPane, killHerdrTab, recreateHerdrPane } from './pane-actions.ts'
import { openHerdrTerminal, setTerminalStreamId } from './pane-views.ts'

const PANE: DevevHerdr = { host: 'box', session: 'night', workspaceId: 'w1', tabId: 't1', paneId: 'p1' }
const box = { x: 0, y: 0, width: 1, height: 1 }

function show(herdr: DevevHerdr): void {
  const pane: CanvasNode = {
    id: 'n',
    type: 'text',
    ...box,
    text: 'api',
    devev: { entity: { kind: 'herdr' }, herdr },
  }
  const note: CanvasNode = { id: 'note', type: 'text', ...box, text: '' }
  // The edge ties the note to the pane's node, so that deleting the node has an edge to take
  // along.
  const edges = [{ id: 'e', fromNode: 'note', toNode: 'n' }]
  state$.setState({ doc: { nodes: [pane, note], edges }, selectedNodeId: 'n' })
  herdr$.setState(herdr$.getInitialState())
}

const left = () => state$.getState().doc.nodes.map(({ id }) => id)
const toast = () => herdr$.getState().toast
const bound = () => state$.getState().doc.nodes.find(({ id }) => id === 'n')?.devev?.herdr

let killed: unknown[][] = []
const closes: PageBridge = {
  herdrKillPane: async (...pane) => {
    killed.push(pane)
    return { ok: true, data: { closed: true } }
  },
}
const knowsNoSuchPane: PageBridge = {
  herdrKillPane: async () => ({ ok: false, code: 'not_found', message: 'pane p1 not found' }),
}
const refuses: PageBridge = {
  herdrKillPane: async () => ({ ok: false, code: 'failed', message: 'the pane is busy' }),
  // The empty message is deliberate input: the caller has to find words of its own for the toast.
  herdrKillTab: async () => ({ ok: false, code: 'failed', message: '' }),
}

beforeEach(() => {
  killed = []
})

// The number is how many kills reach the bridge that records them, and the list is which nodes
// remain. A refusal keeps the node, while 'not_found' counts as already gone and lets it be
// deleted.
test.each<[string, DevevHerdr, PageBridge, number, string[]]>([
  ['leaves its pane alone', PANE, closes, 0, ['note']],
  ['takes its pane along, when it says so', { ...PANE, onDelete: 'kill-pane' }, closes, 1, ['note']],
  ['stays with a pane that cannot be closed', { ...PANE, onDelete: 'kill-pane' }, refuses, 0, ['n', 'note']],
  ['does not stay for a pane that is gone', { ...PANE, onDelete: 'kill-pane' }, knowsNoSuchPane, 0, ['note']],
  ['has no pane to take along', { host: 'box', onDelete: 'kill-pane' }, closes, 0, ['note']],
])('a deleted node %s', async (_name, herdr, bridge, kills, nodes) => {
  replaceOrlendApi(bridge)
  show(herdr)
  expect(await handleHerdrNodeDelete('n')).toBe(true)
  expect(killed).toHaveLength(kills)
  expect(left()).toEqual(nodes)
  // With both nodes left the edge must remain, 2 - 1 = 1; with just the note left it must be gone,
  // 1 - 1 = 0.
  expect(state$.getState().doc.edges).toHaveLength(nodes.length - 1)
  // A node without a pane is not handled here, which the false tells the caller.
  expect(await handleHerdrNodeDelete('note')).toBe(false)
})

test('a refused kill keeps the card and says why', async () => {
  replaceOrlendApi(refuses)
  show(PANE)
  // The binding passed in has no pane id, so the action ends with a message of its own.
  await killHerdrPane('n', { host: 'box' })
  expect(toast()).toBe('Kill unavailable — pane id missing')
  openHerdrTerminal('n', PANE, 'api')
  await killHerdrPane('n', PANE)
  expect(toast()).toBe('the pane is busy')
  // The view is closed although the kill was refused and the card stays.
  expect(herdr$.getState().terminals).toEqual({})
  await killHerdrTab('n', PANE)
  expect(toast()).toBe('Kill tab failed — card kept')
  expect(left()).toContain('n')
})

test('a lost pane is made anew, and its open view follows', async () => {
  const ensured = { ok: true, data: { running: true, started: true } } as const
  const api: PageBridge = { herdrEnsureServer: async () => ensured }
  replaceOrlendApi(api)
  show({ ...PANE, terminalId: 'old' })
  openHerdrTerminal('n', PANE, 'api')
  setTerminalStreamId('n', 's')
  // Counts the tabs made. The first one becomes t2, and a second one would show as 3.
  let tabs = 1
  replaceOrlendApi({
    ...api,
    herdrCreateTab: async () => ({ ok: true, data: { tabId: `t${++tabs}`, paneId: 'p2' } }),
  })
  const press = () => recreateHerdrPane('n', { ...PANE, terminalId: 'old' })
  // Two presses at the same time must share one recreation, or the node would leave an extra tab
  // behind.
  await Promise.all([press(), press()])
  expect(tabs).toBe(2)
  // The old `terminalId` belongs to the lost pane and must not survive in the new binding.
  const anew = { ...PANE, tabId: 't2', paneId: 'p2' }
  expect(bound()).toEqual(anew)
  // The view keeps its title and takes the new binding, but the stream id 's' of the old pane is
  // dropped.
  expect(herdr$.getState().terminals['n']).toEqual({ nodeId: 'n', title: 'api', herdr: anew })
  expect(connectionStateOf('n')).toBe('connected')
})

test('the pane that was the last of its workspace gets the workspace back, or the operator chooses another one', async () => {
  const asked: unknown[][] = []
  replaceOrlendApi({
    herdrEnsureServer: async () => ({ ok: true, data: { running: true, started: false } }),
    herdrCreateTab: async () => ({ ok: false, code: 'not_found', message: 'workspace w1 not found' }),
    herdrCreateWorkspace: async (...input) => {
      asked.push(input)
      return { ok: true, data: { workspaceId: 'w2', tabId: 't2', paneId: 'p2' } }
    },
  })
  show(PANE)
  await recreateHerdrPane('n', PANE)
  // No meta is cached for the node, so there is no folder to start a workspace in. Instead of
  // asking the host, the action opens the wizard for this same node, seeded with host and session.
  expect(asked).toEqual([])
  expect(connectionStateOf('n')).toBe('failed')
  const wizardSeed = { host: 'box', session: 'night' }
  expect(herdr$.getState()).toMatchObject({ wizardOpen: true, wizardNodeId: 'n', wizardSeed })

  // An entry in error still serves, since its meta holds the last known folder and label, and
  // these are what the new workspace is made with.
  setMetaEntry('n', { status: 'error', meta: { paneId: 'p1', cwd: '/srv/shop', workspaceLabel: 'Shop' } })
  await recreateHerdrPane('n', PANE)
  expect(asked).toEqual([['box', 'night', { cwd: '/srv/shop', label: 'Shop' }]])
  // Workspace, tab and pane ids are all replaced, while host and session stay.
  expect(bound()).toEqual({ ...PANE, workspaceId: 'w2', tabId: 't2', paneId: 'p2' })
  expect(connectionStateOf('n')).toBe('connected')
})
