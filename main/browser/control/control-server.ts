/*
 * Opens a local socket on which agents' tools send HTTP requests, and guards the way to their
 * pages. A request passes through `serve`, which owns its time limit and its place among the
 * active handlers, and through `admit`, which checks token, route, grant and request id before the
 * body is read. What `admit` returns then reads the body's fields, obtains a lease and runs the
 * route. Shutdown and the loss of a client both work by aborting the request's signal, so whatever
 * runs below has to respect it. Answers go out through `send`, except those to input that never
 * became a request, which are written straight to the socket.
 */
import { randomBytes } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { join } from 'node:path'
import type { Duplex } from 'node:stream'
import { CONTROL_REQUEST_ID_HEADER, CONTROL_TOKEN_HEADER } from '../../../shared/browser/control-protocol.ts'
import { createServer } from '../../base/http.ts'
import { ControlServer, rotateControlFileToken, safeEqualToken } from '../../socket/index.ts'
import type { ControlClient, ControlDrainReceipt } from '../../socket/index.ts'
import type { BrowserCapabilityRegistry, EdgeGrantDenial, EdgeGrantService } from '../authority/types.ts'
import {
  BROWSER_CONTROL_HANDLER_TIMEOUT_MS,
  BROWSER_CONTROL_HEADERS_TIMEOUT_MS,
  BROWSER_CONTROL_MAX_CLIENTS,
  BROWSER_CONTROL_MAX_HEADER_BYTES,
  BROWSER_CONTROL_REQUEST_BODY_TIMEOUT_MS,
  BROWSER_CONTROL_SHUTDOWN_DEADLINE_MS,
  BROWSER_CONTROL_SHUTDOWN_GRACE_MS,
  BROWSER_CONTROL_UNREAD_TIMEOUT_MS,
  BROWSER_MAX_ACTIVE_HTTP_HANDLERS,
} from '../limits.ts'
import { isValidControlRequestId } from '../rules.ts'
import { utf8ByteLength } from '../utf8.ts'
import { AgentPages, type AgentPagesOptions } from './agent-pages.ts'
import { ControlRefusal, type ControlReply, controlErr, controlOk } from './envelope.ts'
import { capabilityDenied, capabilityError, protectedRun } from './lease.ts'
import { preparePictureFolder } from './pictures.ts'
import { readBoundedBody } from './request-body.ts'
import { makeControlHandlers } from './routes.ts'

/** How late a client may be noticed that has run out of time. */
const LATENESS_MS = 500

/**
 * Leaves out the picture folder, which is derived from `home`.
 */
interface Options extends Omit<AgentPagesOptions, 'pictureFolder'> {
  /** Holds `.orlend/browser`. */
  readonly home: string
  readonly capabilities: Pick<BrowserCapabilityRegistry, 'preflight' | 'authorize'>
  readonly edgeGrant: Pick<EdgeGrantService, 'admitSocket' | 'callerOf' | 'clear'>
}

/** What the control server counts while it works. */
type Operation = 'requests' | 'edgeAdmissions' | 'routeOperations'

export interface BrowserControlServer {
  readonly socketPath: string
  /**
   * May be called repeatedly; `drainOnQuit` calls it too, so calling it first is not required.
   */
  readonly beginShutdown: () => void
  readonly drainOnQuit: () => Promise<ControlDrainReceipt<Operation>>
}

