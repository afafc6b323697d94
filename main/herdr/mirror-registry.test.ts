/*
 * Drives the registry with scripted transports and a log of what it does to the outside: reaching
 * a host, detaching and releasing. The first test replaces the host snapshot and checks the order
 * of that log and of the change notices. The second holds a request open to see how a shutdown
 * reports it. The host snapshot is shared between tests, so it is put back to the local host after
 * each.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { RemoteHost } from '../../shared/ipc/records/hosts.ts'
import { hostsSnapshot, setHostsSnapshot } from '../hosts/routing-snapshot.ts'
import { HerdrMirrorRegistry } from './mirror-registry.ts'
import { ScriptedMirrorTransport } from './scripted-mirror-transport.ts'

const [local] = hostsSnapshot() as [RemoteHost]
const remote = (id: string, sshEndpoint: string, label = id): RemoteHost => ({
  id,
  label,
  kind: 'remote',
  sshEndpoint,
  capabilities: ['herdr'],
})
afterEach(() => setHostsSnapshot([local]))

function openRegistry(request = new ScriptedMirrorTransport().request) {
  const log: string[] = []
  const note = (what: string) => (id: string) => void log.push(`${what} ${id}`)
  const registry = new HerdrMirrorRegistry(
    (hostId) => {
      log.push(`reach ${hostId}`)
      return { request, openEvents: new ScriptedMirrorTransport().openEvents, dispose: () => {} }
    },
    { detachByHost: note('detach'), releaseByHost: note('release') },
    { shutdownDrainTimeoutMs: 30 },
  )
  return { registry, log }
}

test('every host with herdr is mirrored, and what ran on one that moved is taken back first', async () => {
  setHostsSnapshot([local, remote('a', 'old'), remote('b', 'b'), { ...remote('c', 'c'), capabilities: [] }])
  const { registry, log } = openRegistry()
  registry.startAll()
  await expect
    .poll(() => registry.states().map(({ hostId, fresh }) => [hostId, fresh]))
    .toEqual([
      ['local', true],
      ['a', true],
      ['b', true],
    ])
  const told = vi.fn()
  registry.onChange(told)

  log.length = 0
  // Host a has a new endpoint, b is gone and c has gained herdr, so a and b are revoked while the
  // three hosts that are left each get a new transport.
  setHostsSnapshot([local, remote('a', 'new'), remote('c', 'c')])
  expect(log.join(', ')).toBe('detach a, detach b, release a, release b, reach local, reach a, reach c')
  // Notices of the new mirrors come first, and b follows because it lost its mirror.
  expect(told.mock.calls.flat()).toEqual(['local', 'a', 'c', 'b'])

  log.length = 0
  // A new label alone revokes nothing, though the mirrors are still made anew.
  setHostsSnapshot([local, remote('a', 'new', 'another name'), remote('c', 'c')])
  expect(log).toEqual(['reach local', 'reach a', 'reach c'])
  expect(await registry.drainOnQuit()).toMatchObject({ clean: true })
  expect(registry.mirrorFor('local')).toBeUndefined()
  expect(registry.states().some(({ fresh }) => fresh)).toBe(false)
})

test('a quit tells of a request that nobody answers, until somebody does', async () => {
  const { promise, resolve } = Promise.withResolvers<unknown>()
  const { registry } = openRegistry(() => promise)
  registry.startAll()
  expect(await registry.drainOnQuit()).toEqual({
    clean: false,
    retained: 1,
    causes: [
      {
        code: 'mirror-transport-retained',
        message: '1 mirror transport operation(s) did not settle before shutdown timeout',
      },
    ],
  })
  resolve({})
  const receipt = await registry.drainOnQuit()
  expect(receipt).toMatchObject({ clean: true })
  // A clean receipt is kept and given again, while the unclean one above did not stop a second
  // drain.
  expect(await registry.drainOnQuit()).toBe(receipt)
})
