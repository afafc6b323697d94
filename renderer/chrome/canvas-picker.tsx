/*
 * Lets the operator switch between canvases, create one, export a digest and delete the open one.
 * CanvasPicker holds which dialog is open, while the work itself is left to the callbacks it is
 * given. Both dialogs are built on QuestionForm and follow one path: submit, call back with the
 * name, close. They do not wait for the outcome.
 */
import { Plus, Trash2 } from 'lucide-react'
import { useState } from 'react'
import type { FormEvent, ReactNode } from 'react'
import { CANVAS_NAME_INPUT_PATTERN, CANVAS_NAME_MAX_LENGTH } from '../../shared/canvas/canvas-name.ts'
import type { CanvasSummary } from '../../shared/ipc/records/canvas.ts'
import { canvasesRefused } from '../app/document/admission.ts'
import { lossesWith } from '../app/document/losses.ts'
import { state$ } from '../app/state.ts'
import { Button, IconButton } from '../ui/button.tsx'
import dialog from '../ui/dialog.module.css'
import { Dropdown } from '../ui/dropdown.tsx'
import { FieldLabel, Input } from '../ui/fields.tsx'
import { FocusSurface } from '../ui/focus-surface.tsx'
import { DigestExport } from './canvas-digest.tsx'
import css from './canvas-picker.module.css'

interface CanvasPickerProps {
  /**
   * Damaged canvases are listed too, marked as such, and can still be chosen.
   */
  canvases: readonly CanvasSummary[]
  /**
   * Empty when no canvas is open; export and delete are then disabled.
   */
  canvasName: string
  /**
   * True while a canvas is being opened. It disables all the controls, so no second action starts
   * on a canvas that is about to change.
   */
  busy: boolean
  onOpen: (name: string) => void
  onCreate: (name: string) => void
  onDelete: (name: string) => void
}

export function CanvasPicker({ canvases, canvasName, busy, onOpen, onCreate, onDelete }: CanvasPickerProps) {
  // Set to the opposite of canvasesRefused() on a click, so the dialog does not open while
  // canvases are refused.
  const [creating, setCreating] = useState(false)
  /** The canvas that was open when the question came up, and what is lost with it. */
  const [deleting, setDeleting] = useState<{ readonly name: string; readonly fate: string }>()
  // Finds out what would be lost before the question appears, so that the operator decides with
  // that in view. Nothing is deleted here.
  const askToDelete = async () => {
    if (canvasesRefused()) return
    // Name and nodes are both read at the click. If another canvas is opened during the wait, the
    // question still names the one these losses belong to.
    const { lost, staying } = await lossesWith(canvasName, state$.getState().doc.nodes)
    // One line for each entry, first what is lost and then what stays. If both lists are empty,
    // fate is an empty string and the dialog leaves the paragraph out.
    setDeleting({ name: canvasName, fate: [...lost, ...staying].join('\n') })
  }
  return (
    <div role="group" aria-label="Canvas switcher" className={css.picker}>
      <Dropdown
        value={canvasName}
        options={canvases.map(({ name, damaged }) => ({
          value: name,
          label: damaged ? `${name} · damaged` : name,
        }))}
        onChange={onOpen}
        disabled={busy}
        aria-label="Active canvas"
        aria-busy={busy}
        title={busy ? 'opening canvas…' : 'switch canvas'}
        placeholder="select canvas"
        emptyLabel="no canvases"
        className={css.dropdown}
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
        onClick={() => setCreating(!canvasesRefused())}
      >
        <Plus />
      </IconButton>
      <DigestExport canvasName={canvasName} disabled={busy || !canvasName} />
      <IconButton
        tone="danger"
        title="delete canvas"
        aria-label="Delete canvas"
        disabled={busy || !canvasName}
        onClick={askToDelete}
      >
        <Trash2 />
      </IconButton>
      {creating && (
        <CreateDialog canvases={canvases} onCreate={onCreate} onClose={() => setCreating(false)} />
      )}
      {deleting && <DeleteDialog {...deleting} onDelete={onDelete} onClose={() => setDeleting(undefined)} />}
    </div>
  )
}

interface CreateDialogProps {
  /**
   * Needed to tell whether a name is taken.
   */
  canvases: readonly CanvasSummary[]
  onCreate: (name: string) => void
  onClose: () => void
}

