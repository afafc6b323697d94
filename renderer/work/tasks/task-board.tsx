/*
 * Shows a queue's tasks in lanes, with a header, a search row, a details panel and a dialog for
 * new tasks. `TaskBoard` makes one store for each opening and hands it down by context; the parts
 * below read single values from it and write to it, so they need not pass callbacks to each other.
 * The tasks themselves come from outside the store and flow down as props. Search, drag and
 * landing meet in `TaskLanes`, which decides what each lane shows and where a moving card will
 * stand.
 */
import { Eye, EyeOff, Search } from 'lucide-react'
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { workRoleOf } from '../../../shared/canvas/work-roles.ts'
import type { Task } from '../../../shared/work/types.ts'
import { MAX_WORK_ROLE_LENGTH, setNodeWorkRole } from '../../app/document/setters.ts'
import { useTypedEdit } from '../../app/use-typed-edit.ts'
import { useIsRemote, usePlace, useSeenElsewhere } from '../../app/machines.ts'
import type { WorkDetailProps } from '../../cards/card-contract.ts'
import { Button, IconButton } from '../../ui/button.tsx'
import { Input } from '../../ui/fields.tsx'
import { giveFocus } from '../../ui/focus-return.ts'
import { FocusSurface } from '../../ui/focus-surface.tsx'
import { OverlayHeader } from '../../ui/overlay-header.tsx'
import { useWholeList } from '../items/finished.ts'
import { LANES } from '../items/lanes.ts'
import { Refusal } from '../items/refusal.tsx'
import { useGlance, useTasksOf } from '../../app/sent-work.ts'
import { BoardContext, makeTaskBoard, useBoard, useBoardState, useNoNewTasks } from './board.ts'
import { CardDrag } from './card-drag.tsx'
import { moveBetweenCards } from './card-keys.ts'
import css from './task-board.module.css'
import { TaskCreateDialog } from './task-create-dialog.tsx'
import { TaskDetailPanel } from './task-detail-panel.tsx'
import { landingIndex, TaskLane } from './task-lane.tsx'
import { useLanes } from './use-lanes.ts'

/** All tasks of a queue, by what they wait for. */
export function TaskBoard({ node, onClose }: WorkDetailProps) {
  // The initializer runs once for each mount, so the store lives as long as the board is open and
  // two boards never share one.
  const [board] = useState(() => makeTaskBoard(node.id))
  const tasks = useTasksOf(node)
  useWholeList(node.id, tasks)
  return (
    <BoardContext value={board}>
      <Board node={node} tasks={tasks} onClose={onClose} />
    </BoardContext>
  )
}

function Board({ node, tasks, onClose }: WorkDetailProps & { tasks: readonly Task[] }) {
  const { state$ } = useBoard()
  // While a card is held the surface does not close on Escape, so the key can end the drag.
  const isDragging = useBoardState(({ activeTaskId }) => activeTaskId !== undefined)
  const searchOpen = useBoardState((board) => board.searchOpen)
  const creating = useBoardState((board) => board.creating)
  // While the create dialog is open the refusal is not shown here, behind it.
  const error = useBoardState((board) => board.error)
  const selectedTaskId = useBoardState((board) => board.selectedTaskId)
  const noNewTasks = useNoNewTasks()
  // Looked up afresh in each render, so the panel shows the task as it is now and goes away with
  // it. Its key gives every task a panel with state of its own.
  const selected = tasks.find(({ id }) => id === selectedTaskId)
  return (
    // Escape first lets go of a card.
    <FocusSurface label="Task flow" onClose={onClose} closeOnEscape={!isDragging} panelClassName={css.panel}>
      <Header node={node} tasks={tasks} onClose={onClose} />
      {noNewTasks && (
        <p role="status" className={css.elsewhere}>
          {noNewTasks}
        </p>
      )}
      {searchOpen && <SearchRow />}
      {!creating && <Refusal text={error} onDismiss={() => state$.setState({ error: '' })} />}
      <div className={css.body}>
        <TaskLanes tasks={tasks} />
        {selected && <TaskDetailPanel key={selected.id} task={selected} />}
      </div>
      <Announcement />
      {creating && <TaskCreateDialog nodeId={node.id} />}
    </FocusSurface>
  )
}

