import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import { isIP } from 'node:net'
import { connect as encrypt } from 'node:tls'
import { Destinations } from '../../platform/index.ts'
import { isDrawnPicture } from '../../shared/work/drawn-pictures.ts'
import { request } from '../base/http.ts'
import { classifyBrowserTarget } from './browser-target.ts'
import { publicWeb } from './view/web-policy.ts'

const MOST_BYTES = 16 * 1024 * 1024
const MOST_REDIRECTS = 5
const ANSWER_MS = 20_000

const web = new Destinations()
web.policy = publicWeb()

/**
 * Agents name the addresses of pictures, and a request alone can do harm on this machine or beside it. So the page never
 * asks itself: each place that an address leads to, by its name or on by an answer, is judged before it is called.
 */
export async function fetchWebPicture(address: unknown): Promise<string | undefined> {
  const signal = AbortSignal.timeout(ANSWER_MS)
  let url = typeof address === 'string' ? address : ''
  try {
    for (let redirects = 0; redirects <= MOST_REDIRECTS; redirects++) {
      const answer = await ask(url, signal)
      if (answer === undefined) return undefined
      const { statusCode = 0, headers } = answer
      if (statusCode === 200) return await read(answer)
      answer.destroy()
      if (statusCode < 300 || statusCode > 399 || !headers.location) return undefined
      url = new URL(headers.location, url).href
    }
  } catch {
    // The page says that it cannot be shown.
  }
  return undefined
}

/** Nothing when the address leads elsewhere than to the public web. */
async function ask(address: string, signal: AbortSignal): Promise<IncomingMessage | undefined> {
  if (!classifyBrowserTarget(address).allowed) return undefined
  const { protocol, hostname, host, port, pathname, search } = new URL(address)
  const isSecure = protocol === 'https:'
  const name = hostname.replace(/^\[(.*)\]$/, '$1')
  const socket = await web.dial(name, Number(port) || (isSecure ? 443 : 80))
  if (!socket) return undefined
  const line = isSecure ? encrypt({ socket, ...(!isIP(name) && { servername: name }) }) : socket
  const headers = { host, accept: 'image/*', connection: 'close' }
  const asking = request({ createConnection: () => line, path: pathname + search, headers, signal }).end()
  const [answer] = (await once(asking, 'response')) as [IncomingMessage]
  return answer
}

async function read(answer: IncomingMessage): Promise<string | undefined> {
  const mediaType = answer.headers['content-type']?.replace(/;.*/s, '').trim()
  const pieces: Buffer[] = []
  let bytes = 0
  if (isDrawnPicture(mediaType)) {
    for await (const piece of answer as AsyncIterable<Buffer>) {
      bytes += piece.length
      if (bytes > MOST_BYTES) break
      pieces.push(piece)
    }
  }
  answer.destroy()
  if (bytes === 0 || bytes > MOST_BYTES) return undefined
  return `data:${mediaType};base64,${Buffer.concat(pieces).toString('base64')}`
}
