import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { WebSocketConnection } from './web-socket.ts'

const OFFER_MS = 10_000

interface Offer {
  readonly origin: string
  readonly accept: (connection: WebSocketConnection) => void
}

/**
 * Lets pages connect to this process. Each address is secret, works once and only for a moment, and only for pages
 * of one origin; nobody else who finds the port gets an answer.
 */
export class Loopback {
  readonly #offers = new Map<string, Offer>()
  #listening: Promise<Server> | undefined

  async offer(origin: string, accept: Offer['accept']): Promise<string> {
    this.#listening ??= this.#listen()
    const { port } = (await this.#listening).address() as AddressInfo
    const path = `/${randomBytes(32).toString('hex')}`
    this.#offers.set(path, { origin, accept })
    setTimeout(() => this.#offers.delete(path), OFFER_MS).unref()
    return `ws://127.0.0.1:${port}${path}`
  }

  async #listen(): Promise<Server> {
    const server = createServer((request) => request.socket.destroy())
    server.on('upgrade', (request, socket) => {
      const offer = this.#offers.get(request.url!)
      if (!offer || request.headers.origin !== offer.origin) return socket.destroy()
      this.#offers.delete(request.url!)
      offer.accept(new WebSocketConnection(request, socket))
    })
    server.listen(0, '127.0.0.1').unref()
    await once(server, 'listening')
    return server
  }
}