function Header({ node, tasks, onClose }: WorkDetailProps & { tasks: readonly Task[] }) {
  const { state$ } = useBoard()
  // Opening and closing the search both empty the query; otherwise a hidden query would go on
  // filtering the lanes.
  const searchOpen = useBoardState((board) => board.searchOpen)
  const hideClosed = useBoardState((board) => board.hideClosed)
  const { inFlight, needsInput } = useGlance(tasks)
  // Machine and trouble are joined only as far as they are there: "attic" and "offline" would read
  // "kept on attic, offline".
  const place = usePlace(node)
  // A text is a reason why no task can be written here, and takes the "New task" button away.
  const noNewTasks = useNoNewTasks()
  const elsewhere = useSeenElsewhere(node)
  return (
    <OverlayHeader
      eyebrow="tasks"
      title="Task flow"
      status={
        <>
          {elsewhere ?? `${inFlight} in flight`}
          {needsInput > 0 && <b className={css.needs}> · {needsInput} need you</b>}
          {place?.isHere === false &&
            ` · kept on ${[place.machine, place.trouble].filter(Boolean).join(', ')}`}
        </>
      }
      actions={
        <>
          <WorkRole node={node} />
          <IconButton
            aria-label={searchOpen ? 'Close task search' : 'Search tasks'}
            data-tooltip="Search tasks"
            tone={searchOpen ? 'accent' : 'default'}
            onClick={() => state$.setState({ searchOpen: !searchOpen, query: '' })}
          >
            <Search />
          </IconButton>
          <IconButton
            aria-label={hideClosed ? 'Show closed tasks' : 'Hide closed tasks'}
            tone={hideClosed ? 'accent' : 'default'}
            onClick={() => state$.setState({ hideClosed: !hideClosed })}
          >
            {hideClosed ? <EyeOff /> : <Eye />}
          </IconButton>
          {!noNewTasks && (
            <Button variant="primary" onClick={() => state$.setState({ creating: true })}>
              New task
            </Button>
          )}
          <IconButton aria-label="Close task flow" data-tooltip="Close" onClick={onClose}>
            ×
          </IconButton>
        </>
      }
    />
  )
}

/** Only agents of that role are given the tasks of the queue. */
function WorkRole({ node }: { node: CanvasNode }) {
  const isRemote = useIsRemote()
  // Undefined means that nothing has been typed and the field shows the stored role. An emptied
  // field is an empty string, which is a draft too.
  const [draft, setDraft] = useState<string>()
  const keep = () => {
    // Merely passing through the field writes nothing to the document.
    if (draft !== undefined) setNodeWorkRole(node.id, draft)
    setDraft(undefined)
  }
  // Offers the pending write only while there is a draft. Enter saves by leaving the field, so it
  // takes the same path as any other blur.
  useTypedEdit(draft === undefined ? undefined : () => setNodeWorkRole(node.id, draft))
  return (
    <label className={css.role}>
      Work role
      <Input
        aria-label="Queue work role"
        readOnly={isRemote}
        placeholder="Any role"
        maxLength={MAX_WORK_ROLE_LENGTH}
        value={draft ?? workRoleOf(node) ?? ''}
        onChange={(event) => setDraft(event.target.value)}
        onBlur={keep}
        onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
      />
    </label>
  )
}

function SearchRow() {
  const { state$ } = useBoard()
  const query = useBoardState((board) => board.query)
  const field = useRef<HTMLInputElement>(null)
  // Read during the first render, before `autoFocus` takes the focus, so this is the element that
  // had it when the search was opened.
  const [opener] = useState(() => document.activeElement)
  const hint = 'Search task titles and workers'
  return (
    <div className={css.search}>
      <Search aria-hidden="true" />
      <Input
        ref={field}
        autoFocus
        aria-label={hint}
        placeholder={hint}
        value={query}
        onChange={(event) => state$.setState({ query: event.target.value })}
        onKeyDown={(event) => {
          // Other keys are left to the field. Escape ends the search alone, and the focus goes
          // back before the field is removed from under it.
          if (event.key !== 'Escape') return
          event.preventDefault()
          giveFocus(opener)
          state$.setState({ searchOpen: false, query: '' })
        }}
      />
      {query && (
        <Button
          size="xs"
          onClick={() => {
            // The button disappears with the query, so the focus has to leave it first or it would
            // be lost.
            field.current!.focus()
            state$.setState({ query: '' })
          }}
        >
          Clear search
        </Button>
      )}
    </div>
  )
}

