/*
 * Holds the state of the attach wizard and moves it from host to pane. An opening begins with
 * startWizard, which resets the store and follows the region's defaults; after that the picks run
 * through one shared loader that shows a step and fills in its list. Creating something either
 * goes on to the next step or ends, like picking a pane, by placing it on the canvas. Answers may
 * arrive late or out of order, so asynchronous work notes the number of its opening, and list
 * loads a load number too, and compares them before it writes to the store.
 */
import { createStore } from 'zustand/vanilla'
import type { DevevHerdr } from '../../../shared/canvas/types.ts'
import type { HerdrPaneRow, HerdrOpResult, HerdrSession } from '../../../shared/ipc/records/herdr.ts'
import { messageOf } from '../../../shared/message-of.ts'
import { getOrlendApi } from '../../app/bridge.ts'
import type { PageBridge } from '../../app/bridge.ts'
import { addNode } from '../../app/document/document.ts'
import { nodeById } from '../../app/document/edit.ts'
import { makeHerdrNode } from '../../app/document/factories.ts'
import { state$ } from '../../app/state.ts'
import { herdr$, setHerdrToast } from '../herdr-store.ts'
import { bindHerdrNode } from '../pane-actions.ts'
import { closeHerdrWizard, isHerdrWizardEpochCurrent } from '../pane-views.ts'
import { bootstrapHerdrWizard, emptyResult, panesOfTab } from './bootstrap.ts'
import type { HerdrWizardSnapshot, WizardStep } from './bootstrap.ts'
import {
  askHerdrBrowse,
  invalidateHerdrBrowse,
  peekHerdrBrowse,
  subscribeHerdrBrowseInvalidation,
} from './browse-cache.ts'
import type { BrowseKey } from './browse-cache.ts'

/**
 * Loading speaks of the list at the present step, creating of a request to make something; the two
 * can be true at once.
 */
interface WizardState extends HerdrWizardSnapshot {
  readonly loading: boolean
  readonly creating: boolean
  readonly filter: string
}

export const wizard$ = createStore<WizardState>()(() => ({
  ...emptyResult([]),
  loading: false,
  creating: false,
  filter: '',
}))

const NO_API = 'herdr API unavailable'

/** The opening of the wizard to which everything belongs that is asked for now. */
let epoch = 0
/** Rises with every list that is loaded: the answer for an earlier step comes too late. */
let loads = 0

const isCurrent = (own: number) => isHerdrWizardEpochCurrent(own)

/** Runs once for each opening. */
export async function startWizard(): Promise<void> {
  subscribeHerdrBrowseInvalidation()
  const { wizardEpoch, wizardSeed } = herdr$.getState()
  epoch = wizardEpoch
  // Both numbers are taken before the first await, while they still describe this call.
  const [own, ownLoad] = [epoch, ++loads]
  // If the operator has picked a host meanwhile, this default is dropped.
  const isWanted = () => isCurrent(own) && ownLoad === loads
  const api = getOrlendApi()
  // The hosts of the last time stay until the new ones are there.
  wizard$.setState((last) => ({ ...emptyResult(last.hosts), loading: true, creating: false, filter: '' }))
  if (!api?.herdrHosts) return wizard$.setState({ error: NO_API, loading: false })
  try {
    const snapshot = await bootstrapHerdrWizard(api as Required<PageBridge>, wizardSeed)
    // The snapshot carries no filter, so what was typed during the wait stays.
    if (isWanted()) wizard$.setState({ ...snapshot, loading: false })
  } catch (cause) {
    if (isWanted()) wizard$.setState({ error: messageOf(cause), loading: false })
  }
}

/** The operator chooses everything, whatever the region offers. */
export function overrideRegion(): void {
  // A default or a list that is still on its way becomes outdated by this. Otherwise its answer
  // would overwrite the fresh start.
  loads++
  herdr$.setState({ wizardSeed: null })
  wizard$.setState(({ hosts }) => ({ ...emptyResult(hosts), filter: '', loading: false }))
}

export const setFilter = (filter: string): void => wizard$.setState({ filter })

export function pickHost(hostId: string): void {
  const api = getOrlendApi()
  ensureServer(hostId, null)
  const key = { list: 'sessions', hostId, session: null } as const
  // Undefined when the bridge lacks the call; askHerdrBrowse turns that into an error, which goTo
  // shows.
  const ask = api?.herdrListSessions && (() => api.herdrListSessions!(hostId))
  void goTo('session', { hostId }, key, ask, (sessions) => ({ sessions }))
}

