import { Effect } from 'effect'
import { WorkAuthorityError } from '../records/index.ts'

const MAX_TRIES = 8

/**
 * Every change names the canvases on which it was decided. They may be saved before it is made, most of all while another
 * program has locked the database: then it is decided anew.
 */
export const againWhenOutdated = <A, E, R>(change: Effect.Effect<A, E, R>): Effect.Effect<A, E, R> =>
  Effect.retry(change, { times: MAX_TRIES - 1, while: isOutdated })

const isOutdated = (error: unknown): boolean =>
  error instanceof WorkAuthorityError && error.reason === 'causal-conflict'
