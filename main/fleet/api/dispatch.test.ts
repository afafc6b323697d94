/*
 * Checks the border of the station API: who is heard, and how much a refused peer learns. A stub
 * stands in for the service, so the dispatcher itself runs with nothing behind it.
 */
import { Data, Effect } from 'effect'
import { expect, it, vi } from 'vitest'
import { WorkReplicationError } from '../../records/failures.ts'
import { StationPersistenceError } from '../../station/state/failures.ts'
import { admitOwnerLocalStationHandoff, dispatchStationApiRequest } from './dispatch.ts'
import { statusRequest } from './stations.fixture.ts'
import { StationApiInvariantError, StationApiService } from './types.ts'

const ready = { database: true, workControl: true, simulation: true, session: true }

const dispatch = (
  admission: ReturnType<typeof admitOwnerLocalStationHandoff>,
  handle: () => Effect.Effect<never, never>,
) =>
  dispatchStationApiRequest(admission, statusRequest, ready, (operation) =>
    Effect.runPromise(
      Effect.provideService(operation, StationApiService, {
        handle,
      } as unknown as StationApiService['Service']),
    ),
  )

it('only a session that was admitted is heard', async () => {
  const handle = vi.fn()
  // Frozen and equal in its fields, yet another object. Admissions are looked up by identity, so
  // the copy finds no peer.
  const lookalike = Object.freeze({ ...admitOwnerLocalStationHandoff() })
  expect(await dispatch(lookalike, handle)).toMatchObject({
    ok: false,
    error: { code: 'authorization_denied', message: 'station control requires an admitted transport peer' },
  })
  expect(handle).not.toHaveBeenCalled()
})

/**
 * Plain objects inherit a member of this name. Without the own-property check the table lookup
 * would find a function instead of an error entry.
 */
class UnknownError extends Data.TaggedError('toString')<{}> {}

it.each([
  [
    'state_conflict',
    false,
    new WorkReplicationError({ reason: 'sequence-gap', senderInstallationId: 'a', message: 'secret' }),
  ],
  [
    'unavailable',
    true,
    new StationPersistenceError({ operation: 'pair', message: 'secret', cause: undefined }),
  ],
  [
    'request_rejected',
    false,
    new StationApiInvariantError({ operation: 'pair', reason: 'topology-invalid', message: 'secret' }),
  ],
  ['internal_error', false, new UnknownError()],
  ['internal_error', false, new Error('secret')],
])('a failure is told as %s, and no more', async (code, retryable, failure) => {
  // The whole failure is logged on purpose, "secret" included; only the answer must stay silent
  // about it.
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // An expected failure comes back as a result, a defect rejects the run and lands in the catch.
  // Both have to give the same code.
  for (const handle of [() => Effect.fail(failure as never), () => Effect.die(failure)]) {
    const answer = await dispatch(admitOwnerLocalStationHandoff(), handle)
    expect(answer).toMatchObject({ ok: false, error: { code, retryable } })
    expect(JSON.stringify(answer)).not.toContain('secret')
  }
})
