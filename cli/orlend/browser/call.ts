import { randomUUID } from 'node:crypto'
import type { Socket } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'
import {
  CONTROL_REQUEST_ID_HEADER,
  CONTROL_TOKEN_HEADER,
  type ControlEnvelope,
  type ControlError,
  type ControlPage,
} from '../../../shared/browser/control-protocol.ts'
import { ask, connect, patiently, readToken } from '../connection.ts'
import { Failure, fail } from '../failures.ts'

/** Asks the application to do something with a page. */
export type Ask = <Data>(route: string, body: object) => Promise<Data>

/** Does something with the pages that the agent may use, all over one connection. */
export function withPages(
  perform: (pages: readonly ControlPage[], ask: Ask) => Promise<object>,
): Promise<object> {
  const folder = join(process.env.ORLEND_BROWSER_HOME || homedir(), '.orlend', 'browser')
  return patiently(async () => {
    const token = readToken(join(folder, 'control.token'))
    const socket = await connect(join(folder, 'control.sock'))
    if (socket === undefined) return undefined
    try {
      const pages = await request<readonly ControlPage[]>(socket, token, 'GET /pages')
      if (pages === undefined) return undefined
      // Whoever got an answer has a place. What gets none after that may have been done, and is not tried again.
      return await perform(
        pages,
        async (route, body) => (await request(socket, token, route, body)) ?? lost(),
      )
    } finally {
      socket.destroy()
    }
  })
}

/** Nothing when the connection ends without an answer. */
async function request<Data>(
  socket: Socket,
  token: string,
  route: string,
  body?: object,
): Promise<Data | undefined> {
  const text = body === undefined ? '' : JSON.stringify(body)
  const lines = [
    `${route} HTTP/1.1`,
    'host: localhost',
    `${CONTROL_TOKEN_HEADER}: ${token}`,
    `${CONTROL_REQUEST_ID_HEADER}: ${randomUUID()}`,
    'content-type: application/json',
    `content-length: ${Buffer.byteLength(text)}`,
    '',
    text,
  ]
  const answer = await ask(socket, lines.join('\r\n'), isComplete)
  if (answer === undefined) return undefined
  const envelope = JSON.parse(bodyOf(answer)) as ControlEnvelope<Data>
  if (envelope.ok) return envelope.data
  throw failureOf(envelope.error)
}

const bodyOf = (answer: string): string => answer.slice(answer.indexOf('\r\n\r\n') + 4)

function isComplete(answer: string): boolean {
  const [, length] = /^[^]*?\r\ncontent-length: (\d+)\r\n[^]*?\r\n\r\n/i.exec(answer) ?? []
  return length !== undefined && Buffer.byteLength(bodyOf(answer)) >= Number(length)
}

const lost = (): never =>
  fail('RuntimeDown', 'Orlend Ruvoded ended before it answered', {
    next_step: 'it may have been done or not: look at the page first',
  })

/** As agents know failures from the rest of the tool. */
function failureOf({ _tag, message }: ControlError): Failure {
  switch (_tag) {
    case 'unauthorized':
      return new Failure({ type: 'AuthError', message })
    case 'forbidden':
      return new Failure({ type: 'ScopeError', message })
    case 'bad_request':
    case 'invalid':
      return new Failure({ type: 'InputError', message })
    case 'resource_exhausted':
      return new Failure({
        type: 'PageError',
        message,
        details: { next_step: 'end a page that you no longer need with `orlend browser stop`, or wait' },
      })
    case 'unsupported_result':
      return new Failure({
        type: 'PageError',
        message,
        details: {
          next_step: 'the script has run: end it with a value that JSON can hold, if only `; true`',
        },
      })
    default:
      return new Failure({ type: 'PageError', message })
  }
}
