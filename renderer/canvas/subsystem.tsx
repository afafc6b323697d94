import { redo, undo } from '../app/document/document.ts'
import { focusCardOnceLost } from '../app/selection.ts'
import { NO_SELECTION, state$ } from '../app/state.ts'
import type { PageSubsystem } from '../app/subsystem.ts'
import { EntityCard } from './cards/entity-card.tsx'
import { followPauses } from '../cards/pause.ts'
import { TimerCard, WatcherCard } from './cards/scheduler-cards.tsx'
import { Canvas } from './field/canvas.tsx'

/** The node-graph field of the open canvas, and the cards of what needs no subsystem of its own. */
export const canvas: PageSubsystem = {
  name: 'canvas',
  start: followPauses,
  places: { field: Canvas },
  nodes: {
    agent: { Card: ({ node }) => <EntityCard node={node} kind="agent" /> },
    watcher: { Card: WatcherCard },
    timer: { Card: TimerCard },
  },
  onKey,
}

function onKey({ key, metaKey, ctrlKey, shiftKey }: KeyboardEvent): boolean {
  if (key === 'Escape') return clearSelection()
  if (!(metaKey || ctrlKey) || key.toLowerCase() !== 'z') return false
  if (shiftKey) redo()
  else undo()
  return true
}

function clearSelection(): boolean {
  const { doc, selectedNodeId, selectedNodeIds, selectedEdgeId } = state$.getState()
  const hasSelection = Boolean(selectedNodeId || selectedNodeIds.length > 0 || selectedEdgeId)
  if (!hasSelection) return false
  const isOnCommand = document.activeElement?.closest('[data-field-bar]')
  state$.setState(NO_SELECTION)
  // The commands go with the selection, and the focus with them.
  const edge = doc.edges.find(({ id }) => id === selectedEdgeId)
  if (isOnCommand) focusCardOnceLost(edge?.fromNode ?? selectedNodeIds[0] ?? selectedNodeId)
  return true
}
