import { readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { runCli } from '../process/index.ts'
import { isRefusedKey } from './failures.ts'
import type { SshRoute } from './route.ts'

/** Servers ban who is refused some five times within ten minutes, and the operator with him. */
const ASKS_AGAIN_MS = 30 * 60_000
const AGENT_TIMEOUT_MS = 2000

interface Refusal {
  readonly error: unknown
  readonly keys: string
  readonly at: number
}

/**
 * Many ask a machine again and again whether it is there. Once it has refused the operator's keys, that answer counts for
 * all of them, until a key or the way to the machine has changed, or the operator wants to know.
 */
export class Refusals {
  readonly #known = new Map<string, Refusal>()

  /** Fails as the last attempt did, when another one would fail as well. */
  async assertWorthTrying(route: SshRoute): Promise<void> {
    const way = wayOf(route)
    const refusal = this.#known.get(way)
    if (!refusal) return
    const isOld = performance.now() - refusal.at > ASKS_AGAIN_MS
    const isStill = !isOld && refusal.keys === (await keysFor(route))
    // The operator may have asked for another attempt meanwhile.
    if (isStill && this.#known.get(way) === refusal) throw refusal.error
    this.#known.delete(way)
  }

  async note(route: SshRoute, error: unknown): Promise<void> {
    if (!isRefusedKey(error)) return
    this.#known.set(wayOf(route), { error, keys: await keysFor(route), at: performance.now() })
  }

  forget(endpoint: string): void {
    for (const way of this.#known.keys()) if (way.startsWith(`${endpoint} `)) this.#known.delete(way)
  }
}

const wayOf = ({ endpoint, identityFile = '' }: SshRoute): string => `${endpoint} ${identityFile}`

/** Changes with every key that ssh may offer, and with its settings. */
async function keysFor({ identityFile }: SshRoute): Promise<string> {
  const folder = join(homedir(), '.ssh')
  const all = await readdir(folder, { withFileTypes: true, recursive: true }).catch(() => [])
  // Sockets come and go with other connections, and known hosts with every new machine.
  const files = all
    .filter((one) => !one.isDirectory() && !one.isSocket() && !one.name.startsWith('known_hosts'))
    .map(({ parentPath, name }) => join(parentPath, name))
  const seen = await Promise.all(
    [...files, identityFile ?? []].flat().map(async (file) => {
      const { mtimeMs, size } = (await stat(file).catch(() => undefined)) ?? {}
      return [file, mtimeMs, size]
    }),
  )
  return JSON.stringify([seen, await runCli('ssh-add', ['-l'], AGENT_TIMEOUT_MS)])
}
