import { mkdtempSync, rmSync } from 'node:fs'
import { connect, createServer, type Socket } from 'node:net'
import { join } from 'node:path'
import { pipeline } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { StandInHerdr } from '../../test/harness/herdr.ts'
import { LocalMirrorTransport } from './local-mirror-transport.ts'
import { HerdrMirror } from './mirror.ts'
import type { HerdrRow, MirrorTransport } from './types.ts'

const home = mkdtempSync('/tmp/or-')
const herdr = new StandInHerdr(home)
const quick = { backoffMs: [20], resubscribeDebounceMs: 30, changeCoalesceMs: 5 }

/** Stands between the mirror and the server, so that the line can be cut without either of them ending. */
const line = new Set<Socket>()
const relay = createServer((socket) => {
  const onward = connect(herdr.socket)
  // Bytes go both ways, and when either end closes or fails both are destroyed and the socket
  // leaves the set.
  pipeline(socket, onward, socket, () => line.delete(socket))
  line.add(socket)
})
const cut = () => line.forEach((socket) => socket.destroy())

let mirror: HerdrMirror
beforeAll(() => new Promise<void>((done) => relay.listen(join(home, 'relay.sock'), done)))
beforeEach(() => {
  vi.spyOn(console, 'error').mockReturnValue()
  mirror = new HerdrMirror('local', new LocalMirrorTransport(join(home, 'relay.sock')), quick)
  mirror.start()
})
afterEach(async () => {
  mirror.stop()
  await herdr.stop()
})
afterAll(() => {
  relay.close()
  rmSync(home, { recursive: true })
})

const known = ({ pane_id, tab_id, agent, agent_status, focused }: HerdrRow) =>
  JSON.stringify([pane_id, tab_id, agent, agent_status, focused])

async function expectToBeRight() {
  const { panes } = await herdr.ask('pane.list')
  // Panes are compared in any order, workspaces below in the order that the server gives.
  await expect.poll(() => mirror.listPanes()?.map(known).toSorted()).toEqual(panes.map(known).toSorted())
  const { workspaces } = await herdr.ask('workspace.list')
  const ids = (rows?: readonly HerdrRow[]) => rows?.map((row) => row.workspace_id)
  await expect.poll(() => ids(mirror.listWorkspaces())).toEqual(ids(workspaces))
}

const addPane = async (): Promise<string> =>
  (await herdr.ask('workspace.create', { cwd: home })).root_pane.pane_id

test('every change is followed, also in panes that came later', async () => {
  const notice = vi.fn()
  mirror.onChange(notice)
  await herdr.start()
  const first = await addPane()
  await expectToBeRight()
  const second = (await herdr.ask('pane.split', { pane_id: first })).pane.pane_id
  await expectToBeRight()
  for (const status of ['working', 'blocked', 'done']) {
    await herdr.ask('agent.report', { pane_id: second, agent: 'claude', agent_status: status })
    await expectToBeRight()
  }
  await herdr.ask('agent.focus', { pane_id: second })
  await expectToBeRight()
  expect(mirror.focused().paneId).toBe(second)
  // The last report said done; the focus turns that into idle, and the mirror must show it.
  expect(mirror.lookupPane(second)).toMatchObject({ agent_status: 'idle' })
  expect(mirror.listAgents()).toHaveLength(1)
  await herdr.ask('pane.close', { pane_id: first })
  await expectToBeRight()
  expect(notice).toHaveBeenCalled()
})

test('it is right again whenever the line was cut, whatever happened meanwhile', async () => {
  await herdr.start()
  const panes = [await addPane(), await addPane()]
  for (let round = 0; round < 8; round++) {
    // Not awaited yet, so that the cut can fall while the report is under way.
    const report = herdr.ask('agent.report', {
      pane_id: panes[round % 2],
      agent: 'codex',
      agent_status: `status ${round}`,
    })
    // The waits run from 0 to 49 ms in steps of 7, which moves the cut across the retry delay of
    // 20 ms and the debounce of 30 ms.
    await sleep(round * 7)
    cut()
    if (round % 3 === 0) panes.push(await addPane())
    await report
    // Rounds 3 and 7 close the newest pane. Others are added in rounds 0, 3 and 6, so the first
    // two, which get the reports, stay.
    if (round % 4 === 3) await herdr.ask('pane.close', { pane_id: panes.pop() })
    // After an even round the next cut comes without waiting for the mirror to catch up.
    if (round % 2) await expectToBeRight()
  }
  await expectToBeRight()
})

