/*
 * Merges two views of how the regions of the open canvas stand: one derived here from the page's
 * own stores, and one that the main process gives for the saved document. followRegionRollups
 * subscribes to the stores and hands the work to two quiet tasks, one that derives and one that
 * asks; an answer that arrives leads back into a derivation. publish then fills regionRollups$ and
 * writes the severity by node into state$. A generation counter drops answers that come too late
 * for their canvas or their question.
 */
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import { executionGraphContextFromActorRefs } from '../../../shared/canvas/edge-criteria.ts'
import { deriveRegionRollups, SEVERITY_RANK } from '../../../shared/canvas/region-rollups.ts'
import type { AgentActivity, WorkSurfaceStatus } from '../../../shared/canvas/region-rollups.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import type { MemberSeverity, RegionRollup } from '../../../shared/ipc/records/factory.ts'
import { getOrlendApi } from '../../app/bridge.ts'
import { sameValue } from '../../app/document/values.ts'
import { kernel$ } from '../../app/kernel.ts'
import { state$ } from '../../app/state.ts'
import { chatCoarse$ } from '../../chat/index.ts'
import { herdrFacts$ } from '../../herdr/index.ts'
import { agentSeat$, terminalStatusByNodeIdFromSeats } from '../../work/terminal/index.ts'
import { fuseRegionRollups } from './fuse-rollups.ts'
import { heldUp$ } from './held-up.ts'
import { whenQuiet } from './when-quiet.ts'

/** The regions of the open canvas at a glance, in the order of the document. Unchanged ones stay the same objects. */
export const regionRollups$ = createStore<readonly RegionRollup[]>()(() => [])

export const useRegionRollups = (): readonly RegionRollup[] => useStore(regionRollups$)

const ASK_AFTER_MS = 300

/** What the main process said last, and of which nodes. */
interface Answer {
  readonly rollups: readonly RegionRollup[]
  /**
   * The node objects as they were when the question was sent. Comparing them with the present ones
   * tells for which nodes the answer still holds.
   */
  readonly nodes: ReadonlyMap<string, CanvasNode>
}

const NO_ANSWER: Answer = { rollups: [], nodes: new Map() }

/** Keeps them up to date; answers how to stop. */
export function followRegionRollups(): () => void {
  let answer = NO_ANSWER
  // Ids this canvas has had while it was followed. Deleted nodes stay in it, so a rollup that
  // still names one is not taken for new.
  let seen = new Set<string>()
  let generation = 0

  const derive = () => publish(currentRollups(answer, seen))
  const derivation = whenQuiet(0, derive)
  const question = whenQuiet(ASK_AFTER_MS, async () => {
    const { canvasName, doc, saveState } = state$.getState()
    const ask = getOrlendApi()?.regionRollups
    // The main process knows only what is saved. The end of the save leads here again.
    if (!canvasName || !ask || saveState === 'saving') return
    // The latest question wins: if question 4 goes out while 3 is under way, the answer to 3 finds
    // the counter at 4 and is dropped.
    const own = ++generation
    const rollups = await ask(canvasName).catch(() => undefined)
    // A failed question ends here too and leaves the former answer in force.
    if (own !== generation || !rollups) return
    // doc was read before the wait, so a node replaced in the meantime differs from the one kept
    // here, and its part of the answer no longer counts as current.
    answer = { rollups, nodes: new Map(doc.nodes.map((node) => [node.id, node])) }
    derivation.ask()
  })
  const followAgents = () => {
    derivation.ask()
    question.ask()
  }
  const stops = [
    state$.subscribe((now, before) => {
      if (now.canvasName !== before.canvasName) {
        answer = NO_ANSWER
        seen = new Set()
        // An answer still under way for the canvas before must not fill this one.
        generation++
        publish([])
      }
      if (now.docEpoch !== before.docEpoch || now.actorRefs !== before.actorRefs) derivation.ask()
      const isNews =
        now.docEpoch !== before.docEpoch ||
        now.saveState !== before.saveState ||
        now.snapshots !== before.snapshots
      if (isNews) question.ask()
    }),
    kernel$.subscribe((now, before) => now.executionRev !== before.executionRev && question.ask()),
    chatCoarse$.subscribe(followAgents),
    herdrFacts$.subscribe(followAgents),
    agentSeat$.subscribe(derivation.ask),
    heldUp$.subscribe(derivation.ask),
    derivation.stop,
    question.stop,
  ]
  derive()
  question.ask()
  return () => {
    // Without this, a late answer would ask the derivation again after its stop and publish once
    // more.
    generation++
    for (const stop of stops) stop()
    publish([])
  }
}

