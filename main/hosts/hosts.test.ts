/*
 * Exercises the host registry through HostsService on real database files, then a few neighbouring
 * functions directly. openHosts gives each test an engine, a service and promise-returning
 * versions of its calls, so a refusal shows up as a rejected promise. The databases are separate,
 * but the routing snapshot belongs to its module and is shared by the tests here. Starting the
 * service sets it anew.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { Effect } from 'effect'
import { afterAll, afterEach, describe, expect, it } from 'vitest'
import type { RemoteHost } from '../../shared/ipc/records/hosts.ts'
import { openStateEngine } from '../state/state-engine.ts'
import type { StateEngineShape } from '../state/state-engine.ts'
import { StateEngine } from '../state/state-engine.ts'
import { computeDeployCapabilities } from './deploy-capabilities.ts'
import { peersToAdd } from '../fleet/discovered-peers.ts'
import { isSupportedSshDestination } from './host-record.ts'
import { HostsService, HostsServiceLive } from './hosts-service.ts'
import { HostOperationGate } from '../fleet/operation-gate.ts'
import { findHostByHermesId, findHostById, machineName, subscribeRouteChanges } from './routing-snapshot.ts'

const folder = mkdtempSync('/tmp/oh-')
const closing: (() => void)[] = []
let files = 0
// splice(0) empties the list as it hands over the closers, so no engine is closed twice. The
// folder is deleted only after the last test, when its databases are closed.
afterEach(() => {
  for (const close of closing.splice(0)) close()
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

/**
 * A remote host that passes validation. The change is spread last, so it can replace a field or
 * blank it with undefined.
 */
const box = (change: object = {}): RemoteHost => ({
  id: 'box',
  label: 'Box',
  kind: 'remote',
  sshEndpoint: 'me@box',
  capabilities: ['terminal', 'hermes'],
  ...change,
})

/**
 * Each call without a path opens a new file. Building the service already lists the hosts once, so
 * the registry has begun before the first call of a test.
 */
async function openHosts(file = join(folder, `${++files}.db`)) {
  const { engine, close } = await Effect.runPromise(openStateEngine(file))
  closing.push(close)
  const hosts = await Effect.runPromise(
    Effect.provide(HostsService, HostsServiceLive).pipe(Effect.provideService(StateEngine, engine)),
  )
  const run = Effect.runPromise
  return {
    engine,
    list: () => run(hosts.list),
    upsert: (host: unknown) => run(hosts.upsert(host)),
    remove: (id: string) => run(hosts.remove(id)),
  }
}

/**
 * Runs SQL straight on the engine, for rows that HostsService has no call to create.
 */
const write = (engine: StateEngineShape, sql: string) =>
  Effect.runPromise(engine.transaction('test', (db) => db.run(sql)))

