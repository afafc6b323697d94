/*
 * Draws one lane of the task board as a drop target, with its header, its cards and advice that
 * depends on the lane. Its tasks and the place for a landing card come from the parent, while the
 * active lane, the selected task and the search are read from the board's store. The buttons for a
 * new task only set a flag in that store. landingIndex is a plain function that works out where a
 * moved card would stand, counted in the way landingAt expects.
 */
import { useDroppable } from '@dnd-kit/react'
import { Plus } from 'lucide-react'
import { memo } from 'react'
import { useStore } from 'zustand'
import { canTransitionTaskState, isAttentionState } from '../../../shared/work/task-states.ts'
import type { Task } from '../../../shared/work/types.ts'
import { usePageState } from '../../app/state.ts'
import { pauseOfQueue } from '../../../shared/canvas/factory-pause.ts'
import { pause$ } from '../../cards/pause.ts'
import { Button, IconButton } from '../../ui/button.tsx'
import { Gliding } from '../items/gliding.tsx'
import { destinationState, laneForState } from '../items/lanes.ts'
import type { Lane, LaneId } from '../items/lanes.ts'
import { LongList } from '../items/long-list.tsx'
import { useBoard, useBoardState, useNoNewTasks } from './board.ts'
import { TaskCard } from './task-card.tsx'
import css from './task-lane.module.css'

/** With a line for the title and one for the worker. */
const CARD_HEIGHT = 96

interface TaskLaneProps {
  lane: Lane
  tasks: readonly Task[]
  /** Where there is room for a card that is dragged over the lane, or was just dropped there. */
  landingAt: number | undefined
}

/** A task can end in four ways, and a drop does not tell which. */
export const HOW_TO_CLOSE = 'Use the task actions menu to choose how this task should close.'

/**
 * Takes a place among the tasks in the list. As a string it can never equal a task object, so one
 * comparison tells the two apart and narrows the type.
 */
const LANDING = 'landing'

export const TaskLane = memo(function TaskLane({ lane, tasks, landingAt }: TaskLaneProps) {
  const { id, label, hint, Icon, state } = lane
  const { holdLane } = useBoard()
  const noNewTasks = useNoNewTasks()
  // A lane is highlighted when either the board's store or dnd-kit says that a card is over it;
  // the advice in the closed lane follows the store alone.
  const isOver = useBoardState(({ activeLane }) => activeLane === id)
  // The accepted type has to match the one TaskCard gives its draggable, or no card could be
  // dropped here.
  const { ref, isDropTarget } = useDroppable({ id, accept: 'task', data: { kind: 'lane', laneId: id } })
  // Undefined when the selected task stands in another lane.
  const selected = useBoardState(({ selectedTaskId }) => tasks.find((task) => task.id === selectedTaskId))
  // Copied because splice changes its array, and tasks belongs to the parent. The header's count
  // still uses tasks, so the landing place is not counted.
  const entries: (Task | typeof LANDING)[] = [...tasks]
  // Zero is a valid place, at the top, so the test is for undefined and not for a falsy value.
  // With tasks A, B, C and landingAt 1 the list becomes A, landing, B, C.
  if (landingAt !== undefined) entries.splice(landingAt, 0, LANDING)
  return (
    <section
      ref={ref}
      className={css.lane}
      aria-label={label}
      data-lane={id}
      data-tone={lane.tone}
      data-over={isOver || isDropTarget || undefined}
      data-attention={(state && isAttentionState(state)) || undefined}
      data-empty={tasks.length === 0 || undefined}
    >
      <header className={css.header}>
        <Icon aria-hidden="true" />
        <h3>{label}</h3>
        <span className={css.count} aria-label={`${tasks.length} tasks`}>
          {tasks.length}
        </span>
        {id === 'queue' && !noNewTasks && <NewTaskButton />}
      </header>
      <p className={css.hint}>{hint}</p>
      <div className={css.scroller} onPointerMove={() => holdLane(id)}>
        {id === 'closed' && isOver && <p className={css.advice}>{HOW_TO_CLOSE}</p>}
        {id === 'queue' && tasks.length > 0 && <PausedAdvice />}
        {entries.length === 0 && <EmptyLane lane={lane} />}
        <Gliding role="list">
          <LongList items={entries} itemHeight={CARD_HEIGHT} shown={selected} className={css.stretch}>
            {(entry) =>
              entry === LANDING ? (
                <div key={LANDING} className={css.landing} data-glides={LANDING} />
              ) : (
                <TaskCard key={entry.id} task={entry} laneId={id} />
              )
            }
          </LongList>
        </Gliding>
      </div>
    </section>
  )
})

function NewTaskButton() {
  const { state$ } = useBoard()
  return (
    <IconButton
      size="sm"
      aria-label="Create task in Queue"
      data-tooltip="Create task"
      onClick={() => state$.setState({ creating: true })}
    >
      <Plus />
    </IconButton>
  )
}

/** Nothing else on the board tells why no agent takes a task. */
function PausedAdvice() {
  const { nodeId } = useBoard()
  const { hydrated, state } = useStore(pause$)
  const paused = usePageState(({ doc }) => pauseOfQueue(state, doc, nodeId))
  // Silent until the pause state has been loaded, and when neither the factory nor this queue is
  // paused. A paused factory comes first: the queue's own pause is named only while the factory
  // plays, as in "Resume Review, and agents take these tasks."
  if (!hydrated || (state.playing && !paused)) return null
  const advice = state.playing ? `Resume ${paused}` : 'The factory is paused. Play it'
  return <p className={css.advice}>{advice}, and agents take these tasks.</p>
}

function EmptyLane({ lane: { id, label } }: { lane: Lane }) {
  const { state$ } = useBoard()
  // During a search an empty lane may just be filtered, so it does not offer to create the first
  // task.
  const isSearch = useBoardState(({ query }) => query.trim() !== '')
  const noNewTasks = useNoNewTasks()
  return (
    <div className={css.empty}>
      <p>{isSearch ? 'No matching tasks' : `No tasks ${label.toLowerCase()}`}</p>
      {id === 'queue' && !isSearch && !noNewTasks && (
        <Button onClick={() => state$.setState({ creating: true })}>Create the first task</Button>
      )}
    </div>
  )
}

/** Where a card would stand after a drop, as long as it is elsewhere and may come. */
export function landingIndex(
  task: Task | undefined,
  to: LaneId | undefined,
  tasks: readonly Task[],
): number | undefined {
  // Undefined when no lane is given, and also for a lane without a destination state, which
  // therefore never shows a landing place.
  const state = to && destinationState(to)
  if (!task || !state || laneForState(task.state) === to || !canTransitionTaskState(task.state, state)) {
    return undefined
  }
  // Counts the target lane's tasks that stand before this one in the full list. For q1, w1, q2,
  // w2, moving q2 to the lane of w1 and w2 gives 1, between them. The task must be in the list as
  // the same object: indexOf would otherwise give -1, and slice would then take all but the last.
  return tasks.slice(0, tasks.indexOf(task)).filter((other) => laneForState(other.state) === to).length
}
