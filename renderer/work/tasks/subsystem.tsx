import { later } from '../../app/later.tsx'
import type { PageSubsystem } from '../../app/subsystem.ts'
import { followSentWork } from '../../app/sent-work.ts'
import { TasksCard } from './tasks-card.tsx'

/** Queues of tasks, which the operator fills and agents empty. */
export const tasks: PageSubsystem = {
  name: 'tasks',
  start: followSentWork,
  nodes: {
    task: { Card: TasksCard, Detail: later(async () => (await import('./task-board.tsx')).TaskBoard) },
  },
}
