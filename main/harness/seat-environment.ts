import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'

type Environment = { readonly [name: string]: string | undefined }

export interface ManagedSeatInput {
  readonly agentKey?: string
  readonly canvasName?: string
  readonly nodeId?: string
}

/** What an agent needs to find the work plane. None of it proves who the agent is. */
export function buildManagedSeatInject(
  { agentKey, canvasName, nodeId }: ManagedSeatInput,
  env: Environment = process.env,
): { [name: string]: string } {
  const prefixes = orlendCliPathPrefixes()
  const path = [...prefixes, ...(env.PATH ?? '').split(delimiter)].filter((part) => part !== '')
  const workHome = resolveWorkHomeForSeat(env)
  const socket = join(workHome, 'control.sock')
  const seat = agentKey?.trim()
  const canvas = canvasName?.trim()
  const node = nodeId?.trim()
  return {
    ...(prefixes.length > 0 && { PATH: path.join(delimiter) }),
    ORLEND_WORK_HOME: workHome,
    ORLEND_SOCKET: socket,
    ORLEND_WORK_SOCKET: socket,
    ...(seat && { ORLEND_SEAT: seat }),
    ...(canvas && node && { ORLEND_NODE_REF: `${canvas}:${node}` }),
    // Agents run commands in login shells, and those of Debian's bash forget the PATH that they are given.
    ...(prefixes[0] && !env.BASH_ENV && { BASH_ENV: join(prefixes[0], 'bash-env.sh') }),
  }
}

export function resolveWorkHomeForSeat(env: Environment = process.env, home = homedir()): string {
  return env.ORLEND_WORK_HOME?.trim() || join(home, '.orlend', 'work')
}

let applicationResources: string | undefined

/** Told once at the start by whoever knows where the application is installed. */
export function setSeatResourcesPath(path: string | undefined): void {
  applicationResources = path
}

/** Where the `orlend` tool is. An installed application never looks for it in a folder that somebody works in. */
export function orlendCliPathPrefixes(
  cwd = process.cwd(),
  resourcesPath = applicationResources,
): readonly string[] {
  if (resourcesPath) {
    const installed = join(resourcesPath, 'bin')
    return existsSync(installed) ? [installed] : []
  }
  const built = join(cwd, 'dist')
  return existsSync(join(built, 'orlend')) ? [built] : []
}
