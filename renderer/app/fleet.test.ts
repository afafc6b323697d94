/*
 * Checks how the answers of hostsTest turn into the entries of `fleetProbe`, and when a machine is
 * asked at all. Each test puts in an api with only the calls that it needs, runs one function of
 * the fleet and reads the shared `state$`. Nothing resets that state in between, so a test finds
 * what earlier ones left there.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { HostConnectionResult } from '../../shared/ipc/records/hosts.ts'
import { replaceOrlendApi } from './bridge.ts'
import { addHost, probeHost, probeHostsAgain, probeNewRemote, refreshFleet } from './fleet.ts'
import { state$ } from './state.ts'

// With `ok` false, `reachability` decides: a machine that answers wrongly is still reachable, and
// one without that field is not. An empty detail gets a text of its own, and a rejected call ends
// up in the state instead of being thrown.
test.each<[string, () => Promise<HostConnectionResult>, object]>([
  ['answers', async () => ({ ok: true, detail: 'up', latencyMs: 0 }), { status: 'reachable', latencyMs: 0 }],
  [
    'answers, but is not what it should be',
    async () => ({ ok: false, detail: 'no herdr', reachability: 'reachable' }),
    { status: 'reachable', detail: 'no herdr' },
  ],
  [
    'says nothing',
    async () => ({ ok: false, detail: '' }),
    { status: 'unreachable', detail: 'probe failed' },
  ],
  ['breaks off', () => Promise.reject(new Error('late')), { status: 'unreachable', detail: 'late' }],
])('a machine that %s', async (_, hostsTest, probe) => {
  replaceOrlendApi({ hostsTest })
  await probeHost('studio')
  expect(state$.getState().fleetProbe.studio).toMatchObject(probe)
})

test('a machine that is looked at again shows its last state until it answers', async () => {
  const remote = (id: string) => ({ id, label: id, kind: 'remote', capabilities: [] }) as const
  // Only a may be asked: b is being probed already, and the third machine is local.
  state$.setState({
    fleetHosts: [remote('a'), remote('b'), { ...remote('local'), kind: 'local' }],
    fleetProbe: { a: { status: 'reachable', detail: '' }, b: { status: 'probing' } },
  })
  const asked: unknown[] = []
  // Kept open so that the state can be looked at while the probe is under way.
  const answer = Promise.withResolvers<HostConnectionResult>()
  replaceOrlendApi({ hostsTest: (...call) => (asked.push(call), answer.promise) })
  // Not awaited, and the calls are checked right after it, so the request has to go out before the
  // first pause.
  const looking = probeHostsAgain()
  // A server bans who knocks each minute with a key that it refuses.
  expect(asked).toEqual([['a', true]])
  expect(state$.getState().fleetProbe.a).toMatchObject({ status: 'reachable' })
  answer.resolve({ ok: false, detail: 'gone', reachability: 'unreachable' })
  await looking
  expect(state$.getState().fleetProbe.a).toEqual({ status: 'unreachable', detail: 'gone' })
})

test('a new machine is tested as soon as it was added', async () => {
  const studio = { id: 'new', label: 'new', kind: 'remote', capabilities: [] } as const
  replaceOrlendApi({
    hostsList: async () => ({ ok: true, hosts: [] }),
    hostsUpsert: async (host) => ({ ok: true, hosts: [host] }),
    hostsTest: async () => ({ ok: false, detail: '', reachability: 'reachable', next: 'configure' }),
  })
  expect(await addHost(studio)).toMatchObject({ ok: true })
  // Polled, because the test does not count on addHost waiting for the probe.
  await expect.poll(() => state$.getState().fleetProbe.new).toMatchObject({ next: 'configure' })
})

test('a new Remote is looked for until it has started again', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const hostsTest = vi.fn<() => Promise<HostConnectionResult>>()
  // Used up by the first call; `next: 'start'` is what makes the probe go on, and the later
  // answers end it.
  hostsTest.mockResolvedValueOnce({ ok: false, detail: '', reachability: 'reachable', next: 'start' })
  hostsTest.mockResolvedValue({ ok: true, detail: '', reachability: 'reachable' })
  replaceOrlendApi({ hostsTest })
  const looking = probeNewRemote('studio')
  await vi.advanceTimersByTimeAsync(1000)
  await looking
  // toEqual also shows that `next` from the first answer is gone.
  expect(state$.getState().fleetProbe.studio).toEqual({ status: 'reachable', detail: '' })
})

test('machines stay known when the registry cannot be read', async () => {
  const studio = { id: 'studio', label: 'studio', kind: 'remote', capabilities: [] } as const
  replaceOrlendApi({ hostsList: async () => ({ ok: true, hosts: [studio] }) })
  await refreshFleet()
  // The second refresh fails after the first has filled the list; it must keep that list and still
  // end the loading state.
  replaceOrlendApi({ hostsList: () => Promise.reject(new Error('late')) })
  await refreshFleet()
  expect(state$.getState()).toMatchObject({ fleetHosts: [studio], fleetLoading: false })
})