/** Lets agents use their web pages through their tool. */
export async function startBrowserControlServer(options: Options): Promise<BrowserControlServer> {
  const { home, capabilities, edgeGrant } = options
  const folder = join(home, '.orlend', 'browser')
  const pictureFolder = join(folder, 'shots')
  const routes = makeControlHandlers(new AgentPages({ ...options, pictureFolder }))
  // New at each start, so a token from an earlier run is worthless.
  const token = randomBytes(32).toString('hex')
  // One controller for each request in `serve`, so that shutdown can reach them all.
  const running = new Set<AbortController>()
  /** Each connection carries one request at a time. */
  const busy = new WeakSet<Duplex>()
  // Counts only requests that were admitted, so callers without a right cannot use up the places.
  let underWay = 0

  await preparePictureFolder(pictureFolder)
  const server = createServer({
    maxHeaderSize: BROWSER_CONTROL_MAX_HEADER_BYTES,
    headersTimeout: BROWSER_CONTROL_HEADERS_TIMEOUT_MS,
    requestTimeout: BROWSER_CONTROL_REQUEST_BODY_TIMEOUT_MS,
    connectionsCheckingInterval: LATENESS_MS,
  })
  const control: ControlServer<ControlClient, Operation> = await ControlServer.open(server, {
    label: 'browser control',
    socketPath: join(folder, 'control.sock'),
    // The token has to be on disk before anyone can connect, or a quick tool would read an old
    // one.
    beforeListen: () => rotateControlFileToken(join(folder, 'control.token'), token),
    maxClients: BROWSER_CONTROL_MAX_CLIENTS,
    callerOf: edgeGrant.callerOf,
    silenceMs: BROWSER_CONTROL_REQUEST_BODY_TIMEOUT_MS,
    shutdownGraceMs: BROWSER_CONTROL_SHUTDOWN_GRACE_MS,
    shutdownDeadlineMs: BROWSER_CONTROL_SHUTDOWN_DEADLINE_MS,
    operations: ['requests', 'edgeAdmissions', 'routeOperations'],
    serve: (socket) => {
      // The server for HTTP keeps the time: a page may take longer to answer than a client to ask.
      socket.setTimeout(0)
      return { socket }
    },
  })
  server
    .on('error', (error) => console.error('[browser-control] server error:', error))
    .on('clientError', refuseMalformed)
    .on('request', (request, response) => {
      const { socket } = request
      // Thousands sent at once would hold up the application.
      if (busy.has(socket)) return void socket.destroy()
      busy.add(socket)
      // `close` comes after a finished answer as well as after a broken connection, so the mark
      // does not outlast its request.
      response.once('close', () => busy.delete(socket))
      control
        .retain('requests', 'request', () => serve(request, response))
        .catch((error: unknown) => {
          // `serve` turns errors of the request into answers. What arrives here failed outside of
          // that, and no proper answer can be counted on.
          console.error('[browser-control] request failed:', error)
          response.destroy()
        })
    })

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (control.closing) return void response.destroy()
    const stop = new AbortController()
    running.add(stop)
    // A client that leaves stops its own work. After a finished answer the event comes too, but by
    // then there is nothing left to stop.
    response.once('close', () => stop.abort())
    let deadline: NodeJS.Timeout | undefined
    let isLate = false
    let isUnderstood = false
    let reply: ControlReply
    try {
      const perform = await admit(request)
      // No wait lies between this check and the increment, so two requests cannot both take the
      // last place.
      if (underWay >= BROWSER_MAX_ACTIVE_HTTP_HANDLERS) throw full()
      underWay++
      deadline = setTimeout(() => {
        // Set before the abort, so that the resulting error is reported as a timeout and not as a
        // cancellation.
        isLate = true
        stop.abort()
      }, BROWSER_CONTROL_HANDLER_TIMEOUT_MS)
      // The time limit is already running, so a body that trickles in counts towards it.
      const body = await readBoundedBody(request)
      // From here on the body has been consumed, and the connection can carry another request.
      isUnderstood = true
      reply = controlOk(await perform(body, stop.signal))
    } catch (error) {
      reply = controlErr(isLate ? late() : capabilityError(error))
    } finally {
      // `deadline` is set right after the place was taken. A request refused earlier has none and
      // must not give back a place it never had.
      if (deadline) underWay--
      clearTimeout(deadline)
      running.delete(stop)
    }
    // Aborted without being late means that the client has gone or the server is closing, so no
    // answer is sent. Otherwise the connection ends with the answer if time ran out or the body
    // was not read, as its rest could be taken for the next request.
    if (stop.signal.aborted && !isLate) response.destroy()
    else send(response, reply, isLate || !isUnderstood)
  }

  /** Finds out who asks for what. Answers how to do it, once its details are read. */
  async function admit(request: IncomingMessage) {
    const { headers, method, socket, url = '/' } = request
    if (!safeEqualToken(headers[CONTROL_TOKEN_HEADER], token)) {
      throw new ControlRefusal('unauthorized', 'missing or invalid token')
    }
    // Takes a plain path only: /pages passes, while //pages and /pages?all do not.
    if (!/^\/(?!\/)[^?#]*$/.test(url)) throw new ControlRefusal('bad_request', 'invalid request target')
    const asked = `${method} ${url}`
    // Answered before any grant is sought, so a tool with the token can test the connection
    // without having a page.
    if (asked === 'GET /doctor') return answerDoctor
    const route = routes.get(asked)
    if (!route) throw new ControlRefusal('bad_request', 'unknown route', 404)
    const { action, read } = route

    // The caller is identified by its connection, not by anything it says about itself.
    const grant = await control.retain('edgeAdmissions', 'edge-admission', () =>
      edgeGrant.admitSocket(socket),
    )
    // What was granted after the end began would outlive it.
    if (control.closing) edgeGrant.clear()
    if (!grant.ok) throw new ControlRefusal(DENIALS[grant.denial] ?? 'forbidden', grant.message)
    const { secret, expectedPrincipal, unusable } = grant
    // Refuses a hopeless request before its body is read. The lease itself is only obtained later,
    // through `authorize`.
    const preflight = capabilities.preflight(secret, action, expectedPrincipal)
    if (!preflight.ok) throw capabilityDenied(preflight.denial)
    const requestId = headers[CONTROL_REQUEST_ID_HEADER]
    if (!isValidControlRequestId(requestId)) throw new ControlRefusal('bad_request', 'invalid request id')

    return (body: unknown, signal: AbortSignal): Promise<unknown> => {
      // Fields are checked before `authorize` is asked, so a malformed request fails without
      // reaching it.
      const run = read(body)
      return protectedRun(
        () => capabilities.authorize(secret, { action }, { requestId, expectedPrincipal }),
        signal,
        (lent) => control.retain('routeOperations', `route:${action}`, () => run({ ...lent, unusable })),
      )
    }
  }

  const beginShutdown = () => {
    // The grants are cleared and the requests aborted once, at the first call.
    if (control.closing) return
    control.beginShutdown()
    edgeGrant.clear()
    // Each abort makes `serve` drop its connection without an answer, as these requests are not
    // late.
    for (const stop of running) stop.abort()
  }
  return {
    socketPath: join(folder, 'control.sock'),
    beginShutdown,
    drainOnQuit: () => {
      beginShutdown()
      return control.drain()
    },
  }
}

async function answerDoctor(body: unknown): Promise<unknown> {
  // An undefined body means that none was sent. Even an empty object is refused.
  if (body !== undefined) throw new ControlRefusal('bad_request', 'request body is not accepted')
  return { status: 'ok' }
}

/** With any other denial the caller is known, but has no right to any page. */
const DENIALS: { readonly [denial in EdgeGrantDenial]?: 'unauthorized' | 'resource_exhausted' } = {
  capacity: 'resource_exhausted',
  peer_pid_unavailable: 'unauthorized',
  process_unbound: 'unauthorized',
  process_shared: 'unauthorized',
  closed: 'unauthorized',
  canvas_unreadable: 'unauthorized',
  not_found: 'unauthorized',
}

const full = () =>
  new ControlRefusal(
    'resource_exhausted',
    `active browser handler capacity reached (${BROWSER_MAX_ACTIVE_HTTP_HANDLERS})`,
  )

const late = () =>
  new ControlRefusal('timeout', `browser control handler exceeded ${BROWSER_CONTROL_HANDLER_TIMEOUT_MS}ms`)

function send(response: ServerResponse, { status, text }: ControlReply, isLast: boolean): void {
  // A client that does not read the answer is cut off.
  response.socket?.setTimeout(BROWSER_CONTROL_UNREAD_TIMEOUT_MS)
  // The length is counted in bytes: with é in the text, the number of characters would be too
  // small and the answer cut short.
  response
    .writeHead(status, {
      'content-type': 'application/json',
      'content-length': utf8ByteLength(text),
      ...(isLast && { connection: 'close' }),
    })
    .end(text)
}

/**
 * Codes that Node gives to errors on a connection. One that is not listed is answered with 400.
 */
const MALFORMED: { readonly [code: string]: readonly [status: number, reason: string, message: string] } = {
  HPE_HEADER_OVERFLOW: [431, 'Request Header Fields Too Large', 'request headers exceed the admission limit'],
  ERR_HTTP_REQUEST_TIMEOUT: [408, 'Request Timeout', 'malformed request'],
}

function refuseMalformed({ code = '' }: NodeJS.ErrnoException, socket: Duplex): void {
  // The other side may have gone already, and then there is nobody to write to.
  if (!socket.writable) return void socket.destroy()
  const [status, reason, message] = MALFORMED[code] ?? [400, 'Bad Request', 'malformed request']
  // Only the text of the envelope is used; the status comes from the table, so 408 and 431 keep
  // their meaning.
  const { text } = controlErr(new ControlRefusal('bad_request', message))
  const head = [
    `HTTP/1.1 ${status} ${reason}`,
    'Content-Type: application/json',
    'Connection: close',
    `Content-Length: ${utf8ByteLength(text)}`,
  ]
  // There is no response object for input that could not be parsed, so head, blank line and body
  // are written by hand, and the connection ends with them.
  socket.end(`${head.join('\r\n')}\r\n\r\n${text}`)
}
