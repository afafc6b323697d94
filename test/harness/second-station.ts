import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { OrlendRendererApi } from '../../shared/ipc/page-api.ts'
import { launch, startApplication, until } from './application.ts'
import type { RunningApplication } from './application.ts'
import type { Machine } from './machine.ts'
import { startSshServer } from './ssh-server.ts'

declare const orlend: OrlendRendererApi

/** Whose home an installation finds, and what else is in its environment. */
interface Installation {
  readonly home?: string
  readonly env?: Readonly<Record<string, string>>
}

interface Options {
  readonly center?: Installation
  readonly remote?: Installation
  /** Has the package installed, which is the other station then. */
  readonly machine?: Machine
}

const SERVICE = '/opt/Orlend Ruvoded/resources/systemd/orlend-remote-launch-v1'

/**
 * A Ruvoded Center with a window, and another machine that it reaches over ssh as "box". There an installation without
 * a window runs, which a service manager would start again whenever it asks for that.
 */
export async function startTwoStations(machines: Options = {}) {
  await using started = new AsyncDisposableStack()
  const { machine } = machines
  const installed = machine && { program: machine.programFor(SERVICE) }
  let remote: RunningApplication = started.use(await startRemote({ ...machines.remote, ...installed }))
  const server = started.use(await startSshServer({ home: remote.home, machine }))
  started.defer(async () => void (await remote.stop()))
  const startCenter = (home = machines.center?.home) =>
    startApplication({
      ...machines.center,
      ...(home && { home }),
      env: { ORLEND_SSH: server.program, ...machines.center?.env },
    })
  let center = started.use(await startCenter())
  started.defer(async () => void (await center.stop()))
  const all = started.move()
  return {
    server,
    get center() {
      return center
    },
    /** The operator quits, and starts again once something was done to the files. */
    async restartCenter(meanwhile: () => void) {
      await center.stop()
      meanwhile()
      center = await startCenter(center.home)
    },
    get remote() {
      return remote
    },
    /** Starts the other installation again, once it has ended. */
    async restartRemote(meanwhile = () => {}) {
      await remote.exited
      meanwhile()
      remote = await startRemote({ ...machines.remote, ...installed, home: remote.home })
    },
    /** Makes the other machine a Remote of this Ruvoded Center. It ends then, for a new start. */
    async configure() {
      const result = await center.page.evaluate(async () => {
        const capabilities = ['terminal', 'hermes'] as const
        const box = { id: 'box', label: 'Box', kind: 'remote', sshEndpoint: 'box', capabilities } as const
        const added = await orlend.hostsUpsert(box)
        return added.ok ? orlend.hostsConfigureRemote('box') : added
      })
      if (!result.ok) throw new Error(`The other machine was not enrolled: ${JSON.stringify(result)}`)
    },
    async enrol() {
      await this.configure()
      await this.restartRemote()
    },
    /** As an operator does who does not wait: by itself the Center looks for a lost machine every half a minute. */
    async mendLine() {
      server.line.mend()
      await center.page.evaluate(() => orlend.hostsTest('box'))
    },
    [Symbol.asyncDispose]: () => all.disposeAsync(),
  }
}

/** An installation without a window, as a service manager starts it. */
export async function startRemote({
  home,
  env,
  program,
}: Installation & { readonly program?: string } = {}): Promise<RunningApplication> {
  // What a service manager gives to the programs that it runs.
  const runtimeFolder = mkdtempSync('/tmp/os-')
  mkdirSync(join(runtimeFolder, 'orlend-remote'))
  const remote = launch({
    ...(home && { home }),
    ...(program && { program }),
    args: ['--orlend-headless'],
    env: { ...env, INVOCATION_ID: randomBytes(16).toString('hex'), XDG_RUNTIME_DIR: runtimeFolder },
  })
  void remote.exited.then(() => rmSync(runtimeFolder, { recursive: true, force: true }))
  const socket = join(remote.home, '.orlend/station/control.sock')
  await until(
    () => existsSync(socket),
    () => `the second station did not start:\n${remote.log()}`,
  )
  return remote
}
