/*
 * Drives a running application through the herdr calls that its page offers, and checks the
 * answers, the events that reach the page and the processes that run below the application. In the
 * first test each step builds on the last: the panes, streams and programs made early on are used
 * until the application has gone, so the steps cannot be reordered. The other two put something
 * silent or missing behind the application, and expect it to exit with code 0 all the same.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { HerdrApi, OrlendRendererApi } from '../shared/ipc/page-api.ts'
import type {
  HerdrMirrorEvent,
  HerdrOpResult,
  HerdrServiceProjection,
  HerdrStreamEvent,
} from '../shared/ipc/records/herdr.ts'
import { descendants, HomeWithAgents } from './harness/agents.ts'
import { startApplication } from './harness/application.ts'
import { becomeCenter } from './harness/canvas.ts'
import { StandInHerdr } from './harness/herdr.ts'
import { startTwoStations } from './harness/second-station.ts'

/**
 * These lists live in the page and only grow, so a test that wants what is new remembers a length
 * and slices from there. A reload of the page discards them together with its listeners.
 */
interface Heard {
  readonly mirror: HerdrMirrorEvent[]
  readonly stream: HerdrStreamEvent[]
  readonly service: HerdrServiceProjection[]
}
type PageGlobals = { orlend: HerdrApi; heard: Heard }

/**
 * Members that do not return a promise get the key `never`, which drops them from the mapped type.
 * `ask` therefore accepts only names whose answer can be awaited.
 */
type Calls = {
  [
    Key in keyof HerdrApi as HerdrApi[Key] extends (...args: never) => Promise<unknown> ? Key : never
  ]: HerdrApi[Key]
}

/** The page's calls to herdr, and what it is told. */
async function herdrOf(page: Page) {
  // A function given to `evaluate` runs in the page and sees nothing of this scope, so the lists
  // are put on `globalThis`, where later calls find them. The listeners are there before `herdrOf`
  // returns, so events caused by the test's own calls are not missed.
  await page.evaluate(() => {
    const globals = globalThis as unknown as PageGlobals
    const heard: Heard = { mirror: [], stream: [], service: [] }
    globals.heard = heard
    globals.orlend.onHerdrMirrorEvent((event) => heard.mirror.push(event))
    globals.orlend.onHerdrStreamEvent((event) => heard.stream.push(event))
    globals.orlend.onHerdrServiceMapEvent((event) => heard.service.push(event))
  })
  // Only the name and the arguments travel to the page, where the function is looked up by that
  // name. The cast gives the answer its type back, because the lookup inside the page loses it.
  const ask = <Key extends keyof Calls>(key: Key, ...args: Parameters<Calls[Key]>) =>
    page.evaluate(
      ([key, args]) => {
        const { orlend } = globalThis as unknown as PageGlobals
        return (orlend[key] as (...args: unknown[]) => unknown)(...args)
      },
      [key, args] as const,
    ) as ReturnType<Calls[Key]>
  // This returns a copy of the lists as they are at that moment. Polls have to call it again each
  // time, for a copy held here never grows.
  const heard = () => page.evaluate(() => (globalThis as unknown as PageGlobals).heard)
  /** What a taken-over terminal has printed, since it was taken over. */
  const screen = async (streamId: string) =>
    (await heard()).stream
      .flatMap((event) => (event.streamId === streamId && event.type === 'frame' ? event.bytes : []))
      .map((bytes) => Buffer.from(bytes, 'base64').toString())
      .join('')
  // Input crosses as base64 of its bytes, as frames do on their way back. Nothing is added to the
  // text, so a command runs only if the caller ends it with `\r`.
  const type = (streamId: string, text: string) =>
    ask('herdrStreamInput', streamId, Buffer.from(text).toString('base64'))
  return { ask, heard, screen, type }
}

/**
 * This is Control-U, with which a shell's line editor erases what was typed on the line.
 */
const DELETE_LINE = '\x15'

/** The answer of a call that succeeded. */
function dataOf<Data>(result: HerdrOpResult<Data>): Data {
  if (!result.ok) throw new Error(JSON.stringify(result))
  return result.data
}

