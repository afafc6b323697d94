import { existsSync } from 'node:fs'
import type { ProviderQuota, UsageSnapshot } from '../../../../shared/ipc/records/usage.ts'
import { messageOf } from '../../../../shared/message-of.ts'
import type { UsageSource } from '../usage-source.ts'

/** How far back the sessions of a tool are counted. */
export const WINDOW_MS = 7 * 24 * 3600 * 1000

/** Why a tool's files say nothing. */
export class NothingToRead extends Error {
  readonly reason: NonNullable<UsageSnapshot['reason']>

  constructor(reason: NonNullable<UsageSnapshot['reason']>, message: string) {
    super(message)
    this.reason = reason
  }
}

/** Reads what an agents' tool has written down for itself. It is there if `place` is. */
export function makeNativeSource(
  id: string,
  place: string,
  read: (fetchedAt: string) => Promise<readonly ProviderQuota[]>,
): UsageSource {
  return {
    id,
    detect: async () => existsSync(place),
    fetch: async () => {
      const facts = { source: id, fetchedAt: new Date().toISOString() }
      try {
        return { ...facts, ok: true, quotas: await read(facts.fetchedAt) }
      } catch (error) {
        const reason = error instanceof NothingToRead ? error.reason : 'cli-error'
        return { ...facts, ok: false, reason, error: messageOf(error), quotas: [] }
      }
    },
  }
}
