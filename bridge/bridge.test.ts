import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { CALLS } from '../shared/ipc/channel-uses.ts'
import { IPC_CHANNELS } from '../shared/ipc/channels.ts'
import type { FramletApi, OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { startBridge } from './bridge.ts'

const TRUSTED = 'orlend-app://renderer/index.html'
const uuid = (digit: number) => `${String(digit).repeat(8)}-0000-4000-8000-000000000000`

/** The main process as the bridge sees it: a script for its answers, and all that it was sent. */
function load(documentUrl: string | undefined = TRUSTED) {
  const listeners = new Map<string, Set<(payload: unknown) => void>>()
  const globals: { framlet?: FramletApi; orlend?: OrlendRendererApi } = {}
  const invoke = vi.fn(async (_channel: string, ..._args: unknown[]): Promise<unknown> => undefined)
  const sent: unknown[][] = []
  startBridge({
    platform: 'linux',
    documentUrl,
    exposeToPage: (name, members) => Object.assign(globals, { [name]: members }),
    invoke,
    send: (...message) => void sent.push(message),
    on(channel, listener) {
      const ofChannel = listeners.get(channel) ?? new Set()
      listeners.set(channel, ofChannel.add(listener))
      return () => ofChannel.delete(listener)
    },
  })
  const push = async (channel: string, payload: unknown) => {
    for (const listener of listeners.get(channel) ?? []) listener(payload)
    await settle()
  }
  return { ...globals, orlend: globals.orlend!, framlet: globals.framlet!, invoke, sent, push }
}

const settle = async () => {
  for (let turn = 0; turn < 8; turn++) await Promise.resolve()
}

describe('globals', () => {
  test('hold every operation of the page', () => {
    const { framlet, orlend } = load()
    expect(Object.keys(framlet)).toHaveLength(5)
    const operations: Record<string, unknown> = { ...framlet, ...orlend }
    expect(CALLS.filter((call) => typeof operations[call] !== 'function')).toEqual([])
  })

  test.each([
    [TRUSTED, true],
    [`${TRUSTED}?a=b`, false],
    [`${TRUSTED}#a`, false],
    ['HTTP://LocalHost:5173/any/path?query#fragment', true],
    ['https://127.0.0.1:8443/', true],
    ['http://localhost/', false],
    ['http://localhost:80/', false],
    ['https://localhost:443/', false],
    ['http://localhost:0/', false],
    ['http://user@localhost:5173/', false],
    ['http://:secret@localhost:5173/', false],
    ['http://localhost:5173\\@example.org/', false],
    ['http://[::1]:5173/', false],
    ['http://localhost.example.org:5173/', false],
    ['data:text/html,', false],
    ['about:blank', false],
    ['', false],
    [undefined, false],
  ])('%s: %s', (url, exposed) => {
    const globals: string[] = []
    const none = () => () => {}
    const context = { platform: 'linux', on: none, send: none, invoke: async () => {} }
    startBridge({ ...context, documentUrl: url, exposeToPage: (name) => void globals.push(name) })
    expect(globals).toEqual(exposed ? ['framlet', 'orlend'] : [])
  })
})

describe('calls', () => {
  beforeEach(() => void vi.useFakeTimers())
  afterEach(() => void vi.useRealTimers())

  test('end when the main process does not answer in time, and drop the late answer', async () => {
    const { orlend, invoke } = load()
    const reply = Promise.withResolvers<unknown>()
    invoke.mockReturnValue(reply.promise)
    const read = orlend.readCanvas('factory')
    const outcome = expect(read).rejects.toThrow(
      'orlend: backend did not respond (orlend:read-canvas). Try restarting the app.',
    )
    await vi.advanceTimersByTimeAsync(44_999)
    expect(vi.getTimerCount()).toBe(1)
    await vi.advanceTimersByTimeAsync(1)
    await outcome
    reply.resolve('late')
  })

  test('leave no timer behind, however they end', async () => {
    const { orlend, invoke } = load()
    const failure = new Error('canvas "factory" revision conflict; reload before saving')
    invoke.mockResolvedValueOnce('read').mockRejectedValueOnce(failure)
    await expect(orlend.readCanvas('factory')).resolves.toBe('read')
    await expect(orlend.readCanvas('factory')).rejects.toBe(failure)
    await settle()
    expect(vi.getTimerCount()).toBe(0)
  })

  test.each<[string, number, (page: ReturnType<typeof load>) => Promise<unknown>]>([
    ['an agent turn', 86_400_000, ({ orlend }) => orlend.chatPrompt('local:a', 'go')],
    ['a remote install', 1_199_000, ({ orlend }) => orlend.hostsDeployRemote({ id: 'box' })],
    ['the folder dialog', 86_400_000, ({ framlet }) => framlet.selectFolder()],
    ['the question before an update', 86_400_000, ({ orlend }) => orlend.updateRestartAndInstall()],
    ['the save dialog', 86_400_000, ({ orlend }) => orlend.stateBackupExport(uuid(1))],
    [
      'the wipe question',
      86_400_000,
      ({ orlend }) => orlend.browserWipeProfile({ profileId: 'work', confirmation: 'work' }),
    ],
  ])('wait long enough for %s', async (_name, duration, start) => {
    const page = load()
    page.invoke.mockImplementation(
      () => new Promise((resolve) => setTimeout(() => resolve('done'), duration)),
    )
    const outcome = expect(start(page)).resolves.toBe('done')
    await vi.advanceTimersByTimeAsync(duration)
    await outcome
  })
})

test('each subscription gets every push until it ends, and only it ends', async () => {
  const { orlend, push } = load()
  const [first, second] = [vi.fn(), vi.fn()]
  const unsubscribe = orlend.onCanvasChanged(first)
  orlend.onCanvasChanged(second)
  await push(IPC_CHANNELS.canvasChanged, 'factory')
  unsubscribe()
  unsubscribe()
  await push(IPC_CHANNELS.canvasChanged, 'research')
  expect(first.mock.calls).toEqual([['factory']])
  expect(second.mock.calls).toEqual([['factory'], ['research']])
})

test('terminal output is acknowledged once every listener has taken it; who wants none gets no more', async () => {
  const { orlend, push, sent } = load()
  const output = (seq: number) => ({ type: 'output', bindingId: 'b', epoch: 'e', seq, data: 'x' })
  const taken = Promise.withResolvers<void>()
  const [viewer, card] = [vi.fn(() => taken.promise), vi.fn(() => false)]
  orlend.onTerminalEvent(viewer)
  orlend.onTerminalEvent(card)
  await push(IPC_CHANNELS.terminalEvent, output(1))
  expect(sent).toEqual([])
  taken.resolve()
  await settle()
  await push(IPC_CHANNELS.terminalEvent, output(2))
  await push(IPC_CHANNELS.terminalEvent, { type: 'exit', bindingId: 'b', epoch: 'e', seq: 3 })
  expect(sent).toEqual([1, 2].map((seq) => [IPC_CHANNELS.terminalEvent, { bindingId: 'b', epoch: 'e', seq }]))
  expect([viewer, card].map(({ mock }) => mock.calls.length)).toEqual([3, 2])
})

test('a terminal that was closed leaves the memory, though the page can still end its subscription', async () => {
  setFlagsFromString('--expose-gc')
  const collectGarbage = runInNewContext('gc') as () => void
  const { orlend } = load()
  const subscribe = () => {
    const listener = () => {}
    return { unsubscribe: orlend.onTerminalEvent(listener), listener: new WeakRef(listener) }
  }
  const { unsubscribe, listener } = subscribe()
  unsubscribe()
  await new Promise(setImmediate)
  collectGarbage()
  expect(listener.deref()).toBeUndefined()
  unsubscribe()
})

describe('node references', () => {
  const opened = (nodeId: string, id: number) => ({
    ref: `orlend://canvas/factory?node=${nodeId}`,
    canvasName: 'factory',
    nodeId,
    deliveryId: uuid(id),
  })
  const ack = (id: number) => [IPC_CHANNELS.nodeRefOpenedAck, uuid(id)]

  test('wait for the page and are acknowledged once it shows the node', async () => {
    const { orlend, push, sent } = load()
    await push(IPC_CHANNELS.nodeRefOpened, opened('a', 1))
    const shown = Promise.withResolvers<void>()
    const listener = vi.fn(() => shown.promise)
    orlend.onNodeRefOpened(listener)
    expect(listener).toHaveBeenCalledWith({
      ref: 'orlend://canvas/factory?node=a',
      canvasName: 'factory',
      nodeId: 'a',
    })
    await settle()
    expect(sent).toEqual([])
    shown.resolve()
    await settle()
    expect(sent).toEqual([ack(1)])
  })

  test('only the newest is acknowledged, even when the older one ends last', async () => {
    const { orlend, push, sent } = load()
    const older = Promise.withResolvers<void>()
    orlend.onNodeRefOpened(({ nodeId }) => (nodeId === 'a' ? older.promise : Promise.resolve()))
    await push(IPC_CHANNELS.nodeRefOpened, opened('a', 1))
    await push(IPC_CHANNELS.nodeRefOpened, opened('b', 2))
    older.resolve()
    await settle()
    expect(sent).toEqual([ack(2)])
  })

  test('one that the page could not show waits for its next listener', async () => {
    const { orlend, push, sent } = load()
    orlend.onNodeRefOpened(() => Promise.reject(new Error('busy')))
    await push(IPC_CHANNELS.nodeRefOpened, opened('a', 1))
    expect(sent).toEqual([])
    orlend.onNodeRefOpened(async () => {})
    await settle()
    expect(sent).toEqual([ack(1)])
  })

  test.each([
    ['a fifth member', { ...opened('a', 1), extra: 1 }],
    ['an id that is no version-4 UUID', { ...opened('a', 1), deliveryId: uuid(1).replace('-4', '-1') }],
    ['a reference in another spelling', { ...opened('a', 1), ref: 'orlend://canvas/factory?node=%61' }],
    ['a canvas that disagrees', { ...opened('a', 1), canvasName: 'research' }],
    ['a list', [opened('a', 1)]],
    ['nothing', null],
  ])('drops %s', async (_name, payload) => {
    const { orlend, push } = load()
    const listener = vi.fn(async () => {})
    orlend.onNodeRefOpened(listener)
    await push(IPC_CHANNELS.nodeRefOpened, payload)
    expect(listener).not.toHaveBeenCalled()
  })
})

test('a canvas flush reports whether the page could save', async () => {
  const { orlend, push, sent } = load()
  await push(IPC_CHANNELS.canvasFlushRequested, { requestId: uuid(1) })
  orlend.onCanvasFlushRequested(async () => {})
  await settle()
  orlend.onCanvasFlushRequested(() => Promise.reject(new Error('conflict')))
  await push(IPC_CHANNELS.canvasFlushRequested, { requestId: uuid(2) })
  await push(IPC_CHANNELS.canvasFlushRequested, { requestId: uuid(3), force: true })
  expect(sent).toEqual([
    [IPC_CHANNELS.canvasFlushComplete, { requestId: uuid(1), ok: true }],
    [IPC_CHANNELS.canvasFlushComplete, { requestId: uuid(2), ok: false }],
  ])
})

describe('quiesce and flush', () => {
  const request = (id: number) => ({ requestId: uuid(id) })
  const started = (id: number) => [IPC_CHANNELS.canvasQuiesceAndFlushStarted, request(id)]
  const complete = (id: number, ok: boolean, quiesced: boolean) => [
    IPC_CHANNELS.canvasQuiesceAndFlushComplete,
    { ...request(id), ok, quiesced },
  ]

  test('tags exactly the writes that start while the page answers', async () => {
    const { orlend, push, invoke, sent } = load()
    const doc = { nodes: [], edges: [] }
    orlend.onCanvasQuiesceAndFlushRequested(async (acknowledge) => {
      acknowledge()
      acknowledge()
      await orlend.writeCanvas('factory', doc, 'r1')
      await orlend.createCanvas('recovered')
      return { ok: true, quiesced: false }
    })
    await orlend.writeCanvas('factory', doc, 'r0')
    await push(IPC_CHANNELS.canvasQuiesceAndFlushRequested, request(1))
    await vi.waitFor(() => expect(sent).toEqual([started(1), complete(1, true, true)]))
    await orlend.createCanvas('late')
    const tag = (operation: string) => ({ __orlendFinalWrite: { requestId: uuid(1), operation } })
    expect(invoke.mock.calls).toEqual([
      [IPC_CHANNELS.writeCanvas, 'factory', doc, 'r0'],
      [IPC_CHANNELS.writeCanvas, 'factory', doc, 'r1', tag('canvas.write')],
      [IPC_CHANNELS.createCanvas, 'recovered', tag('canvas.create')],
      [IPC_CHANNELS.createCanvas, 'late'],
    ])
  })

  test('refuses a second request and a repeated one without disturbing the first', async () => {
    const { orlend, push, sent } = load()
    const saved = Promise.withResolvers<{ ok: boolean; quiesced: boolean }>()
    const listener = vi.fn(() => saved.promise)
    orlend.onCanvasQuiesceAndFlushRequested(listener)
    for (const id of [1, 2, 1]) await push(IPC_CHANNELS.canvasQuiesceAndFlushRequested, request(id))
    expect(sent).toEqual([complete(2, false, false)])
    saved.resolve({ ok: true, quiesced: true })
    await settle()
    for (const id of [1, 2]) await push(IPC_CHANNELS.canvasQuiesceAndFlushRequested, request(id))
    expect(sent.slice(1)).toEqual([
      complete(1, true, true),
      complete(1, false, false),
      complete(2, false, false),
    ])
    expect(listener).toHaveBeenCalledOnce()
  })

  test('holds a request, and refuses others, until the page listens', async () => {
    const { orlend, push, sent } = load()
    for (const id of [1, 2, 1]) await push(IPC_CHANNELS.canvasQuiesceAndFlushRequested, request(id))
    expect(sent).toEqual([complete(2, false, false)])
    orlend.onCanvasQuiesceAndFlushRequested(async () => ({ ok: true, quiesced: true }))
    await settle()
    expect(sent[1]).toEqual(complete(1, true, true))
  })

  test.each<[string, (acknowledge: () => void) => Promise<unknown>, boolean, boolean]>([
    ['saved without closing', async () => ({ ok: true, quiesced: false }), true, false],
    ['an answer that is none', async () => ({ ok: 'yes', quiesced: true }), false, false],
    ['failed while open', () => Promise.reject(new Error('x')), false, false],
    [
      'failed after closing',
      async (acknowledge) => {
        acknowledge()
        throw new Error('x')
      },
      false,
      true,
    ],
  ])('%s', async (_name, listener, ok, quiesced) => {
    const { orlend, push, sent } = load()
    orlend.onCanvasQuiesceAndFlushRequested(listener as never)
    await push(IPC_CHANNELS.canvasQuiesceAndFlushRequested, request(1))
    expect(sent.at(-1)).toEqual(complete(1, ok, quiesced))
  })
})

test('a surface challenge is answered once the page has mounted, and each later one at once', async () => {
  const { orlend, push, sent } = load()
  await push(IPC_CHANNELS.rendererSurfaceChallenge, 'one')
  await push(IPC_CHANNELS.rendererSurfaceChallenge, '')
  expect(sent).toEqual([])
  orlend.rendererSurfaceReady()
  await push(IPC_CHANNELS.rendererSurfaceChallenge, 'two')
  const ready = IPC_CHANNELS.rendererSurfaceReady
  expect(sent).toEqual([
    [ready, 'one'],
    [ready, 'two'],
  ])
})
