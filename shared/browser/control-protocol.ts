import type { BrowserErrorCode, BrowserSessionInfo } from '../ipc/records/browser.ts'

// What the agents' tool and the application say to each other about web pages: HTTP over a socket, with JSON both ways.

export const CONTROL_TOKEN_HEADER = 'x-orlend-token'
/** Another one for each request: an agent never does the same thing twice by accident. */
export const CONTROL_REQUEST_ID_HEADER = 'x-orlend-request-id'

export type ControlErrorTag = BrowserErrorCode | 'unauthorized' | 'bad_request'

export type ControlEnvelope<Data = unknown> =
  | { readonly ok: true; readonly data: Data }
  | { readonly ok: false; readonly error: ControlError }

export interface ControlError {
  readonly _tag: ControlErrorTag
  readonly message: string
}

/** A page that the agent may use. */
export interface ControlPage {
  readonly ref: string
  /** Nothing until the agent has opened it, and again when the page has gone elsewhere by itself. */
  readonly sessionId: string | null
  /** Why a page that the agent had open was closed. */
  readonly closed?: string
  readonly canvas: string
  readonly nodeId: string
  readonly hostId: string
  readonly url: string
  readonly profile: string
}

/** What a script gave, unless it sent its page elsewhere: then where that goes. */
export type ControlEvaluation = { readonly result: unknown } | { readonly navigated: BrowserSessionInfo }

export interface ControlPicture {
  readonly path: string
  readonly bytes: number
}
