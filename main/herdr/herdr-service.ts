/*
 * Answers the page's questions about herdr and carries out its changes, on any host that is known
 * to have herdr. A read takes the rows of a fresh mirror where there is one and otherwise runs a
 * command; both then pass through the same parser. Commands go through one gate that refuses them
 * once the service is ending and tracks them, so that shutdown can wait for those still running.
 * Expected failures come back as results with a code and a message, not as exceptions. Starting a
 * server is shared among callers who want the same server at the same time.
 */
import type {
  HerdrCreated,
  HerdrHost,
  HerdrPaneMeta,
  HerdrPaneRow,
  HerdrOpResult,
  HerdrSession,
  HerdrSessionRow,
  HerdrTabRow,
  HerdrWorkspaceRow,
} from '../../shared/ipc/records/herdr.ts'
import { parseJson } from '../process/index.ts'
import { drainOnce } from './drain-once.ts'
import { mapCliFailure, parseCliEnvelope, refusedEnvelope, serverRunning } from './envelopes.ts'
import { captureServerRoute, isKnownHerdrHost, listHerdrHosts, unknownHerdrHost } from './known-hosts.ts'
import {
  parseCreateIds,
  parsePaneGet,
  parsePaneList,
  parseProcessInfo,
  parseSessionList,
  parseTabList,
  parseWorkspaceList,
} from './lists.ts'
import type { HerdrMirror } from './mirror.ts'
import { Operations } from './operations.ts'
import { herdrComponentReceipt, validateHerdrShutdownTimeout } from './receipts.ts'
import { rowOf, textOf } from './rows.ts'
import type {
  HerdrCliResult,
  HerdrComponent,
  HerdrRunner,
  HerdrServerRoute,
  HerdrServerStarter,
} from './types.ts'

const STATUS_TIMEOUT_MS = 8000
const SESSIONS_TIMEOUT_MS = 10_000
const DETAIL_TIMEOUT_MS = 6000
const PREVIEW_CHARS = 160
const SHOWN_PROCESSES = 3

type Ensured = HerdrOpResult<{ readonly running: true; readonly started: boolean }>

interface Collaborators {
  readonly run: HerdrRunner
  readonly startServer: HerdrServerStarter
  readonly mirrorFor: (hostId: string) => HerdrMirror | undefined
  readonly shutdownDrainTimeoutMs?: number
}

/**
 * What the page can ask of herdr. The lists of a default session come from its mirror, as long as that is fresh; all
 * else is a run of the command line.
 */
export class HerdrService implements HerdrComponent {
  readonly #with: Collaborators
  readonly #drainTimeoutMs: number
  /**
   * Holds the commands and server starts in progress, which are what the drain waits for.
   */
  readonly #operations = new Operations()
  /** By the way to the server, for as long as it takes. */
  readonly #ensuring = new Map<string, Promise<Ensured>>()
  /**
   * Goes from false to true once and is never set back. Commands, mirrors and server starts are
   * all refused from then on.
   */
  #isEnding = false

  constructor(collaborators: Collaborators) {
    this.#with = collaborators
    this.#drainTimeoutMs = validateHerdrShutdownTimeout(collaborators.shutdownDrainTimeoutMs, 2000)
  }

  hosts(): readonly HerdrHost[] {
    return listHerdrHosts()
  }

