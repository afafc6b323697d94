import { once } from 'node:events'
import { type AddressInfo, createServer, type Server, type Socket } from 'node:net'
import { pipeline } from 'node:stream'
import { type Destinations } from './destinations.ts'
import { isOwnConnection } from './own-connections.ts'

const REQUEST_MS = 10_000
/** A page waits with all that follows a script for a server that never answers. */
const CONNECT_MS = 10_000
/** A browser opens some hundred at most. Each takes a descriptor of the process, and a second one for its way out. */
const MOST_CONNECTIONS = 1000
const SOCKS = 5
const CONNECT = 1
const IPV4 = 1
const NAME = 3
const IPV6 = 4
const DONE = 0
const NOT_ALLOWED = 2
const UNREACHABLE = 4

/** A SOCKS proxy on this machine: every connection of a browser passes here, and goes where it may or nowhere. */
export async function startProxy(destinations: Destinations): Promise<Server> {
  const server = createServer({ allowHalfOpen: true, noDelay: true }, (browser) => {
    browser.on('error', () => browser.destroy())
    serve(browser, destinations).catch(() => browser.destroy())
  })
  server.maxConnections = MOST_CONNECTIONS
  server.listen(0, '127.0.0.1').unref()
  await once(server, 'listening')
  return server
}

export const proxyAddress = (server: Server) => `socks5://127.0.0.1:${(server.address() as AddressInfo).port}`

async function serve(browser: Socket, destinations: Destinations): Promise<void> {
  // A browser gives such a proxy no password.
  if (!(await isOwnConnection(browser))) return void browser.destroy()
  const { host, port } = await readRequest(browser)
  const target = await destinations.dial(host, port)
  if (!target) return void browser.end(reply(NOT_ALLOWED))
  browser.once('close', () => target.destroy())
  const timer = setTimeout(() => target.destroy(new Error('It does not answer.')), CONNECT_MS)
  try {
    await once(target, 'connect')
  } catch {
    return void browser.end(reply(UNREACHABLE))
  } finally {
    clearTimeout(timer)
  }
  browser.write(reply(DONE))
  pipeline(browser, target, browser, () => {})
}

async function readRequest(browser: Socket): Promise<{ readonly host: string; readonly port: number }> {
  const signal = AbortSignal.timeout(REQUEST_MS)
  const read = async (length: number): Promise<Buffer> => {
    for (;;) {
      const bytes = browser.read(length) as Buffer | null
      if (bytes?.length === length) return bytes
      if (bytes || browser.readableEnded) throw new Error('It ended too early.')
      await once(browser, 'readable', { signal })
    }
  }
  const [version, methods] = await read(2)
  if (version !== SOCKS) throw new Error('It speaks another protocol.')
  if (methods) await read(methods)
  browser.write(Buffer.from([SOCKS, 0]))
  const [, command, , kind] = await read(4)
  if (command !== CONNECT) throw new Error('It wants something else than a connection.')
  const host = await readHost(kind!, read)
  return { host, port: (await read(2)).readUInt16BE() }
}

async function readHost(kind: number, read: (length: number) => Promise<Buffer>): Promise<string> {
  if (kind === IPV4) return (await read(4)).join('.')
  if (kind === IPV6) return (await read(16)).toString('hex').match(/.{4}/g)!.join(':')
  if (kind !== NAME) throw new Error('It names its destination in an unknown way.')
  const [length] = await read(1)
  return (await read(length!)).toString()
}

const reply = (result: number) => Buffer.from([SOCKS, result, 0, IPV4, 0, 0, 0, 0, 0, 0])