function currentRollups(answer: Answer, seen: Set<string>): readonly RegionRollup[] {
  const { canvasName, doc, actorRefs } = state$.getState()
  const seats = terminalStatusByNodeIdFromSeats(doc.nodes, agentSeat$.getState().byBindingId)
  const nodes = new Map(doc.nodes.map((node) => [node.id, node]))
  // This comes before the fusion, so isNew holds just for ids the page has not had on this canvas.
  for (const id of nodes.keys()) seen.add(id)
  // In the terminal status map later entries win: an agent that waits for the operator overrides
  // what its seat says.
  const client = deriveRegionRollups({
    doc,
    ...executionGraphContextFromActorRefs(canvasName, actorRefs),
    agentActivity: chatActivities(),
    terminalStatusByNodeId: new Map([...Object.entries(seats), ...waitingForOperator(canvasName)]),
  })
  return fuseRegionRollups(client, answer.rollups, {
    // Compared by identity, so a replaced node object makes the answer stale for that node. An id
    // that neither map has compares undefined with undefined and counts as current.
    isCurrent: (id) => answer.nodes.get(id) === nodes.get(id) && seats[id]?.session !== 'exited',
    isNew: (id) => !seen.has(id),
  })
}

/** An agent that is held up may be idle, and the card where it asks does nothing by itself. */
const waitingForOperator = (canvasName: string): readonly (readonly [string, WorkSurfaceStatus])[] =>
  (heldUp$.getState() ?? [])
    .filter((one) => one.canvasName === canvasName && (one.kind === 'asks' || one.kind === 'stands'))
    .flatMap(({ nodeId, agentId = nodeId }) => [nodeId, agentId])
    .map((id) => [id, { session: 'running', harness: 'attention', source: 'native' }])

const chatActivities = (): ReadonlyMap<string, AgentActivity> =>
  new Map(
    Object.entries(chatCoarse$.getState()).flatMap(([key, chat]) => {
      if (!chat) return []
      const sessionLive = chat.status === 'live' || chat.status === 'connecting' || chat.turnBusy
      return [[key, { sessionLive, permissionPending: chat.pendingPermissionId !== undefined }]]
    }),
  )

function publish(next: readonly RegionRollup[]): void {
  const before = new Map(regionRollups$.getState().map((rollup) => [rollup.regionId, rollup]))
  const kept = next.map((rollup) => {
    const known = before.get(rollup.regionId)
    return sameValue(known, rollup) ? known! : rollup
  })
  const shown = regionRollups$.getState()
  // Unchanged rollups are the same objects by now, so identity is enough. Two regions that swap
  // places still count as a change.
  const isSame = kept.length === shown.length && kept.every((rollup, index) => rollup === shown[index])
  // The second argument replaces the state; a merge would turn the array into a plain object.
  if (!isSame) regionRollups$.setState(kept, true)
  // Opening a canvas anew empties this one.
  const regionSeverityByNodeId = severityByNodeId(kept)
  if (!sameValue(state$.getState().regionSeverityByNodeId, regionSeverityByNodeId)) {
    state$.setState({ regionSeverityByNodeId })
  }
}

/** A node in several regions shows its worst. */
function severityByNodeId(rollups: readonly RegionRollup[]): { [nodeId: string]: MemberSeverity } {
  const worst = new Map<string, MemberSeverity>()
  for (const { regionId, severity, members } of rollups) {
    for (const member of members) {
      const known = worst.get(member.nodeId)
      // A lower rank is worse: a node with rank 2 in one region and 0 in another ends with 0,
      // whichever comes first.
      if (!known || SEVERITY_RANK[member.severity] < SEVERITY_RANK[known]) {
        worst.set(member.nodeId, member.severity)
      }
    }
    // The region's own severity takes the place of what it got as a member of an earlier region; a
    // later region can still make it worse.
    worst.set(regionId, severity)
  }
  return Object.fromEntries(worst)
}
