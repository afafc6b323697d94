/*
 * Turns the page's box calls into fleet service operations, each run through the host operation
 * gate under its own label. Both outcomes become plain answer objects: a success carries what the
 * operation gave, and a rejection becomes `ok: false` with fields taken from the error.
 */
import type { FleetApi } from '../../../shared/ipc/page-api.ts'
import type { BoxFailure, BoxResourceRow, BoxResult } from '../../../shared/ipc/records/hosts.ts'
import type { CallsOf } from '../../ipc/calls.ts'
import type { HostOperationGate } from '../operation-gate.ts'
import type { BoxFleetService } from './box-fleet-service.ts'

export type BoxCalls = Pick<CallsOf<FleetApi>, Extract<keyof FleetApi, `box${string}`>>

/** What the operator can do with rented machines. */
export function boxCalls(fleet: BoxFleetService, gate: HostOperationGate): BoxCalls {
  const one = (label: string, operation: () => Promise<BoxResourceRow>): Promise<BoxResult> =>
    gate.run(label, operation).then((box) => ({ ok: true, box }), boxFailure)
  return {
    boxAvailability: () =>
      gate
        .run('box.availability', () => fleet.availability())
        .then(
          (availability) => ({ ok: true, ...availability }),
          ({ message }: Error) => ({
            ok: false,
            available: false,
            authenticated: false,
            healthy: false,
            detail: message,
            message,
          }),
        ),
    boxListOwned: () =>
      gate.run('box.list-owned', () => fleet.list()).then((boxes) => ({ ok: true, boxes }), boxFailure),
    boxCreate: () => one('box.create', () => fleet.create()),
    boxRefresh: (_page, id) => one('box.refresh', () => fleet.refresh(id)),
    boxPrepareSsh: (_page, id) => one('box.prepare-ssh', () => fleet.prepareSsh(id)),
    boxStop: (_page, id) => one('box.stop', () => fleet.stop(id)),
    boxResume: (_page, id) => one('box.resume', () => fleet.resume(id)),
    // A question comes back as `ok: false` although nothing failed: the operator has to answer it
    // and call again. Only a literal `true` counts as sure.
    boxRemove: (_page, id, isSure) =>
      gate
        .run('box.remove', () => fleet.remove(id, isSure === true))
        .then((question) => (question === undefined ? { ok: true } : { ok: false, question }), boxFailure),
  }
}

/**
 * Accepts whatever was thrown, null included. A plain `Error('no route')` has no tag or detail, so
 * it gives the code `box_error` and the message `no route`.
 */
function boxFailure(error: unknown): BoxFailure {
  const { _tag, detail, message, boxId, stage } = (error ?? {}) as Readonly<
    Record<string, string | undefined>
  >
  return {
    ok: false,
    code: _tag ?? 'box_error',
    message: detail || message || String(error),
    ...(boxId && { recoveryBoxId: boxId }),
    ...(stage && { provisioningStage: stage }),
  }
}