  /** Those who ask at the same time share one start. */
  async ensureServer(hostId: string, session: HerdrSession): Promise<Ensured> {
    if (this.#isEnding) return failed(ENDING)
    // The route is captured once, and the key, the status check and the start all use this copy.
    // If the host's settings change meanwhile, the work still goes to the endpoint that it began
    // with.
    const route = isKnownHerdrHost(hostId) ? captureServerRoute(hostId) : undefined
    if (!route) return invalid(unknownHerdrHost(hostId))
    // A fresh mirror is taken as proof that the server runs, which saves the status command.
    if (this.#freshMirror(hostId, session)) return done({ running: true, started: false })
    const key = serverRouteKey(route, session)
    // There is no await between this lookup and the `set` below, so two callers can't both find
    // the map empty and start twice.
    const running = this.#ensuring.get(key)
    if (running) return running
    // The entry is removed on success and on failure alike, so the next caller checks again and a
    // failed start can be retried. The removal runs only after the promise settles, hence after
    // the `set` below.
    const flight = this.#ensureServerOnce(route, session).finally(() => this.#ensuring.delete(key))
    this.#ensuring.set(key, flight)
    return flight
  }

  async listSessions(hostId: string): Promise<HerdrOpResult<readonly HerdrSessionRow[]>> {
    if (!isKnownHerdrHost(hostId)) return invalid(unknownHerdrHost(hostId))
    // Sessions are listed for the host as a whole, so no session is passed.
    const run = await this.#run(hostId, ['session', 'list', '--json'], null, SESSIONS_TIMEOUT_MS)
    if (!run.ok) return mapCliFailure(run, hostId)
    const document = parseJson(run.stdout)
    if (document !== undefined) return done(parseSessionList(document))
    const envelope = parseCliEnvelope(run.stdout)
    return envelope.ok ? done(parseSessionList(envelope.result)) : failed(envelope.message)
  }

  listWorkspaces(
    hostId: string,
    session: HerdrSession,
  ): Promise<HerdrOpResult<readonly HerdrWorkspaceRow[]>> {
    // Is undefined when there is no fresh mirror, which tells `#read` to run the command.
    const mirrored = this.#freshMirror(hostId, session)?.listWorkspaces()
    return this.#read(parseWorkspaceList, mirrored, hostId, session, ['workspace', 'list'])
  }

  listTabs(
    hostId: string,
    session: HerdrSession,
    workspaceId?: string,
  ): Promise<HerdrOpResult<readonly HerdrTabRow[]>> {
    const mirrored = this.#freshMirror(hostId, session)?.listTabs(workspaceId)
    const args = ['tab', 'list', ...option('--workspace', workspaceId)]
    return this.#read(parseTabList, mirrored, hostId, session, args)
  }

  listPanes(
    hostId: string,
    session: HerdrSession,
    workspaceId?: string,
  ): Promise<HerdrOpResult<readonly HerdrPaneRow[]>> {
    const mirrored = this.#freshMirror(hostId, session)?.listPanes(workspaceId)
    const args = ['pane', 'list', ...option('--workspace', workspaceId)]
    return this.#read(parsePaneList, mirrored, hostId, session, args)
  }

  listAgents(hostId: string, session: HerdrSession): Promise<HerdrOpResult<readonly HerdrPaneRow[]>> {
    const mirrored = this.#freshMirror(hostId, session)?.listAgents()
    // The answer carries its rows under "agents", but they have the shape of panes, so the pane
    // parser serves for both.
    const parse = (value: unknown) => parsePaneList(value, 'agents')
    return this.#read(parse, mirrored, hostId, session, ['agent', 'list'])
  }

  /** From the mirror the pane comes at once, without its last line and its processes. */
  async getPaneMeta(
    hostId: string,
    session: HerdrSession,
    paneId: string,
  ): Promise<HerdrOpResult<HerdrPaneMeta>> {
    if (!paneId) return invalid('paneId required')
    // A fresh mirror may still not have this pane. The record is then undefined and herdr is
    // asked, so a very new pane can be found all the same.
    const mirrored = this.#freshMirror(hostId, session)?.paneRecord(paneId)
    const found = await this.#read(parsePaneGet, mirrored, hostId, session, ['pane', 'get', paneId])
    if (!found.ok) return found
    if (!found.data) return { ok: false, code: 'not_found', message: `pane ${paneId} not found` }
    // This takes the mirror even when it is not fresh. If it names a focused pane, that decides;
    // otherwise the pane's own flag stands.
    const focusedPane = this.#mirror(hostId, session)?.focused().paneId
    // The order of the spread matters: `focused` and the labels must come after the row's fields
    // in order to replace them.
    const pane = {
      ...found.data,
      focused: focusedPane ? focusedPane === paneId : found.data.focused,
      ...(await this.#labelsOf(hostId, session, found.data)),
    }
    if (mirrored) return done(pane)
    const read = ['pane', 'read', paneId, '--lines', '1', '--format', 'text']
    // The two detail commands run one after the other, each with its own limit of 6 seconds. If
    // either fails, only its field is left undefined and the pane is still returned.
    const preview = await this.#ask(hostId, session, read, DETAIL_TIMEOUT_MS)
    const info = ['pane', 'process-info', '--pane', paneId]
    const processes = await this.#ask(hostId, session, info, DETAIL_TIMEOUT_MS)
    const shown = processes.ok ? parseProcessInfo(processes.data).slice(0, SHOWN_PROCESSES) : []
    return done({
      ...pane,
      preview: preview.ok ? previewOf(preview.data) : undefined,
      processes: shown.length > 0 ? shown : undefined,
    })
  }

  /** To herdr, whoever looks at an agent has seen what it finished. */
  async markPaneSeen(
    hostId: string,
    session: HerdrSession,
    paneId: string,
  ): Promise<HerdrOpResult<{ readonly paneId: string; readonly agentStatus?: string }>> {
    if (!paneId) return invalid('paneId required')
    const answer = await this.#ask(hostId, session, ['agent', 'focus', paneId])
    if (!answer.ok) return answer
    const result = rowOf(answer.data)
    // The agent may be nested under `agent` or be the result itself. If no status can be read, the
    // call still succeeds, with `agentStatus` undefined.
    const agent = rowOf(result?.agent) ?? result
    return done({ paneId, agentStatus: textOf(agent?.agent_status) ?? textOf(agent?.agentStatus) })
  }

  async createWorkspace(
    hostId: string,
    session: HerdrSession,
    { cwd, label }: { readonly cwd: string; readonly label?: string },
  ): Promise<HerdrOpResult<HerdrCreated>> {
    if (!cwd) return invalid('cwd required')
    // The new workspace must not take the focus from what the operator is looking at. Tabs and
    // panes are created in the same way.
    const args = ['workspace', 'create', '--cwd', cwd, '--no-focus', ...option('--label', label)]
    return this.#create(hostId, session, args, 'workspaceId', 'workspace create returned no workspace_id')
  }

  async createTab(
    hostId: string,
    session: HerdrSession,
    { workspaceId, label }: { readonly workspaceId: string; readonly label?: string },
  ): Promise<HerdrOpResult<HerdrCreated>> {
    if (!workspaceId) return invalid('workspaceId required')
    const args = ['tab', 'create', '--workspace', workspaceId, '--no-focus', ...option('--label', label)]
    return this.#create(hostId, session, args, 'tabId', 'tab create returned no tab_id')
  }

  createPane(
    hostId: string,
    session: HerdrSession,
    {
      paneId,
      direction = 'right',
      cwd,
    }: { readonly paneId?: string; readonly direction?: string; readonly cwd?: string },
  ): Promise<HerdrOpResult<HerdrCreated>> {
    // Without a pane id the argument is left out, and the choice of the pane to split is left to
    // herdr.
    const beside = paneId ? [paneId] : []
    const args = ['pane', 'split', '--direction', direction, '--no-focus', ...beside, ...option('--cwd', cwd)]
    return this.#create(hostId, session, args, 'paneId', 'pane split returned no pane_id')
  }

  killPane(hostId: string, session: HerdrSession, paneId: string) {
    return this.#close(hostId, session, 'pane', paneId)
  }

  killTab(hostId: string, session: HerdrSession, tabId: string) {
    return this.#close(hostId, session, 'tab', tabId)
  }

  /**
   * An arrow function in a field keeps its `this`, so it can be handed on without the service.
   */
  readonly beginShutdown = () => {
    this.#isEnding = true
  }

  /**
   * Ending is set before the wait, so no new command can join those being waited for. What has not
   * settled within the limit is counted and reported as retained. It is not cancelled here and may
   * still answer its caller.
   */
  readonly drainOnQuit = drainOnce(async () => {
    this.beginShutdown()
    const retained = await this.#operations.settle(this.#drainTimeoutMs)
    const message = `${retained} Herdr service operation(s) did not settle before shutdown timeout`
    return herdrComponentReceipt(
      retained,
      retained > 0 ? [{ code: 'herdr-service-operation-retained', message }] : [],
    )
  })

  /**
   * Checks first and starts only if needed. A start follows in two cases: the status command
   * succeeded but shows no running server, or it failed with the plain code `failed`.
   */
  async #ensureServerOnce(route: HerdrServerRoute, session: HerdrSession): Promise<Ensured> {
    const { hostId } = route
    const status = await this.#run(hostId, ['status', '--json'], session, STATUS_TIMEOUT_MS, route)
    if (serverRunning(status)) return done({ running: true, started: false })
    const failure = status.ok ? undefined : mapCliFailure(status, hostId)
    // Where herdr is missing or nobody answers, there is nothing to start.
    if (failure && failure.code !== 'failed') return failure
    // Shutdown may have begun during the status check, and a server started now would come too
    // late. The starter is not called through `#run`, so the check has to be repeated here.
    if (this.#isEnding) return failed(ENDING)
    const started = await this.#operations.track(this.#with.startServer(hostId, session || null, route))
    return started.ok ? done({ running: true, started: true }) : mapCliFailure(started, hostId)
  }

  async #labelsOf(
    hostId: string,
    session: HerdrSession,
    { workspaceId, tabId }: HerdrPaneRow,
  ): Promise<Pick<HerdrPaneMeta, 'workspaceLabel' | 'tabLabel'>> {
    // Without a workspace there are no labels, even if the tab is known. Otherwise both names are
    // looked up in the lists, which costs up to two more commands when there is no fresh mirror. A
    // list that fails leaves its label undefined and does not fail the caller.
    if (!workspaceId) return {}
    const workspaces = await this.listWorkspaces(hostId, session)
    const workspace = workspaces.ok && workspaces.data.find((row) => row.workspaceId === workspaceId)
    const tabs = tabId ? await this.listTabs(hostId, session, workspaceId) : undefined
    const tab = tabs?.ok && tabs.data.find((row) => row.tabId === tabId)
    return {
      workspaceLabel: workspace ? workspace.label : undefined,
      tabLabel: tab ? tab.label : undefined,
    }
  }

  async #create(
    hostId: string,
    session: HerdrSession,
    args: readonly string[],
    required: keyof HerdrCreated,
    otherwise: string,
  ): Promise<HerdrOpResult<HerdrCreated>> {
    // A command that succeeds is not enough: the answer must also carry the id of the thing that
    // was made. A tab without `tabId`, for example, becomes a failure, because the caller would
    // have nothing to address it by.
    const answer = await this.#ask(hostId, session, args)
    if (!answer.ok) return answer
    const created = parseCreateIds(answer.data)
    return created[required] ? done(created) : failed(otherwise)
  }

  async #close(
    hostId: string,
    session: HerdrSession,
    kind: 'pane' | 'tab',
    id: string,
  ): Promise<HerdrOpResult<{ readonly closed: true }>> {
    // The message is built from the kind, so an empty pane id gives "paneId required".
    if (!id) return invalid(`${kind}Id required`)
    const answer = await this.#ask(hostId, session, [kind, 'close', id])
    return answer.ok ? done({ closed: true }) : answer
  }

