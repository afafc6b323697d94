import { homedir } from 'node:os'
import { LEADERLESS_STREAM_ERROR, runOwnedFile } from './owned-file-run.ts'

const LOGIN_SHELL_TIMEOUT_MS = 4000
const LOGIN_SHELL_OUTPUT_LIMIT_BYTES = 64 * 1024

let resolving: Promise<NodeJS.ProcessEnv> | undefined
let resolved: NodeJS.ProcessEnv | undefined

/**
 * A desktop launcher starts the application without the PATH of the user's login shell, and tools in the user's
 * own directories would not be found. Asked for once; from then on the main process itself has the full PATH.
 */
export function resolvedSpawnEnv(): Promise<NodeJS.ProcessEnv> {
  return (resolving ??= queryLoginShellPath().then((loginShellPath) => {
    process.env.PATH = mergePath({ loginShellPath, currentPath: process.env.PATH, home: homedir() })
    return (resolved = { ...process.env })
  }))
}

/** For callers that cannot wait: before the login shell has answered, its part is missing. */
export function resolvedSpawnEnvSync(): NodeJS.ProcessEnv {
  return resolved ?? { ...process.env, PATH: mergePath({ currentPath: process.env.PATH, home: homedir() }) }
}

export async function queryLoginShellPath(): Promise<string | undefined> {
  const result = await runOwnedFile(process.env.SHELL || '/bin/zsh', ['-lc', 'echo $PATH'], {
    timeoutMs: LOGIN_SHELL_TIMEOUT_MS,
    maxBuffer: LOGIN_SHELL_OUTPUT_LIMIT_BYTES,
  })
  // A profile may leave something running that keeps the output open, and may greet the user first.
  const hasAnswered = result.ok || result.error === LEADERLESS_STREAM_ERROR
  const path = hasAnswered ? result.stdout.trim().split('\n').at(-1)! : ''
  // The fish shell puts blanks between the directories.
  return (path.includes(':') ? path : path.replaceAll(' ', ':')) || undefined
}

export interface PathSources {
  readonly loginShellPath?: string
  readonly currentPath?: string
  readonly home: string
}

/** The login shell's order leads. */
export function mergePath({ loginShellPath = '', currentPath = '', home }: PathSources): string {
  const given = `${loginShellPath}:${currentPath}`.split(':').map((directory) => directory.trim())
  return [...new Set([...given.filter((directory) => directory !== ''), ...staticPathDirs(home)])].join(':')
}

function staticPathDirs(home: string): readonly string[] {
  const own = [`${home}/.local/bin`, `${home}/.local/share/mise/shims`]
  return [...own, '/opt/homebrew/bin', '/usr/local/bin', '/usr/bin', '/bin', '/usr/sbin', '/sbin']
}
