import { useState } from 'react'
import type { MouseEvent, ReactNode } from 'react'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { LineEditor } from '../../cards/card-editors.tsx'
import { useEditRequest } from '../../cards/card-requests.ts'
import css from './editable-card.module.css'
import { NodeShell } from './node-shell.tsx'

interface EditableCardProps {
  node: CanvasNode
  selected: boolean
  blocked: boolean
  /** The accessible name of the editor. */
  label: string
  value: string
  /** Gets the new value, trimmed and not empty. */
  onChange: (value: string) => void
  onOpen?: () => void
  /** Under the view, while that shows. */
  footer?: ReactNode
  /** Shown in place of the view that opens the editor. */
  body?: ReactNode
  /** What a double click on the body does. */
  onOpenBody?: () => void
  children?: ReactNode
}

/** A card that shows one line of text, a path or an address, and edits it in place. */
export function EditableCard({
  node,
  selected,
  blocked,
  label,
  value,
  onChange,
  onOpen,
  footer,
  body,
  onOpenBody,
  children,
}: EditableCardProps) {
  const [editing, setEditing] = useState(false)
  const edit = () => setEditing(true)
  useEditRequest(node.id, edit)

  const onClick = (event: MouseEvent) => {
    // The first click selects the card, one with a key held picks several. A key press on a button counts as
    // no click.
    if (event.detail > 0 && (!selected || event.ctrlKey || event.metaKey)) return
    event.stopPropagation()
    edit()
  }
  const save = (text: string) => {
    if (text.trim() && text.trim() !== value) onChange(text.trim())
  }

  return (
    <NodeShell
      node={node}
      selected={selected}
      blocked={blocked}
      onEdit={edit}
      onDoubleClick={body ? onOpenBody : edit}
      onOpen={onOpen}
    >
      {editing ? (
        <LineEditor label={label} initial={value} onSave={save} onClose={() => setEditing(false)} />
      ) : (
        (body ?? (
          <div className={css.content}>
            <button type="button" className={css.view} onClick={onClick}>
              {children}
            </button>
            {footer}
          </div>
        ))
      )}
    </NodeShell>
  )
}
