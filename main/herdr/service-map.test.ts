/*
 * Drives a HerdrServiceMap with made-up answers for the process list and the port listing, and
 * steps a fake clock through its waits. openMap keeps these answers in a state object that a test
 * changes between two probes, and it notes which panes were probed. The tests at the end need no
 * map: they check how command lines are judged and how a port is picked from a listing.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { HerdrForegroundProcess } from '../../shared/ipc/records/herdr.ts'
import { composeServiceUrl, interestLevel, parseLsofListen } from './development-servers.ts'
import { HerdrServiceMap } from './service-map.ts'
import type { HerdrCliResult } from './types.ts'

// The fake clock also answers Date.now, so checkedAt moves together with the timers.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const vite: HerdrForegroundProcess = { name: 'node', cmdline: 'node vite --port 3005', pid: 7 }
const listening = (port: number) => ({
  ok: true,
  stdout: `node 7 ada 23u IPv4 0x1 0t0 TCP 127.0.0.1:${port} (LISTEN)\n`,
})

/**
 * The callbacks read state when they are called, so an answer assigned in the middle of a test
 * takes effect at the next probe.
 */
function openMap(answer: HerdrCliResult = listening(5173)) {
  const state = { answer, processes: [vite], probed: [] as string[] }
  const map = new HerdrServiceMap({
    shell: async () => state.answer,
    fetchProcesses: async (_host, _session, paneId) => {
      state.probed.push(paneId)
      return state.processes
    },
    resolveHostBase: () => '127.0.0.1',
    resolvePreferredServeUrl: () => undefined,
  })
  const pane = (paneId = 'p') => ({ hostId: 'local', paneId })
  const health = () => map.get('local', null, 'p')?.health
  return { map, state, pane, health }
}

test('a server is found, followed, and seen to stop', async () => {
  const { map, state, pane, health } = openMap()
  const tell = vi.fn()
  map.changes.add(tell)
  // No process of the pane is known yet, which counts as no server, hence skipped and not pending.
  expect(map.requestProbe(pane()).health).toBe('skipped')
  await vi.advanceTimersByTimeAsync(1)
  expect(map.get('local', '', 'p')).toMatchObject({ health: 'live', url: 'http://127.0.0.1:5173' })

  expect(map.requestProbe(pane()).health).toBe('live')
  state.answer = { ok: false, stdout: '', error: 'no answer' }
  await vi.advanceTimersByTimeAsync(1)
  // A listing that fails keeps the last port and address and adds the error.
  expect(map.get('local', '', 'p')).toMatchObject({ health: 'live', error: 'no answer' })

  state.answer = { ok: true, stdout: '' }
  state.processes = [{ name: 'node', cmdline: 'node server', pid: 7 }]
  map.observeProcesses(pane(), state.processes)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(health()).toBe('dead')
  expect(map.get('local', '', 'p')?.url).toBeUndefined()

  map.observeProcesses(pane(), [{ name: '-zsh', pid: 3 }])
  expect(health()).toBe('skipped')
  // The second live brings the error and the third the new processes. The repeated request is not
  // among them, because it changed nothing that shows.
  expect(tell.mock.calls.map(([{ health }]) => health)).toEqual([
    'skipped',
    'live',
    'live',
    'live',
    'dead',
    'skipped',
  ])
})

test('what the operator asks for comes first, the rest a few at a time', async () => {
  const { map, state, pane } = openMap({ ok: true, stdout: '' })
  for (const paneId of ['a', 'b', 'c']) map.observeProcesses(pane(paneId), [vite])
  // The first tick is due at 10 seconds, so nothing has been probed at 9.
  await vi.advanceTimersByTimeAsync(9000)
  expect(map.get('local', null, 'a')?.health).toBe('unknown')
  map.requestProbe(pane('asked'))
  await vi.advanceTimersByTimeAsync(1)
  // A batch takes two panes: asked and a go first. The request made the machine urgent, so b and c
  // follow without another wait of 10 seconds.
  expect(state.probed).toEqual(['asked', 'a', 'b', 'c'])
  // The command line names a port where the listing has none.
  for (const paneId of ['a', 'b', 'c']) {
    expect(map.get('local', null, paneId)?.url).toBe('http://127.0.0.1:3005')
  }
  expect((await map.drainOnQuit()).clean).toBe(true)
  expect(map.requestProbe(pane('late')).error).toBe('Herdr service map is shutting down')
})

