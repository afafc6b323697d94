/*
 * Ranks the nodes that hold up others and turns each into a line of text with the action that
 * clears it. followStoppages publishes once at the start and again, through a quiet task, when the
 * document, the actors, the execution, a chat or a seat changes. Each pass reads the stores
 * afresh, builds the execution graph, ranks its seeds and compares the outcome with what
 * stoppages$ holds.
 */
import { createStore } from 'zustand/vanilla'
import { executionGraphContextFromActorRefs } from '../../../shared/canvas/edge-criteria.ts'
import { executionGraphForImpact } from '../../../shared/canvas/selection-impact.ts'
import { formatRankedStoppageLine, rankStoppageSeeds } from '../../../shared/canvas/stoppage-rank.ts'
import type { CanvasDoc } from '../../../shared/canvas/types.ts'
import { nodeTitle } from '../../app/document/node-text.ts'
import { nativeBinding } from '../../app/document/terminal-binding.ts'
import { sameValue } from '../../app/document/values.ts'
import { kernel$ } from '../../app/kernel.ts'
import { state$ } from '../../app/state.ts'
import { deriveOccupancy, withFlags } from '../../cards/occupancy.ts'
import type { OccupancyClue } from '../../cards/occupancy.ts'
import { chatActivityFeed, chatCoarse$ } from '../../chat/index.ts'
import { agentSeat$, clueFromAgentSeat } from '../../work/terminal/index.ts'
import { whenQuiet } from './when-quiet.ts'

/** What holds up others, as the operator reads it. */
export interface Stoppage {
  readonly seedNodeId: string
  readonly title: string
  readonly line: string
  readonly clearAction: string
}

/** The one that stops most first. */
export const stoppages$ = createStore<readonly Stoppage[]>()(() => [])

/** Keeps them up to date; answers how to stop. */
export function followStoppages(): () => void {
  // With a delay of 0, requests made in one go still become a single pass, since each request
  // resets the timer.
  const derivation = whenQuiet(0, publish)
  const stops = [
    state$.subscribe((now, before) => {
      if (now.docVersion !== before.docVersion || now.actorRefs !== before.actorRefs) derivation.ask()
    }),
    kernel$.subscribe((now, before) => now.executionRev !== before.executionRev && derivation.ask()),
    chatCoarse$.subscribe(derivation.ask),
    agentSeat$.subscribe(derivation.ask),
    derivation.stop,
  ]
  // Fills the list at once; the subscriptions report later changes only.
  publish()
  return () => {
    for (const stop of stops) stop()
  }
}

function publish(): void {
  const next = currentStoppages()
  // Each pass builds new objects, so they are compared by value. An equal list is not set, and
  // subscribers are not woken for it.
  if (!sameValue(next, stoppages$.getState())) stoppages$.setState(next, true)
}

function currentStoppages(): readonly Stoppage[] {
  const { doc, canvasName, actorRefs } = state$.getState()
  const execution = kernel$.getState().execution ?? undefined
  const graph = executionGraphForImpact(
    doc,
    execution,
    executionGraphContextFromActorRefs(canvasName, actorRefs),
  )
  const ranked = rankStoppageSeeds(doc, graph)
  // Occupancy is worked out just for the nodes that the ranking names as leads, not for the whole
  // document.
  const leads = new Set(ranked.flatMap(({ attentionLeadIds }) => attentionLeadIds))
  const names = {
    titleOf: (id: string) => {
      const node = doc.nodes.find((one) => one.id === id)
      // A seed or lead that has no node in the document is shown by its id.
      return node ? nodeTitle(node) : id
    },
    occupancyByNodeId: occupancies(doc, leads),
  }
  return ranked.map((stoppage) => ({
    seedNodeId: stoppage.seedNodeId,
    title: names.titleOf(stoppage.seedNodeId),
    line: formatRankedStoppageLine(stoppage, names),
    clearAction: stoppage.clearAction,
  }))
}

/** Of those of whom anything is known. */
function occupancies(doc: CanvasDoc, nodeIds: ReadonlySet<string>): ReadonlyMap<string, string> {
  const chats = chatActivityFeed(doc, chatCoarse$.getState())
  const seats = agentSeat$.getState().byBindingId
  const nodes = doc.nodes.filter(({ id }) => nodeIds.has(id))
  return new Map(
    nodes.flatMap((node) => {
      const seat = clueFromAgentSeat(seats[nativeBinding(node)?.bindingId ?? ''])
      // What the seat tells goes before the chat feed, and the node's flags are added to it. The
      // feed is asked only when there is no clue from a seat.
      const clue: OccupancyClue | undefined = seat
        ? withFlags(seat, node.devev?.flags)
        : chats.clueFor(node.id)
      // A node without a clue gets no entry, so the map may hold fewer ids than were asked for.
      return clue ? [[node.id, deriveOccupancy({ ...clue, nowMs: Date.now() })]] : []
    }),
  )
}
