/*
 * Opens real offers on the loopback port and checks who gets through to them. The first three
 * tests go by what `knock` returns and by how many idle sockets stay open; the last one fakes the
 * timers and watches `WindowViews` ask again. Each test makes an offer of its own, because a
 * successful knock ends it.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { request } from 'node:http'
import { connect } from 'node:net'
import { expect, test, vi } from 'vitest'
import { type Connect, WindowViews } from '../views/window-views.ts'
import { offerConnection } from './loopback.ts'

const ORIGIN = 'http://pages.app.localhost'

/**
 * Gives 101 for an upgrade, another status for an ordinary answer, and undefined when the
 * connection is refused or cut without one.
 */
async function knock(address: string, origin: string): Promise<number | undefined> {
  const headers = { Connection: 'Upgrade', Upgrade: 'websocket', 'Sec-WebSocket-Key': 'x', Origin: origin }
  const asked = request(address.replace('ws:', 'http:'), { headers }).end()
  return new Promise((resolve) => {
    asked.on('upgrade', ({ statusCode }, socket) => {
      socket.destroy()
      resolve(statusCode)
    })
    asked.on('response', ({ statusCode }) => resolve(statusCode))
    asked.on('error', () => resolve(undefined))
  })
}

test('only the page that got the address can connect, and only once', async () => {
  let connections = 0
  const address = await offerConnection(ORIGIN, () => connections++)
  // Neither a wrong path nor a wrong origin uses up the offer: the same address still gives 101
  // below.
  expect(await knock(new URL('/', address).href, ORIGIN)).toBeUndefined()
  expect(await knock(address, 'http://elsewhere.test')).toBeUndefined()
  expect(connections).toBe(0)
  expect(await knock(address, ORIGIN)).toBe(101)
  expect(await knock(address, ORIGIN)).toBeUndefined()
  expect(connections).toBe(1)
})

test('only so many strangers can wait at the door, and none once the page is in', async () => {
  const address = await offerConnection(ORIGIN, () => {})
  const port = Number(new URL(address).port)
  // A socket that nobody reads would not notice its end, so `resume` is what lets `closed` become
  // true.
  const strangers = Array.from({ length: 400 }, () =>
    connect(port, '127.0.0.1')
      .on('error', () => {})
      .resume(),
  )
  const waiting = () => strangers.filter(({ closed }) => !closed).length
  await expect.poll(waiting).toBe(200)

  // The server learns a little later that a place is free, so the knock is repeated. Once it
  // succeeds, the offer ends and the other 199 are cut off.
  strangers.find(({ closed }) => !closed)!.destroy()
  await expect.poll(() => knock(address, ORIGIN)).toBe(101)
  await expect.poll(waiting).toBe(0)
})

test.runIf(process.platform === 'linux' && process.getuid!() === 0)(
  'another user of the machine cannot keep the page out',
  async ({ skip }) => {
    const address = await offerConnection(ORIGIN, () => {})
    const script = `const { connect } = require('node:net')
      for (let n = 0; n < 400; n++) connect(${new URL(address).port}, '127.0.0.1').on('error', () => {})
      setTimeout(() => console.log('up'), 100)
      setTimeout(() => {}, 60_000)`
    const stranger = spawn(process.execPath, ['-e', script], { uid: 65_534 })
    try {
      const isUp = once(stranger.stdout, 'data').then(() => true)
      // `once` rejects if the process cannot even be spawned, so both outcomes mean failure.
      const hasFailed = once(stranger, 'exit').then(
        () => false,
        () => false,
      )
      skip(!(await Promise.race([isUp, hasFailed])), 'another user cannot run the Node.js of this folder')
      await expect.poll(() => knock(address, ORIGIN)).toBe(101)
    } finally {
      stranger.kill()
    }
  },
)

test('a page that was too busy to come is asked again', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  try {
    const connect = vi.fn<Connect>(async (accept) => void (await offerConnection(ORIGIN, accept)))
    new WindowViews({ chooseFiles: async () => [], showBox: async () => ({ response: 0 }) }).reachable(
      connect,
    )
    await connect.mock.results[0]!.value
    // The first offer expires at 10_000 ms and its successor would last until 20_000, hence
    // exactly two calls.
    vi.advanceTimersByTime(11_000)
    expect(connect).toHaveBeenCalledTimes(2)
  } finally {
    vi.useRealTimers()
  }
})
