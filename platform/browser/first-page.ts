import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { createServer } from '../http.ts'

/** In a good start the application's own page is there before, and would only be held up. */
const LATE_MS = 100
/** Longer than a browser may take to start. */
const SERVED_MS = 60_000

/**
 * A page that opens with the browser is asked for before anybody can stand between it and the network. Answers its address
 * with the port where this process has it. Any other program may read it, too: it says nothing.
 */
export async function serveFirstPage(address: string, page: (path: string) => string): Promise<string> {
  const served = new URL(address)
  const server = createServer((_request, response) => {
    response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8', Connection: 'close' })
    setTimeout(() => response.end(page(`${served.pathname}${served.search}`)), LATE_MS)
  })
  server.listen(0, '127.0.0.1').unref()
  setTimeout(() => {
    server.close()
    server.closeAllConnections()
  }, SERVED_MS).unref()
  await once(server, 'listening')
  served.port = String((server.address() as AddressInfo).port)
  return served.href
}
