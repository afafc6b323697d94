/*
 * Lists the items in work whose state calls for attention, over all canvases, paused ones as well.
 * Each becomes an entry that points to the card holding the item, and to the asking agent if its
 * card is found.
 */
import { cardTitle } from '../../../shared/canvas/node-title.ts'
import { oneLine } from '../../../shared/one-line.ts'
import { taskBrief } from '../../../shared/work/item-text.ts'
import { isAttentionState } from '../../../shared/work/task-states.ts'
import type { HeldUp } from '../../../shared/ipc/records/factory.ts'
import { agentInSeat, itemsInWork } from './canvas-work.ts'
import type { Known } from './known.ts'

/** What agents have asked in writing. */
export function questions({ factory }: Known): readonly HeldUp[] {
  const todo = factory.station.role === 'remote' ? 'Answer on the Ruvoded Center.' : 'Answer it.'
  return [...factory.docs].flatMap(([canvasName, doc]) =>
    doc.nodes.flatMap((sink) =>
      itemsInWork(sink)
        .filter(({ state }) => isAttentionState(state))
        .map((item): HeldUp => {
          const agent = agentInSeat(factory, canvasName, doc, item.claimedBy)
          // The id comes from the item, not the agent: two questions of one agent stay two
          // entries. Without a card for the agent the question is still listed, as from “An
          // agent”.
          return {
            id: `question:${item.id}`,
            kind: 'asks',
            canvasName,
            nodeId: sink.id,
            itemId: item.id,
            ...(agent && { agentId: agent.id }),
            who: agent ? cardTitle(agent) : 'An agent',
            what: sink.devev?.requests
              ? `asks: ${oneLine(taskBrief(item))}`
              : `needs input for “${oneLine(taskBrief(item))}”`,
            todo,
          }
        }),
    ),
  )
}
