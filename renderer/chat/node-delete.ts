/*
 * Takes out a lease on agent nodes before they are deleted and hands it back with the outcome. The
 * begin step closes the chats in the page first, then asks the bridge for the lease, and writes
 * what goes wrong into the transcripts of the agents concerned.
 */
import { getOrlendApi } from '../app/bridge.ts'
import type { AgentDeleteLease } from '../app/document/node-owners.ts'
import { attempt } from './chat-actions.ts'
import { changeChat, pushStatus } from './chat-state.ts'
import { withoutAgent } from './reduce-chat-event.ts'

const UNAVAILABLE = 'delete lease unavailable'

/** Ends the conversations of agents whose nodes are to go. Until it is finished nobody can talk to them. */
export async function beginAgentNodeDelete(agentKeys: readonly string[]): Promise<AgentDeleteLease> {
  // Trimmed before they go into the Set, so 'a' and ' a ' count as one key; blank keys drop out.
  const keys = [...new Set(agentKeys.map((key) => key.trim()))].filter((key) => key !== '')
  // Done before the await, so the chats already show as closed while the lease is being asked for.
  for (const key of keys) changeChat(key, (chat) => ({ ...withoutAgent(chat), status: 'closed' }))
  const resources = keys.map((agentKey) => ({ kind: 'agent' as const, agentKey }))
  const lease = await attempt(() => getOrlendApi()?.chatBeginNodeDelete?.(resources), UNAVAILABLE)
  if (lease.ok) {
    for (const { agentKey, ok } of lease.closeResults) {
      if (!ok) pushStatus(agentKey, 'agent process teardown was not clean', 'error')
    }
    return lease
  }
  const error = lease.error || 'delete lease begin failed'
  const line = error === UNAVAILABLE ? `${UNAVAILABLE} — refuse agent delete` : error
  for (const key of keys) pushStatus(key, line, 'error')
  return { ok: false, error }
}

export async function finishAgentNodeDelete(
  leaseId: string,
  outcome: 'committed' | 'aborted',
): Promise<void> {
  await attempt(() => getOrlendApi()?.chatFinishNodeDelete?.(leaseId, outcome), UNAVAILABLE)
}
