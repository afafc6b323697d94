/*
 * Checks a shell's path in three steps, from its form to its permission; the code of the error
 * thrown tells which step failed.
 */
import { accessSync, constants, statSync } from 'node:fs'
import { isAbsolute } from 'node:path'

export class TerminalLaunchError extends Error {
  override readonly name = 'TerminalLaunchError'
  readonly code: 'shell_not_absolute' | 'shell_missing' | 'shell_not_executable'
  readonly shell: string

  constructor(code: TerminalLaunchError['code'], shell: string) {
    // For 'shell_not_absolute' and 'zsh' this gives 'terminal shell not absolute: zsh'.
    super(`terminal ${code.replaceAll('_', ' ')}: ${shell}`)
    this.code = code
    this.shell = shell
  }
}

/** Returns the path as given, or throws what is wrong with it. */
export function validateExecutableShell(shell: string): string {
  if (!isAbsolute(shell)) throw new TerminalLaunchError('shell_not_absolute', shell)
  // A folder counts as missing, too. Links are followed, so a link to a program passes.
  if (!isFile(shell)) throw new TerminalLaunchError('shell_missing', shell)
  try {
    accessSync(shell, constants.X_OK)
  } catch {
    throw new TerminalLaunchError('shell_not_executable', shell)
  }
  return shell
}

function isFile(path: string): boolean {
  try {
    return statSync(path).isFile()
  } catch {
    return false
  }
}
