/*
 * Previews and carries out the adding of agent cards. The preview merges the known snapshots into
 * the document without storing the result; the action has the cards generated by canvas name,
 * reloads the canvas and goes to the first new card.
 */
import { mergePortfolioInto } from '../../../shared/canvas/portfolio-cards.ts'
import type { CanvasDoc } from '../../../shared/canvas/types.ts'
import type { SnapshotState } from '../../../shared/ipc/records/factory.ts'
import { messageOf } from '../../../shared/message-of.ts'
import { getOrlendApi } from '../../app/bridge.ts'
import { canvasExternalReload } from '../../app/document/external-reload.ts'
import { nodeTitle } from '../../app/document/node-text.ts'
import { flushPendingCanvasSave } from '../../app/document/saving.ts'
import { focusNode } from '../../app/selection.ts'
import { state$, usePageState } from '../../app/state.ts'

const NAMES_SHOWN = 4

/** What the entry of the palette is going to add, as far as the agents are known. */
export const HermesAgentsToAdd = () => usePageState(({ doc, snapshots }) => agentsToAdd(doc, snapshots))

function agentsToAdd(doc: CanvasDoc, snapshots: SnapshotState): string {
  // Counts on the merge appending: what lies beyond the old length is new. Six new cards give four
  // names "and 2 more".
  const added = mergePortfolioInto(doc, snapshots).nodes.slice(doc.nodes.length)
  if (added.length > 0) {
    const names = added.slice(0, NAMES_SHOWN).map((node) => nodeTitle(node).replace(' · ', ' on '))
    const others = added.length > NAMES_SHOWN ? ` and ${added.length - NAMES_SHOWN} more` : ''
    return `to chat with · adds ${names.join(', ')}${others}`
  }
  // Without a bundle this is undefined and reads as no answer.
  const [hermes] = snapshots.bundles
  if (hermes?.entities.length) return 'to chat with · all are on this canvas'
  return hermes?.ok ? 'to chat with · there are none yet' : 'to chat with · hermes does not answer'
}

/** Puts a card on the canvas for each agent that can be chatted with, and goes to the first. */
export async function addHermesAgents(): Promise<void> {
  const { canvasName } = state$.getState()
  try {
    // Generating gets just the name, so unsaved edits must be written first.
    await flushPendingCanvasSave()
    const known = new Set(state$.getState().doc.nodes.map(({ id }) => id))
    const answer = await getOrlendApi()?.generatePortfolio?.(canvasName)
    // A missing bridge also ends here, in the error below.
    const added = answer?.doc.nodes.find(({ id }) => !known.has(id))
    if (!added) throw new Error('No Hermes agent was found that is not on this canvas.')
    await canvasExternalReload.changed(canvasName)
    // The user may have changed canvas during the waits.
    if (state$.getState().canvasName === canvasName) focusNode(added.id)
  } catch (error) {
    state$.setState({ error: messageOf(error) })
  }
}
