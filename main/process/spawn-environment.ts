import { homedir } from 'node:os'
import { LEADERLESS_STREAM_ERROR, runOwnedFile } from './owned-file-run.ts'

const LOGIN_SHELL_TIMEOUT_MS = 4000
/** Start files for the keyboard may load whole version managers. */
const INTERACTIVE_SHELL_TIMEOUT_MS = 10_000
const LOGIN_SHELL_OUTPUT_LIMIT_BYTES = 64 * 1024

/** Also what bash reads in a terminal's window, but not at a login. Whatever was printed before is not the path. */
const PATH_AT_THE_KEYBOARD = '[ -z "$BASH_VERSION" ] || . ~/.bashrc; echo; exec printenv PATH'

let resolving: Promise<NodeJS.ProcessEnv> | undefined
let resolved: NodeJS.ProcessEnv | undefined
let programsMayStart: Promise<unknown> | undefined

/**
 * Each start of a program holds up this whole process for a while, and a page that is just coming asks it for one thing
 * after the other. To be called before the operator's environment is asked for.
 */
export function startProgramsAfter(event: Promise<unknown>): void {
  programsMayStart = event
}

/**
 * A desktop launcher starts the application without the PATH of the user's login shell, and tools in the user's
 * own directories would not be found. Asked for once; from then on the main process itself has the full PATH.
 */
export function resolvedSpawnEnv(): Promise<NodeJS.ProcessEnv> {
  return (resolving ??= queryLoginShellPath().then(async (loginShellPath) => {
    process.env.PATH = mergePath({ loginShellPath, currentPath: process.env.PATH, home: homedir() })
    resolved = { ...process.env }
    await programsMayStart
    return resolved
  }))
}

/** For callers that cannot wait: before the login shell has answered, its part is missing. */
export function resolvedSpawnEnvSync(): NodeJS.ProcessEnv {
  return resolved ?? { ...process.env, PATH: mergePath({ currentPath: process.env.PATH, home: homedir() }) }
}

/** Before a program of the operator starts: the login shell may still be at work on its answer, if it was asked. */
export async function spawnEnvSettled(): Promise<void> {
  await resolving
}

/** Many tools are installed through a start file that only interactive shells read. */
export async function queryLoginShellPath(): Promise<string | undefined> {
  return (
    (await askShell('-lic', PATH_AT_THE_KEYBOARD, INTERACTIVE_SHELL_TIMEOUT_MS)) ??
    (await askShell('-lc', 'echo $PATH', LOGIN_SHELL_TIMEOUT_MS))
  )
}

async function askShell(options: string, command: string, timeoutMs: number): Promise<string | undefined> {
  const result = await runOwnedFile(process.env.SHELL || '/bin/zsh', [options, command], {
    timeoutMs,
    maxBuffer: LOGIN_SHELL_OUTPUT_LIMIT_BYTES,
  })
  // A profile may leave something running that keeps the output open, and may greet the user first.
  const hasAnswered = result.ok || result.error === LEADERLESS_STREAM_ERROR
  const path = hasAnswered ? result.stdout.trim().split('\n').at(-1)! : ''
  // A start file may have ended the shell after its greeting.
  if (!/(^|[: ])\//.test(path)) return undefined
  // The fish shell puts blanks between the directories.
  return path.includes(':') ? path : path.replaceAll(' ', ':')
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
