/*
 * Tests how `FleetSupervisor` keeps its sessions with Remotes: side by side, by itself again after
 * a loss, and without calling in vain. `supervise` starts a real supervisor on sessions made of
 * plain promises, where each test decides what `synchronize` answers and when a line is cut. The
 * tests then follow the phases, the links derived from them by `linksToRemotes`, and the number of
 * calls. Timers are real, so expectations about later states are polled.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { StationSessionTransportError } from './session/failures.ts'
import type { OnRemoteReport, StationPeerSession } from './peer/peer-session.ts'
import type { StatusResponse } from '../station/protocol/api-records.ts'
import { invariant } from './failures.ts'
import { FleetSupervisor } from './fleet-supervisor.ts'
import { linksToRemotes } from './machine-links.ts'

const box = { id: 'box', label: 'Box', kind: 'remote', capabilities: [] } as const

/** A Ruvoded Center whose Remotes behave as the test says, by the names of their hosts. */
async function supervise(
  hosts: readonly string[],
  synchronize: (hostId: string) => Promise<unknown>,
  quietMs?: number,
) {
  // Both maps are filled by `connect` and overwritten when a host is connected again, so `cut` and
  // `report` act on its newest session.
  const lost = new Map<string, () => void>()
  const reports = new Map<string, OnRemoteReport>()
  const supervisor = new FleetSupervisor({
    targets: async () =>
      hosts.map((hostId) => ({ hostId, stationInstallationId: `${hostId}-1`, boundAt: 'now' })),
    connect: async ({ hostId }, onRemoteReport) => {
      reports.set(hostId, onRemoteReport)
      // A lost line is told by resolving `closed` with the error, not by rejecting it. `close`
      // takes the same way, so an orderly end looks like a cut to whoever waits.
      const { promise: closed, resolve } = Promise.withResolvers<StationSessionTransportError>()
      const lose = () => resolve(new StationSessionTransportError({ reason: 'closed', message: 'line cut' }))
      lost.set(hostId, lose)
      const protocol = { compatibility: 'legacy-v2', negotiatedProtocol: 2, local: {} }
      return { protocol, closed, close: async () => lose() } as unknown as StationPeerSession
    },
    synchronize: async ({ hostId }) => (await synchronize(hostId)) as StatusResponse,
    onRemoteReport: async () => undefined as never,
    onLive: () => () => {},
    ...(quietMs && { quietMs }),
  })
  onTestFinished(() => supervisor.stop())
  await supervisor.start()
  const phases = () => supervisor.statuses().map(({ phase }) => phase)
  // The report may be `undefined`, since the stub that receives it does not look at it; what
  // counts is that something was heard.
  const report = (hostId: string) => reports.get(hostId)!(undefined as never)
  return { supervisor, phases, report, cut: (hostId: string) => lost.get(hostId)!() }
}

test('a Remote that never answers holds up no other', async () => {
  const synchronize = vi.fn((hostId: string) =>
    hostId === 'silent' ? new Promise(() => {}) : Promise.resolve({}),
  )
  const { supervisor, phases } = await supervise(['silent', 'good'], synchronize)
  await expect.poll(phases).toEqual(['synchronizing', 'ready'])
  synchronize.mockClear()
  supervisor.wake('all')
  // The first call to `silent` is still pending, so waking everybody starts no second one there,
  // and `good` does not wait for it.
  await expect.poll(() => synchronize.mock.calls).toEqual([['good']])
})

test('a Remote that is being enrolled again has no session with the fleet', async () => {
  const { supervisor, phases } = await supervise(['box', 'good'], () => Promise.resolve({}))
  await expect.poll(phases).toEqual(['ready', 'ready'])
  const enrol = supervisor.lend('box', async () => {
    // Reconciling while the Remote is lent must not bring its session back, although it is still
    // among the targets.
    await supervisor.reconcile()
    expect(supervisor.statuses().map(({ hostId }) => hostId)).toEqual(['good'])
    // Even if the work on the lent Remote fails, the supervisor has to take it back: the error
    // reaches the caller, and the Remote is `ready` again.
    throw new Error('the line was cut')
  })
  await expect(enrol).rejects.toThrow('the line was cut')
  await expect.poll(phases).toEqual(['ready', 'ready'])
})

