import type { Task } from '../../../shared/work/types.ts'

type Request = Pick<Task, 'state'>

/** Waits for the operator. */
export const isPending = ({ state }: Request): boolean => state === 'input-required'

export function toneOf(request: Request): 'amber' | 'green' | 'crimson' {
  if (isPending(request)) return 'amber'
  return request.state === 'completed' ? 'green' : 'crimson'
}

export const chipOf = (request: Request): string => (isPending(request) ? 'Needs input' : request.state)
