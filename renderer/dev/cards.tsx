/*
 * Sets up a page of sample cards with no real main process behind it. The fake bridge is put in
 * place first; then the nodes are built, the stores are filled with states that refer to them by
 * id, and the canvas is shown before the subsystems are listed and the page is rendered. Ids are
 * the link between it all, so renaming a node means renaming it in each store entry, fake answer
 * and pause list that mentions it. Calls that create, kill or open something are logged in calls,
 * which can be read from window.
 */
import '../ui/theme.css'
import { createRoot } from 'react-dom/client'
import type { CanvasNode, DevevNodeExtension, DevevFlag, HarnessId } from '../../shared/canvas/types.ts'
import type { PauseState } from '../../shared/ipc/records/factory.ts'
import type { RemoteHost } from '../../shared/ipc/records/hosts.ts'
import type { SeatState, SessionSummary } from '../../shared/ipc/records/terminal.ts'
import { replaceOrlendApi } from '../app/bridge.ts'
import { showCanvas } from '../app/document/document.ts'
import { editText } from '../app/document/setters.ts'
import { ErrorBanner } from '../app/error-banner.tsx'
import { kernel$ } from '../app/kernel.ts'
import { listSubsystems } from '../app/subsystem-parts.ts'
import { listenForPageKeys } from '../app/page-keys.ts'
import { Placed } from '../app/placed.tsx'
import { state$ } from '../app/state.ts'
import { subsystems } from '../app/subsystems.ts'
import { cacheBrowserSession } from '../browser/index.ts'
import { chatCoarse$ } from '../chat/index.ts'
import { herdr$ } from '../herdr/index.ts'
import { TooltipLayer } from '../ui/tooltip-layer.tsx'
import { applyAgentSeatStateEvent, terminal$ } from '../work/terminal/index.ts'
import { makeFakeBridge, makeFakeStation } from './fake-bridge.ts'

// Every kind of card in every state, on the real field over a fake main process. "#without chats" leaves one subsystem
// out.

const calls: unknown[][] = []
/**
 * Read once, so that ages and coming times on the cards are counted from the same moment.
 */
const now = Date.now()
/**
 * Wrapped in an object so that the setter below can swap the state and the getter still finds the
 * newest one.
 */
const pause: { state: PauseState } = {
  state: { playing: true, everPlayed: true, pausedNodes: ['paused'], pausedRegions: [] },
}
const host = (id: string, label: string, kind: RemoteHost['kind'], hermesId?: string): RemoteHost => ({
  id,
  label,
  kind,
  capabilities: ['terminal'],
  hermesId,
})

const station = makeFakeStation()
replaceOrlendApi({
  ...makeFakeBridge(station),
  factoryPauseState: async () => pause.state,
  factoryPauseSet: async (_canvas, { id = '' }, paused) => {
    // The id is taken out before it may be added again, so pausing a node twice lists it once.
    // Resuming just leaves it out; paused regions are carried over unchanged.
    const others = pause.state.pausedNodes.filter((other) => other !== id)
    pause.state = { ...pause.state, pausedNodes: paused ? [...others, id] : others }
    return { ok: true, state: pause.state }
  },
  // The ids are those the cards use: the seats and the page are on "local", the pane is on "box".
  // Only the first has a hermesId.
  hostsList: async () => ({
    ok: true,
    hosts: [host('local', 'studio', 'local', 'studio-key'), host('box', 'Box', 'remote')],
  }),
  managedTerminalModels: async (harness) => ({
    // One that was never started has no list.
    models:
      harness === 'grok'
        ? []
        : [
            { id: 'opus', label: 'Opus' },
            { id: 'sonnet', label: 'Sonnet', efforts: ['low', 'high'] },
          ],
    source: 'cache',
    efforts: [],
  }),
  managedTerminalProfiles: async () => ({
    profiles: [{ name: 'scout', model: 'nous/large' }],
    source: 'command',
  }),
  // Only the key used by the scout card has an identity; any other gets null.
  agentIdentity: async (key) => (key === 'scout-key' ? { key, displayName: 'Iris', hasAvatar: false } : null),
  // Answers from the live store, so a binding without a session gives undefined. At the start "dev
  // server" alone has one.
  terminalGet: async (bindingId) => terminal$.getState().sessionByBindingId[bindingId],
  // Logs the request and returns a running session without storing it; terminalGet knows it only
  // once something has put it into terminal$.
  terminalCreate: async (input) => {
    calls.push(['create', input])
    return session(input.bindingId)
  },
  // Reports success and logs the call, but leaves the session in the store.
  terminalKill: async (bindingId) => {
    calls.push(['kill', bindingId])
    return true
  },
  // Asking for the pane fails, so the good state on its card comes from what is put into herdr$
  // further down.
  herdrGetMeta: async () => ({ ok: false, code: 'not_found', message: 'pane p1 not found' }),
  // The request is logged before it is refused, so both the call and the page's handling of a
  // failure can be observed.
  herdrKillTab: async (_host, _session, tabId) => {
    calls.push(['kill tab', tabId])
    return { ok: false, code: 'failed', message: 'its tab is busy' }
  },
})

