/*
 * Keeps a bounded list of capability events in memory, each frozen with a rising sequence number
 * and a time. Pages and sessions enter it as keyed hashes, under a key drawn anew for each log, so
 * equal targets get equal tags within one log but not across two.
 */
import { createHmac, randomBytes } from 'node:crypto'
import { BROWSER_CAPABILITY_SECRET_BYTES } from '../limits.ts'
import type { CapabilityAuditEvent, CapabilityUseTarget } from './types.ts'

/** What was allowed, refused and ended. The oldest events make room for new ones. */
export class CapabilityAuditLog {
  readonly #key = randomBytes(BROWSER_CAPABILITY_SECRET_BYTES)
  readonly #capacity: number
  readonly #events: CapabilityAuditEvent[] = []
  #sequence = 0

  constructor(capacity: number) {
    this.#capacity = capacity
  }

  get size(): number {
    return this.#events.length
  }

  add(event: Omit<CapabilityAuditEvent, 'sequence' | 'at'>): void {
    // The sequence runs on when events drop out: with room for three, five events leave 3, 4 and
    // 5.
    if (this.#events.length === this.#capacity) this.#events.shift()
    this.#events.push(Object.freeze({ sequence: ++this.#sequence, at: Date.now(), ...event }))
  }

  snapshot(): readonly CapabilityAuditEvent[] {
    return [...this.#events]
  }

  /** Pages and sessions can be told apart in the log, but not recognised. */
  tagsOf(target: CapabilityUseTarget | undefined): Pick<CapabilityAuditEvent, 'targetTag' | 'generationTag'> {
    if (!target) return {}
    const { ref, hostId, profile, exactOrigins, generation } = target
    return {
      targetTag: this.#tag('target', [ref, hostId, profile, ...exactOrigins]),
      ...(generation !== undefined && { generationTag: this.#tag('generation', [generation]) }),
    }
  }

  #tag(domain: 'target' | 'generation', fields: readonly string[]): string {
    const mac = createHmac('sha256', this.#key).update(domain)
    for (const field of fields) {
      // The length before each field keeps the borders apart: without it `ab`, `c` and `a`, `bc`
      // would give one tag.
      const length = Buffer.alloc(4)
      length.writeUInt32BE(Buffer.byteLength(field))
      mac.update(length).update(field)
    }
    return `${domain[0]}_${mac.digest('base64url').slice(0, 22)}`
  }
}
