/*
 * Draws one task on the board as a draggable card, and swaps the card's face for a small title
 * form while that task is being edited. Whether it is selected, edited or pending is looked up by
 * task id through the board's hooks, so a press only writes the selection to the board's store and
 * the marks come back from there. The face works out role, question and update count from the task
 * each time it is drawn. The retired-seat check and its chip are exported, so the detail panel
 * marks a stalled task in the same way.
 */
import { useDraggable } from '@dnd-kit/react'
import { memo } from 'react'
import type { FormEvent, KeyboardEvent } from 'react'
import { taskBrief } from '../../../shared/work/item-text.ts'
import { questionOf, textOfMessage } from '../../../shared/work/questions.ts'
import { isAttentionState, isTerminalTaskState } from '../../../shared/work/task-states.ts'
import type { Task } from '../../../shared/work/types.ts'
import { updatesOf } from '../../../shared/work/without-thread.ts'
import { useIsRemote } from '../../app/machines.ts'
import { usePageState } from '../../app/state.ts'
import { unsentWork } from '../../app/unsent-text.ts'
import { oneLine } from '../../../shared/one-line.ts'
import { writtenOut } from '../../../shared/written-out.ts'
import { Button } from '../../ui/button.tsx'
import { Chip, StatusDot } from '../../ui/captions.tsx'
import { FieldLabel, Input } from '../../ui/fields.tsx'
import { Claimant } from '../items/claimant.tsx'
import { currentTitle, taskRole } from '../items/item-text.ts'
import { chipToneForState, isTaskClaimantRetired, stateLabel, toneForState } from '../items/lanes.ts'
import type { LaneId } from '../items/lanes.ts'
import { OnItsWayChip } from '../items/on-its-way.tsx'
import { activeSeats, nodeOfSeat } from '../items/seats.ts'
import { enterPanel, WAITS } from '../items/side-panel.tsx'
import { useBoard, useBoardState, useIsPending } from './board.ts'
import { TaskActionsMenu } from './task-actions-menu.tsx'
import css from './task-card.module.css'

/** What a card carries when it is dragged. */
export interface CardInHand {
  readonly kind: 'task'
  readonly taskId: string
  /**
   * The lane that drew the card, handed down as a prop and not worked out from the task's state.
   */
  readonly laneId: LaneId
}

/**
 * memo compares the task by identity, so a task changed in place would keep its old face; a change
 * has to arrive as a new object.
 */
export const TaskCard = memo(function TaskCard({ task, laneId }: { task: Task; laneId: LaneId }) {
  const { state$ } = useBoard()
  const isPending = useIsPending(task.id)
  // The comparison sits inside the selector, so this card receives true or false and not an id
  // that changes with each selection.
  const isSelected = useBoardState(({ selectedTaskId }) => selectedTaskId === task.id)
  const isEditing = useBoardState(({ editingTaskId }) => editingTaskId === task.id)
  const isRetired = useClaimantRetired(task)
  const isClosed = isTerminalTaskState(task.state)
  const isRemote = useIsRemote()
  const data: CardInHand = { kind: 'task', taskId: task.id, laneId }
  const { ref, isDragSource } = useDraggable({
    id: task.id,
    type: 'task',
    data,
    disabled: isClosed || isPending || isEditing || isRemote,
  })

  // A moment after the board has opened, finished tasks get their titles.
  const title = task.history.length > 0 ? currentTitle(task) : ''
  // The first press selects the task, and a press on the card already selected moves on into the
  // panel. Clicks in the title form bubble up to the card, so without the check for editing they
  // would select it or call enterPanel in the middle of typing.
  const select = () => {
    if (isEditing) return
    if (isSelected) enterPanel()
    else state$.setState({ selectedTaskId: task.id })
  }
  const onKeyDown = (event: KeyboardEvent) => {
    // Keys pressed in the menu button or the title field bubble up here too. Only those pressed on
    // the card itself count, or a space typed into the title would be swallowed.
    if (event.target !== event.currentTarget || !['Enter', ' '].includes(event.key)) return
    // Space would otherwise scroll the page.
    event.preventDefault()
    select()
  }
  return (
    <div
      ref={ref}
      role="listitem"
      tabIndex={0}
      aria-label={`Open details for ${title}${isRetired ? ', stalled because its claimed seat is retired' : ''}`}
      aria-busy={isPending || undefined}
      aria-current={isSelected || undefined}
      className={css.card}
      data-glides={task.id}
      data-in-hand={isDragSource || undefined}
      data-closed={isClosed || undefined}
      data-fixed={isClosed || isRemote || undefined}
      onClick={select}
      onKeyDown={onKeyDown}
      {...{ [WAITS]: isAttentionState(task.state) || undefined }}
    >
      <span className={css.grip} data-tooltip={isClosed ? 'Closed tasks cannot move' : 'Drag task'} />
      {isEditing ? <TitleEditor task={task} /> : <TaskFace task={task} title={title} isRetired={isRetired} />}
    </div>
  )
})

