/*
 * Filters tasks by a query, ignoring case and outer blanks; one matching text is enough, and a
 * text that is undefined matches nothing.
 */
import type { Task } from '../../../shared/work/types.ts'
import { taskDetails } from '../../../shared/work/item-text.ts'
import { currentTitle, taskRole } from '../items/item-text.ts'

/** The tasks in whose title, description, role or worker the query stands. */
export function searchTasks(
  tasks: readonly Task[],
  query: string,
  workerName: (task: Task) => string | undefined,
): readonly Task[] {
  const wanted = query.trim().toLowerCase()
  // A blank query gives back the same array, not a copy.
  if (!wanted) return tasks
  return tasks.filter((task) =>
    [currentTitle(task), taskDetails(task), taskRole(task), task.claimedBy, workerName(task)].some((text) =>
      text?.toLowerCase().includes(wanted),
    ),
  )
}
