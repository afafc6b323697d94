import type { DevevTerminalLaunch, HarnessId } from '../../shared/canvas/types.ts'
import { buildSpawnEnv, scrubSpawnEnv } from '../../shared/harness/launch.ts'
import { argvOf, terminalKind } from '../terminal/index.ts'
import type { Command } from '../terminal/index.ts'
import { buildManagedSeatInject, type ManagedSeatInput } from './seat-environment.ts'

/** An agent's seat runs what was planned for it, and never a shell in its place. */
export function seatCommand(harness: HarnessId, launch?: DevevTerminalLaunch): Command {
  const refuse = (reason: string) => new Error(`${harness} seat launch unresolvable: ${reason}`)
  if (!launch) throw refuse('the seat carries no launch profile')
  if (launch.kind === 'shell') throw refuse("the seat's launch profile is a shell")
  const [file, ...args] = argvOf(launch)
  if (file === undefined) throw refuse("the seat's launch profile carries no argv")
  return { file, args }
}

export function seatEnvironment(seat: ManagedSeatInput, launch?: DevevTerminalLaunch): NodeJS.ProcessEnv {
  const own = { ...buildManagedSeatInject(seat), ...launch?.env }
  return scrubSpawnEnv({ ...buildSpawnEnv(process.env, own), ...terminalKind() })
}
