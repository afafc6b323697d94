import { metadataText, taskBrief, taskDetails } from '../../../shared/work/item-text.ts'
import type { Task } from '../../../shared/work/types.ts'

export const taskTitle = (task: Task): string => metadataText(task.metadata, 'title') ?? taskBrief(task)
export const requestTitle = taskTitle

/** Renaming a task changes its brief alone: where that differs from the title it was made with, it is the newer name. */
export function currentTitle(task: Task): string {
  const brief = taskBrief(task)
  return brief === task.id ? taskTitle(task) : brief
}

export const requestDetails = taskDetails
export const taskRole = (task: Task): string | undefined => metadataText(task.metadata, 'workRole')
