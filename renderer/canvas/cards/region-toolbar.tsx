/*
 * Draws the three icon buttons of a region. Edit and folder paths go back to the caller through
 * callbacks, while delete calls the document's deleteNode with the node's id straight from the
 * click, with no question asked in between.
 */
import { Folder, Pencil, Trash2 } from 'lucide-react'
import { deleteNode } from '../../app/document/delete-nodes.ts'
import { IconButton } from '../../ui/button.tsx'
import { CardToolbar } from './card-toolbar.tsx'

interface RegionToolbarProps {
  nodeId: string
  /**
   * Changes only the look and the wording of the folder button: the accent tone and a ' (set)'
   * suffix. The click does the same either way.
   */
  hasPaths: boolean
  onEdit: () => void
  onPaths: () => void
}

export function RegionToolbar({ nodeId, hasPaths, onEdit, onPaths }: RegionToolbarProps) {
  return (
    <CardToolbar>
      <IconButton size="sm" aria-label="Edit region" data-tooltip="edit region" onClick={onEdit}>
        <Pencil />
      </IconButton>
      <IconButton
        size="sm"
        tone={hasPaths ? 'accent' : 'default'}
        aria-label={`Region folder paths${hasPaths ? ' (set)' : ''}`}
        data-tooltip={`folder paths${hasPaths ? ' (set)' : ''}`}
        onClick={onPaths}
      >
        <Folder />
      </IconButton>
      <IconButton
        size="sm"
        tone="danger"
        aria-label="Delete region"
        data-tooltip="delete region"
        onClick={() => deleteNode(nodeId)}
      >
        <Trash2 />
      </IconButton>
    </CardToolbar>
  )
}
