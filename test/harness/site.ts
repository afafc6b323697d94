import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { onTestFinished } from 'vitest'

const PUBLIC = '93.184.215.14'
const HTTP = 80

export interface Site {
  readonly origin: string
  /** For the application, which takes the site for one on the public web. */
  readonly env: { readonly ORLEND_E2E_HOSTS: string }
}

/**
 * A site for the rest of the test, on the port that addresses leave out: browsers treat that one in their own way. It
 * has a loopback address for itself, so no other server is in the way.
 */
export async function openSite(host: string, serve: RequestListener): Promise<Site> {
  const server = createServer(serve)
  const listen = (port: number, address: string) =>
    new Promise<void>((resolve, reject) => {
      server.once('error', reject).listen(port, address, resolve)
    })
  const own = `127.80.${(process.pid >> 8) & 255}.${process.pid & 255}`
  await listen(HTTP, own).catch((error: Error) => {
    console.warn(`${host} is not tried on port ${HTTP}: ${error.message}`)
    return listen(0, '127.0.0.1')
  })
  onTestFinished(() => server.close().closeAllConnections())
  const { address, port } = server.address() as AddressInfo
  return {
    origin: `http://${host}${port === HTTP ? '' : `:${port}`}`,
    env: { ORLEND_E2E_HOSTS: `${host}=${PUBLIC}>${address}` },
  }
}
