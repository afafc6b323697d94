/*
 * Shows the form for a new task and hands title, details and role to the board's createTask. The
 * fields are kept as unsent text under keys that carry the node id, so they outlast the dialog and
 * each node has its own set. Closing the surface keeps that text, while Cancel and the × button
 * clear it first. A successful creation clears it as well; after a failed one it stays, and the
 * board's error is shown above the form.
 */
import { useId } from 'react'
import type { FormEvent } from 'react'
import { workRolesInDoc } from '../../../shared/canvas/work-roles.ts'
import { state$ as page$ } from '../../app/state.ts'
import { unsentWork } from '../../app/unsent-text.ts'
import { Button, IconButton } from '../../ui/button.tsx'
import dialog from '../../ui/dialog.module.css'
import { FieldLabel, Input, Textarea } from '../../ui/fields.tsx'
import { FocusSurface } from '../../ui/focus-surface.tsx'
import { OverlayHeader } from '../../ui/overlay-header.tsx'
import { Refusal } from '../items/refusal.tsx'
import { useBoard, useBoardState } from './board.ts'
import css from './task-create-dialog.module.css'

/**
 * Applied through the input's maxLength, which holds back typed and pasted text. It counts UTF-16
 * code units, so an emoji such as 🙂 uses two of the 180.
 */
const MAX_TITLE_LENGTH = 180

const DESCRIPTION_HINT =
  'Describe the context, constraints, expected result, and any proof the worker should return…'

export function TaskCreateDialog({ nodeId }: { nodeId: string }) {
  const { state$, createTask } = useBoard()
  const isPending = useBoardState(({ creatingPending }) => creatingPending)
  const error = useBoardState((board) => board.error)
  // A field without a draft comes back as undefined, and the default turns that into an empty
  // string. Without it React would take the input for an uncontrolled one until the first key.
  const [title = '', setTitle] = unsentWork.useText(`title of a new task for ${nodeId}`)
  const [role = '', setRole] = unsentWork.useText(`role of a new task for ${nodeId}`)
  const [details = '', setDetails] = unsentWork.useText(`description of a new task for ${nodeId}`)
  // Ties the role field to its datalist by an id that is unique on the page. The list only
  // suggests roles, and any other text is accepted. It is read with getState during drawing, so a
  // change of the document alone does not refresh it.
  const roles = useId()

  /** A key or a press beside the dialog may be a slip: the fields are as they were when it opens again. */
  const putAside = () => {
    // While a creation is under way the dialog cannot be put aside, so its outcome is still seen
    // here. The error is emptied along with it, or the next opening would start with the old
    // refusal.
    if (!isPending) state$.setState({ creating: false, error: '' })
  }
  // Setting undefined brings each field back to having no draft, which the defaults above show as
  // empty.
  const clear = () => [setTitle, setRole, setDetails].forEach((set) => set(undefined))
  // clear has no check for a pending creation, unlike putAside. Both buttons that call cancel are
  // disabled meanwhile; a new caller needs the same guard, or the fields would empty while the
  // dialog stays open.
  const cancel = () => {
    clear()
    putAside()
  }
  const onSubmit = async (event: FormEvent) => {
    event.preventDefault()
    // A title of spaces alone stops here, before anything is sent. The fields are cleared only
    // once createTask has resolved to a truthy value, so they must not be emptied before the
    // await.
    if (!isPending && title.trim() && (await createTask(title, details, role))) clear()
  }

  return (
    <FocusSurface label="Create task" measure="form" height="fit" onClose={putAside}>
      <OverlayHeader
        eyebrow="new task"
        title="Define the work"
        status="Give the worker enough context to act without guessing."
        actions={
          <IconButton
            aria-label="Close task creator"
            data-tooltip="Close"
            disabled={isPending}
            onClick={cancel}
          >
            ×
          </IconButton>
        }
      />
      <Refusal text={error} onDismiss={() => state$.setState({ error: '' })} />
      <form className={dialog.dialog} onSubmit={onSubmit}>
        <div className={css.field}>
          <FieldLabel>
            Title
            <Input
              autoFocus
              maxLength={MAX_TITLE_LENGTH}
              readOnly={isPending}
              placeholder="What needs doing?"
              value={title}
              onChange={(event) => setTitle(event.target.value)}
            />
          </FieldLabel>
          <small>A concise outcome that stays readable on the board.</small>
        </div>
        <div className={css.field}>
          <FieldLabel>
            Task role
            <Input
              list={roles}
              placeholder="e.g. Security Agent"
              readOnly={isPending}
              value={role}
              onChange={(event) => setRole(event.target.value)}
            />
          </FieldLabel>
          <datalist id={roles}>
            {workRolesInDoc(page$.getState().doc).map((known) => (
              <option key={known} value={known} />
            ))}
          </datalist>
          <small>The specialization this task should be routed to.</small>
        </div>
        <div className={css.field}>
          <FieldLabel>
            Description
            <Textarea
              rows={9}
              placeholder={DESCRIPTION_HINT}
              readOnly={isPending}
              value={details}
              onChange={(event) => setDetails(event.target.value)}
            />
          </FieldLabel>
          <small>Long-form is welcome. Line breaks and detailed acceptance notes are preserved.</small>
        </div>
        <footer>
          <Button disabled={isPending} onClick={cancel}>
            Cancel
          </Button>
          <Button variant="primary" type="submit" disabled={isPending || !title.trim()}>
            {isPending ? 'Creating…' : 'Create task'}
          </Button>
        </footer>
      </form>
    </FocusSurface>
  )
}
