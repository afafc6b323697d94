/*
 * Draws a node's tasks as a card on the canvas. The tasks from useTasksOf give the rows, and
 * useGlance and useHeldUp add the counts and a possible stoppage. SinkCard gets all of it as plain
 * props, so the card keeps no state of its own. The hint comes in only when no open task is left
 * to show.
 */
import { workRoleOf } from '../../../shared/canvas/work-roles.ts'
import { taskBrief } from '../../../shared/work/item-text.ts'
import { isTerminalTaskState } from '../../../shared/work/task-states.ts'
import type { Task } from '../../../shared/work/types.ts'
import type { EntityBodyProps } from '../../cards/card-contract.ts'
import { useIsRemote } from '../../app/machines.ts'
import { useGlance, useOnItsWay, useTasksOf } from '../../app/sent-work.ts'
import { SinkCard } from '../items/sink-card.tsx'
import { sentenceOn, useHeldUp } from '../../cards/held-up.tsx'
import { stateHue } from '../items/lanes.ts'

/** A queue on the canvas: what moves in it, or else what comes next. */
export function TasksCard({ node }: EntityBodyProps) {
  const tasks = useTasksOf(node)
  const role = workRoleOf(node)
  const { inFlight, needsInput } = useGlance(tasks)
  const heldUp = useHeldUp(node.id)
  const isRemote = useIsRemote()
  const open = tasks.filter(({ state }) => !isTerminalTaskState(state))
  // Tasks beyond 'submitted' push the submitted ones out of the rows: one working and three
  // submitted give one row, three submitted alone give three.
  const hot = open.filter(({ state }) => state !== 'submitted')
  return (
    <SinkCard
      node={node}
      caption={role ? `tasks · ${role}` : 'tasks'}
      glance={`${inFlight} in flight${needsInput > 0 ? ` · ${needsInput} need input` : ''}`}
      needsYou={needsInput > 0}
      stoppage={heldUp?.kind === 'stands' ? sentenceOn(node.id, heldUp) : undefined}
      rows={(hot.length > 0 ? hot : open).map((task) => ({
        id: task.id,
        from: <NotThereYet itemId={task.id} />,
        text: taskBrief(task),
        hue: stateHue(task.state),
      }))}
      nothing={tasks.length === 0 ? 'empty' : undefined}
      hint={open.length === 0 ? hintFor(tasks, isRemote) : undefined}
    />
  )
}

function NotThereYet({ itemId }: { itemId: string }) {
  const sent = useOnItsWay(itemId)
  // For a task that is not on its way as a new one this gives undefined or false, which React
  // draws as nothing.
  return sent?.isNew && <i>waits for {sent.machine}: </i>
}

function hintFor(tasks: readonly Task[], isRemote: boolean): string {
  if (tasks.length === 0)
    return isRemote ? 'tasks are written on the Ruvoded Center' : 'double-click to write a task'
  // All tasks here are terminal, yet one that ended in another state than 'completed' is not
  // counted.
  const completed = tasks.filter(({ state }) => state === 'completed').length
  return `${completed} of ${tasks.length} completed`
}
