import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { setHostsSnapshot, hostsSnapshot } from '../hosts/routing-snapshot.ts'
import { HerdrObservePool } from './observe-pool.ts'
import { fakeClients } from './testing/fake-clients.ts'

const hosts = hostsSnapshot()
beforeEach(() => {
  vi.useFakeTimers()
  setHostsSnapshot([
    ...hosts,
    ...['far', 'farther'].map((id) => ({ id, label: id, kind: 'remote', capabilities: ['herdr'] }) as const),
  ])
})
afterEach(() => {
  vi.useRealTimers()
  setHostsSnapshot(hosts)
})

function openPool() {
  const fake = fakeClients()
  const pool = new HerdrObservePool(fake.spawn, { shutdownDrainTimeoutMs: 50 })
  const watch = (terminalId: string, hostId = 'local', cols?: number, rows?: number) =>
    pool.ensureObserve({ hostId, terminalId, cols, rows }).pooled
  const last = () => fake.clients.at(-1)!
  return { ...fake, pool, watch, last }
}

test('the last picture stays, with its own size, until a new one is there', () => {
  const { pool, watch, last } = openPool()
  expect(watch('t', 'local', 120.7, 3)).toBe(true)
  expect(last().args).toEqual(['terminal', 'session', 'observe', 't', '--cols', '120', '--rows', '5'])
  const { frame } = last()
  last().say(frame('old'), frame('full', true), 'no json', frame('more'))
  const picture = { frames: ['full', 'more'], cols: 120, rows: 5 }
  expect(pool.retainedFrames('t')).toEqual(picture)

  const before = last()
  pool.pauseForControl('t')
  expect(before.isClosed()).toBe(true)
  watch('t', 'local', 90, 30)
  before.say(frame('late', true))
  expect(pool.retainedFrames('t')).toEqual(picture)
  last().say(frame('new', true))
  expect(pool.retainedFrames('t')).toEqual({ frames: ['new'], cols: 90, rows: 30 })

  // Too much since the last full picture.
  const long = last()
  long.say(frame('x'.repeat(4 * 1024 * 1024 + 1)))
  expect(long.isClosed()).toBe(true)
  expect(last()).not.toBe(long)
  last().say({ type: 'terminal.closed' })
  expect(pool.retainedFrames('t')).toEqual({ frames: [] })
})

test('a few are watched at a time, and those that were asked for last', () => {
  const { pool, watch, clients } = openPool()
  const watched = () => clients.filter((client) => !client.isClosed()).map(({ args }) => args[3])
  for (const id of ['a', 'b', 'c', 'd', 'e', 'a', 'f']) expect(watch(id)).toBe(true)
  expect(watched()).toEqual(['a', 'c', 'd', 'e', 'f'])
  for (const refused of [watch(''), watch('x', '-x'), watch('x', 'nowhere')]) expect(refused).toBe(false)
  for (let n = 0; n < 40; n++) {
    watch(`t${n}`)
    clients.at(-1)!.say({ type: 'terminal.frame', bytes: `picture ${n}`, full: true })
  }
  expect(pool.retainedFrames('t5').frames).toEqual([])
  expect(pool.retainedFrames('t15').frames).toEqual(['picture 15'])
})

test('a terminal that has drawn nothing for a while is let go', () => {
  const { watch, last, clients } = openPool()
  watch('quiet')
  last().say(last().frame('here', true))
  watch('starting')
  vi.advanceTimersByTime(6 * 60_000)
  expect(clients.map((client) => client.isClosed())).toEqual([true, false])
})

test('at quit everything ends, and what does not is named', async () => {
  const { pool, watch, options, clients } = openPool()
  watch('here')
  watch('there', 'far')
  options.isStubborn = true
  options.closeReceipt = { status: 'timed-out', timeoutMs: 1500 }
  const draining = pool.drainOnQuit()
  await vi.advanceTimersByTimeAsync(1500)
  const { clean, retained, causes } = await draining
  expect({ clean, retained, codes: causes.map(({ code }) => code) }).toEqual({
    clean: false,
    retained: 2,
    codes: ['observe-local-close-retained', 'observe-remote-close-timed-out'],
  })
  expect(clients[0]!.signals).toEqual(['SIGTERM', 'SIGKILL'])
  expect(watch('new')).toBe(false)
})
