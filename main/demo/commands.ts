/*
 * Passes a demo command to the scripted transport of its host and returns the outcome, failures
 * included, as a result.
 */
import type { DemoCommand, DemoCommandResult } from '../../shared/ipc/records/demo.ts'
import { messageOf } from '../../shared/message-of.ts'
import { scriptedTransportFor } from '../herdr/index.ts'

/** Makes something happen in the herdr that the film shows. */
export function applyDemoCommand(command: DemoCommand): DemoCommandResult {
  // A command may lack its parts at run time; without a pane, reading its host throws and becomes
  // a failed result.
  try {
    switch (command.kind) {
      case 'ensure-pane':
        scriptedTransportFor(command.pane.host).ensurePane(command.pane, command.status)
        return { ok: true }
      case 'set-status': {
        const { host, paneId, status } = command
        // False means that no such pane exists; unlike `ensure-pane`, this makes none.
        if (scriptedTransportFor(host).setStatus(paneId, status)) return { ok: true }
        return { ok: false, error: `pane not found: ${paneId}` }
      }
      case 'reset-host':
        scriptedTransportFor(command.host).resetHost()
        return { ok: true }
    }
  } catch (error) {
    return failed(error)
  }
}

export const failed = (error: unknown) => ({ ok: false, error: messageOf(error) }) as const
