/*
 * Turns loosely typed answers into rows with known fields. The outer functions find the list or
 * object in the answer, and the small readers at the end check each field. A field of the wrong
 * type becomes undefined and does not spoil its row. Many fields are looked up under both a snake
 * case and a camel case name, so differently spelled sources can share one parser.
 */
import type {
  HerdrCreated,
  HerdrForegroundProcess,
  HerdrPaneRow,
  HerdrSessionRow,
  HerdrTabRow,
  HerdrWorkspaceRow,
} from '../../shared/ipc/records/herdr.ts'
import { rowOf, textOf } from './rows.ts'
import type { HerdrRow } from './types.ts'

// herdr's objects as the page knows them. One that lacks its id is left out.

export function parseSessionList(value: unknown): readonly HerdrSessionRow[] {
  // An empty array makes `flatMap` drop the row, so a session without a name vanishes from the
  // list.
  return listOf(value, 'sessions').flatMap((row) => {
    const name = textOf(row.name)
    return name ? { name, default: flagOf(row.default), running: flagOf(row.running) } : []
  })
}

export function parseWorkspaceList(value: unknown): readonly HerdrWorkspaceRow[] {
  return listOf(value, 'workspaces').flatMap((row) => {
    const workspaceId = named(row, 'workspace_id', 'workspaceId')
    if (!workspaceId) return []
    return {
      workspaceId,
      label: textOf(row.label),
      tabCount: numberOf(row.tab_count),
      paneCount: numberOf(row.pane_count),
      agentStatus: named(row, 'agent_status', 'agentStatus'),
    }
  })
}

export function parseTabList(value: unknown): readonly HerdrTabRow[] {
  return listOf(value, 'tabs').flatMap((row) => {
    const tabId = named(row, 'tab_id', 'tabId')
    if (!tabId) return []
    return {
      tabId,
      workspaceId: named(row, 'workspace_id', 'workspaceId'),
      label: textOf(row.label),
      paneCount: numberOf(row.pane_count),
      agentStatus: named(row, 'agent_status', 'agentStatus'),
    }
  })
}

/** Agents are told of by the panes that they run in. */
export function parsePaneList(value: unknown, key: 'panes' | 'agents' = 'panes'): readonly HerdrPaneRow[] {
  return listOf(value, key).flatMap((row) => paneOf(row) ?? [])
}

export function parsePaneGet(value: unknown): HerdrPaneRow | undefined {
  const row = rowOf(value)
  // The pane may be wrapped in `pane` or be the value itself. A value that is no object, or a pane
  // without an id, gives undefined, which the service reports as not found.
  return row && paneOf(rowOf(row.pane) ?? row)
}

export function parseProcessInfo(value: unknown): readonly HerdrForegroundProcess[] {
  const row = rowOf(value)
  const info = rowOf(row?.process_info) ?? rowOf(row?.processInfo)
  // Processes have no required field, so one without a name or pid stays in the list with those
  // fields undefined.
  return listOf(info?.foreground_processes, '').map((process) => ({
    name: textOf(process.name),
    cmdline: textOf(process.cmdline),
    pid: numberOf(process.pid),
  }))
}

export function parseCreateIds(value: unknown): HerdrCreated {
  const result = rowOf(value) ?? {}
  const workspace = rowOf(result.workspace)
  const tab = rowOf(result.tab)
  // A new workspace or tab can name its first pane `root_pane`, while a split names its own
  // `pane`.
  const pane = rowOf(result.root_pane) ?? rowOf(result.pane)
  // Returns the first text found under the key, in the order in which the rows are given.
  const id = (key: string, ...rows: readonly (HerdrRow | undefined)[]) =>
    rows.map((row) => textOf(row?.[key])).find((text) => text !== undefined)
  // The object's own row is asked first, then the result, then the pane, which can also tell where
  // it belongs. With only `pane: { pane_id: 'p1', tab_id: 't1' }` the ids are p1 and t1, and the
  // other two stay undefined.
  return {
    workspaceId: id('workspace_id', workspace, result, pane),
    tabId: id('tab_id', tab, result, pane),
    paneId: id('pane_id', pane, result),
    terminalId: id('terminal_id', pane, result),
  }
}

function paneOf(row: HerdrRow): HerdrPaneRow | undefined {
  const paneId = named(row, 'pane_id', 'paneId')
  if (!paneId) return undefined
  // `cwd` falls back to the foreground directory, so a pane that reports only the latter has both
  // fields filled.
  return {
    paneId,
    workspaceId: named(row, 'workspace_id', 'workspaceId'),
    tabId: named(row, 'tab_id', 'tabId'),
    terminalId: named(row, 'terminal_id', 'terminalId'),
    cwd: named(row, 'cwd', 'foreground_cwd'),
    foregroundCwd: named(row, 'foreground_cwd', 'foregroundCwd'),
    agent: textOf(row.agent),
    agentStatus: named(row, 'agent_status', 'agentStatus'),
    agentSession: agentSessionOf(rowOf(row.agent_session) ?? rowOf(row.agentSession)),
    label: textOf(row.label),
    focused: flagOf(row.focused),
    revision: numberOf(row.revision),
    scroll: scrollOf(rowOf(row.scroll)),
  }
}

function agentSessionOf(row: HerdrRow | undefined): HerdrPaneRow['agentSession'] {
  if (!row) return undefined
  const session = {
    agent: textOf(row.agent),
    kind: textOf(row.kind),
    source: textOf(row.source),
    value: textOf(row.value),
  }
  // A session object in which no field holds text is treated as no session at all.
  return Object.values(session).some((text) => text !== undefined) ? session : undefined
}

function scrollOf(row: HerdrRow | undefined): HerdrPaneRow['scroll'] {
  // An offset of 0 is a real value, which `??` keeps; `||` would go on to the other spelling and
  // lose it.
  return (
    row && {
      offsetFromBottom: numberOf(row.offset_from_bottom) ?? numberOf(row.offsetFromBottom),
      maxOffsetFromBottom: numberOf(row.max_offset_from_bottom) ?? numberOf(row.maxOffsetFromBottom),
      viewportRows: numberOf(row.viewport_rows) ?? numberOf(row.viewportRows),
    }
  )
}

/** The list itself, or the one that the value carries under the key. */
function listOf(value: unknown, key: string): readonly HerdrRow[] {
  // Anything that is neither an array nor an object with an array under the key gives an empty
  // list. Entries that are not rows are dropped.
  const list: unknown = Array.isArray(value) ? value : rowOf(value)?.[key]
  return Array.isArray(list) ? list.map(rowOf).filter((row) => row !== undefined) : []
}

function named(row: HerdrRow, name: string, otherName: string): string | undefined {
  return textOf(row[name]) ?? textOf(row[otherName])
}

function numberOf(value: unknown): number | undefined {
  // NaN, Infinity and numbers written as text, such as "3", all become undefined; nothing is
  // converted.
  return Number.isFinite(value) ? (value as number) : undefined
}

function flagOf(value: unknown): boolean | undefined {
  // Keeps an explicit false apart from a flag that was not given, and does not take 1 or "true"
  // for true.
  return typeof value === 'boolean' ? value : undefined
}