export function pickSession(session: HerdrSession): void {
  const api = getOrlendApi()
  // Each pick reads the earlier choices from the store, so the picks only make sense in the order
  // of the steps.
  const { hostId } = wizard$.getState()
  ensureServer(hostId, session)
  const key = { list: 'workspaces', hostId, session } as const
  const ask = api?.herdrListWorkspaces && (() => api.herdrListWorkspaces!(hostId, session))
  void goTo('workspace', { session }, key, ask, (workspaces) => ({ workspaces }))
}

export function pickWorkspace(workspaceId: string): void {
  const api = getOrlendApi()
  const { hostId, session } = wizard$.getState()
  const key = { list: 'tabs', hostId, session, parentId: workspaceId } as const
  const ask = api?.herdrListTabs && (() => api.herdrListTabs!(hostId, session, workspaceId))
  void goTo('tab', { workspaceId }, key, ask, (tabs) => ({ tabs }))
}

export function pickTab(tabId: string): void {
  const api = getOrlendApi()
  const { hostId, session, workspaceId } = wizard$.getState()
  // The key names the workspace and not the tab: the cached list is that of the whole workspace,
  // its tabs share it, and panesOfTab narrows it only for display.
  const key = { list: 'panes', hostId, session, parentId: workspaceId } as const
  const ask = api?.herdrListPanes && (() => api.herdrListPanes!(hostId, session, workspaceId))
  void goTo('pane', { tabId }, key, ask, (panes) => ({ panes: panesOfTab(panes, tabId) }))
}

/** Lists can be had without it, so nobody waits for the answer. */
function ensureServer(hostId: string, session: HerdrSession): void {
  // A refusal is ignored as well as a rejection; if the server is really needed, the list request
  // that follows reports the trouble. The catch keeps a rejection from going unhandled.
  void getOrlendApi()
    ?.herdrEnsureServer?.(hostId, session)
    .catch(() => undefined)
}

/** Shows the next step at once, with what was listed there last, and goes back when it has nothing to show. */
async function goTo<Row>(
  step: WizardStep,
  choice: Partial<HerdrWizardSnapshot>,
  key: BrowseKey,
  ask: (() => Promise<HerdrOpResult<readonly Row[]>>) | undefined,
  show: (rows: readonly Row[]) => Partial<HerdrWizardSnapshot>,
): Promise<void> {
  // Each call takes a new load number. If picking a host takes number 2 and an override raises it
  // to 3, the sessions that arrive for 2 are no longer shown.
  const [ownEpoch, ownLoad] = [epoch, ++loads]
  const before = wizard$.getState().step
  const cached = peekHerdrBrowse<Row>(key)
  // Without a cached list the rows are set to none, so a list from an earlier walk cannot show
  // under the new choice.
  wizard$.setState({ step, error: '', filter: '', ...choice, ...show(cached ?? []), loading: !cached })
  let news: Partial<WizardState> = {}
  try {
    // The host is asked even when the cache had rows, since those may be up to a minute old.
    news = show(await askHerdrBrowse(key, ask))
  } catch (cause) {
    // With cached rows on show a failure is passed over and they stay. Only a step with nothing to
    // show is left again.
    if (!cached) news = { step: before, error: messageOf(cause) }
  }
  // An outdated answer is dropped here, yet it is already in the browse cache and can serve a
  // later visit.
  if (isCurrent(ownEpoch) && ownLoad === loads) wizard$.setState({ ...news, loading: false })
}

export function pickPane(pane: HerdrPaneRow, title: string): void {
  const { workspaceId, tabId } = wizard$.getState()
  // The pane's own ids go first, because the list may hold panes of other tabs. The wizard's
  // choices fill in for a host that does not tell them.
  place(
    {
      workspaceId: pane.workspaceId || workspaceId,
      tabId: pane.tabId || tabId,
      paneId: pane.paneId,
      terminalId: pane.terminalId,
      label: pane.agent || pane.label,
    },
    title,
  )
}

interface NewThing {
  readonly cwd: string
  readonly label: string
}

/** Makes what is missing at the present step. A new pane is put on the canvas at once. */
export async function createHere({ cwd, label }: NewThing): Promise<void> {
  const own = epoch
  // A second submit while the first is under way would make the thing twice.
  if (!isCurrent(own) || wizard$.getState().creating) return
  wizard$.setState({ creating: true, error: '' })
  try {
    const next = await create({ cwd: cwd.trim(), label: label.trim() })
    // The follow-up is a function so that this check can come between the answer and its effect.
    // The thing exists on the host by then, but a later opening is not moved by it.
    if (isCurrent(own)) next()
  } catch (cause) {
    if (isCurrent(own)) wizard$.setState({ error: messageOf(cause) })
  } finally {
    // A later opening has reset this flag and may be creating something itself, so an old request
    // must not clear it.
    if (isCurrent(own)) wizard$.setState({ creating: false })
  }
}

