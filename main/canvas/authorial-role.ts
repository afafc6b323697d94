/*
 * Refuses canvas authoring unless the station settings, read when the effect runs, give this
 * installation the command center role.
 */
import { Data, Effect } from 'effect'
import { REFUSALS } from '../../shared/canvas/refusals.ts'
import { SettingsService } from '../state/index.ts'

class AuthorialRoleError extends Data.TaggedError('AuthorialRoleError')<{
  readonly message: string
}> {}

/** Canvases are authored on a Ruvoded Center only. */
export const denyUnlessCommandCenterAuthorial = Effect.gen(function* () {
  const settings = yield* SettingsService
  const { role } = (yield* settings.get).station
  // Success carries no value; callers chain their work behind this effect, so a failure keeps that
  // work from starting.
  if (role === 'command-center') return
  return yield* new AuthorialRoleError({
    message:
      role === 'remote'
        ? REFUSALS.remote
        : 'Station role is unset; authorial canvas mutation is refused until protected topology establishes this installation as Ruvoded Center.',
  })
})
