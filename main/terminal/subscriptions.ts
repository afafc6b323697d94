/*
 * Delivers session events to listeners and words the log line for one that fails, where exit and
 * session events both count as lifecycle.
 */
import type { TermHostEvent } from '../../shared/ipc/records/terminal.ts'
import { Subscribers } from '../base/subscribers.ts'

export type TerminalEventListener = (event: TermHostEvent) => void

/** Those who follow the sessions. */
export class Subscriptions extends Subscribers<TermHostEvent> {
  constructor() {
    super(({ type, bindingId, epoch }) => {
      const kind = type === 'exit' || type === 'session' ? 'lifecycle' : type
      return `[term] ${kind} listener failed for ${bindingId}@${epoch}:`
    })
  }
}
