/*
 * Runs the real wizard, rows, cache and stores against a bridge with fixed answers, and checks
 * what the store shows and which nodes end up in the document. Most tests open the wizard with a
 * seed, pick rows by their labels as an operator would, and replace single calls of the bridge to
 * make them fail or hang. The stores and the browse cache belong to their modules and outlive a
 * test, so the order of opening, replacing and picking matters. The pick guard is tested apart,
 * with times passed in by hand.
 */
import { beforeEach, expect, test } from 'vitest'
import type { HerdrMirrorEvent, HerdrOpResult } from '../../../shared/ipc/records/herdr.ts'
import { replaceOrlendApi } from '../../app/bridge.ts'
import type { PageBridge } from '../../app/bridge.ts'
import { state$ } from '../../app/state.ts'
import { herdr$ } from '../herdr-store.ts'
import type { HerdrState } from '../herdr-store.ts'
import { closeHerdrWizard, openHerdrWizard, openHerdrWizardFor } from '../pane-views.ts'
import { invalidateHerdrBrowse } from './browse-cache.ts'
import { NO_PICK, pickFromClick, pickFromPointer } from './pick-guard.ts'
import { wizardRows } from './rows.ts'
import { createHere, overrideRegion, startWizard, wizard$ } from './wizard.ts'

const done = <Data>(data: Data): HerdrOpResult<Data> => ({ ok: true, data })
/**
 * Tests that use this refusal expect the fallback wording of the code that asked.
 */
const refused = { ok: false, code: 'failed', message: '' } as const

/**
 * Holds the listener last handed to the bridge, so that a test can send an event as the host
 * would.
 */
let tellChange: (event: HerdrMirrorEvent) => void = () => undefined

const host: PageBridge = {
  herdrHosts: async () => [{ id: 'box', label: 'Box' }],
  herdrEnsureServer: async () => done({ running: true, started: false } as const),
  herdrListSessions: async () =>
    done([
      { name: 'default', default: true },
      { name: 'night', running: true },
    ]),
  herdrListWorkspaces: async () => done([{ workspaceId: 'w1', label: 'Shop', paneCount: 2 }]),
  herdrListTabs: async () => done([{ tabId: 't1', label: 'API' }, { tabId: 't2' }]),
  herdrListPanes: async () =>
    done([
      { paneId: 'p1', tabId: 't1', agent: 'claude', cwd: '/Work', agentStatus: 'idle' },
      { paneId: 'p2', tabId: 't2' },
    ]),
  // A new workspace comes without a pane and a new tab with one, which covers both ways on: to the
  // next step, or straight to the canvas.
  herdrCreateWorkspace: async () => done({ workspaceId: 'w2' }),
  herdrCreateTab: async () => done({ tabId: 't3', paneId: 'p3' }),
  herdrCreatePane: async () => done({ paneId: 'p4' }),
  onHerdrMirrorEvent: (listener) => {
    tellChange = listener
    return () => undefined
  },
}

beforeEach(() => {
  replaceOrlendApi(host)
  // Without this, lists from an earlier test would show at once and hide a loading state or a
  // failure.
  invalidateHerdrBrowse()
  state$.setState({ doc: { nodes: [], edges: [] } })
})

