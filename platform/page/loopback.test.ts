import { request } from 'node:http'
import { expect, test } from 'vitest'
import { Loopback } from './loopback.ts'

const ORIGIN = 'http://pages.app.localhost'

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
  const loopback = new Loopback()
  let connections = 0
  const address = await loopback.offer(ORIGIN, () => connections++)
  expect(await knock(new URL('/', address).href, ORIGIN)).toBeUndefined()
  expect(await knock(address, 'http://elsewhere.test')).toBeUndefined()
  expect(connections).toBe(0)
  expect(await knock(address, ORIGIN)).toBe(101)
  expect(await knock(address, ORIGIN)).toBeUndefined()
  expect(connections).toBe(1)
})
