import type { Socket } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'
import {
  CONTROL_REQUEST_ID_HEADER,
  CONTROL_TOKEN_HEADER,
  type ControlEnvelope,
  type ControlError,
  type ControlErrorTag,
  type ControlPage,
} from '../../../shared/browser/control-protocol.ts'
import { whyAddressIsRefused } from '../../../shared/browser/refused-address.ts'
import { usableControlHome } from '../../../shared/usable-control-home.ts'
import { ask, connect, patiently, readToken } from '../connection.ts'
import { Failure, type FailureType, fail } from '../failures.ts'

/** Asks the application to do something with a page. */
export type Ask = <Data>(route: string, body: object) => Promise<Data>

/** Does something with the pages that the agent may use, all over one connection. */
export function withPages(
  perform: (pages: readonly ControlPage[], ask: Ask) => Promise<object>,
): Promise<object> {
  const folder = join(usableControlHome(process.env.ORLEND_BROWSER_HOME) ?? homedir(), '.orlend', 'browser')
  return patiently(async () => {
    const token = readToken(join(folder, 'control.token'))
    const socket = await connect(join(folder, 'control.sock'))
    if (socket === undefined) return undefined
    try {
      const pages = await request<readonly ControlPage[]>(socket, token, 'GET /pages')
      if (pages === undefined) return undefined
      // After its first answer a connection has its place: what gets none later may have been done.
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
    `${CONTROL_REQUEST_ID_HEADER}: ${crypto.randomUUID()}`,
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

/** What the application calls its refusals, as agents know failures from the rest of the tool. */
const TYPES: { readonly [tag in ControlErrorTag]?: FailureType } = {
  unauthorized: 'AuthError',
  forbidden: 'ScopeError',
  bad_request: 'InputError',
  invalid: 'InputError',
}

/** What a page answers that still does something else, and the application when all pages together have enough to do. */
const BUSY = /\bin flight$|(operation|handler) capacity reached/

function failureOf({ _tag, message }: ControlError): Failure {
  if ((_tag === 'resource_exhausted' || _tag === 'invalid') && BUSY.test(message)) {
    const details = { next_step: 'call again in a moment' }
    return new Failure({ type: 'PageError', message: 'the page is busy with another call', details })
  }
  const next_step = nextStepAfter(_tag, message)
  return new Failure({ type: TYPES[_tag] ?? 'PageError', message, details: next_step ? { next_step } : {} })
}

function nextStepAfter(tag: ControlErrorTag, message: string): string | undefined {
  if (tag === 'resource_exhausted') {
    return 'end a page of yours with `orlend browser stop`, or ask the operator to allow more warm sessions'
  }
  if (tag === 'unsupported_result') {
    return 'the script has run: end it with a value that JSON can hold, if only `; true`'
  }
  const refused = whyAddressIsRefused(message)
  if (refused) return `${refused} Ask the operator to correct it on the card of the page.`
  return message.includes('origin_mismatch')
    ? 'the site leads to another one: ask the operator to give the page node the address where it ends'
    : undefined
}