describe('the registry', () => {
  it('begins with this machine, and keeps what is added in its place', async () => {
    const { list, upsert, remove } = await openHosts()
    const [own] = await list()
    expect(own).toEqual({
      id: 'local',
      label: machineName(),
      kind: 'local',
      capabilities: ['terminal', 'browser', 'herdr', 'hermes'],
    })
    await upsert(box({ capabilities: ['hermes', 'terminal'] }))
    await upsert(box({ id: 'nas', sshEndpoint: 'nas' }))
    await upsert(box({ label: 'Renamed', appearance: { color: 'teal' } }))
    // The places are 0 for this machine, 1 for box and 2 for nas, and the second write of box
    // keeps its 1.
    expect((await list()).map(({ label }) => label)).toEqual([machineName(), 'Renamed', 'Box'])
    // This looks in the routing snapshot, not the database, and so shows that a change reaches
    // both.
    expect(findHostById('box')).toEqual(box({ label: 'Renamed', appearance: { color: 'teal' } }))
    // No Hermes id was given for nas, so its own id serves as the key.
    expect(findHostByHermesId('nas')?.id).toBe('nas')
    // Removal gives up the place. Coming back, box gets the highest place plus one, 2 + 1 = 3, and
    // so follows nas.
    await remove('box')
    await upsert(box())
    expect((await list()).map(({ id }) => id)).toEqual(['local', 'nas', 'box'])
  })

  it('lets the operator name this machine, and nothing more', async () => {
    const { upsert } = await openHosts()
    const own = {
      id: 'local',
      label: 'Desk',
      kind: 'local',
      capabilities: ['terminal'],
      sshIdentityFile: '/k',
    }
    // One capability is sent and four come back, while the label is kept.
    expect((await upsert(own))[0]).toMatchObject({ label: 'Desk', capabilities: { length: 4 } })
    // The label "local" counts as no name, so the projection puts the machine's own name there.
    expect((await upsert({ ...own, label: 'local' }))[0]?.label).toBe(machineName())
  })

  // Each row is laid over a valid box while nas is already stored. That is why the endpoint "nas"
  // is a duplicate, and why the Hermes id "local" clashes with this machine.
  it.each([
    [{ id: '-box' }, 'invalid host: id'],
    [{ port: 22 }, 'invalid host: port'],
    [{ hermesId: null }, 'invalid host: hermesId'],
    [{ capabilities: [] }, 'remote host box requires at least one capability'],
    [{ capabilities: ['terminal', 'terminal'] }, 'duplicate capability on host: box'],
    [{ sshEndpoint: 'box:2222' }, 'configure custom ports in ~/.ssh/config'],
    [{ sshEndpoint: 'nas' }, 'duplicate remote sshEndpoint'],
    [{ hermesId: 'local' }, 'duplicate hermes id: local'],
    [
      { sshEndpoint: undefined, sshHostKeyPolicy: 'system' },
      'cannot set SSH route policy without an endpoint',
    ],
    [{ kind: 'local' }, 'host id "local" and kind local are an immutable pair'],
  ])('refuses %j', async (change, refusal) => {
    const { upsert, list } = await openHosts()
    await upsert(box({ id: 'nas', sshEndpoint: 'nas' }))
    await expect(upsert(box(change))).rejects.toThrow(refusal)
    // The two are this machine and nas, so the refused host left nothing behind.
    expect(await list()).toHaveLength(2)
  })

  it('holds 32 machines, this one included', async () => {
    const { upsert } = await openHosts()
    // The loop adds 31 hosts, which with this machine makes 32, and the next one is refused for
    // the count alone. Ids and endpoints differ because a repeated endpoint would be refused
    // first.
    for (let index = 1; index < 32; index++)
      await upsert(box({ id: `box-${index}`, sshEndpoint: `box-${index}` }))
    await expect(upsert(box())).rejects.toThrow('host registry exceeds the 32-host ceiling')
  })

  it('takes out a rented machine, which stays owned', async () => {
    const { engine, upsert, remove } = await openHosts()
    await upsert(box())
    await write(
      engine,
      `INSERT INTO box_resources (box_id, host_id, name, machine_state, ssh_verified_at, enrolled_at)
       VALUES ('bx_23456789', 'box', 'rented', 'running', 'now', 'now')`,
    )
    await remove('box')
    const owned = await Effect.runPromise(engine.read('test', (db) => db.get('SELECT * FROM box_resources')))
    expect(owned).toMatchObject({ box_id: 'bx_23456789', host_id: null, ssh_verified_at: null })
    // The row is gone by now, so the delete changes nothing and the call fails. For this machine
    // the service refuses before it opens a transaction.
    await expect(remove('box')).rejects.toThrow('unknown host: box')
    await expect(remove('local')).rejects.toThrow('cannot remove the local station host')
  })

  it('tells of new ways to a machine, but not of its colour', async () => {
    const { upsert, remove } = await openHosts()
    await upsert(box({ id: 'nas', sshEndpoint: 'nas' }))
    const heard: string[] = []
    // The snapshot is replaced before listeners are told, so the lookup sees the new state, and a
    // removed host has no endpoint any more. Subscribing after nas was added keeps it out of the
    // record.
    const stop = subscribeRouteChanges((id) => heard.push(`${id} ${findHostById(id)?.sshEndpoint}`))
    await upsert(box())
    // Routes are compared without the appearance, so this change is not announced.
    await upsert(box({ appearance: { color: 'red' } }))
    await upsert(box({ sshEndpoint: 'elsewhere' }))
    await remove('box')
    stop()
    expect(heard).toEqual(['box me@box', 'box elsewhere', 'box undefined'])
  })
})

