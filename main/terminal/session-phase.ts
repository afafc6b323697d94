import { Data } from 'effect'
import type { SessionStatus } from '../../shared/ipc/records/terminal.ts'

/** A terminal of this station, or one that is taken over from herdr. */
export type TerminalSurface = 'native' | 'herdr-control'

/** How far a terminal session is. One that is broken may still run, but nothing can be written to it. */
export type SessionPhase = { readonly surface: TerminalSurface } & (
  | { readonly _tag: 'Opening' | 'Live' }
  | { readonly _tag: 'Broken' | 'Closed'; readonly reason: string }
)

export function productStatusFromSessionPhase({ _tag }: SessionPhase): SessionStatus {
  if (_tag === 'Opening') return 'starting'
  return _tag === 'Closed' ? 'exited' : 'running'
}

export const sessionPhaseAllowsWrite = ({ _tag }: SessionPhase): boolean => _tag === 'Live'

export class TerminalSpawnError extends Data.TaggedError('TerminalSpawnError')<{
  readonly surface: TerminalSurface
  readonly message: string
}> {}

/** No session is opened now, or none for this binding. */
export class TerminalAdmitError extends Data.TaggedError('TerminalAdmitError')<{
  readonly message: string
}> {}

export class TerminalWriteError extends Data.TaggedError('TerminalWriteError')<{
  readonly surface: TerminalSurface
  readonly message: string
}> {}
