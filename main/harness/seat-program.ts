import type { DevevTerminalLaunch, HarnessId } from '../../shared/canvas/types.ts'
import { buildSpawnEnv, scrubSpawnEnv } from '../../shared/harness/launch.ts'
import { argvOf, terminalKind } from '../terminal/index.ts'
import type { Command } from '../terminal/index.ts'
import { buildManagedSeatInject, type ManagedSeatInput } from './seat-environment.ts'
import { helpNames } from './tool-help.ts'

/**
 * Each agent gets a process of its own, whatever the operator has set for the tool: who asks for work is known by the
 * process that asks. Of servers that several agents share nobody could tell. And each hears what it is told today, not
 * what its session was told when it began.
 */
const SEAT_OPTIONS: { readonly [Id in HarnessId]: () => readonly string[] } = {
  claude: () => (helpNames('claude', '--system-prompt-snapshot') ? ['--system-prompt-snapshot', 'off'] : []),
  // With any setting of its own it leaves the shared server alone.
  codex: () => ['-c', 'check_for_update_on_startup=false'],
  grok: () => (helpNames('grok', '--leader-socket') ? ['--no-leader'] : []),
  hermes: () => [],
}
const SEAT_ENVIRONMENT = { CLAUDE_CODE_DISABLE_AGENT_VIEW: '1' }

/** An agent's seat runs what was planned for it, and never a shell in its place. */
export function seatCommand(harness: HarnessId, launch?: DevevTerminalLaunch): Command {
  const refuse = (reason: string) => new Error(`${harness} seat launch unresolvable: ${reason}`)
  if (!launch) throw refuse('the seat carries no launch profile')
  if (launch.kind === 'shell') throw refuse("the seat's launch profile is a shell")
  const [file, ...args] = argvOf(launch)
  if (file === undefined) throw refuse("the seat's launch profile carries no argv")
  return { file, args: [...SEAT_OPTIONS[harness](), ...args] }
}

export function seatEnvironment(seat: ManagedSeatInput, launch?: DevevTerminalLaunch): NodeJS.ProcessEnv {
  const own = { ...SEAT_ENVIRONMENT, ...buildManagedSeatInject(seat), ...launch?.env }
  return scrubSpawnEnv({ ...buildSpawnEnv(process.env, own), ...terminalKind() })
}
