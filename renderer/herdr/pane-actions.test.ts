import { beforeEach, expect, test } from 'vitest'
import type { CanvasNode, DevevHerdr } from '../../shared/canvas/types.ts'
import { replaceOrlendApi } from '../app/bridge.ts'
import type { PageBridge } from '../app/bridge.ts'
import { state$ } from '../app/state.ts'
import { connectionStateOf, herdr$ } from './herdr-store.ts'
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
  herdrKillTab: async () => ({ ok: false, code: 'failed', message: '' }),
}

beforeEach(() => {
  killed = []
})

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
  expect(state$.getState().doc.edges).toHaveLength(nodes.length - 1)
  expect(await handleHerdrNodeDelete('note')).toBe(false)
})

test('a refused kill keeps the card and says why', async () => {
  replaceOrlendApi(refuses)
  show(PANE)
  await killHerdrPane('n', { host: 'box' })
  expect(toast()).toBe('Kill unavailable — pane id missing')
  openHerdrTerminal('n', PANE, 'api')
  await killHerdrPane('n', PANE)
  expect(toast()).toBe('the pane is busy')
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
  await recreateHerdrPane('n', PANE)
  expect(toast()).toBe('recreate needs a workspace — open attach wizard to create a new pane')
  expect(connectionStateOf('n')).toBe('failed')

  openHerdrTerminal('n', PANE, 'api')
  setTerminalStreamId('n', 's')
  let tabs = 1
  replaceOrlendApi({
    ...api,
    herdrCreateTab: async () => ({ ok: true, data: { tabId: `t${++tabs}`, paneId: 'p2' } }),
  })
  const press = () => recreateHerdrPane('n', { ...PANE, terminalId: 'old' })
  await Promise.all([press(), press()])
  expect(tabs).toBe(2)
  const anew = { ...PANE, tabId: 't2', paneId: 'p2' }
  expect(bound()).toEqual(anew)
  expect(herdr$.getState().terminals['n']).toEqual({ nodeId: 'n', title: 'api', herdr: anew })
  expect(connectionStateOf('n')).toBe('connected')
})
