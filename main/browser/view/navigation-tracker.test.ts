/*
 * Plays the browser's events to a NavigationTracker by hand and checks which session is told of
 * each. The tracker's listener writes into told, and the tracker asks for the page on view through
 * shown, so a test must keep shown in step with the moves it reports. beforeEach renews all three,
 * and news empties told, so each expectation covers only what came since the last one.
 */
import { beforeEach, expect, test } from 'vitest'
import type { BrowserNavigationStart } from '../types.ts'
import { NavigationTracker } from './navigation-tracker.ts'

const A = 'https://a.org/'
const B = 'https://b.org/'
const aborted = new Error('net::ERR_ABORTED')

let told: unknown[]
let shown: string
let pages: NavigationTracker

beforeEach(() => {
  told = []
  shown = ''
  let generation = 0
  pages = new NavigationTracker(
    {
      onNavigationStart(start: BrowserNavigationStart) {
        told.push(['start', start.url, start.expectedSessionId])
        // Requested loads keep the session they were given; others get a number, counted in each
        // test from 1.
        return start.expectedSessionId ?? `by page ${++generation}`
      },
      onNavigationUrl: (id, url) => told.push(['url', id, url]),
      onLoadOk: (id, title) => told.push(['ok', id, title]),
      onLoadFail: (id, message) => told.push(['fail', id, message]),
      onNotOpened: (url) => told.push(['not opened', url]),
      onUnexpectedTermination: () => told.push('gone'),
    },
    () => shown,
  )
})

/** What was told since the last question. */
const news = () => told.splice(0)

function arriveAt(url: string): void {
  // Must be set by the time finished is called, which ignores an end whose load is not at the
  // shown address.
  shown = url
  pages.moved(url)
}

function open(url: string, sessionId = 'one') {
  const load = pages.expect(url, sessionId)
  pages.started(url, false)
  arriveAt(url)
  // The start and the arrival are dropped, so tests begin with what follows them.
  news()
  return load
}

test('a requested load is told by its session, over redirects, to its end', () => {
  // Given without the final slash, which normalizing adds; otherwise the start of A would not
  // match the request.
  pages.expect('https://a.org', 'one')
  pages.started(A, false)
  // A redirect is told although the page on view has not changed yet, so B is told twice, here and
  // on arrival.
  pages.moved(B)
  arriveAt(B)
  pages.finished('Title')
  // The first end cleared the active load, so a second one has nothing to tell.
  pages.finished('Title')
  expect(news()).toEqual([
    ['start', A, 'one'],
    ['url', 'one', B],
    ['url', 'one', B],
    ['ok', 'one', 'Title'],
  ])
})

test('a load whose place another address takes is not expected any more', () => {
  pages.expect(A, 'one')
  // A start at another address that is not within the same document drops the expectation, so the
  // later start of A gets no session from it.
  pages.started(B, false)
  pages.started(A, false)
  expect(news()).toEqual([
    ['start', B, undefined],
    ['start', A, undefined],
  ])
})

test('a page that rewrites its address just then takes the place of nothing', () => {
  pages.expect(B, 'one')
  // A start within the same document leaves the expectation standing, and B still finds session
  // one.
  pages.started(`${A}#rewritten`, true)
  pages.started(B, false)
  expect(news()).toEqual([
    ['start', `${A}#rewritten`, undefined],
    ['start', B, 'one'],
  ])
})

test('a page that rewrites its address while it loads still ends its load', () => {
  open(A)
  shown = `${A}#rewritten`
  // The active load takes over the new address as well; without that, finished would compare it
  // with the old one and stay silent. The empty title is told as undefined.
  pages.movedInPage(shown)
  pages.finished('')
  expect(news()).toEqual([
    ['url', 'one', `${A}#rewritten`],
    ['ok', 'one', undefined],
  ])
})

test('a page that sends its reader on before it is complete: the new load counts', () => {
  const load = open(A)
  // An aborted call says nothing by itself, since a newer load may be taking over, as B does next.
  pages.loadRejected(load, aborted)
  pages.started(B, false)
  arriveAt(B)
  pages.finished('B')
  expect(news()).toEqual([
    ['start', B, undefined],
    ['url', 'by page 1', B],
    ['ok', 'by page 1', 'B'],
  ])
})

test('a download leaves the page in its place', () => {
  open(A)
  pages.finished('')
  const load = pages.expect(B, 'two')
  pages.started(B, false)
  news()
  pages.loadRejected(load, aborted)
  // Only this event settles the aborted load. The shown address is still A, so session two is
  // first told A and then its failure.
  pages.failed(-3, 'ERR_ABORTED', B)
  expect(news()).toEqual([
    ['url', 'two', A],
    ['fail', 'two', expect.stringContaining('download')],
  ])
})

test('a failure is told once, with its reason', () => {
  const load = open(A)
  // The failure of an address other than the active load's is ignored, such as that of a frame
  // inside the page.
  pages.failed(-105, 'ERR_NAME_NOT_RESOLVED', B)
  expect(news()).toEqual([])
  pages.failed(-105, 'ERR_NAME_NOT_RESOLVED', A)
  // The load has ended by now, so the rejected call adds no second failure.
  pages.loadRejected(load, new Error('ERR_NAME_NOT_RESOLVED'))
  expect(news()).toEqual([['fail', 'one', 'ERR_NAME_NOT_RESOLVED (-105)']])
})

test('a load that never begins fails by its call', () => {
  pages.loadRejected(pages.expect(A, 'one'), new Error('the browser did not start'))
  // An abort before any start or refusal is dropped without a word.
  pages.loadRejected(pages.expect(A, 'two'), aborted)
  expect(news()).toEqual([['fail', 'one', 'the browser did not start']])
})

test('a load whose first request is refused fails at once', () => {
  const load = pages.expect(A, 'one')
  // Nothing has begun, so the reason is only kept; the rejected call then tells it in place of the
  // bare abort.
  pages.blocked('origin_mismatch', B)
  pages.loadRejected(load, aborted)
  expect(news()).toEqual([['fail', 'one', 'navigation blocked by browser policy (origin_mismatch)']])
})

test('the policy ends the load that it stops, which leaves the page where it was; without one, a link was not opened', () => {
  open(A)
  pages.finished('A')
  pages.started(B, false)
  news()
  pages.blocked('origin_mismatch', B)
  // The first refusal ended the load. With none active or expected, this one is told as a link
  // that was not opened.
  pages.blocked('scheme', B)
  expect(news()).toEqual([
    ['url', 'by page 1', A],
    ['fail', 'by page 1', 'navigation blocked by browser policy (origin_mismatch)'],
    ['not opened', B],
  ])
})
