import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Effect, Layer, ManagedRuntime } from 'effect'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createAppProcessPlane } from '../../process/app-process-plane.ts'
import { SshExitError } from '../../ssh/failures.ts'
import { Ssh } from '../../ssh/ssh-service.ts'
import { SshTransport } from '../../ssh/ssh-transport.ts'
import { SettingsService } from '../../state/settings-service.ts'
import { makeStateEngineLive } from '../../state/state-engine.ts'
import { HostsService, HostsServiceLive } from '../../hosts/hosts-service.ts'
import {
  StationFleetTargetRepository,
  StationFleetTargetRepositoryLive,
} from '../../station/state/fleet-targets.ts'
import { findHostById } from '../../hosts/routing-snapshot.ts'
import { BoxFleetService } from './box-fleet-service.ts'
import { BoxCli } from './box-cli.ts'

/**
 * One plane serves all tests. The 200 ms keep the wait short when a tool has to be ended.
 */
const processes = createAppProcessPlane({ termGraceMs: 200 })
let home: string
let ended: (() => Promise<void>)[]

beforeEach(() => {
  home = mkdtempSync('/tmp/ob-')
  ended = []
  mkdirSync(join(home, 'bin'))
})
// The runtimes go first, because their database lies in the directory that is deleted after them.
afterEach(async () => {
  for (const end of ended) await end()
  rmSync(home, { recursive: true, force: true })
})

const install = () => {
  const program = join(home, 'bin/box')
  const standIn = join(import.meta.dirname, '../../../test/stand-ins/box.mjs')
  writeFileSync(program, `#!/bin/sh\nexec '${process.execPath}' '${standIn}' "$@"\n`)
  chmodSync(program, 0o755)
}
/**
 * The empty string ends a fault that was set before.
 */
const breaks = (what: string) => writeFileSync(join(home, 'box-fails'), what)
/**
 * One entry per call, with its arguments as one line. It throws ENOENT as long as the tool was
 * never called, which one test below relies on.
 */
const asked = () => readFileSync(join(home, 'box-calls'), 'utf8').trim().split('\n')

/**
 * A second call within one test opens the same database again, as a new start of the application
 * would. Without `ssh`, a transport is used for which every machine can be reached; a test can let
 * `warm` fail once.
 */
function open(role = 'command-center', ssh?: SshTransport) {
  const warm = vi.fn(async () => {})
  const reached = { warm, knockAgain: () => {} } as unknown as SshTransport
  const settings = { get: Effect.succeed({ station: { role } }) } as unknown as SettingsService['Service']
  const runtime = ManagedRuntime.make(
    HostsServiceLive.pipe(
      Layer.provideMerge(StationFleetTargetRepositoryLive),
      Layer.provideMerge(makeStateEngineLive(join(home, 'orlend.db'))),
      Layer.provideMerge(Layer.succeed(SettingsService)(settings)),
      Layer.provideMerge(Layer.succeed(Ssh)(ssh ?? reached)),
    ),
  )
  ended.push(() => runtime.dispose())
  // HOME and PATH are replaced last, so a Box tool that is really installed on this computer is
  // not found through them.
  const environment = () => Promise.resolve({ ...process.env, HOME: home, PATH: join(home, 'bin') })
  const tool = new BoxCli({ processes, home, environment })
  const run = runtime.runPromise.bind(runtime)
  const workAt = async (hostId: string) => `nobody yet on “Dig” (${hostId})`
  const fleet = new BoxFleetService({ run, tool, home, workAt })
  return { fleet, tool, warm, run }
}