/**
 * Mounted anew each time it opens, so an abandoned name or refusal does not come back.
 */
function CreateDialog({ canvases, onCreate, onClose }: CreateDialogProps) {
  const [typed, setTyped] = useState('')
  // Empty means no refusal. It is decided on submit only, so a message stays while the operator
  // types and goes with the next attempt.
  const [refusal, setRefusal] = useState('')
  // Checked and handed on without the spaces around it, while the field keeps what was typed.
  // Spaces alone count as no name and leave the create button disabled.
  const name = typed.trim()
  const submit = (event: FormEvent) => {
    event.preventDefault()
    if (!name) return
    const reason = whyNoName(name, canvases)
    // Set before the return, so that an accepted name also clears an earlier message.
    setRefusal(reason)
    if (reason) return
    onCreate(name)
    onClose()
  }
  return (
    <QuestionForm title="New canvas" onSubmit={submit} onClose={onClose}>
      <p>Choose a short name for this canvas.</p>
      <FieldLabel>
        name
        <Input
          autoFocus
          aria-label="Canvas name"
          placeholder="research"
          spellCheck={false}
          aria-invalid={refusal !== ''}
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
        />
      </FieldLabel>
      {refusal && <p role="alert">{refusal}</p>}
      <footer>
        <Button onClick={onClose}>cancel</Button>
        <Button type="submit" variant="primary" disabled={!name}>
          create
        </Button>
      </footer>
    </QuestionForm>
  )
}

/**
 * Gives the message to show, or an empty string if the name will do. The form is checked first, so
 * a malformed name is never reported as taken.
 */
function whyNoName(name: string, canvases: readonly CanvasSummary[]): string {
  if (!CANVAS_NAME_INPUT_PATTERN.test(name)) {
    return (
      `A name consists of letters from A to Z, digits, hyphens and underscores, at most ${CANVAS_NAME_MAX_LENGTH}. ` +
      'It begins with a letter or a digit.'
    )
  }
  // Only the typed name is lowered, which counts on the listed names being in lower case:
  // "Research" is refused when "research" exists.
  const isTaken = canvases.some((canvas) => canvas.name === name.toLowerCase())
  return isTaken ? 'There is a canvas of this name already.' : ''
}

interface DeleteDialogProps {
  name: string
  /**
   * The lines joined in askToDelete; empty if there is nothing to tell.
   */
  fate: string
  onDelete: (name: string) => void
  onClose: () => void
}

/**
 * Cancel has the focus at first, so pressing Enter straight away closes the question and deletes
 * nothing.
 */
function DeleteDialog({ name, fate, onDelete, onClose }: DeleteDialogProps) {
  const submit = (event: FormEvent) => {
    // Otherwise the browser would submit the form itself and load a page in place of the
    // application.
    event.preventDefault()
    // The name kept with the question, not the canvas open by now.
    onDelete(name)
    onClose()
  }
  return (
    <QuestionForm title="Delete canvas" onSubmit={submit} onClose={onClose}>
      <p>
        Permanently delete <strong>{name}</strong>? This cannot be undone.
      </p>
      {fate && <p className={css.fate}>{fate}</p>}
      <footer>
        <Button autoFocus onClick={onClose}>
          cancel
        </Button>
        <Button type="submit" variant="danger">
          delete
        </Button>
      </footer>
    </QuestionForm>
  )
}

interface QuestionFormProps {
  title: string
  /**
   * Has to prevent the browser's own submit, as the form passes the event on untouched.
   */
  onSubmit: (event: FormEvent) => void
  onClose: () => void
  /**
   * Brings the footer as well, with the submit button that sets off onSubmit.
   */
  children: ReactNode
}

/**
 * The shared frame of both dialogs. The title is heading and label at once, and the form encloses
 * the children, so a submit button among them reaches onSubmit.
 */
function QuestionForm({ title, onSubmit, onClose, children }: QuestionFormProps) {
  return (
    <FocusSurface
      label={title}
      measure="form"
      height="fit"
      layer="detail"
      panelClassName={css.dialog}
      onClose={onClose}
    >
      <form className={dialog.dialog} onSubmit={onSubmit}>
        <h2>{title}</h2>
        {children}
      </form>
    </FocusSurface>
  )
}
