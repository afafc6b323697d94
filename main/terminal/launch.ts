/*
 * Turns a terminal launch into the program, arguments, folder and environment to run with. Missing
 * parts fall back to the user's shell, a login and the home folder.
 */
import type { DevevTerminalLaunch } from '../../shared/canvas/types.ts'
import { fromHome } from '../base/from-home.ts'
import { TerminalLaunchError, validateExecutableShell } from '../process/index.ts'

export interface Command {
  readonly file: string
  readonly args: readonly string[]
  readonly isShell?: boolean
}

/** A plain terminal runs the command of its launch, or a login shell. */
export function terminalCommand(launch?: DevevTerminalLaunch): Command {
  const [file, ...args] = argvOf(launch)
  // A command is taken unchecked here, whereas a shell passes through validateExecutableShell.
  if (file !== undefined && launch?.kind !== 'shell') return { file, args }
  return {
    file: file === undefined ? defaultShell() : validateExecutableShell(file),
    args: args.length > 0 ? args : ['-l'],
    isShell: true,
  }
}

/** Empty arguments come from fields that were left empty. */
export const argvOf = (launch?: DevevTerminalLaunch): readonly string[] =>
  (launch?.argv ?? []).filter((argument) => typeof argument === 'string' && argument !== '')

export function defaultShell(): string {
  const preferred = process.env.SHELL?.trim()
  try {
    if (preferred) return validateExecutableShell(preferred)
  } catch (error) {
    // Only an unusable SHELL leads on to the fallback; other errors are passed on.
    if (!(error instanceof TerminalLaunchError)) throw error
  }
  return validateExecutableShell(process.platform === 'linux' ? '/bin/bash' : '/bin/zsh')
}

export function resolveCwd(launch?: DevevTerminalLaunch): string {
  // A cwd of nothing but blanks also counts as the home.
  return fromHome(launch?.cwd?.trim() || '~')
}

export function terminalEnvironment(launch?: DevevTerminalLaunch): NodeJS.ProcessEnv {
  // Later entries win, so a launch can override inherited variables but not TERM and COLORTERM.
  return { ...process.env, ...launch?.env, ...terminalKind() }
}

export const terminalKind = () => ({
  TERM: process.env.TERM || 'xterm-256color',
  COLORTERM: process.env.COLORTERM || 'truecolor',
})