describe('a rented machine', () => {
  it('becomes a host, is stopped and comes back', async () => {
    const { fleet, warm, run } = open()
    expect(await fleet.availability()).toMatchObject({ available: false, detail: 'Box CLI not installed' })
    install()
    expect(await fleet.availability()).toMatchObject({
      healthy: true,
      detail: 'Box CLI 1.4.0 is authenticated',
    })

    const box = await fleet.create()
    // The prefix `bx_` is cut off: `bx_abcd2345` gives the host `box-abcd2345`. The query of the
    // rows does the same with `substr(box_id, 4)`, which counts from 1.
    const hostId = `box-${box.boxId.slice(3)}`
    expect(box).toMatchObject({ hostId, state: 'ready', sshVerifiedAt: expect.any(String) })
    expect(findHostById(hostId)).toMatchObject({ label: 'rented', sshEndpoint: 'user@127.0.0.1' })
    // The key of a machine that was just made cannot be known yet, so an unknown one is accepted
    // here.
    expect(warm).toHaveBeenCalledWith(expect.objectContaining({ hostKeyPolicy: 'accept-new' }))
    // The first two calls were made before the order. After that the id comes from `new`, the
    // address from `info`, and `ssh` with the command `true` merely sets up the key.
    expect(asked().slice(2)).toEqual([
      '--no-update --json new --no-auto-stop',
      `--no-update --json info ${box.boxId}`,
      `--no-update ssh ${box.boxId} true`,
    ])

    // What the operator chose has to outlive the host, which disappears with each stop.
    const chosen = { label: 'Digger', appearance: { color: '#f80', glyph: 'anvil' } }
    await run(HostsService.use(({ upsert }) => upsert({ ...findHostById(hostId), ...chosen })))
    // The second round shows that a host that has come back once can rest and come back again.
    for (let night = 0; night < 2; night++) {
      const stopped = await fleet.stop(box.boxId)
      expect(stopped).toMatchObject({ state: 'stopped' })
      // A stopped machine is not reachable, so its `host_id` becomes NULL, and a NULL is left out
      // of the row that is handed on.
      expect(stopped.hostId).toBeUndefined()
      expect(findHostById(hostId)).toBeUndefined()
      expect(await fleet.resume(box.boxId)).toMatchObject({ hostId, state: 'running' })
      expect(findHostById(hostId)).toMatchObject({ ...chosen, sshEndpoint: 'user@127.0.0.1' })
    }
    await fleet.prepareSsh(box.boxId)
    expect(findHostById(hostId)).toMatchObject(chosen)
  })

  it('gets the secrets of the account unless they are kept back, and stops by itself unless it is ours', async () => {
    install()
    const { fleet, tool } = open()
    const { boxId } = await fleet.create({ includeAccountSecrets: false })
    await tool.resume(boxId, { includeAccountSecrets: false })
    await tool.resume(boxId, { includeAccountSecrets: true })
    // Asked directly, the tool leaves `--no-auto-stop` away; the order through the fleet above had
    // it. Likewise `--no-env` appears just where the secrets were expressly refused.
    await tool.create(async () => {})
    expect(asked().filter((call) => / (new|resume)\b/.test(call))).toEqual([
      '--no-update --json new --no-auto-stop --no-env',
      `--no-update --json resume ${boxId} --no-env`,
      `--no-update --json resume ${boxId}`,
      '--no-update --json new',
    ])
  })

  it('of the fleet that was set up anew stays the same host, and can be removed once it does not run', async () => {
    install()
    const { fleet, run } = open()
    const { boxId, hostId } = await fleet.create()
    const targets = await run(StationFleetTargetRepository)
    // The number at the end is what the query looks for with GLOB, so this target is found for the
    // same machine although its id differs from `box-` and the rest of the box id.
    const again = `${hostId}-2`
    await run(targets.bind({ hostId: hostId!, stationInstallationId: 'gone' }))
    await run(targets.remove(hostId!))
    await run(targets.bind({ hostId: again, stationInstallationId: 'new' }))
    await expect(fleet.remove(boxId, true)).rejects.toMatchObject({ detail: 'It is ready. Stop it first.' })
    // Stopping has cleared `host_id`, so here the target is found by its name alone. The retired
    // first one is passed over.
    expect(await fleet.stop(boxId)).toMatchObject({ state: 'stopped', fleetId: again })
    expect(await fleet.resume(boxId)).toMatchObject({ hostId: again })
    // The host works under the new id, but keeps the first one as its `hermesId`.
    expect(findHostById(again)).toMatchObject({ hermesId: hostId })

    await fleet.stop(boxId)
    // With `false` nothing is removed and the question for the operator comes back; with `true` it
    // is done, and nothing comes back.
    expect(await fleet.remove(boxId, false)).toContain(`It stays rented`)
    expect(await fleet.remove(boxId, true)).toBeUndefined()
    expect(await run(targets.list)).toEqual([])
    // What went is the target of the fleet. The machine is still rented, so its row has to stay.
    const [left] = await fleet.list()
    expect(left).toMatchObject({ boxId, state: 'stopped' })
    expect(left).not.toHaveProperty('fleetId')
  })

  it('that was deleted at its provider is known to be, and can be removed', async () => {
    install()
    const { fleet, run } = open()
    const { boxId, hostId } = await fleet.create()
    const targets = await run(StationFleetTargetRepository)
    await run(targets.bind({ hostId: hostId!, stationInstallationId: 'there' }))
    // A stop that fails must not change the row: it still says `ready`.
    breaks('stop')
    await expect(fleet.stop(boxId)).rejects.toMatchObject({ detail: 'no stop today' })
    expect(await fleet.list()).toMatchObject([{ state: 'ready' }])
    breaks('')
    // Now the provider has no machine at all. The refresh fails, yet it writes `unknown` into the
    // row and leaves the host alone, since the machine may still answer.
    writeFileSync(join(home, 'boxes.json'), '{}')
    await expect(fleet.refresh(boxId)).rejects.toMatchObject({ detail: `unknown machine ${boxId}` })
    expect(await fleet.list()).toMatchObject([{ state: 'unknown', hostId }])
    const question = `Box cannot say how it is: unknown machine ${boxId}. If it was not deleted there`
    expect(await fleet.remove(boxId, false)).toContain(question)
    // Unlike a stopped machine, one that the provider does not know loses its row too, together
    // with its target and its host.
    expect(await fleet.remove(boxId, true)).toBeUndefined()
    expect(await fleet.list()).toEqual([])
    expect(await run(targets.list)).toEqual([])
    expect(findHostById(hostId!)).toBeUndefined()
    expect(await run(HostsService.use(({ list }) => list))).toHaveLength(1)
  })

  // Each fault strikes after the tool has given the id. The last column is the stage at which the
  // order is then reported as failed.
  it.each([
    ['the tool dies once it has named it', 'created', 'record-ownership'],
    ['the tool has other news first', 'chatter', 'record-ownership'],
    ['the tool cannot tell of it', 'info', 'record-ownership'],
    ['its key cannot be set up', 'ssh', 'prepare-ssh'],
  ])('is known although %s', async (_what, fault, stage) => {
    install()
    breaks(fault)
    const { fleet } = open()
    // The rejection is taken as a value, because the id of the machine has to be read from it.
    const failure = await fleet.create().catch((error: unknown) => error)
    expect(failure).toMatchObject({
      _tag: 'BoxFleetProvisioningError',
      stage,
      boxId: expect.stringMatching(/^bx_/),
    })
    const { boxId } = failure as { readonly boxId: string }
    expect(await fleet.list()).toMatchObject([{ boxId }])

    breaks('')
    // Where just the id had been recorded, it also stood in for the name, and the state was
    // `provisioning`. The refresh puts the real values in their place.
    expect(await fleet.refresh(boxId)).toMatchObject({ name: 'rented', state: 'ready' })
    expect(await fleet.prepareSsh(boxId)).toMatchObject({ hostId: expect.any(String) })
  })

  it('that cannot be reached says why', async () => {
    install()
    const { fleet, warm } = open()
    const stderr = 'ssh: connect to host 127.0.0.1 port 22: Connection refused'
    // 255 is the code with which `ssh` reports a failure of its own, and not one of the remote
    // command.
    warm.mockRejectedValueOnce(
      new SshExitError({ endpoint: 'user@127.0.0.1', operation: 'master-warm', code: 255, stderr }),
    )
    await expect(fleet.create()).rejects.toMatchObject({
      stage: 'verify-openssh',
      detail: expect.stringContaining('Connection refused'),
    })
  })

  it('that has refused the key is tried again as soon as the operator wants that', async () => {
    install()
    const [program, refuses] = [join(home, 'ssh'), join(home, 'refuses')]
    writeFileSync(refuses, '')
    const refusal = `echo 'user@127.0.0.1: Permission denied (publickey).' >&2; exit 255`
    // As long as the file `refuses` exists, this `ssh` prints the refusal and ends with 255. Once
    // the file is gone, the test before `||` succeeds and it ends with 0.
    writeFileSync(program, `#!/bin/sh\n[ ! -e '${refuses}' ] || { ${refusal}; }\n`, { mode: 0o755 })
    const environment = () => Promise.resolve(process.env)
    // A real transport is needed here: a refusal that it went on holding against the machine would
    // let the second try fail as well.
    const ssh = new SshTransport({ controlDir: home, sshExecutable: program, environment, processes })
    const { fleet } = open('command-center', ssh)
    await expect(fleet.create()).rejects.toMatchObject({
      stage: 'verify-openssh',
      detail: expect.stringContaining('When that is mended, choose “Prepare SSH”.'),
    })
    rmSync(refuses)
    // The order was rejected, so the id has to come from the list.
    const [box] = await fleet.list()
    expect(await fleet.prepareSsh(box!.boxId)).toMatchObject({ sshVerifiedAt: expect.any(String) })
  })

  it('is known although the tool makes another one as well', async () => {
    install()
    breaks('twice')
    const { fleet } = open()
    const failure = await fleet.create().catch((error: unknown) => error)
    // Both machines cost something, so both must be listed, although the failure can name just one
    // of them.
    const ids = (await fleet.list()).map(({ boxId }) => boxId)
    expect(ids).toHaveLength(2)
    expect(failure).toMatchObject({ stage: 'record-ownership', boxId: expect.toBeOneOf(ids) })
  })

  it('keeps its host when the tool answers with another one', async () => {
    install()
    const { fleet } = open()
    const [first, last] = [await fleet.create(), await fleet.create()]
    // The answer now tells of the other machine. If it were written down, one machine would get
    // the address and state of the other, so both commands must fail and both hosts stay.
    breaks('mix-up')
    const receipt = { detail: 'Box command receipt did not match the admitted resource' }
    await expect(fleet.refresh(first.boxId)).rejects.toMatchObject(receipt)
    await expect(fleet.stop(first.boxId)).rejects.toMatchObject(receipt)
    expect(await fleet.list()).toMatchObject([{ hostId: first.hostId }, { hostId: last.hostId }])
  })

  it('is known when a quit ends the tool that makes it', async () => {
    install()
    breaks('hang:created')
    const { fleet, tool } = open()
    // The order is not awaited, since the tool hangs after it has named the machine. The handler
    // is attached at once, so that the later rejection does not go unhandled.
    const creation = fleet.create().catch((error: unknown) => error)
    await vi.waitFor(async () => expect(await fleet.list()).toHaveLength(1), 20_000)
    tool.beginBoxProcessShutdown()
    const detail = 'Box CLI process plane is shutting down'
    expect(await creation).toMatchObject({ stage: 'record-ownership', detail })
    // The number of calls stays the same: after the shutdown has begun, a question is refused
    // before any process starts.
    const before = asked().length
    await expect(tool.info('bx_aaaaaaaa')).rejects.toMatchObject({ detail })
    expect(asked()).toHaveLength(before)
  })

  it('is known although the application dies while it is made', async () => {
    install()
    breaks('hang:created')
    const first = open()
    void first.fleet.create().catch(() => {})
    await vi.waitFor(async () => expect(await first.fleet.list()).toHaveLength(1), 20_000)
    // The second service has nothing but the database to go by. It finds the row that was written
    // as soon as the id was known.
    const [box] = await open().fleet.list()
    expect(box).toMatchObject({ boxId: expect.stringMatching(/^bx_/), state: 'provisioning' })
    // Ends the tool that still hangs from the first service.
    await processes.drainOnQuit()
  })

  it('of somebody else is never touched', async () => {
    install()
    const { fleet } = open()
    // The first has a character outside the alphabet, the second is one too short, the third is an
    // option. The last is well formed, but was never enrolled here.
    for (const id of ['bx_0aaaaaaa', 'bx_aaaaaaa', '--help', 'bx_aaaaaaaa']) {
      await expect(fleet.stop(id)).rejects.toMatchObject({ detail: expect.any(String) })
    }
    await expect(open('remote').fleet.create()).rejects.toMatchObject({
      detail: 'Only Ruvoded Center may operate a Fleet Box',
    })
    // There is no file of calls, so none of the refusals above got as far as the tool, and neither
    // did the order of the Remote.
    expect(() => asked()).toThrow('ENOENT')
  })
})

it('looks past files that are no programs', async () => {
  // This file comes first in the PATH but may not be executed, so the search has to go on to the
  // link below the home directory.
  writeFileSync(join(home, 'bin/box'), 'nothing')
  mkdirSync(join(home, '.ascii/bin'), { recursive: true })
  const real = join(home, 'real')
  mkdirSync(real)
  symlinkSync(process.execPath, join(home, '.ascii/bin/box'))
  expect(await open().tool.availability()).toMatchObject({ executable: join(home, '.ascii/bin/box') })
})
