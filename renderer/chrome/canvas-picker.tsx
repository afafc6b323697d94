import { Plus, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { FormEvent } from 'react'
import type { CanvasSummary } from '../../shared/ipc/records/canvas.ts'
import { Button, IconButton } from '../ui/button.tsx'
import { Dropdown } from '../ui/dropdown.tsx'
import { FieldLabel, Input } from '../ui/fields.tsx'
import { FocusSurface } from '../ui/focus-surface.tsx'
import css from './canvas-picker.module.css'

interface CanvasPickerProps {
  canvases: readonly CanvasSummary[]
  canvasName: string
  busy: boolean
  onOpen: (name: string) => void
  onCreate: (name: string) => void
  onDelete: (name: string) => void
}

export function CanvasPicker({ canvases, canvasName, busy, onOpen, onCreate, onDelete }: CanvasPickerProps) {
  const [creating, setCreating] = useState(false)
  /** The canvas that was open when the question came up. */
  const [deleting, setDeleting] = useState('')
  return (
    <div role="group" aria-label="Canvas switcher" className={css.picker}>
      <Dropdown
        value={canvasName}
        options={canvases.map(({ name }) => ({ value: name, label: name }))}
        onChange={onOpen}
        disabled={busy}
        aria-label="Active canvas"
        aria-busy={busy}
        title={busy ? 'opening canvas…' : 'switch canvas'}
        placeholder="select canvas"
        emptyLabel="no canvases"
        triggerClassName={css.trigger}
        uppercase
      />
      {busy && (
        <span role="status" className={css.opening}>
          opening
        </span>
      )}
      <IconButton
        title="new canvas"
        aria-label="New canvas"
        disabled={busy}
        onClick={() => setCreating(true)}
      >
        <Plus />
      </IconButton>
      <IconButton
        tone="danger"
        title="delete canvas"
        aria-label="Delete canvas"
        disabled={busy || !canvasName}
        onClick={() => setDeleting(canvasName)}
      >
        <Trash2 />
      </IconButton>
      {creating && <CreateDialog onCreate={onCreate} onClose={() => setCreating(false)} />}
      {deleting && <DeleteDialog name={deleting} onDelete={onDelete} onClose={() => setDeleting('')} />}
    </div>
  )
}

function CreateDialog({ onCreate, onClose }: { onCreate: (name: string) => void; onClose: () => void }) {
  const [typed, setTyped] = useState('')
  const name = typed.trim()
  const submit = (event: FormEvent) => {
    event.preventDefault()
    if (!name) return
    onCreate(name)
    onClose()
  }
  return (
    <FocusSurface
      label="New canvas"
      measure="form"
      height="fit"
      layer="detail"
      panelClassName={css.dialog}
      onClose={onClose}
    >
      <form onSubmit={submit}>
        <h2>New canvas</h2>
        <p>Choose a short name for this canvas.</p>
        <FieldLabel>
          name
          <Input
            autoFocus
            aria-label="Canvas name"
            placeholder="research"
            spellCheck={false}
            value={typed}
            onChange={(event) => setTyped(event.target.value)}
          />
        </FieldLabel>
        <footer>
          <Button onClick={onClose}>cancel</Button>
          <Button type="submit" variant="primary" disabled={!name}>
            create
          </Button>
        </footer>
      </form>
    </FocusSurface>
  )
}

interface DeleteDialogProps {
  name: string
  onDelete: (name: string) => void
  onClose: () => void
}

function DeleteDialog({ name, onDelete, onClose }: DeleteDialogProps) {
  const submit = (event: FormEvent) => {
    event.preventDefault()
    onDelete(name)
    onClose()
  }
  return (
    <FocusSurface
      label="Delete canvas"
      measure="form"
      height="fit"
      layer="detail"
      panelClassName={css.dialog}
      onClose={onClose}
    >
      <form onSubmit={submit}>
        <h2>Delete canvas</h2>
        <p>
          Permanently delete <strong>{name}</strong>? This cannot be undone.
        </p>
        <footer>
          <Button autoFocus onClick={onClose}>
            cancel
          </Button>
          <Button type="submit" variant="danger">
            delete
          </Button>
        </footer>
      </form>
    </FocusSurface>
  )
}
