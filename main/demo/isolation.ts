import { mkdirSync, readdirSync, rmSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { relocateStateDatabase } from '../state/index.ts'

const PREFIX = 'orlend-demo-runtime-'

let operatorHome: string | undefined

/** Where the operator looks for what a demo made. */
export const homeOfOperator = (): string => operatorHome ?? homedir()

/**
 * Gives this run a home of its own, which goes when the process ends. Everything that the application keeps stands
 * below the home, so this comes before anything looks for it.
 */
export function isolateDemo(env: NodeJS.ProcessEnv = process.env): string {
  removeLeftovers()
  // Short: the control sockets below it have little room for their names. The process id tells whose it is.
  const home = join(tmpdir(), PREFIX + process.pid.toString(36))
  mkdirSync(home, { mode: 0o700 })
  operatorHome = homedir()
  process.once('exit', () => {
    // For a process that takes over from this one.
    env.HOME = operatorHome
    remove(home)
  })

  // The way into the desktop session stays the operator's.
  env.XAUTHORITY ??= join(operatorHome, '.Xauthority')
  env.HOME = home
  // Where there is none, programs would leave theirs among the temporary files.
  env.XDG_RUNTIME_DIR ??= home
  delete env.XDG_CONFIG_HOME
  delete env.ORLEND_BROWSER_DIR
  env.ORLEND_CANVASES_DIR ??= join(home, 'projections')
  relocateStateDatabase(join(home, 'orlend.db'))
  return home
}

/** A demo that was killed could not tidy up. */
function removeLeftovers(): void {
  for (const name of readdirSync(tmpdir())) {
    if (!name.startsWith(PREFIX)) continue
    const owner = parseInt(name.slice(PREFIX.length), 36)
    if (owner === process.pid || !isRunning(owner)) remove(join(tmpdir(), name))
  }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}

function remove(folder: string): void {
  try {
    // A browser that is just ending may still write there.
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 })
  } catch (error) {
    console.error(`[demo] ${folder} could not be removed:`, (error as Error).message)
  }
}