test('a Remote that was lost is back by itself', async () => {
  const { supervisor, phases, cut } = await supervise(['box'], () => Promise.resolve({}))
  await expect.poll(phases).toEqual(['ready'])
  cut('box')
  await expect.poll(phases).toEqual(['backoff'])
  expect(supervisor.statuses()[0]!.lastFailure?.message).toBeTruthy()
  await expect.poll(phases).toEqual(['ready'])
})

test('a Remote is away once it does not answer, not when its line is cut, until it answers', async () => {
  let answers = true
  const { supervisor, phases, cut } = await supervise(['box'], async () => {
    if (!answers) throw new Error('nobody there')
    return {}
  })
  const link = () => linksToRemotes([{ ...box, id: 'new' }, box], supervisor).map(({ state }) => state)
  await expect.poll(phases).toEqual(['ready'])
  // `new` is no target of the supervisor, so it shows as `not-set-up` beside the connected `box`.
  expect(link()).toEqual(['not-set-up', 'connected'])
  const heard: string[] = []
  supervisor.subscribe(() => heard.push(link()[1]!))
  answers = false
  cut('box')
  await expect.poll(() => heard).toContain('away')
  // The cut alone reads as `connecting`. `away` comes after the Remote has failed to answer.
  expect(heard.slice(0, heard.indexOf('away'))).toEqual(expect.arrayContaining(['connecting']))
  answers = true
  await expect.poll(link).toEqual(['not-set-up', 'connected'])
  // Further tries must not flicker between `away` and `connecting`. The last entry is left out, as
  // it belongs to the return.
  expect(heard.slice(heard.indexOf('away'), -1)).not.toContain('connecting')
})

test('a Remote that says nothing for a while is asked whether it is there', async () => {
  const quietMs = 2000
  const synchronize = vi.fn(async (_hostId: string) => ({}))
  const { report } = await supervise(['silent', 'good'], synchronize, quietMs)
  await expect.poll(() => synchronize.mock.calls).toHaveLength(2)
  // Twenty reports in each quiet period, one every 100 ms, keep `good` from ever seeming quiet.
  const talk = setInterval(() => void report('good'), quietMs / 20)
  onTestFinished(() => clearInterval(talk))
  // The first two calls belong to the start. After them `silent` is asked once per quiet period,
  // and `good` not at all.
  await expect.poll(() => synchronize.mock.calls.slice(2)).toEqual([['silent'], ['silent']])
})

// The number is how often the Remote is called before the supervisor holds back: a plain error may
// pass and is tried up to 4 times, whereas a wrong pairing is final after 1.
test.each([
  ['is gone', new Error('nobody there'), 4],
  ['belongs to somebody else', invariant('command-center-mismatch'), 1],
])('a Remote that %s is not called whenever something changes here', async (_, failure, calls) => {
  const synchronize = vi.fn(() => Promise.reject(failure))
  const { supervisor } = await supervise(['box'], synchronize)
  await expect
    .poll(() => [synchronize.mock.calls.length, supervisor.statuses()[0]!.phase])
    .toEqual([calls, 'backoff'])
  // A next try is planned just for the failure that may pass; the other is in `backoff` without a
  // time.
  expect(supervisor.statuses()[0]!.nextRetryAt !== undefined).toBe(calls > 1)
  // Each turn gives the event loop a chance to act on the wake, so a call set off by it would be
  // counted.
  for (let change = 0; change < 20; change++) {
    supervisor.wake('all')
    await new Promise(setImmediate)
  }
  expect(synchronize).toHaveBeenCalledTimes(calls)
  // Somebody wants to know.
  expect(await supervisor.synchronize('box')).toMatchObject({ ok: false })
  // An explicit request goes through in spite of the holding back, with exactly one call more, and
  // gives the failure as a result instead of throwing it.
  expect(synchronize).toHaveBeenCalledTimes(calls + 1)
})
