/*
 * Checks with fake pages and channels that calls, one-way messages and pushes get through for the
 * registered main page and for no other sender tried here. The table runs each sender through the
 * same steps: the main page is answered first, then the sender in question is refused. The
 * registration is module state, so it is cleared after each test to keep one case from leaking
 * into the next.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import type { ChannelHandler, ChannelListener, Channels, PageContents } from '../../platform/index.ts'
import { IPC_CHANNELS } from '../../shared/ipc/channels.ts'
import { createPush } from './push.ts'
import { setTrustedMainWebContents, trustedRendererIpc } from './trusted-sender.ts'

const HOME = 'orlend-app://renderer/index.html'
const origin = { allows: (url: string) => url === HOME }

/**
 * The contents read `state` at each call, so a test can move or destroy a page after it was
 * registered.
 */
function page(url = HOME) {
  const state = { url, destroyed: false }
  const send = vi.fn()
  const contents = { url: () => state.url, isDestroyed: () => state.destroyed, send }
  return { state, send, contents: contents as unknown as PageContents }
}

/**
 * Listeners are kept without their channel name, which is enough while a test uses a single
 * message channel.
 */
function channels() {
  const handlers = new Map<string, ChannelHandler>()
  const listeners = new Set<ChannelListener>()
  const registrar: Channels = {
    handle: (channel, handler) => void handlers.set(channel, handler),
    removeHandler: (channel) => void handlers.delete(channel),
    on: (_channel, listener) => void listeners.add(listener),
    removeListener: (_channel, listener) => void listeners.delete(listener),
  }
  return { handlers, listeners, registrar }
}

afterEach(() => setTrustedMainWebContents())

describe('the trusted view of the channels', () => {
  const refused = 'renderer IPC refused: sender is not the committed trusted renderer'

  // The function receives the main page after its successful call, may change it, and returns who
  // calls next.
  test.each<[string, (main: ReturnType<typeof page>) => PageContents | undefined]>([
    ['another window at the same address', () => page().contents],
    [
      'a page that has gone elsewhere',
      ({ state, contents }) => {
        state.url = 'https://example.org/'
        return contents
      },
    ],
    [
      'a page whose trust was withdrawn',
      ({ contents }) => {
        // The page stays alive at the same address; just its registration is gone.
        setTrustedMainWebContents()
        return contents
      },
    ],
    [
      'destroyed contents',
      ({ state, contents }) => {
        state.destroyed = true
        return contents
      },
    ],
    ['no page at all', () => undefined],
  ])('refuses %s', (_name, senderOf) => {
    const { handlers, listeners, registrar } = channels()
    const main = page()
    setTrustedMainWebContents(main.contents, origin)
    const [handler, listener] = [vi.fn(() => 'answer'), vi.fn()]
    const trusted = trustedRendererIpc(registrar)
    trusted.handle('call', handler)
    trusted.on('message', listener)
    const call = (sender: PageContents) => {
      // Listeners run before the handler, so a refused sender has met the listener's guard by the
      // time the handler's guard throws.
      for (const each of listeners) each({ sender }, 1)
      return handlers.get('call')!({ sender }, 1)
    }
    // Shows that the wiring works, without which the refusal below would prove little.
    expect(call(main.contents)).toBe('answer')
    const sender = senderOf(main) as PageContents
    expect(() => call(sender)).toThrow(refused)
    // The one call is the main page's own; a count of two would mean that the refused sender got
    // through.
    expect(handler).toHaveBeenCalledOnce()
    expect(listener).toHaveBeenCalledOnce()
  })

  test('lets go of a listener that was registered through it', () => {
    const { listeners, registrar } = channels()
    const trusted = trustedRendererIpc(registrar)
    const listener = () => {}
    trusted.on('message', listener)
    trusted.removeListener('message', listener)
    // The set holds a wrapper, not `listener` itself, so removal has to find that wrapper or the
    // size stays 1.
    expect(listeners.size).toBe(0)
  })
})

test('a push reaches the trusted page alone', () => {
  const [main, other] = [page(), page()]
  const windows = [main, other].map(({ contents }) => ({ contents, isDestroyed: () => false }))
  const push = createPush({ windows: () => windows as never })
  // Nobody is registered yet. This push is lost and not replayed later, so 'factory' is the sole
  // payload expected.
  push('canvasChanged', 'unheard')
  setTrustedMainWebContents(main.contents, origin)
  push('canvasChanged', 'factory')
  expect(main.send.mock.calls).toEqual([[IPC_CHANNELS.canvasChanged, 'factory']])
  expect(other.send).not.toHaveBeenCalled()
})