test('panes are followed, watched, taken over and given back, and outlive the application', async () => {
  using home = new HomeWithAgents()
  const herdr = new StandInHerdr(home.path)
  // Disposal runs in reverse order, so the application ends before the home it runs in is cleared
  // away.
  await using app = await startApplication({ home: home.path })
  const { ask, heard, screen, type } = await herdrOf(app.page)

  expect(await ask('herdrHosts')).toEqual([{ id: 'local', label: expect.any(String) }])
  expect(await ask('herdrEnsureServer', 'local', null)).toEqual({
    ok: true,
    data: { running: true, started: true },
  })
  // The herdr server outlives the application, so stopping that does not end it. Its pid is
  // fetched before the `try`, so that `finally` can kill it however the test goes.
  const { pid } = await herdr.ask('server.status')
  try {
    const made = dataOf(await ask('herdrCreateWorkspace', 'local', null, { cwd: home.path, label: 'shop' }))
    const [workspaceId, paneId, terminalId] = [made.workspaceId!, made.paneId!, made.terminalId!]
    await ask('herdrCreateTab', 'local', null, { workspaceId, label: 'logs' })
    await expect.poll(() => ask('herdrMirrorState')).toEqual([expect.objectContaining({ fresh: true })])

    // Somebody else changes the session.
    const seen = (await heard()).mirror.length
    // This goes to herdr directly and not through the application, so the page can learn of it
    // only from the mirror. Events up to `seen` are sliced off, since an earlier change could look
    // just the same.
    await herdr.ask('workspace.create', { cwd: home.path, label: 'other' })
    await expect
      .poll(async () => (await heard()).mirror.slice(seen))
      .toContainEqual({
        hostId: 'local',
        kind: 'change',
        fresh: true,
      })
    type Rows = HerdrOpResult<readonly { readonly label?: string }[]>
    const labels = async (rows: Promise<Rows>) => dataOf(await rows).map(({ label }) => label)
    expect(await labels(ask('herdrListWorkspaces', 'local', null))).toEqual(['shop', 'other'])
    expect(await labels(ask('herdrListTabs', 'local', null, workspaceId))).toEqual(['shell', 'logs'])
    // The tabs `shell` and `logs` have a pane each, and the workspace `other` brings the third.
    expect(dataOf(await ask('herdrListPanes', 'local', null))).toHaveLength(3)
    expect(dataOf(await ask('herdrListSessions', 'local'))).toEqual([
      { name: 'default', default: true, running: true },
    ])

    const terminal = { hostId: 'local', session: null, terminalId }
    // Each call opens the same terminal, so a second one takes it over from the stream before.
    const open = async () => {
      const opened = await ask('herdrStreamOpen', { ...terminal, cols: 90, rows: 30 })
      if (!opened.ok) throw new Error(opened.message)
      return opened
    }
    // The terminal is watched before anyone opens it. Waiting for a retained frame here is what
    // lets the first `open` be expected to bring frames along.
    expect(await ask('herdrObserveTouch', terminal)).toEqual({ pooled: true })
    await expect
      .poll(async () => (await ask('herdrObserveRetained', terminalId)).frames.length)
      .toBeGreaterThan(0)

    const first = await open()
    expect(first.retained.frames.length).toBeGreaterThan(0)
    // `stty size` prints rows before columns: 90 columns and 30 rows read as `30 90`, and after
    // the resize to 100 by 40 as `40 100`.
    await type(first.streamId, 'stty size\r')
    await expect.poll(() => screen(first.streamId)).toContain('30 90')
    await ask('herdrStreamResize', first.streamId, 100, 40)
    await type(first.streamId, 'stty size\r')
    await expect.poll(() => screen(first.streamId)).toContain('40 100')

    const { streamId } = await open()
    await expect
      .poll(async () => (await heard()).stream)
      .toContainEqual({
        streamId: first.streamId,
        type: 'closed',
        reason: 'superseded',
        code: 'superseded',
      })
    expect(await type(first.streamId, 'x')).toEqual({ ok: false, error: 'unauthorized stream owner' })

    // No return is sent, so the pasted path lands on the command line as an argument and nothing
    // runs. The line has to be erased before the next command is typed.
    await type(streamId, 'cat ')
    const pasted = await ask(
      'herdrStreamPasteImage',
      streamId,
      'png',
      Buffer.from('a picture').toString('base64'),
    )
    if (!pasted.ok) throw new Error(pasted.error)
    expect(readFileSync(pasted.path, 'utf8')).toBe('a picture')
    rmSync(pasted.path)
    await expect.poll(() => screen(streamId)).toContain(pasted.path)
    await type(streamId, DELETE_LINE)

    // The server stops listening, while its program runs on.
    const server = `import { createServer } from 'node:http'
      const server = createServer().listen(0, '127.0.0.1', () => console.log('listening'))
      process.stdin.once('data', () => {
        server.close(() => console.log('stopped'))
        process.stdin.once('data', () => process.exit())
      })`
    // Port 0 has the system pick a free port, hence the pattern for the url below. The program
    // does not look at what it is sent: the first input closes the listener, the second ends the
    // process.
    writeFileSync(join(home.path, 'dev-server.mjs'), server)
    // Each turn of a poll asks for a probe before it reads the map. While the pane has no entry
    // the result is `undefined`, which matches neither state, so the poll goes on.
    const health = async () => {
      await ask('herdrServiceMapProbe', 'local', null, paneId)
      return dataOf(await ask('herdrServiceMapGet', 'local', null, paneId))?.health
    }
    await type(streamId, 'node dev-server.mjs\r')
    await expect.poll(() => screen(streamId)).toContain('listening')
    await expect.poll(health).toBe('live')
    await expect.poll(async () => (await heard()).service.at(-1)?.url).toMatch(/^http:\/\/127\.0\.0\.1:\d+$/)
    await type(streamId, 'stop\r')
    await expect.poll(() => screen(streamId)).toContain('stopped')
    await expect.poll(health).toBe('dead')
    const isServing = () => descendants(app).some((line) => line.includes('dev-server.mjs'))
    await type(streamId, 'end\r')
    await expect.poll(isServing).toBe(false)
    // The program is started again so that something still runs in the pane when the application
    // ends.
    await type(streamId, 'node dev-server.mjs\r')
    await expect.poll(health).toBe('live')

    expect(await ask('herdrStreamClose', streamId)).toEqual({ ok: true })
    // The command line tells a client that observes from one that controls. Comparing whole lists
    // also proves that one takes the place of the other and that they do not run side by side.
    const clients = () => descendants(app).filter((line) => line.includes(' terminal session '))
    const onlyWatched = [expect.stringContaining(' observe ')]
    await expect.poll(clients).toEqual(onlyWatched)
    await open()
    await expect.poll(clients).toEqual([expect.stringContaining(' control ')])
    // Nobody closes the stream here: the loss of the page alone has to give the terminal back.
    await app.page.reload()
    await expect.poll(clients).toEqual(onlyWatched)

    expect(await app.stop()).toEqual({ code: 0, signal: null })
    await expect.poll(clients).toEqual([])
    expect(isServing()).toBe(true)
    expect((await herdr.ask('pane.list')).panes).toHaveLength(3)
    expect(app.complaints()).toBe('')
  } finally {
    process.kill(pid)
  }
})

