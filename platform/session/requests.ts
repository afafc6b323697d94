/*
 * Pauses document loads and requests to the layer's own hosts in the browser, and decides for each
 * whether it goes on, stops or gets an answer from here. interceptRequests listens and passes each
 * paused request to answerTo, which applies the rules in order: refused navigation, own page,
 * ordinary address, question from a page, private scheme. The outcome goes back under the same
 * requestId, and a failure while deciding also ends the request, so that the page does not wait
 * for ever.
 */
import type { Protocol } from 'devtools-protocol'
import type { ProtocolSession } from '../browser/connection.ts'
import type { Contents } from '../page/contents.ts'
import { QUESTION_PATH } from '../page/page-scripts.ts'
import type { SchemeResponse } from '../types.ts'
import type { Schemes } from './schemes.ts'

export interface RequestRules {
  readonly schemes: Schemes
  /** Pages that the layer itself shows, under this host. */
  readonly ownHost: string
  ownPage(path: string): Promise<string> | string
  contentsOf(frameId: string): Contents | undefined
  confirm(contents: Contents, question: string, signal: AbortSignal): Promise<boolean>
}

/** Answers for the private schemes, and stands between a page and where it wants to go. */
export async function interceptRequests(session: ProtocolSession, rules: RequestRules): Promise<void> {
  const hosts = [`${rules.ownHost}/*`, ...rules.schemes.names().map((scheme) => `*.${scheme}.localhost/*`)]
  session.on('Fetch.requestPaused', (paused) => {
    const { requestId } = paused
    answerTo(paused, rules).then(
      (answer) => {
        if (answer === 'go on') session.post('Fetch.continueRequest', { requestId })
        else if (answer === 'stop') session.post('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
        else session.post('Fetch.fulfillRequest', { requestId, ...answer })
      },
      (error: unknown) => {
        console.error(`[platform] no answer for ${paused.request.url}:`, error)
        session.post('Fetch.failRequest', { requestId, errorReason: 'Failed' })
      },
    )
  })
  // Comes after the listener is in place, since a request paused without one would stay paused.
  await session.send('Fetch.enable', {
    patterns: [
      { urlPattern: '*', resourceType: 'Document' },
      ...hosts.map((host) => ({ urlPattern: `http://${host}` })),
    ],
  })
}

type Answer = 'go on' | 'stop' | Omit<Protocol.Fetch.FulfillRequestRequest, 'requestId'>

async function answerTo(paused: Protocol.Fetch.RequestPausedEvent, rules: RequestRules): Promise<Answer> {
  const { url, method } = paused.request
  if (paused.resourceType === 'Document') {
    const contents = rules.contentsOf(paused.frameId)
    if (contents?.refuses(url)) return 'stop'
    // A redirected document load is put to redirects as well, after it has passed refuses.
    if (contents && paused.redirectedRequestId && !contents.redirects(url)) return 'stop'
  }
  const { hostname, pathname, search } = new URL(url)
  if (hostname === rules.ownHost) {
    // The slice drops the leading slash: /error?code=1 is asked for as error?code=1.
    const page = await rules.ownPage(`${pathname}${search}`.slice(1))
    return fulfil({
      status: 200,
      headers: { 'Content-Type': 'text/html; charset=utf-8' },
      body: Buffer.from(page),
    })
  }
  const address = rules.schemes.fromBrowser(url)
  // An address that comes back unchanged belongs to no registered scheme, so the browser loads it
  // itself.
  if (address === url) return 'go on'
  const contents = rules.contentsOf(paused.frameId)
  if (contents && pathname === QUESTION_PATH) {
    const question = paused.request.postData ?? ''
    // The page's request stays open until the question is settled; the answer goes back as the
    // text true or false.
    const confirmed = await contents.whileAsking((signal) => rules.confirm(contents, question, signal))
    return fulfil({ status: 200, headers: {}, body: Buffer.from(String(confirmed)) })
  }
  const answer = await rules.schemes.answer({ url: address, method })
  // Without a handler for the scheme there is no answer, and the request is aborted.
  return answer ? fulfil(answer) : 'stop'
}

/**
 * The protocol wants base64. The body may be a view into a larger buffer, so its offset and length
 * are passed on; otherwise the neighbouring bytes would be sent too.
 */
function fulfil({ status, headers, body }: SchemeResponse): Answer {
  return {
    responseCode: status,
    responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
    body: body && Buffer.from(body.buffer, body.byteOffset, body.byteLength).toString('base64'),
  }
}
