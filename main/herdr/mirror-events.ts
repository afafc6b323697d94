import { rowOf, textOf } from './rows.ts'
import type { HerdrRow, MirrorSubscription } from './types.ts'

/** What is asked for once, for the whole session. */
const UNSCOPED_KINDS = [
  'workspace.created',
  'workspace.updated',
  'workspace.renamed',
  'workspace.moved',
  'workspace.closed',
  'workspace.focused',
  'worktree.created',
  'worktree.opened',
  'worktree.removed',
  'tab.created',
  'tab.closed',
  'tab.focused',
  'tab.renamed',
  'tab.moved',
  'pane.created',
  'pane.closed',
  'pane.focused',
  'pane.moved',
  'pane.exited',
  'pane.agent_detected',
  'layout.updated',
]

/** Asked for pane by pane. */
const STATUS_KIND = 'pane.agent_status_changed'

export const KNOWN_KINDS: ReadonlySet<string> = new Set([
  ...UNSCOPED_KINDS,
  STATUS_KIND,
  'pane.scroll_changed',
])

/** After these the panes that are subscribed to are no longer those that exist. */
export const PANE_SET_KINDS: ReadonlySet<string> = new Set([
  'pane.created',
  'pane.closed',
  'pane.moved',
  'pane.exited',
])

export function subscriptionsFor(paneIds: Iterable<string>): readonly MirrorSubscription[] {
  const perPane = Array.from(paneIds, (pane_id) => ({ type: STATUS_KIND, pane_id }))
  return [...UNSCOPED_KINDS.map((type) => ({ type })), ...perPane]
}

export interface HerdrEvent {
  readonly kind: string
  readonly body: HerdrRow
}

/** herdr names its events in two ways, and wraps some of the rows that they carry. Nothing for a malformed event. */
export function normalizeHerdrEvent(raw: HerdrRow): HerdrEvent | undefined {
  const kind = textOf(raw.event)
  const data = rowOf(raw.data)
  return kind && data ? { kind: dotted(kind), body: flat(data) } : undefined
}

function dotted(kind: string): string {
  return kind.includes('.') ? kind : kind.replace(/^(workspace|tab|pane|worktree|layout)_/, '$1.')
}

function flat(data: HerdrRow): HerdrRow {
  const row = rowOf(data.workspace) ?? rowOf(data.tab) ?? rowOf(data.pane) ?? rowOf(data.agent)
  if (!row) return data
  const { workspace: _w, tab: _t, pane: _p, agent: _a, type: _type, ...rest } = data
  return { ...rest, ...row }
}