/**
 * A declaration rather than a constant, so it is available throughout the module. Its epoch is the
 * same "ep" that the seat events carry.
 */
function session(bindingId: string): SessionSummary {
  const times = { createdAt: now, detached: false, cwd: '/work', epoch: 'ep' }
  return { bindingId, hostId: 'local', status: 'running', ...times }
}

type Place = readonly [column: number, row: number]
/**
 * Turns a grid cell into a rectangle: [1, 2] gives x 324 and y 340. At the usual size this leaves
 * 40 between columns and 32 between rows.
 */
const at = ([column, row]: Place, width = 260, height = 110) => ({
  x: 24 + column * 300,
  y: 56 + row * 142,
  width,
  height,
})
const text = (
  id: string,
  place: Place,
  value: string,
  devev?: DevevNodeExtension,
  color?: string,
): CanvasNode => ({ id, type: 'text', ...at(place), text: value, ...(devev && { devev }), color })

/**
 * Not just a builder: it also reports the seat's state to the terminal module, so calling it
 * changes shared state. The id serves as node id, binding id and text at once.
 */
function seat(
  id: string,
  place: Place,
  state: SeatState | undefined,
  { age = 0, harness = 'claude' as HarnessId, flags = [] as DevevFlag[] } = {},
): CanvasNode {
  const event = { bindingId: id, epoch: 'ep', reason: 'asks to run the migration', harness } as const
  // Without a state no event is sent. The "paused" card is such a case and is known as paused
  // through the pause list of the fake bridge. The age moves the event into the past.
  if (state) applyAgentSeatStateEvent({ ...event, state, confidence: 'high', at: now - age })
  return text(id, place, id, {
    entity: { kind: 'agent', name: `local:${harness}` },
    host: 'local',
    terminal: { bindingId: id, harness, launch: { kind: 'harness', argv: [harness] } },
    ...(flags.length > 0 && { flags }),
  })
}

/** A plain terminal can have a seat too: somebody started an agent in it. */
applyAgentSeatStateEvent({
  bindingId: 'shell',
  epoch: 'ep',
  state: 'attention',
  reason: 'asks for a password',
  confidence: 'low',
  at: now,
})

/**
 * Without argv the launch is undefined, as for "shell"; "dev server" gets a command.
 */
const terminal = (id: string, place: Place, argv?: readonly string[]) =>
  text(id, place, id, {
    entity: { kind: 'terminal' },
    terminal: { bindingId: id, label: id, launch: argv && { kind: 'command', argv } },
  })

const NOTE = `# Why totals drift
Rounding happens **per line**, tax per basket. See the [spreadsheet](https://example.com/totals) and \`cart.ts\`.

- two failing orders
- *one* open question
`

/**
 * The region spans columns 0 to 4 and rows 0 to 3, while "unknown" in row 4 reaches out below it.
 * Cards in column 4 set their own y after spreading the cell, since the later key wins; their
 * heights leave gaps of 20, as from the note's end at 208 to the file at 228.
 */
