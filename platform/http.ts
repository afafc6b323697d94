import type { RequestListener, Server } from 'node:http'
import { isOwnConnection } from './views/own-connections.ts'

/** Other programs may connect as well, and each takes one of the process's descriptors. */
const CALLERS = 200

/** Not listening yet. Any user of this machine may get its first answer, but none can keep the own ones out. */
export function createOwnServer(answer: RequestListener): Server {
  // An import would load all that Node.js has for the web's own requests as well, and the first page would wait for it.
  const server = process.getBuiltinModule('node:http').createServer(answer)
  server.maxConnections = CALLERS
  server.on('connection', async (caller) => {
    // Another user who keeps all places taken would keep the page out.
    if (!(await isOwnConnection(caller)) && server.listening) caller.destroy()
  })
  return server
}