  /** Asks herdr only when the mirror does not know. */
  async #read<Data>(
    parse: (value: unknown) => Data,
    mirrored: unknown,
    hostId: string,
    session: HerdrSession,
    args: readonly string[],
  ): Promise<HerdrOpResult<Data>> {
    // Only undefined means that the mirror does not know. An empty list is a real answer and runs
    // no command. Mirrored rows are parsed like herdr's own, so both sources give the page the
    // same shape.
    const answer = mirrored === undefined ? await this.#ask(hostId, session, args) : done(mirrored)
    return answer.ok ? done(parse(answer.data)) : answer
  }

  async #ask(
    hostId: string,
    session: HerdrSession,
    args: readonly string[],
    timeoutMs?: number,
  ): Promise<HerdrOpResult<unknown>> {
    // The host is checked before anything is run, so an unknown one gives `invalid` without a
    // command. After that there are two ways to fail: the run itself, or an envelope in which
    // herdr refuses.
    if (!isKnownHerdrHost(hostId)) return invalid(unknownHerdrHost(hostId))
    const run = await this.#run(hostId, args, session, timeoutMs)
    if (!run.ok) return mapCliFailure(run, hostId)
    const envelope = parseCliEnvelope(run.stdout)
    return envelope.ok ? done(envelope.result) : refusedEnvelope(envelope)
  }

  #run(...[hostId, args, ...rest]: Parameters<HerdrRunner>): Promise<HerdrCliResult> {
    // Resolves to a failed run and does not reject, so callers treat shutdown like any other
    // command failure.
    if (this.#isEnding) return Promise.resolve({ ok: false, stdout: '', error: ENDING })
    return this.#operations.track(this.#with.run(hostId, args, ...rest))
  }

  #freshMirror(hostId: string, session: HerdrSession): HerdrMirror | undefined {
    const mirror = this.#mirror(hostId, session)
    return mirror?.isFresh() ? mirror : undefined
  }

  /** Only default sessions have one. */
  #mirror(hostId: string, session: HerdrSession): HerdrMirror | undefined {
    // An empty session name counts as the default session, as it does in the key for server
    // starts. While ending there is no mirror either, so reads are refused and not answered from
    // old state.
    return this.#isEnding || session ? undefined : this.#with.mirrorFor(hostId)
  }
}

