import { Data } from 'effect'
import type { WorkErrorBody, WorkErrorType, WorkErrorDetails } from '../../shared/work/types.ts'

/** Why an agent's request is not carried out, as the agent is told. */
export class WorkRefusal extends Data.TaggedError('WorkRefusal')<{ readonly body: WorkErrorBody }> {}

export function refuse(type: WorkErrorType, message: string, details: WorkErrorDetails): never {
  throw new WorkRefusal({ body: { type, message, details } })
}