/**
 * Picks return nothing to wait for. A timer runs after the promise callbacks that are already due,
 * which is enough while the bridge answers at once.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 0))

async function open(wizardSeed: HerdrState['wizardSeed'] = null): Promise<void> {
  openHerdrWizard({ x: 30, y: 40 })
  // The seed has to be in place before startWizard, which reads it once at its beginning.
  herdr$.setState({ wizardSeed })
  await startWizard()
}

const labels = (filter = '') => wizardRows(wizard$.getState(), filter).map(({ label }) => label)

async function pick(...names: readonly string[]): Promise<void> {
  for (const name of names) {
    // The rows are built anew for each name, since the pick before has changed the step. A label
    // that is not there makes the test throw.
    wizardRows(wizard$.getState(), '')
      .find(({ label }) => label === name)!
      .pick()
    await settled()
  }
}

const placed = () => state$.getState().doc.nodes.map(({ devev }) => devev?.herdr)

test('a pane is found step by step, and stands where the wizard was opened', async () => {
  await open()
  await pick('Box')
  // The host lists a session named default as well, yet it is offered once.
  expect(labels()).toEqual(['default', 'night'])
  await pick('night', 'Shop')
  expect(labels('api')).toEqual(['API'])
  await pick('API')
  // The label has no such text: the pane is found by its cwd, whatever the case. Pane p2 is left
  // out because it belongs to t2.
  expect(labels('WORK')).toEqual(['claude · p1'])
  await pick('claude · p1')
  expect(state$.getState().doc.nodes).toMatchObject([{ x: 30, y: 40, text: 'claude · p1' }])
  // The binding's label is the agent alone, while the node's text is the full title of the row. A
  // new node is detached on deletion.
  expect(placed()).toEqual([
    {
      host: 'box',
      session: 'night',
      workspaceId: 'w1',
      tabId: 't1',
      paneId: 'p1',
      label: 'claude',
      onDelete: 'detach',
    },
  ])
  expect(herdr$.getState()).toMatchObject({ wizardOpen: false, toast: 'Attached herdr · box · p1' })
})

test('a node whose pane is lost gets the pane that is picked for it', async () => {
  const herdr = { host: 'box', workspaceId: 'w0', paneId: 'p0', onDelete: 'kill-pane' } as const
  const lost = { id: 'n', type: 'text', x: 0, y: 0, width: 1, height: 1, text: 'p0' } as const
  state$.setState({ doc: { nodes: [{ ...lost, devev: { entity: { kind: 'herdr' }, herdr } }], edges: [] } })
  openHerdrWizardFor('n', herdr)
  await startWizard()
  // Host and default session are known from the lost pane, so the choice begins at the workspace.
  expect(wizard$.getState().step).toBe('workspace')
  await pick('Shop', 'API', 'claude · p1')
  const found = { session: null, workspaceId: 'w1', tabId: 't1', paneId: 'p1', label: 'claude' }
  // The ids are those of the new pane, but what happens on deletion is kept from the old binding.
  expect(placed()).toEqual([{ host: 'box', ...found, onDelete: 'kill-pane' }])
  // Nobody had named it.
  expect(state$.getState().doc.nodes).toMatchObject([{ text: 'box · p1' }])
  expect(herdr$.getState().wizardOpen).toBe(false)
})

// Each case gives a name, the seed, the bridge calls to replace, and the part of the state to
// expect. Arrays have to match in length too, so the single pane in the case of everything shows
// that p2 was filtered out.
test.each<[string, HerdrState['wizardSeed'], PageBridge, object]>([
  ['a host alone', { host: 'box' }, {}, { step: 'session', hostId: 'box', seedApplied: true, error: '' }],
  ['the default session', { host: 'box', session: null }, {}, { step: 'workspace', session: null }],
  [
    'everything',
    { host: 'box', session: null, workspaceId: 'w1', tabId: 't1' },
    {},
    { step: 'pane', panes: [{ paneId: 'p1' }] },
  ],
  [
    'a workspace that is gone',
    { host: 'box', session: null, workspaceId: 'w9' },
    {},
    { step: 'workspace', workspaceId: '', error: 'region workspace missing on host: w9' },
  ],
  [
    'a host that does not answer',
    { host: 'box' },
    { herdrEnsureServer: async () => refused },
    { step: 'host', seedApplied: false, error: 'region host unavailable: box' },
  ],
  [
    'a host that cannot list its spaces',
    { host: 'box', session: null },
    { herdrListWorkspaces: async () => refused },
    { step: 'workspace', error: 'list workspaces failed' },
  ],
])('a region names %s', async (_name, seed, api, reached) => {
  replaceOrlendApi({ ...host, ...api })
  await open(seed)
  expect(wizard$.getState()).toMatchObject({ loading: false, ...reached })
  overrideRegion()
  expect(wizard$.getState()).toMatchObject({ step: 'host', hostId: '', seedApplied: false, error: '' })
  // The hosts outlast the override and are offered without being asked for again.
  expect(labels()).toEqual(['Box'])
})

test('a step without a list leads back; one that was seen a moment ago shows at once', async () => {
  await open()
  await pick('Box')
  replaceOrlendApi({ ...host, herdrListWorkspaces: async () => refused })
  await pick('default')
  // Nothing was cached for these workspaces, so the wizard returns to the step it came from and
  // tells why.
  expect(wizard$.getState()).toMatchObject({ step: 'session', error: 'herdr list workspaces failed' })

  // The sessions of box are in the cache from the first opening. The answer is held open, so the
  // rows seen before it can only be the cached ones.
  await open()
  const { promise, resolve } =
    Promise.withResolvers<Awaited<ReturnType<typeof host.herdrListSessions & {}>>>()
  replaceOrlendApi({ ...host, herdrListSessions: () => promise })
  await pick('Box')
  expect(labels()).toEqual(['default', 'night'])
  resolve(done([{ name: 'day' }]))
  await settled()
  // The fresh answer replaces the cached rows: night is gone and day has come.
  expect(labels()).toEqual(['default', 'day'])

  await open()
  // A change on the host drops its cached lists, so with an answer that never comes the step stays
  // empty and loading.
  tellChange({ hostId: 'box', kind: 'change', fresh: true })
  replaceOrlendApi({ ...host, herdrListSessions: () => new Promise(() => undefined) })
  await pick('Box')
  expect(wizard$.getState()).toMatchObject({ loading: true, sessions: [] })
})

test('what is missing is made, and what was made goes on the canvas', async () => {
  await open({ host: 'box', session: null })
  await createHere({ cwd: ' ', label: 'New' })
  // The cwd is trimmed first, so blanks count as none and the bridge is not asked.
  expect(wizard$.getState().error).toBe('cwd required to create workspace')
  await createHere({ cwd: '/work', label: 'New' })
  await settled()
  expect(wizard$.getState()).toMatchObject({ step: 'tab', workspaceId: 'w2', error: '' })
  await createHere({ cwd: '', label: '' })
  // The answer for the tab names a pane, so it is placed without a pane step.
  expect(placed()).toMatchObject([{ workspaceId: 'w2', tabId: 't3', paneId: 'p3' }])
})

test('nothing comes of a wizard that was closed', async () => {
  const { promise, resolve } = Promise.withResolvers<HerdrOpResult<{ paneId: string }>>()
  replaceOrlendApi({ ...host, herdrCreatePane: () => promise })
  await open({ host: 'box', session: null, workspaceId: 'w1', tabId: 't1' })
  // Not awaited: the request has to be under way while the wizard is closed and opened again.
  const creating = createHere({ cwd: '', label: '' })
  closeHerdrWizard()
  await open()
  resolve(done({ paneId: 'p4' }))
  await creating
  // The late answer belongs to the first opening, so it neither places a node nor touches the
  // state of the second.
  expect(placed()).toEqual([])
  expect(wizard$.getState()).toMatchObject({ step: 'host', error: '', creating: false })
})

test('one press runs a row once, and a key runs it too', () => {
  const press = pickFromPointer(NO_PICK, 'a', 1000)
  expect(press.run).toBe(true)
  // The click comes 100 ms after the press and is taken for its other half.
  expect(pickFromClick(press.state, 'a', 1100).run).toBe(false)
  expect(pickFromPointer(press.state, 'a', 1600).run).toBe(false)
  // The window of 700 ms holds for one row: another key may run 600 ms later.
  expect(pickFromPointer(press.state, 'b', 1600).run).toBe(true)
  const key = pickFromClick(NO_PICK, 'a', 1000)
  expect(key.run).toBe(true)
  expect(pickFromClick(key.state, 'a', 1600).run).toBe(false)
  // The window ends at exactly 700 ms, so 1700 is the first time at which the same row runs again.
  expect(pickFromClick(key.state, 'a', 1700).run).toBe(true)
})