test('a machine that does not answer keeps nothing from ending', async () => {
  await using stations = await startTwoStations()
  const { center, server } = stations
  await becomeCenter(center.page)
  // The line goes silent before the host is added, so whatever is started for that host finds
  // nobody answering.
  server.line.fallSilent()
  await center.page.evaluate(() => {
    const { orlend } = globalThis as unknown as { readonly orlend: OrlendRendererApi }
    const box = { id: 'box', label: 'Box', kind: 'remote', sshEndpoint: 'box' } as const
    return orlend.hostsUpsert({ ...box, capabilities: ['herdr'] })
  })
  const ssh = () => descendants(center).filter((line) => line.includes('ssh'))
  // Without an ssh process under way the stop below would prove nothing.
  await expect.poll(ssh).not.toEqual([])
  const database = join(center.home, '.orlend/state/orlend.db')
  // SQLite keeps this log beside an open database and removes it when the last connection closes
  // properly. Its absence after the stop shows that the database was closed and not merely
  // abandoned.
  expect(existsSync(`${database}-wal`)).toBe(true)
  expect(await center.stop()).toEqual({ code: 0, signal: null })
  expect(descendants(center)).toEqual([])
  expect(existsSync(`${database}-wal`)).toBe(false)
})

test('a herdr that is missing, and one that does not answer', async () => {
  using home = new HomeWithAgents()
  // The tool starts but says nothing for ten minutes, far longer than the 8000 ms after which the
  // call gives up.
  home.replaceTool('herdr', 'exec sleep 600')
  await using app = await startApplication({ home: home.path })
  const { ask } = await herdrOf(app.page)
  expect(await ask('herdrEnsureServer', 'local', null)).toEqual({
    ok: false,
    code: 'timeout',
    message: 'herdr timeout on local: adapter command timed out after 8000ms',
  })

  // What still waits for an answer does not hold up the end.
  void ask('herdrListSessions', 'local').catch(() => {})
  expect(await app.stop()).toEqual({ code: 0, signal: null })

  await using bare = await startApplication()
  const without = await herdrOf(bare.page)
  expect(await without.ask('herdrListWorkspaces', 'local', null)).toEqual({
    ok: false,
    code: 'missing',
    message: expect.stringMatching(/^herdr not available on local: .*ENOENT/),
  })
  // Unlike the list call, opening a stream succeeds even when the program is missing. The failure
  // follows as events, `error` first and then `closed`.
  const opened = await without.ask('herdrStreamOpen', { hostId: 'local', terminalId: 't' })
  expect(opened.ok).toBe(true)
  await expect
    .poll(async () => (await without.heard()).stream.map(({ type }) => type))
    .toEqual(['error', 'closed'])
})
