import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { createServer } from '../http.ts'
import { isOwnConnection } from '../views/own-connections.ts'
import { WebSocketConnection } from './web-socket.ts'

const OFFER_MS = 10_000
/** Other programs may connect as well, and each takes one of the process's descriptors while an offer is open. */
const CALLERS = 200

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
  const server = createServer((request) => request.socket.destroy())
  const end = () => {
    clearTimeout(expiry)
    server.close()
    server.closeAllConnections()
  }
  const expiry = setTimeout(() => {
    end()
    accept(undefined)
  }, OFFER_MS).unref()
  server.maxConnections = CALLERS
  server.on('connection', async (caller) => {
    // Another user who keeps all places taken would keep the page out.
    if (!(await isOwnConnection(caller)) && server.listening) caller.destroy()
  })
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
