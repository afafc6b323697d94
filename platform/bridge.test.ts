import { execFileSync } from 'node:child_process'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import type { Page } from 'playwright-core'
import type { DesktopWindow } from './index.ts'
import { WebSocketConnection } from './page/web-socket.ts'
import { ORIGIN, startDesktop } from './testing/desktop.ts'

interface PageGlobals {
  readonly desktop: {
    readonly platform: string
    readonly documentUrl: string
    invoke(channel: string, ...args: unknown[]): Promise<unknown>
    send(channel: string, ...args: unknown[]): void
    on(channel: string, listener: (...args: unknown[]) => void): () => void
    askLater(listener: (value: unknown, shout: (word: string) => string) => unknown): void
    ask(value: unknown): Promise<unknown>
    fails(): void
  }
}
declare const window: PageGlobals & Record<string, unknown>
declare const addEventListener: (type: string, listener: () => void) => void

const desktop = startDesktop()
const { channels } = desktop.platform
let opened: DesktopWindow
let page: Page

beforeAll(async () => {
  desktop.pages.bridge = '<title>Bridge</title><script>var seen = Object.keys(desktop)</script>'
  opened = desktop.open()
  await opened.loadUrl(`${ORIGIN}/bridge`)
  page = await desktop.userAt('/bridge')
})
afterAll(() => desktop.end())

describe('values', () => {
  const VALUES: [string, unknown][] = [
    ['undefined between arguments', [1, undefined, 3]],
    ['an undefined member', { here: undefined }],
    ['numbers beyond JSON', [NaN, Infinity, -Infinity, -0, 2n ** 80n]],
    ['bytes', new Uint8Array([0, 127, 255])],
    ['dates, maps and sets', [new Date(5), new Map([['a', 1n]]), new Set([undefined])]],
    ['a member that looks like the codec’s own', { $as: 'bigint', value: '1', other: [undefined] }],
    ['a member named __proto__', JSON.parse('{"__proto__": {"a": 1}, "b": 2}')],
    ['text longer than one part, with a pair at each border', `x${'🙂'.repeat(100_000)}`],
    ['separators and quotes', '\u2028\u2029"\\\0</script>'],
  ]

  test.each(VALUES)('%s come through to the page and back', async (_, value) => {
    const arrived: unknown[] = []
    channels.on('back', (_event, back) => arrived.push(back))
    channels.handle('ask', () => value)
    await page.evaluate(() => window.desktop.invoke('ask').then((it) => window.desktop.send('back', it)))
    await expect.poll(() => arrived).toHaveLength(1)
    channels.removeHandler('ask')
    expect(arrived[0]).toStrictEqual(value)
  })

  test('functions that no channel can carry fail the call', async () => {
    const failure = page.evaluate(() => window.desktop.invoke('ask', { deep: () => 1 }))
    await expect(failure).rejects.toThrow(/Only data can cross/)
  })
})

describe('calls', () => {
  test('have the page’s contents as their sender', async () => {
    channels.handle('who', ({ sender }) => sender === opened.contents && sender.id)
    expect(await page.evaluate(() => window.desktop.invoke('who'))).toBe(opened.contents.id)
  })

  test('fail with the message of the handler and the name of the channel', async () => {
    channels.handle('write', async () => {
      throw new Error('revision conflict; reload before saving')
    })
    const write = page.evaluate(() => window.desktop.invoke('write'))
    await expect(write).rejects.toThrow('write: revision conflict; reload before saving')
    const nobody = page.evaluate(() => window.desktop.invoke('nobody'))
    await expect(nobody).rejects.toThrow(/nobody: nothing answers/)
  })

  test('are answered after what was pushed before the answer', async () => {
    channels.handle('notify', ({ sender }) => {
      sender.send('notice', 'first')
      return 'then'
    })
    const order = await page.evaluate(async () => {
      const seen: unknown[] = []
      const stop = window.desktop.on('notice', (text) => seen.push(text))
      seen.push(await window.desktop.invoke('notify'))
      stop()
      await window.desktop.invoke('notify')
      return seen
    })
    expect(order).toEqual(['first', 'then'])
  })
})

