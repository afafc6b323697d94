/*
 * Keeps agents locked while their node is being deleted, with leases held in memory. Beginning
 * registers a lease and then closes its agents; finishing removes it. No timer runs: leases past
 * their time are dropped whenever somebody asks about a lock.
 */
import type { ChatResult, NodeDeleteLease, NodeDeleteResource } from '../../shared/ipc/records/chat.ts'

const LEASE_TTL_MS = 60_000

/**
 * An agent whose node is being deleted is closed first, and nobody can talk to it until the node is gone or stays.
 * A page that never says what became of the node holds its agents for a minute.
 */
export interface NodeDeleteService {
  readonly isLocked: (agentKey: string) => boolean
  readonly beginNodeDelete: (resources: readonly NodeDeleteResource[]) => Promise<NodeDeleteLease>
  readonly finishNodeDelete: (leaseId: string) => ChatResult
}

interface Options {
  /** Why nothing may be deleted now. */
  readonly refuse: () => string | undefined
  readonly close: (agentKey: string) => Promise<{ readonly ok: boolean; readonly clean: boolean }>
}

interface Lease {
  readonly agentKeys: readonly string[]
  /**
   * Changes once, when closing is done.
   */
  expiresAt: number
}

export function makeNodeDeleteService({ refuse, close }: Options): NodeDeleteService {
  const leases = new Map<string, Lease>()
  let count = 0

  const dropExpired = () => {
    for (const [id, { expiresAt }] of leases) if (Date.now() >= expiresAt) leases.delete(id)
  }
  const isLocked = (agentKey: string) => {
    dropExpired()
    return [...leases.values()].some(({ agentKeys }) => agentKeys.includes(agentKey))
  }
  const until = () => Date.now() + LEASE_TTL_MS

  return {
    isLocked,
    async beginNodeDelete(resources) {
      const agents = resources.filter(({ kind }) => kind === 'agent')
      // Keys are trimmed before duplicates are dropped, so `a:b` with and without a space around
      // it is one agent and is closed once.
      const agentKeys = [...new Set(agents.map(({ agentKey }) => agentKey.trim()))].filter(
        (key) => key !== '',
      )
      if (agentKeys.length === 0) return { ok: false, error: 'no agent resources to delete' }
      // From here to `leases.set` nothing is awaited, so two calls cannot both find the same agent
      // free.
      const taken = agentKeys.find(isLocked)
      if (taken) return { ok: false, error: `agent ${taken} already has an active delete lease` }
      const refusal = refuse()
      if (refusal) return { ok: false, error: refusal }

      // The counter keeps ids apart that are made in the same millisecond.
      const leaseId = `ndl-${++count}-${Date.now().toString(36)}`
      const lease: Lease = { agentKeys, expiresAt: until() }
      // The lock has to stand before closing starts, or an agent could be opened again meanwhile.
      leases.set(leaseId, lease)
      const closeResults = await Promise.all(
        agentKeys.map(async (agentKey) => ({ agentKey, ...(await close(agentKey)) })),
      )
      // The page gets its full minute from now, however much of the first one closing has used up.
      lease.expiresAt = until()
      return { ok: true, leaseId, closeResults }
    },
    finishNodeDelete(leaseId) {
      if (leaseId.trim() === '') return { ok: false, error: 'invalid lease id' }
      // An id that is unknown or has run out is no error, so finishing twice is fine.
      leases.delete(leaseId)
      return { ok: true }
    },
  }
}