test('a server that died is missed at once, and its successor is followed', async () => {
  await herdr.start()
  const pane = await addPane()
  await expectToBeRight()
  await herdr.stop('SIGKILL')
  await expect.poll(() => mirror.isFresh()).toBe(false)
  // A stale mirror gives no list, but a single pane can still be looked up as it was last known.
  expect(mirror.listPanes()).toBeUndefined()
  expect(mirror.lookupPane(pane)).toMatchObject({ pane_id: pane })
  await herdr.start()
  await expectToBeRight()
  expect(mirror.lookupPane(pane)).toBeUndefined()
})

/** A session in which something happens at the worst moments. */
function sessionThat(change: (panes: Record<string, string>, tell: (event: HerdrRow) => void) => void) {
  const panes: Record<string, string> = { a: 'idle' }
  const subscribed: (string | undefined)[][] = []
  let snapshots = 0
  let tell: (event: HerdrRow) => void = () => {}
  const transport: MirrorTransport = {
    request: async () => {
      const rows = Object.entries(panes).map(([pane_id, agent_status]) => ({ pane_id, agent_status }))
      // The rows were taken before the change, so this answer is already out of date when it
      // arrives, and the event told meanwhile has to win.
      if (++snapshots === 2) change(panes, tell)
      return { panes: rows }
    },
    openEvents: async (subscriptions, onEvent) => {
      subscribed.push(subscriptions.flatMap(({ pane_id }) => pane_id ?? []))
      tell = onEvent
      // Pane b appears after the first snapshot and without an event, so only another read can
      // find it.
      if (snapshots === 1) panes.b = 'working'
      return () => {}
    },
    dispose: () => {},
  }
  return { transport, subscribed }
}

test('nothing is missed between the snapshot and the events', async () => {
  const { transport, subscribed } = sessionThat((panes, tell) => {
    panes.a = 'done'
    tell({ event: 'pane.agent_status_changed', data: { pane_id: 'a', status: 'done' } })
  })
  const unlucky = new HerdrMirror('local', transport, quick)
  unlucky.start()
  const statuses = () => unlucky.listPanes()?.map(({ pane_id, agent_status }) => `${pane_id} ${agent_status}`)
  await expect.poll(statuses).toEqual(['a done', 'b working'])
  // The first subscription knew only a, so a second one has to include b.
  await expect.poll(() => subscribed).toEqual([['a'], ['a', 'b']])
  unlucky.stop()
})

test('a session whose panes come and go without end is read again all the same', async () => {
  const subscribed: number[] = []
  let panes = 1
  let tell: (event: HerdrRow) => void = () => {}
  // Comes every 10 ms, well within the 100 ms debounce below, so a wait that began anew with each
  // event would never end.
  const busy = setInterval(() => tell({ event: 'pane.created', data: { pane_id: `p${panes++}` } }), 10)
  const transport: MirrorTransport = {
    request: async () => ({ panes: Array.from({ length: panes }, (_, index) => ({ pane_id: `p${index}` })) }),
    openEvents: async (subscriptions, onEvent) => {
      subscribed.push(subscriptions.filter(({ pane_id }) => pane_id).length)
      tell = onEvent
      return () => {}
    },
    dispose: () => {},
  }
  const restless = new HerdrMirror('local', transport, { ...quick, resubscribeDebounceMs: 100 })
  restless.start()
  await expect.poll(() => subscribed.length).toBe(3)
  expect(subscribed[2]).toBeGreaterThan(subscribed[1]!)
  clearInterval(busy)
  restless.stop()
})
