import type { BrowserCapabilityAction } from '../authority/types.ts'
import type { AgentPages } from './agent-pages.ts'
import type { Use } from './lease.ts'
import { type Field, decodeBody } from './request-body.ts'

export interface Route {
  readonly action: BrowserCapabilityAction
  /** Reads what is asked for, and answers how to do it. */
  readonly read: (body: unknown) => (use: Use) => Promise<unknown>
}

/** Everything that agents can ask for, by method and path. */
export const makeControlHandlers = (pages: AgentPages): ReadonlyMap<string, Route> =>
  new Map([
    ['GET /profiles', route('profiles', [], (_, use) => pages.profiles(use))],
    ['GET /sessions', route('sessions', [], (_, use) => pages.sessions(use))],
    ['GET /pages', route('pages', [], (_, use) => pages.pages(use))],
    ['POST /open', route('open', ['ref'], (asked, use) => pages.open(asked, use))],
    ['POST /goto', route('goto', ['sessionId', 'url'], (asked, use) => pages.goto(asked, use))],
    ['POST /eval', route('eval', ['sessionId', 'code'], (asked, use) => pages.eval(asked, use))],
    ['POST /screenshot', route('screenshot', ['sessionId'], (asked, use) => pages.screenshot(asked, use))],
    ['POST /close', route('close', ['sessionId'], (asked, use) => pages.close(asked, use))],
    ['POST /stop', route('stop', ['sessionId'], (asked, use) => pages.stop(asked, use))],
  ])

const route = <Name extends Field>(
  action: BrowserCapabilityAction,
  names: readonly Name[],
  run: (asked: { readonly [name in Name]: string }, use: Use) => Promise<unknown>,
): Route => ({
  action,
  read: (body) => {
    const asked = decodeBody(body, names)
    return (use) => run(asked, use)
  },
})
