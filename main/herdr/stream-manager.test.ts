/*
 * Runs a stream manager against fake herdr clients and checks what it writes to them, what it
 * tells its sink and whether the terminal is observed afterwards. Observing and controlling
 * clients come from two separate fakes, so a case can tell which side is running. A case opens a
 * stream, lets its client speak, fail or exit, and then compares the events gathered since it last
 * looked.
 */
import { expect, test } from 'vitest'
import type { HerdrStreamEvent, HerdrStreamInput } from '../../shared/ipc/records/herdr.ts'
import { HerdrObservePool } from './observe-pool.ts'
import { HerdrStreamManager } from './stream-manager.ts'
import { fakeClients } from './testing/fake-clients.ts'

function openStreams() {
  const watching = fakeClients()
  const controlling = fakeClients()
  const events: HerdrStreamEvent[] = []
  const streams = new HerdrStreamManager({
    pool: new HerdrObservePool(watching.spawn),
    spawn: controlling.spawn,
    // No case gets as far as staging a picture, so this answer is not used.
    stageRemote: async () => '',
    shutdownDrainTimeoutMs: 50,
  })
  streams.setSink((event) => events.push(event))
  const open = (input: Partial<HerdrStreamInput> = {}) => {
    const result = streams.open({ hostId: 'local', terminalId: 't', ...input })
    if (!result.ok) throw new Error(result.message)
    // The client started last belongs to this stream, because open starts it before it returns.
    return { id: result.streamId, retained: result.retained, client: controlling.clients.at(-1)! }
  }
  // Empties the list as it reads, so a call shows only what came since the last one. The stream id
  // differs from run to run and is blanked; toEqual treats an undefined property as absent.
  const told = () => events.splice(0).map((event) => ({ ...event, streamId: undefined }))
  const isWatched = () => watching.clients.some((client) => !client.isClosed())
  return { streams, open, told, isWatched }
}

/**
 * The second argument is for reasons whose recovery code differs, such as exit_2 with the code
 * exit.
 */
const closed = (reason: string, code = reason) => ({ type: 'closed', reason, code })

test('a terminal is taken over, taken over again, and given back', async () => {
  const { streams, open, told, isWatched } = openStreams()
  const first = open({ cols: 10, rows: 0 })
  // Ten columns are raised to 20, and zero rows count as not given, which makes 24. The slice
  // skips the words before the terminal id.
  expect(first.client.args.slice(3)).toEqual(['t', '--takeover', '--cols', '20', '--rows', '24'])
  // The third line is neither a message nor matches the diagnostic pattern, so no event comes of
  // it.
  first.client.say(first.client.frame('screen', true), 'input ignored: no key', 'a log line')
  expect(told()).toEqual([
    expect.objectContaining({ type: 'frame', bytes: 'screen', encoding: 'ansi', full: true }),
    { type: 'error', message: 'input ignored: no key' },
  ])

  const second = open({ takeover: false })
  expect(second.client.args).not.toContain('--takeover')
  expect(told()).toEqual([closed('superseded')])
  expect(first.client.commands()).toEqual([{ type: 'terminal.release' }])
  expect(first.client.isClosed()).toBe(true)
  expect(streams.activeControlCount()).toBe(1)
  expect(streams.input(first.id, 'eA==')).toEqual({ ok: false, error: 'stream not active' })
  // Closing the first stream starts observing again, and the second open pauses it once more.
  expect(isWatched()).toBe(false)

  streams.close(second.id)
  expect(told()).toEqual([closed('client_close')])
  expect(isWatched()).toBe(true)
})

test('commands arrive as herdr reads them, and in order', async () => {
  const { streams, open } = openStreams()
  const { id, client } = open()
  const long = 'x'.repeat(600_000)
  streams.scroll(id, -3)
  // Not a number counts as one step down. In the point 3.7 becomes 3, -2 becomes 0, and of 260 the
  // low eight bits leave 4.
  streams.scroll(id, Number.NaN, { column: 3.7, row: -2, modifiers: 260 })
  streams.input(id, long)
  expect(streams.resize(id, 19.9, 4.5)).toEqual({ ok: true })
  // Three lines for the scroll of -3 and one for each of the three later calls make six.
  await expect.poll(() => client.commands().length).toBe(6)
  const up = { type: 'terminal.scroll', direction: 'up', lines: 1 }
  expect(client.commands()).toEqual([
    up,
    up,
    up,
    { type: 'terminal.scroll', direction: 'down', lines: 1, column: 3, row: 0, modifiers: 4 },
    { type: 'terminal.input', bytes: long },
    { type: 'terminal.resize', cols: 20, rows: 5 },
  ])
})

type Client = ReturnType<ReturnType<typeof openStreams>['open']>['client']
const brokenPipe = Object.assign(new Error('write EPIPE'), { code: 'EPIPE' })

test.each<[string, (client: Client) => void, object[], boolean]>([
  ['exit', (client) => client.exit(0), [closed('exit')], true],
  ['failure', (client) => client.exit(2), [closed('exit_2', 'exit')], true],
  [
    'no program',
    (client) => client.fail(new Error('spawn herdr ENOENT')),
    [{ type: 'error', message: 'spawn herdr ENOENT' }, closed('child_error')],
    true,
  ],
  [
    'a broken pipe',
    (client) => client.child.stdin.emit('error', brokenPipe),
    [{ type: 'error', message: 'herdr control stdin pipe broken: write EPIPE' }, closed('pipe_broken')],
    true,
  ],
  [
    'the end of the pane',
    (client) => client.say({ type: 'terminal.closed' }),
    [closed('closed', 'pane_gone')],
    false,
  ],
])('after %s the end is told once', (_, end, expected, isWatchedAfter) => {
  const { streams, open, told, isWatched } = openStreams()
  const { client } = open()
  end(client)
  // By now the stream is out of the map or its client has ended, so this late exit must add no
  // second closed event.
  client.exit(1)
  expect(told()).toEqual(expected)
  expect(isWatched()).toBe(isWatchedAfter)
  expect(streams.activeControlCount()).toBe(0)
})

test('a client that sends a line without end is killed', () => {
  const { streams, open, told } = openStreams()
  const { id, client } = open()
  // One byte more than 8 MiB without a line break, so no line can be handed on.
  client.child.stdout.emit('data', Buffer.alloc(8 * 1024 * 1024 + 1, 'x'))
  expect(client.signals).toEqual(['SIGTERM'])
  expect(told()).toEqual([expect.objectContaining({ type: 'error' }), closed('overflow')])
  expect(streams.input(id, '')).toEqual({ ok: false, error: 'stream not active' })
})

test('a quit lets go of every terminal and takes no more', async () => {
  const { streams, open, told, isWatched } = openStreams()
  const { id, client } = open()
  expect((await streams.drainOnQuit()).clean).toBe(true)
  expect(client.isClosed()).toBe(true)
  // The manager sets its shutdown flag before it closes the streams, which is why nothing is
  // observed again below.
  expect(told()).toEqual([closed('app_quit', 'unknown')])
  expect(isWatched()).toBe(false)
  const error = 'herdr streams shut down (app quitting)'
  expect(streams.open({ hostId: 'local', terminalId: 't' })).toEqual({ ok: false, message: error })
  expect(await streams.pasteImage(id, 'png', 'AAAA')).toEqual({ ok: false, error })
})
