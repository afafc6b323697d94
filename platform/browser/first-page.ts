import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { createOwnServer } from '../http.ts'

/** Longer than a browser may take to start. */
const SERVED_MS = 60_000

/**
 * A page that opens with the browser is asked for before anybody can stand between it and the network. Answers its address
 * with the port where this process has it.
 */
export async function serveFirstPage(address: string, page: (path: string) => string): Promise<string> {
  const served = new URL(address)
  const server = createOwnServer((_request, response) => {
    response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8', Connection: 'close' })
    response.end(page(`${served.pathname}${served.search}`))
  })
  // Descriptors may be short for a moment, and an error that nobody hears ends the process.
  server.on('error', () => {})
  server.listen(0, '127.0.0.1').unref()
  setTimeout(() => {
    server.close()
    server.closeAllConnections()
  }, SERVED_MS).unref()
  await once(server, 'listening')
  served.port = String((server.address() as AddressInfo).port)
  return served.href
}
