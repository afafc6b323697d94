/*
 * Keeps track of whether a pane has been looked at, in the node's meta entry of the herdr store.
 * Opening a view marks the entry first and asks the host second, so the card changes without
 * waiting; the host's answer is then merged in. The pendingSeen flag spans the time between the
 * two, and it ends when the host confirms or the view is let go.
 */
import type { DevevHerdr } from '../../shared/canvas/types.ts'
import { getOrlendApi } from '../app/bridge.ts'
import { metaEntryOf, setMetaEntry } from './herdr-store.ts'

/** A pane is "done" until somebody has looked at it. These words of the host say that it knows of the look. */
export const CONFIRMED_AFTER_SEEN: readonly (string | undefined)[] = ['idle', 'working', 'blocked']

/** Marks the pane as seen here at once, and on its host as soon as that answers. */
export function markHerdrPaneSeen(nodeId: string, herdr: DevevHerdr): void {
  markHerdrPaneSeenLocal(nodeId, herdr)
  void markHerdrPaneSeenRemote(herdr, nodeId)
}

export function markHerdrPaneSeenLocal(nodeId: string, herdr?: DevevHerdr): void {
  const entry = metaEntryOf(nodeId)
  // Without an entry the count starts from 0, so the first mark makes seenGen 1.
  const seen = { ...entry, seenGen: (entry?.seenGen ?? 0) + 1, pendingSeen: true }
  if (entry?.meta) {
    const { agentStatus } = entry.meta
    // A look does not end work: a busy pane keeps its status, any other becomes idle.
    const isBusy = agentStatus === 'working' || agentStatus === 'blocked'
    setMetaEntry(nodeId, {
      ...seen,
      status: entry.status === 'loading' ? 'ok' : entry.status,
      meta: isBusy ? entry.meta : { ...entry.meta, agentStatus: 'idle' },
    })
  } else if (herdr?.paneId) {
    // Nothing is known of the pane yet, so a first meta is made from the node's own binding.
    const { paneId, terminalId, workspaceId, tabId, label } = herdr
    const meta = { paneId, terminalId, workspaceId, tabId, agent: label, agentStatus: 'idle' }
    setMetaEntry(nodeId, { ...seen, status: 'ok', meta })
  } else {
    setMetaEntry(nodeId, { ...seen, status: entry?.status ?? 'idle' })
  }
}

export async function markHerdrPaneSeenRemote(herdr: DevevHerdr, nodeId?: string): Promise<void> {
  const { host, session = null, paneId } = herdr
  if (!paneId) return
  const answer = await getOrlendApi()
    ?.herdrMarkPaneSeen?.(host, session, paneId)
    .catch(() => undefined)
  if (answer?.ok && nodeId) applyHerdrPaneSeenStatus(nodeId, answer.data.agentStatus)
}

export function applyHerdrPaneSeenStatus(nodeId: string, agentStatus?: string): void {
  const entry = metaEntryOf(nodeId)
  if (!agentStatus || !entry?.meta) return
  // While the look is pending, a late "done" is shown as idle, or the card would fall back to
  // unseen. It also leaves pendingSeen set, as "done" is not among the confirming words.
  const shown = entry.pendingSeen && agentStatus === 'done' ? 'idle' : agentStatus
  setMetaEntry(nodeId, {
    status: 'ok',
    meta: { ...entry.meta, agentStatus: shown },
    seenGen: (entry.seenGen ?? 0) + 1,
    pendingSeen: CONFIRMED_AFTER_SEEN.includes(agentStatus) ? false : entry.pendingSeen,
  })
}

export function releasePendingSeen(nodeId: string): void {
  const entry = metaEntryOf(nodeId)
  if (entry?.pendingSeen) setMetaEntry(nodeId, { ...entry, pendingSeen: false })
}
