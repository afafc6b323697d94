import type { Task } from '../../../shared/work/types.ts'

/** What requests are, for whoever has none yet. */
export const WHAT_COMES = 'Agents that are connected to this node ask you here what they need to know.'

type Request = Pick<Task, 'state'>

/** Waits for the operator. */
export const isPending = ({ state }: Request): boolean => state === 'input-required'

export function toneOf(request: Request): 'amber' | 'green' | 'crimson' {
  if (isPending(request)) return 'amber'
  return request.state === 'completed' ? 'green' : 'crimson'
}

export const chipOf = (request: Request): string => (isPending(request) ? 'Needs input' : request.state)
