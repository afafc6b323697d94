/*
 * Plays a herdr host from memory: one workspace with one tab, and the panes that the script adds.
 * Each change is first written to the pane map and then told as an event, so a listener that asks
 * for a snapshot on hearing it sees the new state. Transports are kept by host id, which is how
 * the script and the mirror come to share the same panes.
 */
import type { HerdrRow, MirrorTransport } from './types.ts'

const WORKSPACE_ID = 'w1'
const TAB_ID = 'w1:t1'

interface ScriptedPane {
  readonly paneId: string
  readonly cwd?: string
  readonly agent?: string
  readonly label?: string
}

/** A herdr that exists only for the demo, which says what happens in it. */
export class ScriptedMirrorTransport implements MirrorTransport {
  readonly #panes = new Map<string, HerdrRow>()
  #tell: (event: HerdrRow) => void = () => {}

  /**
   * Every other method is answered with an empty object, so a command succeeds but changes
   * nothing.
   */
  readonly request: MirrorTransport['request'] = async (method) =>
    method === 'session.snapshot' ? { snapshot: this.#snapshot() } : {}

  readonly openEvents: MirrorTransport['openEvents'] = async (_subscriptions, onEvent) => {
    // There is room for one listener: a second subscription replaces the first.
    this.#tell = onEvent
    return () => {
      // An older subscription that ends late must not silence the one that has replaced it.
      if (this.#tell === onEvent) this.#tell = () => {}
    }
  }

  /** The scripted world outlives the mirrors that look at it. */
  readonly dispose = () => {}

  ensurePane({ paneId, cwd, agent, label }: ScriptedPane, status = 'idle'): void {
    // For a pane that exists only the status is taken over; a new `cwd`, `agent` or `label` is
    // ignored.
    if (this.#panes.has(paneId)) return void this.setStatus(paneId, status)
    // Asked before the pane is stored, as the map is never empty afterwards. After a reset the
    // next pane is the first again, and workspace and tab are announced anew.
    const isFirst = this.#panes.size === 0
    const pane = {
      pane_id: paneId,
      workspace_id: WORKSPACE_ID,
      tab_id: TAB_ID,
      terminal_id: `term-${paneId.replaceAll(':', '-')}`,
      cwd,
      foreground_cwd: cwd,
      agent,
      agent_status: status,
      label,
      focused: false,
      revision: 0,
    }
    // Stored before the events go out, so the workspace and tab in them already count this pane.
    this.#panes.set(paneId, pane)
    if (isFirst) {
      this.#emit('workspace_created', { type: 'workspace_created', workspace: this.#workspace() })
      this.#emit('tab_created', { type: 'tab_created', tab: this.#tab() })
    }
    this.#emit('pane_created', { type: 'pane_created', pane })
  }

  /** False when there is no such pane. */
  setStatus(paneId: string, status: string): boolean {
    const pane = this.#panes.get(paneId)
    if (!pane) return false
    // A changed copy takes the old row's place, so rows already handed out in a snapshot keep
    // their status.
    this.#panes.set(paneId, { ...pane, agent_status: status })
    const data = { pane_id: paneId, workspace_id: WORKSPACE_ID, agent_status: status }
    this.#emit('pane.agent_status_changed', data)
    return true
  }

  /** No mirror knows this event: it reads everything again, and finds nothing. */
  resetHost(): void {
    this.#panes.clear()
    this.#emit('demo.host_reset', {})
  }

  #emit(event: string, data: HerdrRow): void {
    this.#tell({ event, data })
  }

  #snapshot(): HerdrRow {
    const panes = Array.from(this.#panes.values())
    // Without panes there is no workspace or tab either, and no focused ids are given.
    if (panes.length === 0) return { workspaces: [], tabs: [], panes: [], agents: [], layouts: [] }
    return {
      workspaces: [this.#workspace()],
      tabs: [this.#tab()],
      panes,
      agents: panes,
      layouts: [{ workspace_id: WORKSPACE_ID, tab_id: TAB_ID, panes: [], splits: [], zoomed: false }],
      focused_workspace_id: WORKSPACE_ID,
      focused_tab_id: TAB_ID,
    }
  }

  #workspace(): HerdrRow {
    return {
      workspace_id: WORKSPACE_ID,
      label: 'demo',
      tab_count: 1,
      pane_count: this.#panes.size,
      agent_status: 'idle',
      focused: true,
      number: 1,
    }
  }

  #tab(): HerdrRow {
    return {
      tab_id: TAB_ID,
      workspace_id: WORKSPACE_ID,
      label: '1',
      pane_count: this.#panes.size,
      agent_status: 'idle',
      focused: true,
      number: 1,
    }
  }
}

const scripted = new Map<string, ScriptedMirrorTransport>()

/** The one that the demo plays on and that the host's mirror follows. */
export function scriptedTransportFor(hostId: string): ScriptedMirrorTransport {
  const existing = scripted.get(hostId)
  if (existing) return existing
  const transport = new ScriptedMirrorTransport()
  scripted.set(hostId, transport)
  return transport
}