/** Answers what to do with the new thing. Throws what the operator has to know. */
async function create({ cwd, label }: NewThing): Promise<() => void> {
  const api = getOrlendApi()
  // Read before the request is sent, so the ids are those of the step at which the operator asked.
  const { step, hostId, session, workspaceId, tabId, panes } = wizard$.getState()
  const named = label ? { label } : {}
  // Asks for all three calls whichever step it is, so the requests below need no checks of their
  // own.
  if (!api?.herdrCreateWorkspace || !api.herdrCreateTab || !api.herdrCreatePane) throw new Error(NO_API)

  if (step === 'workspace') {
    if (!cwd) throw new Error('cwd required to create workspace')
    const answer = await api.herdrCreateWorkspace(hostId, session, { cwd, ...named })
    const made = madeOf(answer, 'create workspace failed')
    // A host that opens a first pane along with the workspace spares the operator the remaining
    // steps.
    if (made.paneId) return () => place({ ...made, ...named })
    return () => goOnWith(made.workspaceId, pickWorkspace)
  }
  if (step === 'tab') {
    if (!workspaceId.trim()) throw new Error('workspace required to create tab — pick a space first')
    const answer = await api.herdrCreateTab(hostId, session, { workspaceId, ...named })
    const made = madeOf(answer, 'create tab failed')
    // The chosen workspace is put last and wins over one in the answer.
    if (made.paneId) return () => place({ ...made, workspaceId })
    return () => goOnWith(made.tabId, pickTab)
  }
  // A pane is made by splitting another, here the first in the list, so an empty or unloaded list
  // leaves nothing to start from.
  const [beside] = panes
  if (!beside) throw new Error('no pane to split from — wait for the list or pick a tab with panes')
  const answer = await api.herdrCreatePane(hostId, session, {
    paneId: beside.paneId,
    direction: 'right',
    ...(cwd && { cwd }),
  })
  const made = madeOf(answer, 'create pane failed')
  // Ids that the answer leaves out are taken from the choices made on the way here.
  return () => place({ ...made, workspaceId: made.workspaceId || workspaceId, tabId: made.tabId || tabId })
}

function madeOf<Data>(answer: HerdrOpResult<Data>, failure: string): Data {
  // Success without data counts as a failure too. The host's own message is preferred and the
  // given text stands in when there is none.
  if (!answer.ok || !answer.data) throw new Error((!answer.ok && answer.message) || failure)
  return answer.data
}

function goOnWith(id: string | undefined, pick: (id: string) => void): void {
  // The cached lists of this host were made before the new thing and would not show it. They go
  // before the pick, which looks into the cache first.
  invalidateHerdrBrowse(wizard$.getState().hostId)
  // Without an id there is nothing to go on with, and the wizard stays at its step.
  if (id) pick(id)
}

/** Puts a node for the pane on the canvas, or gives it to the node that waits for one, and the wizard is done. */
function place(pane: Omit<DevevHerdr, 'host' | 'session'>, title?: string): void {
  if (!isCurrent(epoch)) return
  const { hostId: host, session } = wizard$.getState()
  const { wizardNodeId, wizardAnchor } = herdr$.getState()
  // The waiting node may have been deleted while the wizard was open. Then nothing is found, and
  // the pane gets a new node instead.
  const waiting = wizardNodeId === null ? undefined : nodeById(state$.getState().doc, wizardNodeId)
  const { onDelete = 'detach' } = waiting?.devev?.herdr ?? {}
  // Fields without a value are left out rather than stored as undefined or empty.
  const present = Object.entries(pane).filter(([, value]) => value)
  // The order decides: onDelete comes last, so a node that was set to kill its pane keeps that
  // with the new one.
  const binding: DevevHerdr = { host, session, ...Object.fromEntries(present), onDelete }
  if (waiting) {
    bindHerdrNode(waiting.id, binding)
    return closeHerdrWizard()
  }
  const { x, y } = wizardAnchor
  const node = makeHerdrNode(x, y, binding, title)
  addNode(node, { edit: false })
  // A Remote takes no new nodes, and says so itself.
  const isThere = nodeById(state$.getState().doc, node.id) !== undefined
  // The toast needs proof that the node is in the document; the wizard closes either way.
  if (isThere) setHerdrToast(`Attached herdr · ${host} · ${pane.paneId}`)
  closeHerdrWizard()
}