const nodes: CanvasNode[] = [
  {
    id: 'region',
    type: 'group',
    x: 0,
    y: 0,
    width: 1530,
    height: 630,
    label: 'Checkout rewrite',
    color: '5',
    devev: {
      region: { hold: true, instruction: 'Keep the build green', defaults: { paths: { local: '/work' } } },
    },
  },
  seat('working', [0, 0], 'working'),
  seat('attention', [1, 0], 'attention', { harness: 'codex' }),
  seat('idle', [2, 0], 'idle', { harness: 'grok' }),
  seat('blocker', [3, 0], 'idle', { flags: ['blocker'] }),
  seat('parked', [0, 1], 'idle', { flags: ['parked'], harness: 'hermes' }),
  seat('stalled', [1, 1], 'idle', { age: 2 * 86_400_000 }),
  seat('gone', [2, 1], 'gone'),
  seat('paused', [3, 1], undefined),
  text('scout', [0, 2], 'scout', { entity: { kind: 'agent', name: 'scout-key' }, workRole: 'reviewer' }, '3'),
  text('watch', [1, 2], 'CI turns red', { entity: { kind: 'watcher' } }),
  text('timer', [2, 2], 'Hourly sweep', { entity: { kind: 'timer' }, timer: { everyMinutes: 60 } }),
  terminal('dev server', [3, 2], ['npm', 'run', 'dev']),
  text('queue', [0, 3], 'build queue\nport totals', {
    entity: { kind: 'task' },
    tasks: {
      items: ['submitted', 'submitted', 'working', 'input-required'].map((state, index) => ({
        id: `t${index}`,
        state: state as 'submitted',
        history: [],
      })),
    },
  }),
  text('inbox', [1, 3], '0 pending', { entity: { kind: 'requests' }, requests: { items: [] } }),
  text('pane', [2, 3], 'herdr pane', {
    entity: { kind: 'herdr' },
    herdr: { host: 'box', paneId: 'p1', tabId: 't1', terminalId: 'x' },
  }),
  terminal('shell', [3, 3]),
  // Another program may write kinds of its own.
  text('unknown', [4, 4], 'of another program', { entity: { kind: 'constructor' } }),
  { id: 'note', type: 'text', ...at([4, 0], 270, 184), y: 24, text: NOTE },
  { id: 'file', type: 'file', ...at([4, 0]), y: 228, file: 'docs/checkout/totals.md', subpath: '#rounding' },
  { id: 'link', type: 'link', ...at([4, 0]), y: 358, url: 'https://example.com/orders/failing?day=1' },
  {
    id: 'page',
    type: 'link',
    ...at([4, 0]),
    y: 488,
    url: 'https://shop.test/cart',
    devev: { entity: { kind: 'page' }, host: 'local', browser: { profile: 'personal' } },
  },
]

// Watchers, coming fires and armed regions are keyed by node id. The watcher fired five minutes
// ago and the timer is due in 34. Each held-up entry names the node it belongs to: the scout's
// question points to "inbox", the dialog to the seat "attention".
kernel$.setState({
  watchers: { watch: { status: 'pending', detail: 'main has 2 failing checks', lastFiredAt: now - 300_000 } },
  nextFire: { timer: now + 34 * 60_000 },
  armed: { region: true },
  heldUp: [
    {
      id: 'question',
      kind: 'asks',
      canvasName: 'factory',
      nodeId: 'inbox',
      agentId: 'scout',
      who: 'scout',
      what: 'asks: Which of the two schemas is right?',
      todo: 'Answer it.',
    },
    {
      id: 'dialog',
      kind: 'asks',
      canvasName: 'factory',
      nodeId: 'attention',
      agentId: 'attention',
      who: 'attention',
      what: 'asks something on its screen',
      todo: 'Answer in its terminal.',
    },
  ],
})
// Keyed by the agent's name from the scout card, not by its node id.
chatCoarse$.setState({ 'scout-key': { status: 'live', turnBusy: true, hasBusyTools: false } })
terminal$.setState({ sessionByBindingId: { 'dev server': session('dev server') } })
// The outer key is the node id "pane"; the pane's own id "p1" stands inside and matches the
// binding on the node.
herdr$.setState({ metaByNodeId: { pane: { status: 'ok', meta: { paneId: 'p1', agentStatus: 'blocked' } } } })
// Compares the entry by identity, so other changes in this store log nothing.
herdr$.subscribe(({ terminals }, before) => {
  if (terminals['pane'] !== before.terminals['pane']) calls.push(['open', 'pane'])
})
const ref = 'orlend://canvas/factory?node=page'
/**
 * Host, address and profile repeat those of the "page" node, so the cached session fits that card.
 */
const page = { ref, nodeId: 'page', hostId: 'local', url: 'https://shop.test/cart', profile: 'personal' }
cacheBrowserSession({ sessionId: 's', state: 'ready', attached: true, title: 'Cart', ...page })

// The fake station and the page are given the same nodes; a change to one call must be made in the
// other.
station.canvases.set('factory', { doc: { nodes, edges: [] }, revision: 1 })
showCanvas({ name: 'factory', doc: { nodes, edges: [] }, revision: 'r1', workRevision: '0', actorRefs: [] })
Object.assign(window, { state$, kernel$, calls, editText })
// The browser writes the space in the hash as %20, hence the decoding. The name must match
// exactly; with any other hash every subsystem stays.
listSubsystems(subsystems.filter(({ name }) => decodeURI(location.hash) !== `#without ${name}`))
listenForPageKeys()

// Comes last, so the first render already finds the canvas and the filled stores.
createRoot(document.getElementById('root')!).render(
  <main style={{ position: 'relative', height: '100%' }}>
    <ErrorBanner />
    <Placed at="field" />
    <TooltipLayer />
  </main>,
)
