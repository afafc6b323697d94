/*
 * Keeps workspaces, tabs, panes and agents in maps by id, along with what has the focus. load
 * replaces all of it from a snapshot, and apply then changes single rows by events whose kind has
 * the form group.change. Agent rows share the id of their pane, so pane events may write to both
 * maps, and lookupPane chooses between the two. Rows are replaced by new objects, not changed in
 * place.
 */
import { rowOf, textOf } from './rows.ts'
import type { HerdrEvent } from './mirror-events.ts'
import type { HerdrRow } from './types.ts'

type Rows = Map<string, HerdrRow>

export interface MirrorFocus {
  readonly workspaceId?: string
  readonly tabId?: string
  readonly paneId?: string
}

/** What a session consists of: the last snapshot, and what happened since. */
export class MirrorModel {
  workspaces: Rows = new Map()
  tabs: Rows = new Map()
  panes: Rows = new Map()
  /** By the pane that each runs in. */
  agents: Rows = new Map()
  focus: MirrorFocus = {}

  load(answer: unknown): void {
    // The rows may sit under snapshot or at the top. An answer that is no row gives an empty
    // model, not an error.
    const model = rowOf(rowOf(answer)?.snapshot) ?? rowOf(answer) ?? {}
    this.workspaces = keyed(model.workspaces, 'workspace_id')
    this.tabs = keyed(model.tabs, 'tab_id')
    this.panes = keyed(model.panes, 'pane_id')
    this.agents = keyed(model.agents, 'pane_id')
    this.focus = {
      workspaceId: textOf(model.focused_workspace_id),
      tabId: textOf(model.focused_tab_id),
      paneId: textOf(model.focused_pane_id),
    }
    this.#markFocusedPane()
  }

  apply({ kind, body }: HerdrEvent): void {
    const [group, change = ''] = kind.split('.')
    if (group === 'workspace') this.#applyTo(this.workspaces, 'workspace', change, body)
    if (group === 'tab') this.#applyTo(this.tabs, 'tab', change, body)
    if (group === 'pane') this.#applyToPane(change, body)
  }

  /** The row that knows best what goes on in the pane. */
  lookupPane(paneId: string): HerdrRow | undefined {
    const pane = this.panes.get(paneId)
    const agent = this.agents.get(paneId)
    // The agent's row wins when there is no pane row, or when only the agent's has a status. With
    // a status on both, the pane's row is taken.
    return agent && (!pane || (statusOf(agent) && !statusOf(pane))) ? agent : pane
  }

  #applyTo(rows: Rows, group: 'workspace' | 'tab', change: string, body: HerdrRow): void {
    const id = textOf(body[`${group}_id`])
    if (!id) return
    if (change === 'closed') rows.delete(id)
    else if (change === 'focused') this.focus = { ...this.focus, [`${group}Id`]: id }
    else merge(rows, id, body)
  }

  #applyToPane(change: string, body: HerdrRow): void {
    const id = textOf(body.pane_id)
    if (!id) return
    switch (change) {
      case 'closed':
      case 'exited':
        this.panes.delete(id)
        this.agents.delete(id)
        return
      case 'focused':
        this.focus = { ...this.focus, paneId: id }
        return this.#markFocusedPane()
      case 'agent_status_changed': {
        const status = textOf(body.agent_status) ?? textOf(body.status)
        const patch = status ? { ...body, agent_status: status } : body
        merge(this.panes, id, patch)
        // A status alone does not make an agent: a pane without an agent row stays without one.
        if (this.agents.has(id)) merge(this.agents, id, patch)
        return
      }
      default: {
        const pane = merge(this.panes, id, body)
        if (change === 'agent_detected' || textOf(body.agent)) merge(this.agents, id, pane)
      }
    }
  }

  #markFocusedPane(): void {
    for (const rows of [this.panes, this.agents]) {
      for (const [id, row] of rows) {
        // Without a focused pane every row gets false.
        const focused = id === this.focus.paneId
        if (row.focused !== focused) rows.set(id, { ...row, focused })
      }
    }
  }
}

function keyed(list: unknown, key: string): Rows {
  const rows: Rows = new Map()
  for (const entry of Array.isArray(list) ? list : []) {
    const row = rowOf(entry)
    const id = textOf(row?.[key])
    // Of entries with the same id the last one counts.
    if (row && id) rows.set(id, row)
  }
  return rows
}

function merge(rows: Rows, id: string, body: HerdrRow): HerdrRow {
  const row = { ...rows.get(id), ...body }
  rows.set(id, row)
  return row
}

function statusOf(row: HerdrRow): string | undefined {
  return textOf(row.agent_status) ?? textOf(row.agentStatus)
}
