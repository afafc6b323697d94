import { homedir } from 'node:os'
import type { DevevTerminalLaunch, HarnessId } from '../../shared/canvas/types.ts'
import { buildManagedSeatInject, buildSpawnEnv, scrubSpawnEnv } from '../harness/seat-environment.ts'
import type { ManagedSeatInput } from '../harness/seat-environment.ts'
import { TerminalLaunchError, validateExecutableShell } from '../process/executable-shell.ts'

export interface Command {
  readonly file: string
  readonly args: readonly string[]
  readonly isShell?: boolean
}

/** A plain terminal runs the command of its launch, or a login shell. */
export function terminalCommand(launch?: DevevTerminalLaunch): Command {
  const [file, ...args] = argvOf(launch)
  if (file !== undefined && launch?.kind !== 'shell') return { file, args }
  return {
    file: file === undefined ? defaultShell() : validateExecutableShell(file),
    args: args.length > 0 ? args : ['-l'],
    isShell: true,
  }
}

/** An agent's seat runs what was planned for it, and never a shell in its place. */
export function seatCommand(harness: HarnessId, launch?: DevevTerminalLaunch): Command {
  const refuse = (reason: string) => new Error(`${harness} seat launch unresolvable: ${reason}`)
  if (!launch) throw refuse('the seat carries no launch profile')
  if (launch.kind === 'shell') throw refuse("the seat's launch profile is a shell")
  const [file, ...args] = argvOf(launch)
  if (file === undefined) throw refuse("the seat's launch profile carries no argv")
  return { file, args }
}

const argvOf = (launch?: DevevTerminalLaunch): readonly string[] =>
  (launch?.argv ?? []).filter((argument) => typeof argument === 'string' && argument !== '')

export function defaultShell(): string {
  const preferred = process.env.SHELL?.trim()
  try {
    if (preferred) return validateExecutableShell(preferred)
  } catch (error) {
    if (!(error instanceof TerminalLaunchError)) throw error
  }
  return validateExecutableShell(process.platform === 'linux' ? '/bin/bash' : '/bin/zsh')
}

export function workingDirectory(launch?: DevevTerminalLaunch): string {
  return launch?.cwd?.trim() || process.env.HOME || homedir() || process.cwd()
}

export function terminalEnvironment(launch?: DevevTerminalLaunch): NodeJS.ProcessEnv {
  return { ...process.env, ...launch?.env, ...terminalKind() }
}

export function seatEnvironment(seat: ManagedSeatInput, launch?: DevevTerminalLaunch): NodeJS.ProcessEnv {
  const own = { ...buildManagedSeatInject(seat), ...launch?.env }
  return scrubSpawnEnv({ ...buildSpawnEnv(process.env, own), ...terminalKind() })
}

const terminalKind = () => ({
  TERM: process.env.TERM || 'xterm-256color',
  COLORTERM: process.env.COLORTERM || 'truecolor',
})
