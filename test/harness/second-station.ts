import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { launch, startApplication, until } from './application.ts'
import type { RunningApplication } from './application.ts'
import { startSshServer } from './ssh-server.ts'

/**
 * A Ruvoded Center with a window, and another machine that it reaches over ssh as "box". There an installation without
 * a window runs, which a service manager would start again whenever it asks for that.
 */
export async function startTwoStations() {
  const first = await startRemote()
  let remote = first
  const server = await startSshServer({ home: remote.home })
  const center = await startApplication({ env: { ORLEND_SSH: server.program } })
  return {
    center,
    server,
    get remote() {
      return remote
    },
    /** Starts the other installation again, once it has ended. */
    async restartRemote() {
      await remote.exited
      remote = await startRemote(remote.home)
    },
    async [Symbol.asyncDispose]() {
      await center[Symbol.asyncDispose]()
      await remote.stop()
      await first[Symbol.asyncDispose]()
      await server[Symbol.asyncDispose]()
    },
  }
}

async function startRemote(home?: string): Promise<RunningApplication> {
  // What a service manager gives to the programs that it runs.
  const runtimeFolder = mkdtempSync('/tmp/os-')
  mkdirSync(join(runtimeFolder, 'orlend-remote'))
  const remote = launch({
    ...(home && { home }),
    args: ['--orlend-headless'],
    env: { INVOCATION_ID: randomBytes(16).toString('hex'), XDG_RUNTIME_DIR: runtimeFolder },
  })
  void remote.exited.then(() => rmSync(runtimeFolder, { recursive: true, force: true }))
  const socket = join(remote.home, '.orlend/station/control.sock')
  await until(
    () => existsSync(socket),
    () => `the second station did not start:\n${remote.log()}`,
  )
  return remote
}
