import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { type IncomingMessage, request } from 'node:http'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { onTestFinished } from 'vitest'
import type { ControlEnvelope, ControlPage } from '../../../shared/browser/control-protocol.ts'
import { temporaryHome } from '../../state/home.fixture.ts'
import { ann, openCanvas, refOf } from '../authority/edge-grants.fixture.ts'
import { startBrowserControlServer } from './control-server.ts'

/** A canvas whose agent ann is this very process, with the server that she asks for her pages. */
export async function startControl() {
  const canvas = openCanvas()
  canvas.processes.bind(process.pid, ann)
  const home = temporaryHome()
  const server = await startBrowserControlServer({
    home,
    sessions: canvas.sessions,
    capabilities: canvas.registry,
    edgeGrant: canvas.grants,
    resolvePageTarget: canvas.resolvePageTarget,
  })
  onTestFinished(async () => void (await server.drainOnQuit()))
  const folder = join(home, '.orlend', 'browser')
  const readToken = () => readFileSync(join(folder, 'control.token'), 'utf8').trim()

  /** Pages are there as soon as they are asked for. */
  const send = async (route: string, body?: unknown, headers: { readonly [name: string]: string } = {}) => {
    const [method, path] = route.split(' ')
    const content = typeof body === 'string' ? body : (JSON.stringify(body) ?? '')
    const sent = request({
      socketPath: server.socketPath,
      method,
      path,
      headers: {
        'x-orlend-token': readToken(),
        'x-orlend-request-id': randomUUID(),
        'content-length': Buffer.byteLength(content),
        ...headers,
      },
    })
    sent.end(content)
    const loading = setInterval(() => canvas.views.forEach((view) => view.finishLoad()), 1)
    try {
      const response = await new Promise<IncomingMessage>((resolve, reject) => {
        sent.once('response', resolve).once('error', reject)
      })
      const envelope = JSON.parse(await text(response)) as ControlEnvelope<any>
      const { statusCode: status, headers: answered } = response
      return { status, isLast: answered.connection === 'close', ...envelope }
    } finally {
      clearInterval(loading)
    }
  }
  const succeed = async (route: string, body?: unknown) => {
    const answer = await send(route, body)
    if (!answer.ok) throw new Error(`${route}: ${answer.error._tag}: ${answer.error.message}`)
    return answer.data
  }

  return {
    ...canvas,
    server,
    folder,
    send,
    succeed,
    open: (nodeId: string) => succeed('POST /open', { ref: refOf(nodeId) }),
    /** The session that ann has open on a page. */
    sessionOn: async (nodeId: string) => {
      const pages: readonly ControlPage[] = await succeed('GET /pages')
      return pages.find((page) => page.nodeId === nodeId)?.sessionId
    },
  }
}