test('a listener that has ended leaves the memory, also one that can end itself', async () => {
  await page.evaluate(() => {
    const subscribe = () => {
      const listener = () => stop()
      const stop = window.desktop.on('notice', listener)
      stop()
      return new WeakRef(listener)
    }
    Object.assign(window, { ended: subscribe() })
  })
  const devtools = await page.context().newCDPSession(page)
  const isKept = async () => {
    await devtools.send('HeapProfiler.collectGarbage')
    return page.evaluate(() => (window.ended as WeakRef<object>).deref() !== undefined)
  }
  await expect.poll(isKept).toBe(false)
  await devtools.detach()
})

test('nothing is lost, doubled or out of order when the fast connection breaks, nor at the end of a page', async () => {
  const send = vi.spyOn(WebSocketConnection.prototype, 'send')
  const fastConnection = () =>
    expect
      .poll(() => {
        opened.contents.send('nobody listens')
        return send.mock.calls.length
      })
      .toBeGreaterThan(0)
  await fastConnection()
  const arrived: unknown[] = []
  channels.on('numbers', (_event, number) => arrived.push(number))
  await page.evaluate(() => {
    const seen: unknown[] = []
    Object.assign(window, { seen })
    window.desktop.on('notice', (number, text) => seen.push(number, (text as string).length))
  })
  for (let number = 0; number < 100; number++) {
    opened.contents.send('notice', number, 'x'.repeat(100_000))
    await page.evaluate((sent) => window.desktop.send('numbers', sent), number)
    if (number === 30) killNetwork()
  }
  const pushed = Array.from({ length: 100 }, (_, number) => [number, 100_000]).flat()
  await expect.poll(() => page.evaluate(() => window.seen)).toEqual(pushed)

  send.mockClear()
  await fastConnection()
  await page.evaluate(() => {
    addEventListener('beforeunload', () => {
      for (let number = 100; number < 130; number++) window.desktop.send('numbers', number)
    })
  })
  await page.reload()
  await expect.poll(() => arrived).toEqual(Array.from({ length: 130 }, (_, number) => number))
  send.mockRestore()
})

/** The browser keeps all connections of its pages in one process, and starts it again when it ends. */
function killNetwork(): void {
  const { userDataPath } = desktop.platform.app
  const rows = execFileSync('ps', ['-axww', '-o', 'pid=,args='], { encoding: 'utf8' }).split('\n')
  const row = rows.find(
    (text) => text.includes('network.mojom.NetworkService') && text.includes(userDataPath),
  )
  process.kill(Number.parseInt(row!, 10), 'SIGKILL')
}

describe('the page', () => {
  test('finds its globals before its first script, and cannot change them', async () => {
    const facts = await page.evaluate(() => {
      const { desktop } = window
      const attempts = [
        () => Object.assign(desktop, { invoke: 1 }),
        () => Object.assign(window, { desktop: 1 }),
        () => delete (window as Record<string, unknown>).desktop,
      ]
      for (const attempt of attempts) {
        try {
          attempt()
        } catch {}
      }
      return [window.seen, typeof window.desktop.invoke, desktop.platform, desktop.documentUrl]
    })
    const names = ['platform', 'documentUrl', 'invoke', 'send', 'on', 'askLater', 'ask', 'fails']
    expect(facts).toEqual([names, 'function', process.platform, `${ORIGIN}/bridge`])
  })

  test('cannot reach what the bridge itself uses', async () => {
    const types = await page.evaluate(() =>
      ['toMainProcess', 'fromMainProcess', 'bridgeContext'].map((name) => typeof window[name]),
    )
    expect(types).toEqual(['undefined', 'undefined', 'undefined'])
  })

  test('and the bridge call each other’s functions, with promises and errors', async () => {
    const answers = await page.evaluate(async () => {
      const { desktop } = window
      desktop.askLater(async (value, shout) => [value, shout('hey')])
      const answer = await desktop.ask(7n)
      desktop.askLater(() => Promise.reject(new Error('no')))
      const refusal = await desktop.ask(1).catch((error: Error) => error.message)
      try {
        desktop.fails()
      } catch (error) {
        return [String(answer), refusal, String(error)]
      }
    })
    expect(answers).toEqual(['7,hey!', 'no', 'RangeError: out of range'])
  })
})

test('a broken bridge script is reported, and the page has no globals', async () => {
  desktop.pages.broken = '<title>Broken</title>'
  const broken = desktop.open({ bridgeScript: `${import.meta.dirname}/testing/desktop.ts` })
  const reported = new Promise((resolve) => broken.contents.once('bridge-script-error', resolve))
  await broken.loadUrl(`${ORIGIN}/broken`)
  expect(await reported).toMatch(/desktop\.ts$/)
  broken.destroy()
})
