/*
 * Lets the operator drag task cards between lanes with the pointer. A drag writes the card in hand
 * and the lane below it to the board's state; letting go works out the lane and asks the board for
 * the transition. Meanwhile an overlay shows a small preview, and at the end a copy of it glides
 * to its place.
 */
import { Accessibility, PointerSensor } from '@dnd-kit/dom'
import type { DropAnimationFunction } from '@dnd-kit/dom'
import { DragDropProvider, DragOverlay } from '@dnd-kit/react'
import type { ReactNode } from 'react'
import type { Task } from '../../../shared/work/types.ts'
import { oneLine } from '../../../shared/one-line.ts'
import { StatusDot } from '../../ui/captions.tsx'
import { Claimant } from '../items/claimant.tsx'
import { GLIDE } from '../items/gliding.tsx'
import { currentTitle } from '../items/item-text.ts'
import { destinationState, laneById, toneForState } from '../items/lanes.ts'
import type { LaneId } from '../items/lanes.ts'
import { useBoard } from './board.ts'
import type { CardInHand } from './task-card.tsx'
import css from './task-card.module.css'
import { HOW_TO_CLOSE } from './task-lane.tsx'

/** Cards inside can be dragged to another lane. The keyboard has their menus. */
export function CardDrag({ tasks, children }: { tasks: readonly Task[]; children: ReactNode }) {
  const { state$, transitionTask } = useBoard()
  const set = state$.setState
  const taskOf = (card: CardInHand) => tasks.find(({ id }) => id === card.taskId)

  // Does nothing for a task that has gone or a card dropped on its own lane. A lane without a
  // destination state takes no drop and only announces how to close a task.
  const drop = async (card: CardInHand, lane: LaneId) => {
    const task = taskOf(card)
    const state = destinationState(lane)
    if (!task || lane === card.laneId) return
    if (!state) return set({ announcement: HOW_TO_CLOSE })
    // Set for as long as the transition runs, so the board knows where the card is due before its
    // state has changed.
    set({ landing: { taskId: task.id, lane } })
    await transitionTask(task, state)
    set({ landing: undefined })
  }

  return (
    <DragDropProvider
      sensors={SENSORS}
      plugins={withoutAnnouncements}
      onDragStart={({ operation: { source } }) => {
        const card = source?.data as CardInHand
        const task = taskOf(card)
        if (!task) return
        const announcement = `Picked up ${currentTitle(task)} from ${laneById(card.laneId).label}.`
        set({ activeTaskId: task.id, activeLane: card.laneId, announcement })
      }}
      onDragOver={({ operation: { target } }) => set({ activeLane: target?.data['laneId'] })}
      onDragEnd={({ nativeEvent, operation: { source, target } }) => {
        // Cleared first, because every end of a drag must empty the hand, also one that moves
        // nothing.
        set({ activeTaskId: undefined, activeLane: undefined })
        // Only a released pointer drops the card; a drag that ends in another way leaves the task
        // where it was.
        if (!source || nativeEvent?.type !== 'pointerup') return
        // What lies under the pointer goes first, and the last reported target is used only when
        // no lane is found there.
        const lane = laneUnder(nativeEvent as PointerEvent) ?? target?.data['laneId']
        if (lane) void drop(source.data as CardInHand, lane)
      }}
    >
      {children}
      <Preview tasks={tasks} />
    </DragDropProvider>
  )
}

/** The button may be released before the first report of where the card is. */
function laneUnder({ clientX, clientY }: PointerEvent): LaneId | undefined {
  const lane = document.elementFromPoint(clientX, clientY)?.closest<HTMLElement>('[data-lane]')
  return lane?.dataset['lane'] as LaneId | undefined
}

/**
 * With this as the only sensor, keys do not start a drag. The list stands outside the component,
 * so each render passes the same one.
 */
const SENSORS = [PointerSensor]

/** The board announces moves itself, and Enter opens a card. */
const withoutAnnouncements = <Plugin,>(plugins: readonly Plugin[]): Plugin[] =>
  plugins.filter((plugin) => plugin !== (Accessibility as unknown))

function Preview({ tasks }: { tasks: readonly Task[] }) {
  return (
    <DragOverlay dropAnimation={settle}>
      {({ id }) => {
        // Looked up in the current tasks, so the preview shows a change made during the drag and
        // vanishes with its task.
        const task = tasks.find((one) => one.id === id)
        return task && <CardPreview task={task} />
      }}
    </DragOverlay>
  )
}

function CardPreview({ task }: { task: Task }) {
  return (
    <div className={css.preview}>
      <span className={css.grip} />
      <strong className={css.title}>{oneLine(currentTitle(task))}</strong>
      <p className={css.worker}>
        <StatusDot tone={toneForState(task.state)} />
        <Claimant seatId={task.claimedBy} />
      </p>
    </div>
  )
}

/**
 * To where the card will stand: the place that was made for it, or the one that it came from. A copy goes there, so that
 * the hand can take the next card at once.
 */
const settle: DropAnimationFunction = ({ element, feedbackElement }) => {
  const goal = document.querySelector('[data-glides="landing"]') ?? element
  // Without a place in the document there is nowhere to glide to, and who asked for less motion
  // gets none.
  if (!goal.isConnected || matchMedia('(prefers-reduced-motion: reduce)').matches) return
  const [from, to] = [feedbackElement.getBoundingClientRect(), goal.getBoundingClientRect()]
  // The clone is placed at the measured spot of the overlay and appended to the body, so it does
  // not depend on the overlay staying.
  const card = feedbackElement.firstElementChild!.cloneNode(true) as HTMLElement
  card.classList.add(css.settling!)
  Object.assign(card.style, { left: `${from.left}px`, top: `${from.top}px`, width: `${from.width}px` })
  document.body.append(card)
  // The way to go, relative to the start: from left 300, top 120 to left 40, top 200 gives "-260px
  // 80px".
  const by = `${to.left - from.left}px ${to.top - from.top}px`
  // The copy belongs to nobody else, so it has to remove itself when the glide ends.
  card.animate({ translate: ['0 0', by] }, GLIDE).onfinish = () => card.remove()
}
