/*
 * Talks to a real proxy on a loopback port in raw SOCKS 5 bytes, to check whom it serves, how long
 * it waits for a server and how many connections it holds. A fresh proxy and its port are set up
 * before each test and shared through two variables. The timeout test starts a second proxy, whose
 * `dial` it replaces.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { type AddressInfo, connect, type Server, Socket } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { Destinations } from './destinations.ts'
import { startProxy } from './proxy.ts'

/**
 * Version 5, one method offered, method 0: no password. The answer picks method 0.
 */
const HELLO = [5, 1, 0]
const WELCOME = [5, 0]
const UNREACHABLE = 4
let proxy: Server
let port: number

beforeEach(async () => {
  proxy = await startProxy(new Destinations())
  port = (proxy.address() as AddressInfo).port
})
afterEach(() => void proxy.close())

test.runIf(process.platform === 'linux' && process.getuid!() === 0)(
  'another user of the machine is not served',
  async ({ skip }) => {
    const script = `const socket = require('node:net').connect(${port}, '127.0.0.1', () => socket.write(Buffer.of(${HELLO})))
      console.error('up'); setTimeout(() => socket.end(), 3000); socket.on('error', () => {}).pipe(process.stdout)`
    const hear = (uid: number) => {
      const program = spawn(process.execPath, ['-e', script], { uid, stdio: ['ignore', 'pipe', 'pipe'] })
      const isUp = once(program.stderr, 'data').then(
        () => true,
        () => false,
      )
      // A failed spawn rejects `once` through its `error` event, so both outcomes mean that it is
      // not up.
      const hasFailed = once(program, 'exit').then(
        () => false,
        () => false,
      )
      return {
        isUp: Promise.race([isUp, hasFailed]),
        heard: buffer(program.stdout),
      }
    }
    const [own, stranger] = [hear(0), hear(65_534)]
    // A stranger that never ran would hear nothing either, and the last check would pass without
    // proving anything.
    skip(!(await stranger.isUp), 'another user cannot run the Node.js of this folder')
    expect([...(await own.heard)]).toEqual(WELCOME)
    expect([...(await stranger.heard)]).toEqual([])
  },
)

test('a server that never answers is given up after ten seconds', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const dialled = Promise.withResolvers<Socket>()
  const silent = new Destinations()
  // A socket that never connects emits neither `connect` nor `error`, so only the proxy's timer
  // can end the wait.
  silent.dial = async () => {
    const socket = new Socket()
    dialled.resolve(socket)
    return socket
  }
  const slow = await startProxy(silent)
  onTestFinished(() => void slow.close())
  const browser = connect((slow.address() as AddressInfo).port, '127.0.0.1')
  browser.write(Buffer.of(...HELLO, 5, 1, 0, 1, 1, 2, 3, 4, 0, 80))
  const target = await dialled.promise
  await vi.advanceTimersByTimeAsync(9_900)
  expect(target.destroyed).toBe(false)
  await vi.advanceTimersByTimeAsync(100)
  expect([...(await buffer(browser))].slice(0, 4)).toEqual([...WELCOME, 5, UNREACHABLE])
})

test('connections without end do not use up the process', async () => {
  // 500 more than the proxy's limit of 1000, so some must be closed.
  const sockets = Array.from({ length: 1500 }, () =>
    connect(port, '127.0.0.1')
      .resume()
      .on('error', () => {}),
  )
  let most = 0
  const count = (_: unknown, open: number) => void (most = Math.max(most, open))
  await expect
    .poll(() => {
      proxy.getConnections(count)
      return sockets.filter(({ closed }) => closed).length
    })
    .toBeGreaterThan(100)
  expect(most).toBeLessThanOrEqual(1000)
  for (const socket of sockets) socket.destroy()
})
