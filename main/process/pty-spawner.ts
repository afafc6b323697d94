import { statSync } from 'node:fs'
import { createRequire } from 'node:module'
import { resolve } from 'node:path'
import { isExecutableFile } from './executable-file.ts'
import { readBeforeClose } from './last-output.ts'
import type { TerminalSpec } from './leases.ts'
import { commandWithoutTerminals } from './terminal-descriptors.ts'
import type { Pty } from './pty.ts'

const MAX_DETAIL_CHARS = 200
const DEFAULT_PATH = '/usr/bin:/bin'

export class TerminalBackendUnavailableError extends Error {
  override readonly name = 'TerminalBackendUnavailableError'
  readonly code = 'terminal_pty_unavailable'

  constructor(cause: unknown) {
    const detail =
      cause instanceof Error ? cause.message : typeof cause === 'string' ? cause : 'unknown cause'
    super(`native PTY backend is unavailable: ${detail.slice(0, MAX_DETAIL_CHARS)}`, { cause })
  }
}

/** The library is native code: it is loaded with the first terminal, so that a broken one costs only terminals. */
const load = createRequire(import.meta.url)

export function spawnPty({ command, args = [], cwd, env = process.env, cols, rows }: TerminalSpec): Pty {
  try {
    assertStartable(command, cwd, env.PATH)
    const { spawn } = load('@lydell/node-pty') as typeof import('@lydell/node-pty')
    const given = Object.fromEntries(Object.entries(env).filter(([, value]) => value !== undefined))
    const options = { name: 'xterm-256color', cols, rows, cwd, env: given }
    const terminal = spawn(...commandWithoutTerminals(command, args), options) as Pty
    readBeforeClose(terminal._socket)
    return terminal
  } catch (cause) {
    throw new TerminalBackendUnavailableError(cause)
  }
}

/** The library would start a child first, and that would end at once like a crashed program. */
function assertStartable(command: string, cwd: string, path = DEFAULT_PATH): void {
  if (!statSync(cwd, { throwIfNoEntry: false })?.isDirectory()) {
    throw new Error(`working directory does not exist: ${cwd}`)
  }
  const candidates = command.includes('/')
    ? [resolve(cwd, command)]
    : path.split(':').map((directory) => resolve(cwd, directory, command))
  if (candidates.some(isExecutableFile)) return
  // The PATH was read at the start.
  throw new Error(`command not found: ${command}. Install it; if it is installed, start Orlend again.`)
}