/**
 * Declared below the class that uses it, which works because the methods read it only when they
 * are called.
 */
const ENDING = 'Herdr service is shutting down'

const done = <Data>(data: Data) => ({ ok: true, data }) as const
const invalid = (message: string) => ({ ok: false, code: 'invalid', message }) as const
const failed = (message: string) => ({ ok: false, code: 'failed', message }) as const

/**
 * An empty value is dropped together with its name, so no option is left without its argument.
 * `option('--label', 'site')` gives two arguments, and an undefined label gives none.
 */
const option = (name: string, value: string | undefined) => (value ? [name, value] : [])

function serverRouteKey(route: HerdrServerRoute, session: HerdrSession): string {
  // Everything that leads to the server is part of the key, so a changed endpoint or identity file
  // does not join a start that is still running over the old way. JSON keeps the parts apart,
  // whatever characters they contain.
  const { hostId, kind, endpoint, identityFile, hostKeyPolicy } = route
  return JSON.stringify([hostId, kind, endpoint, identityFile, hostKeyPolicy, session || null])
}

function previewOf(value: unknown): string | undefined {
  const result = rowOf(value)
  const text = textOf(result?.text) ?? textOf(result?.content) ?? textOf(result?.preview)
  // Takes the first line that is not blank and trims it before cutting, so leading spaces don't
  // use up the 160 characters. "\n  $ \n" gives "$", and text with nothing but blank lines gives
  // undefined.
  const line = text?.split('\n').find((candidate) => candidate.trim() !== '')
  return line?.trim().slice(0, PREVIEW_CHARS)
}