test('the panes of one machine are looked at before their time, a few at once', async () => {
  const { map, state, pane } = openMap()
  for (const paneId of ['a', 'b', 'c']) map.observeProcesses(pane(paneId), [vite])
  map.observeProcesses({ hostId: 'box', paneId: 'far' }, [vite])
  const health = () => map.listForHost('local').map((record) => [record.paneId, record.health])
  // The second call finds the first still probing and returns, so one batch of two is taken and c
  // stays unknown.
  await Promise.all([map.drainHostNow('local'), map.drainHostNow('local')])
  expect(health()).toEqual([
    ['a', 'live'],
    ['b', 'live'],
    ['c', 'unknown'],
  ])
  // The probe of c has begun before the shutdown, so it is waited for. The machine box is asked
  // afterwards and probes nothing.
  const draining = map.drainHostNow('local')
  expect((await map.drainOnQuit()).clean).toBe(true)
  await draining
  await map.drainHostNow('box')
  expect(state.probed).toEqual(['a', 'b', 'c'])
  expect(map.listForHost('box')).toMatchObject([{ paneId: 'far', health: 'unknown' }])
})

test('a server may have been started just before the operator asks', async () => {
  const { map, state, pane, health } = openMap({ ok: true, stdout: '' })
  state.processes = [{ name: 'node', cmdline: 'node server', pid: 7 }]
  map.requestProbe(pane())
  await vi.advanceTimersByTimeAsync(1)
  expect(health()).toBe('dead')
  state.answer = listening(3000)
  // The retry is queued 10 seconds after the first probe and then waits for a tick of another 10,
  // which makes 20 seconds.
  await vi.advanceTimersByTimeAsync(20_000)
  expect(health()).toBe('live')
})

test('the reason why no port can be found is told', async () => {
  const missing = 'Command failed: /bin/sh\nsh: 1: lsof: not found'
  const { map, pane } = openMap({ ok: false, stdout: '', error: missing })
  map.requestProbe(pane())
  await vi.advanceTimersByTimeAsync(1)
  // The command line names port 3005, yet the health is unknown, as no listing has succeeded so
  // far.
  expect(map.get('local', null, 'p')).toMatchObject({ health: 'unknown', error: 'lsof is not installed' })
})

test('a pane that is gone is not asked for without end', async () => {
  const { map, state, pane, health } = openMap({ ok: true, stdout: '' })
  map.observeProcesses(pane(), [vite])
  await vi.advanceTimersByTimeAsync(10_000)
  expect(health()).toBe('live')
  state.processes = []
  // The refresh after 3 minutes finds no process. Port 3005 from the old command line no longer
  // counts, so the pane is dead, and an ambient probe with that result plans no other.
  await vi.advanceTimersByTimeAsync(60 * 60_000)
  expect(health()).toBe('dead')
  expect(state.probed).toHaveLength(2)
})

test.each<[string, HerdrForegroundProcess, string]>([
  ['a login shell', { name: '-zsh', pid: 1 }, 'none'],
  ['a shell by its path', { name: 'x', cmdline: '/bin/bash -l', pid: 1 }, 'none'],
  ['a script that serves', { cmdline: 'python3 -m http.server 8000' }, 'strong'],
  ['a script for development', { cmdline: 'node scripts/development.js' }, 'strong'],
  ['a name that only begins like a server', { cmdline: 'develop node ' }, 'none'],
  ['an editor', { name: 'vim', cmdline: 'vim notes.md', pid: 1 }, 'weak'],
  ['an editor of unknown id', { name: 'vim' }, 'none'],
])('%s', (_, process, level) => expect(interestLevel([process])).toBe(level))

// The command line has half a million characters. A pattern that goes back over the repeated words
// could take far longer than the limit.
test('a command line without end holds nobody up', { timeout: 10_000 }, () => {
  expect(interestLevel([{ cmdline: 'node '.repeat(100_000) }])).toBe('none')
})

test('the port to open', () => {
  const line = (pid: number, name: string) => `node ${pid} ada 23u IPv6 0x1 0t0 TCP ${name} (LISTEN)`
  // Port 9000 is listed twice for pid 7 and must come out once. Port 5173 belongs to pid 8, which
  // was not asked for.
  const stdout = [line(7, '*:9229'), line(7, '[::1]:9000'), line(8, '*:5173'), line(7, '*:9000')].join('\n')
  const ports = parseLsofListen(stdout, [7])
  expect(ports.map(({ port }) => port)).toEqual([9000, 9229])
  // An IPv6 host needs brackets, or its colons would run into the port.
  expect(composeServiceUrl('fd7a::1', ports)).toBe('http://[fd7a::1]:9000')
})