// A bare IPv6 address passes in spite of its colons, while a port, a password, brackets or an
// empty user do not.
it.each([
  ['box', true],
  ['me@10.0.0.1', true],
  ['fe80::1', true],
  ['box:2222', false],
  ['a@b@c', false],
  ['@box', false],
  ['me:secret@box', false],
  ['[fe80::1]', false],
])('%s as a destination', (endpoint, isSupported) => {
  expect(isSupportedSshDestination(endpoint)).toBe(isSupported)
})

it('finds the machines of the network that are not hosts yet', () => {
  const peers = [
    { hostName: 'Box', dnsName: 'box.tail.net.' },
    { hostName: 'Studio', dnsName: 'Studio.tail.net.', ipv4: '100.1.2.3', online: true, os: 'macOS' },
    { ipv4: '100.1.2.4' },
    {},
  ]
  // Box is left out because its DNS name, without the final dot, matches the host's endpoint
  // without the user. A peer with no names is called by its address, a missing online flag counts
  // as false, and a peer with nothing to reach it by is dropped.
  expect(peersToAdd(peers, [box({ sshEndpoint: 'me@box.tail.net' })])).toEqual([
    { name: 'Studio', addresses: ['Studio.tail.net', '100.1.2.3'], online: true, os: 'macOS' },
    { name: '100.1.2.4', addresses: ['100.1.2.4'], online: false },
  ])
})

it.each([
  [{}, 'disabled in this release. Install'],
  [{ managedRemoteDeploy: true, platform: 'darwin' }, 'Darwin Remote'],
  [{ managedRemoteDeploy: true, remoteManagedInstalls: false }, 'turned off in Settings'],
  [{ managedRemoteDeploy: true, stationRole: 'remote' }, 'Only the Ruvoded Center'],
  [{ managedRemoteDeploy: true }, undefined],
] as const)('says why nothing is deployed: %j', (given, detail) => {
  // The release flag and the platform are taken out with defaults, and what remains overrides the
  // request below. An undefined detail marks the case where deploying is allowed.
  const { managedRemoteDeploy = false, platform = 'linux', ...rest } = given as Record<string, never>
  const release = { managedRemoteDeploy, darwinRemoteDeploy: false }
  const asked = {
    stationRole: 'command-center',
    remoteManagedInstalls: true,
    release,
    platform,
    ...rest,
  } as const
  const { effective, detail: said } = computeDeployCapabilities(asked)
  expect(effective.deployRemote).toBe(detail === undefined)
  if (detail) expect(said.deployRemote).toContain(detail)
})

it('a quit waits for what is under way, but not for long, and lets nothing new in', async () => {
  const gate = new HostOperationGate()
  // This promise never settles, so drain has to give up on it and name it. The other run finishes
  // in time and is not named, and a run begun after the drain is rejected.
  const stuck = gate.run('hosts.test', () => new Promise(() => {}))
  const done = gate.run('hosts.list', () => Promise.resolve(1))
  expect(await gate.drain(50)).toEqual(['hosts.test'])
  expect(await done).toBe(1)
  await expect(gate.run('hosts.list', () => done)).rejects.toMatchObject({ code: 'shutdown' })
  void stuck
})
