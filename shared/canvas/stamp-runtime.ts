import type {
  Approval,
  ApprovalView,
  ArtifactPublishAuthority,
  OperatorGrantAuthority,
  ProofStamp,
  StampView,
} from './proof-stamps.ts'

/** Of one sink: an agent may publish without end. */
const MOST_STAMPS = 100

/**
 * The stamps and approvals of all canvases, for as long as the process lives. Only stamps are recorded so far: approvals
 * and the views are for a page where the operator approves a step and sees what is proved.
 */
export class StampRuntime {
  readonly #stamps = new Map<string, Map<string, readonly ProofStamp[]>>()
  readonly #approvals = new Map<string, Map<string, Approval>>()

  /** Files the stamp where the authority says, in place of an earlier one for the same step and inputs. */
  recordStamp(authority: ArtifactPublishAuthority, stamp: ProofStamp): void {
    if (authority.kind !== 'admitted-artifact-publish') {
      throw new Error('stamp write requires admitted-artifact-publish authority')
    }
    if (stamp.seat !== authority.seat || stamp.occupant !== authority.occupant) {
      throw new Error('stamp seat/occupant must match process-bound principal')
    }
    if (stamp.step.trim() === '' || stamp.inputsHash.trim() === '') {
      throw new Error('stamp step and inputsHash required')
    }
    const sinks = mapAt(this.#stamps, authority.canvasName)
    const others = (sinks.get(authority.sinkNodeId) ?? []).filter(
      ({ step, inputsHash }) => step !== stamp.step || inputsHash !== stamp.inputsHash,
    )
    sinks.set(authority.sinkNodeId, [...others, stamp].slice(-MOST_STAMPS))
  }

  recordApproval(authority: OperatorGrantAuthority, canvasName: string, approval: Approval): void {
    if (authority.kind !== 'operator-human-grant') {
      throw new Error('approval write requires operator-human-grant authority')
    }
    if (approval.principal !== 'human') {
      throw new Error('approval principal must be human (external, never a node)')
    }
    if (approval.step.trim() === '') throw new Error('approval step required')
    mapAt(this.#approvals, canvasName).set(approval.step, approval)
  }

  // What is handed out never changes afterwards.

  stampView(canvasName: string): StampView {
    return new Map(this.#stamps.get(canvasName))
  }

  approvalView(canvasName: string): ApprovalView {
    return new Map(this.#approvals.get(canvasName))
  }

  snapshot(): {
    readonly byCanvas: ReadonlyMap<string, StampView>
    readonly approvalsByCanvas: ReadonlyMap<string, ApprovalView>
  } {
    return {
      byCanvas: new Map(Array.from(this.#stamps, ([name, view]) => [name, new Map(view)])),
      approvalsByCanvas: new Map(Array.from(this.#approvals, ([name, view]) => [name, new Map(view)])),
    }
  }

  clear(): void {
    this.#stamps.clear()
    this.#approvals.clear()
  }
}

function mapAt<Value>(maps: Map<string, Map<string, Value>>, key: string): Map<string, Value> {
  const map = maps.get(key) ?? new Map<string, Value>()
  maps.set(key, map)
  return map
}

export const globalStampRuntime = new StampRuntime()
