/*
 * Builds the toolbar of one card from what its parent hands in. Edit and expand show up only when
 * their handlers are given, and pause only for nodes that isExecutableNode accepts. Nothing is
 * kept here: the flag and delete buttons write straight to the document, and the pause button
 * reads and sets the pause state of its node.
 */
import { Flag, Maximize2, Pause, Pencil, Play, Trash2 } from 'lucide-react'
import type { ReactNode } from 'react'
import { isExecutableNode } from '../../../shared/canvas/kinds.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { deleteNode } from '../../app/document/delete-nodes.ts'
import { commitCanvasEditorDrafts } from '../../app/document/flush-edits.ts'
import { toggleFlag } from '../../app/document/setters.ts'
import css from '../../cards/node-actions.module.css'
import { setScopePaused, useNodePaused } from '../../cards/pause.ts'
import { PressButton } from '../../cards/press-button.tsx'
import { CardToolbar } from './card-toolbar.tsx'

interface NodeActionsProps {
  node: CanvasNode
  onEdit?: () => void
  onMaximize?: () => void
  toolbarExtras?: ReactNode
  /** The operator's own flag. */
  flagBlocker: boolean
  /**
   * Colours the flag button as a set flag does, yet a press still toggles the operator's own flag.
   */
  liveHerdrBlocked: boolean
}

export function NodeActions({
  node,
  onEdit,
  onMaximize,
  toolbarExtras,
  flagBlocker,
  liveHerdrBlocked,
}: NodeActionsProps) {
  // Shown only while the operator's flag is off. With flagBlocker false and liveHerdrBlocked true
  // the button is already crimson, so the tip says that a press pins the flag.
  const blockerTip = liveHerdrBlocked ? 'herdr blocked (live) — flag to pin' : 'flag blocker'
  return (
    <CardToolbar>
      {onEdit && (
        <PressButton label="Edit item" tooltip="edit item" onPress={onEdit}>
          <Pencil />
        </PressButton>
      )}
      {onMaximize && (
        <PressButton label="Expand note editor" tooltip="expand editor" onPress={onMaximize}>
          <Maximize2 />
        </PressButton>
      )}
      {toolbarExtras}
      {isExecutableNode(node) && <PauseButton nodeId={node.id} />}
      <PressButton
        label={flagBlocker ? 'Clear blocker flag' : 'Flag blocker'}
        tooltip={flagBlocker ? 'clear blocker flag' : blockerTip}
        className={(flagBlocker || liveHerdrBlocked) && css.crimson}
        onPress={() => toggleFlag(node.id, 'blocker')}
      >
        <Flag />
      </PressButton>
      <PressButton
        label="Delete node"
        tooltip="delete node"
        tone="danger"
        onPress={() => {
          // An undo brings back what was being written too.
          commitCanvasEditorDrafts()
          // Must follow the commit. An open note draft that is committed after the deletion would
          // find its node gone, and saveNote would then add the note again.
          deleteNode(node.id)
        }}
      >
        <Trash2 />
      </PressButton>
    </CardToolbar>
  )
}

/**
 * A component of its own, so that the pause state is read only for nodes that can be paused.
 */
function PauseButton({ nodeId }: { nodeId: string }) {
  const paused = useNodePaused(nodeId)
  return (
    <PressButton
      label={paused ? 'Resume node' : 'Pause node'}
      tooltip={paused ? 'node paused — click to resume' : 'pause node (seat stops acting)'}
      className={paused && css.amber}
      onPress={() => void setScopePaused({ kind: 'node', id: nodeId }, !paused)}
    >
      {paused ? <Play /> : <Pause />}
    </PressButton>
  )
}