/**
 * The whole check runs inside the page selector, so a card also turns stalled when the seats on
 * the page change while the task itself does not.
 */
export function useClaimantRetired({ state, claimedBy }: Task): boolean {
  return usePageState((page) => isTaskClaimantRetired(state, claimedBy, activeSeats(page)))
}

/**
 * A retired seat outranks the task's state: a task in 'working' then gets a crimson dot without a
 * pulse. The parent passes isRetired in, so the dot, the chip and the card's aria-label rest on
 * one answer.
 */
function TaskFace({ task, title, isRetired }: { task: Task; title: string; isRetired: boolean }) {
  const role = taskRole(task)
  const isRemote = useIsRemote()
  const asks = isAttentionState(task.state)
  // The seat is looked up only for a task that asks; for others the selector gives undefined
  // whatever happens on the page.
  const workerId = usePageState((state) => (asks ? nodeOfSeat(state, task.claimedBy) : undefined))
  // Messages are joined into one line, so "Which key?" and "For how long?" become "Which key? For
  // how long?". The value is false for a task that does not ask and empty when there is no text,
  // and neither draws the paragraph.
  const asked = asks && questionOf(task, workerId).map(textOfMessage).join(' ')
  const updates = updatesOf(task)
  return (
    <>
      <strong className={css.title}>{writtenOut(oneLine(title))}</strong>
      {!isRemote && <TaskActionsMenu task={task} title={title} />}
      <p className={css.worker}>
        <StatusDot
          tone={isRetired ? 'crimson' : toneForState(task.state)}
          pulse={task.state === 'working' && !isRetired}
        />
        <Claimant seatId={task.claimedBy} />
        {role && <span className={css.role}>{oneLine(role)}</span>}
      </p>
      {asked && <p className={css.asked}>{writtenOut(oneLine(asked))}</p>}
      <footer className={css.footer}>
        <OnItsWayChip itemId={task.id}>
          <Chip tone={chipToneForState(task.state)}>{stateLabel(task.state)}</Chip>
        </OnItsWayChip>
        {isRetired && <StalledChip />}
        {updates > 0 && (
          <span className={css.updates}>
            {updates} update{updates === 1 ? '' : 's'}
          </span>
        )}
      </footer>
    </>
  )
}

const STALLED = 'This task remains claimed, but its ActorSeatId is absent from the current actor projection.'

export function StalledChip() {
  return (
    <Chip tone="crimson" title={STALLED}>
      Stalled · retired seat
    </Chip>
  )
}

function TitleEditor({ task }: { task: Task }) {
  const { state$, saveTaskTitle } = useBoard()
  // The detail panel keeps its title draft under another key, so text typed in one editor does not
  // turn up in the other.
  const [draft, setDraft] = unsentWork.useText(`card title of ${task.id}`)
  const isPending = useIsPending(task.id)
  // With ?? an emptied field stays empty; || would put the old title back as soon as the last
  // letter was deleted.
  const text = draft ?? taskBrief(task)
  const drop = () => {
    setDraft(undefined)
    state$.setState({ editingTaskId: undefined })
  }
  const onSubmit = async (event: FormEvent) => {
    event.preventDefault()
    // Text of spaces alone is not sent, but other text goes out untrimmed. When the save reports
    // failure the draft stays, so nothing typed is lost.
    if (text.trim() && (await saveTaskTitle(task, text))) setDraft(undefined)
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return
    event.preventDefault()
    drop()
  }
  return (
    <form className={css.editor} onSubmit={onSubmit} onKeyDown={onKeyDown}>
      <FieldLabel>
        Task title
        <Input
          autoFocus
          value={text}
          readOnly={isPending}
          onChange={(event) => setDraft(event.target.value)}
        />
      </FieldLabel>
      <div className={css.buttons}>
        <Button size="xs" variant="subtle" onClick={drop}>
          Keep current
        </Button>
        <Button size="xs" variant="primary" type="submit" disabled={!text.trim()}>
          Save title
        </Button>
      </div>
    </form>
  )
}
