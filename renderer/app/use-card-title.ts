import { titleOf } from '../../shared/canvas/node-title.ts'
import { nodeById } from './document/edit.ts'
import { usePageState } from './state.ts'

/** What a card is called now: it may have got another name since a view was opened from it. Empty without one. */
export const useCardTitle = (nodeId: string): string =>
  usePageState(({ doc }) => titleOf(nodeById(doc, nodeId), ''))