function TaskLanes({ tasks }: { tasks: readonly Task[] }) {
  // `lanes` holds the tasks to show in each lane, `matching` the ones the landing place is
  // reckoned from.
  const { lanes, matching } = useLanes(tasks)
  const hideClosed = useBoardState((board) => board.hideClosed)
  const activeTaskId = useBoardState((board) => board.activeTaskId)
  const activeLane = useBoardState((board) => board.activeLane)
  const landing = useBoardState((board) => board.landing)
  // Only the closed lane can be hidden; the order of the others stays that of `LANES`.
  const shown = LANES.filter(({ id }) => id !== 'closed' || !hideClosed)
  // While a card is held, its target is the lane it is over. After the drop there is no active
  // task and `landing` takes over, so the gap stays open until the card arrives.
  const arrivesAt = activeTaskId ? activeLane : landing?.lane
  const arrivingId = activeTaskId ?? landing?.taskId
  // Undefined when nothing is moving or when the moving task is not among the matching ones.
  const arriving = matching.find(({ id }) => id === arrivingId)
  const board = useCardFocus()
  return (
    <CardDrag tasks={tasks}>
      <div ref={board} className={css.lanes} onKeyDown={moveBetweenCards}>
        {shown.map((lane) => (
          <TaskLane
            key={lane.id}
            lane={lane}
            tasks={lanes[lane.id]}
            landingAt={lane.id === arrivesAt ? landingIndex(arriving, arrivesAt, matching) : undefined}
          />
        ))}
      </div>
    </CardDrag>
  )
}

/**
 * The first card that waits for the operator has the focus when the board opens. A card that goes to another lane while
 * it has the focus keeps it, and the one that is open beside the lanes is in sight.
 */
function useCardFocus() {
  const selectedTaskId = useBoardState((state) => state.selectedTaskId)
  const board = useRef<HTMLDivElement>(null)
  // A ref and not state, because noting the focus must not render the board again.
  const focused = useRef<string>(undefined)
  useEffect(() => {
    board.current!.querySelector<HTMLElement>('[data-attention] [role="listitem"]')?.focus()
    // Listens on the whole document, so moving to an element outside the cards clears the note.
    // Otherwise a card could later take back a focus that the operator had moved on purpose.
    const note = ({ target }: FocusEvent) => {
      focused.current = (target as Element).closest<HTMLElement>('[data-glides]')?.dataset['glides']
    }
    document.addEventListener('focusin', note)
    return () => document.removeEventListener('focusin', note)
  }, [])
  // Runs after each render, without a dependency list, because any of them may move a card.
  // Removing the focused element makes the browser fall back to the body; the card with the same
  // id, now in its new lane, then gets the focus before the page is painted. It does not scroll,
  // so the view stays put.
  useLayoutEffect(() => {
    if (document.activeElement === document.body) {
      cardOf(board.current!, focused.current)?.focus({ preventScroll: true })
    }
  })
  // Depends on the selection alone, so later renders do not pull the lanes back after the operator
  // has scrolled. A card that is in sight already is not moved.
  useEffect(() => {
    cardOf(board.current!, selectedTaskId)?.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }, [selectedTaskId])
  return board
}

/**
 * Escaping keeps a quote or backslash in an id from breaking the selector.
 */
const cardOf = (board: HTMLElement, taskId = ''): HTMLElement | null =>
  board.querySelector<HTMLElement>(`[data-glides="${CSS.escape(taskId)}"]`)

function Announcement() {
  // The element stays mounted even without a text, since screen readers report changes inside a
  // live region that is already there.
  const announcement = useBoardState((board) => board.announcement)
  return (
    <div className={css.announcement} aria-live="polite" aria-atomic="true">
      {announcement}
    </div>
  )
}
