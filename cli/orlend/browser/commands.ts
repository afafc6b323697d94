/*
 * Carries out the browser commands, each over one connection to the application. withPages fetches
 * the list of pages, withPage picks one by its node id, and withOpenPage also demands that it has
 * a session. An unknown page is therefore refused before anything is asked of it, and ref and
 * sessionId come from the list just fetched rather than from an earlier command. Answers about a
 * page go through shown, which keeps only what an agent needs.
 */
import { copyFileSync, rmSync } from 'node:fs'
import type {
  ControlEvaluation,
  ControlPage,
  ControlPicture,
} from '../../../shared/browser/control-protocol.ts'
import type { BrowserSessionInfo } from '../../../shared/ipc/records/browser.ts'
import type { Option, PageCommand } from '../command.ts'
import { fail } from '../failures.ts'
import { type Ask, withPages } from './call.ts'

const target: Option = { means: 'the id of a page node', required: true }

export const PAGE_COMMANDS: { readonly [words: string]: PageCommand } = {
  'browser pages': {
    does: 'Shows the web pages that you can use.',
    options: {},
    examples: ['orlend browser pages'],
    // A page counts as open when it has a session. The node id is shown as id because that is what
    // --target takes.
    perform: () =>
      withPages(async (pages) => ({
        pages: pages.map(({ nodeId, url, sessionId, closed }) => ({
          id: nodeId,
          url,
          open: sessionId !== null,
          ...(closed && { closed }),
        })),
      })),
  },
  'browser open': {
    does: 'Opens a page in a browser of your own, and waits until it is there. One that is open stays as it is.',
    options: { target },
    examples: ['orlend browser open --target shop'],
    // Asks by ref, since the page may have no session yet. The value of closed was read before the
    // opening, so it tells how the earlier session ended.
    perform: (given) =>
      withPage(given.target!, async ({ ref, closed }, ask) => ({
        ...shown(await ask('POST /open', { ref })),
        // What the agent had typed into it is gone.
        ...(closed && { opened_afresh: closed }),
      })),
  },
  'browser goto': {
    does: 'Goes to another address of the same site.',
    options: { target, url: { means: 'the address, or its path on the site', required: true } },
    examples: ['orlend browser goto --target shop --url /cart'],
    perform: (given) =>
      withOpenPage(given.target!, async ({ url: site, sessionId }, ask) => {
        const url = URL.parse(given.url!, site)
        if (url === null) return fail('InputError', `"${given.url}" is not an address`)
        // An origin is scheme, host and port, so the http form of an https site is refused as
        // well. The site has already been parsed as the base above, so new URL cannot throw here.
        if (url.origin !== new URL(site).origin) {
          return fail('ScopeError', `"${given.url}" is not on the site of page "${given.target}"`, {
            next_step: 'ask the operator for a page with that address',
          })
        }
        return shown(await ask('POST /goto', { sessionId, url: url.href }))
      }),
  },
  'browser eval': {
    does: 'Runs JavaScript in an open page and shows what its last line gives, as JSON, or where it has sent the page.',
    options: { target, code: { means: 'the script; it can read and fill the page', required: true } },
    examples: [
      'orlend browser eval --target shop --code "document.body.innerText"',
      `orlend browser eval --target shop --code "document.querySelector('a.next').click()"`,
      'orlend browser eval --target shop --code - < fill-form.js',
    ],
    perform: (given) =>
      withOpenPage(given.target!, async ({ ref, sessionId }, ask) => {
        const evaluation = await ask<ControlEvaluation>('POST /eval', { sessionId, code: given.code })
        // Looks for the key and not the value, because null, false and 0 are results too.
        if ('result' in evaluation) return evaluation
        // Without a result the script has sent the page elsewhere; opening by ref tells where it
        // is now.
        return { navigated: shown(await ask('POST /open', { ref })) }
      }),
  },
  'browser screenshot': {
    does: 'Takes a picture of an open page.',
    options: { target, file: { means: 'the path of the PNG file to write', required: true } },
    examples: ['orlend browser screenshot --target shop --file page.png'],
    perform: (given) =>
      withOpenPage(given.target!, async ({ sessionId }, ask) => {
        const { path, bytes } = await ask<ControlPicture>('POST /screenshot', { sessionId })
        // Comes before the answer, so a path that cannot be written is a failure and never
        // reported as a file.
        movePicture(path, given.file!)
        return { file: given.file, bytes }
      }),
  },
  'browser stop': {
    does: 'Ends an open page, which makes room for another one. Logins stay.',
    options: { target },
    examples: ['orlend browser stop --target shop'],
    perform: (given) =>
      withOpenPage(given.target!, async ({ sessionId }, ask) => {
        // A refusal throws here, so "stopped" is answered only after the application has agreed.
        await ask('POST /stop', { sessionId })
        return { stopped: true }
      }),
  },
}

const withPage = (id: string, perform: (page: ControlPage, ask: Ask) => Promise<object>) =>
  withPages((pages, ask) => {
    const page = pages.find(({ nodeId }) => nodeId === id)
    return page
      ? perform(page, ask)
      : fail('ScopeError', `you are not connected to a page "${id}"`, {
          expected: pages.map(({ nodeId }) => nodeId),
        })
  })

/**
 * When closed holds a reason, it becomes the message and the advice is to open afresh; otherwise
 * the page may have moved by itself, and open shows where.
 */
const withOpenPage = (id: string, perform: (page: ControlPage, ask: Ask) => Promise<object>) =>
  withPage(id, (page, ask) =>
    page.sessionId === null
      ? fail('PageError', page.closed ?? `page "${id}" is not open, or has gone elsewhere by itself`, {
          next_step: `\`orlend browser open --target ${id}\` ${page.closed ? 'opens it afresh' : 'shows where it is'}`,
        })
      : perform(page, ask),
  )

/** What an agent needs to know of a page that it uses. */
const shown = ({ url, title = '', state, lastError }: BrowserSessionInfo) => ({
  url,
  title,
  state,
  ...(lastError !== undefined && { lastError }),
})

/**
 * Copies and then removes, because a rename fails between two file systems. The source goes even
 * when the copy fails, since finally also runs after fail has thrown.
 */
function movePicture(from: string, to: string): void {
  try {
    copyFileSync(from, to)
  } catch (error) {
    fail('InputError', `"${to}" cannot be written: ${(error as Error).message}`)
  } finally {
    rmSync(from, { force: true })
  }
}
