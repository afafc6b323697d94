import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { createOwnServer } from '../http.ts'
import { WebSocketConnection } from './web-socket.ts'

const OFFER_MS = 10_000

/**
 * Lets a page connect to this process. The address is secret, works once and only for a moment, and only for pages of
 * one origin; whoever else finds the port gets no answer. Between offers nothing listens. `accept` gets nothing when the
 * page did not come in time: a busy one may, the next time.
 */
export async function offerConnection(
  origin: string,
  accept: (connection: WebSocketConnection | undefined) => void,
): Promise<string> {
  const path = `/${Buffer.from(crypto.getRandomValues(new Uint8Array(32))).toString('hex')}`
  const server = createOwnServer((request) => request.socket.destroy())
  const end = () => {
    clearTimeout(expiry)
    server.close()
    server.closeAllConnections()
  }
  const expiry = setTimeout(() => {
    end()
    accept(undefined)
  }, OFFER_MS).unref()
  server.on('upgrade', (request, socket) => {
    if (request.url !== path || request.headers.origin !== origin) return socket.destroy()
    end()
    accept(new WebSocketConnection(request, socket))
  })
  server.on('error', end)
  server.listen(0, '127.0.0.1').unref()
  await once(server, 'listening')
  return `ws://127.0.0.1:${(server.address() as AddressInfo).port}${path}`
}
