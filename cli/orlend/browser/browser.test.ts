/*
 * Runs page commands from typed words to final answer against a control that a fixture starts.
 * openSeat points the tool at the fixture's folder through an environment variable and gives two
 * ways to call: browser yields the answer, refused yields the failure as one flat object. Each
 * call parses its words and connects anew, so an open page that a later call relies on is
 * remembered by the control, not by the tool. The tests replace evaluate on a view to decide what
 * a script gives.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startControl } from '../../../main/browser/control/control.fixture.ts'
import { NEWS, NODES, page, SHOP } from '../../../main/browser/authority/edge-grants.fixture.ts'
import { canvas } from '../../../shared/canvas/fixtures.ts'
import { readCommandLine } from '../command-line.ts'
import type { PageCommand } from '../command.ts'
import type { Failure } from '../failures.ts'

/** The tool in the seat of an agent that is joined to the pages "shop" and "news". */
async function openSeat() {
  const control = await startControl()
  // withPages adds .orlend/browser to this home to find control.token and control.sock, so the
  // home lies two levels above the control's folder.
  const home = join(control.folder, '..', '..')
  vi.stubEnv('ORLEND_BROWSER_HOME', home)
  // A test that awaits open or goto cannot finish the load in between, so the timer does it for
  // whatever views exist at each tick.
  const loading = setInterval(() => control.views.forEach((view) => view.finishLoad('Shop')), 1)
  // Runs after a failed assertion too; otherwise the timer and the changed home would reach into
  // the next test.
  onTestFinished(() => {
    clearInterval(loading)
    vi.unstubAllEnvs()
  })
  const browser = async (...words: string[]) => {
    const { command, args } = await readCommandLine(['browser', ...words])
    return (command as PageCommand).perform(args as { [option: string]: string })
  }
  // Both handlers go to one then, so the expect.fail of the first is not caught by the second and
  // taken for a refusal.
  const refused = (...words: string[]) =>
    browser(...words).then(
      () => expect.fail('it was done'),
      ({ type, message, details }: Failure) => ({ type, message, ...details }),
    )
  return { ...control, home, browser, refused }
}

test('an agent opens its page, works in it, and follows it wherever it goes', async () => {
  const { browser, refused, views, home } = await openSeat()
  const page = ['--target', 'shop']
  const code = ['--code', 'x']
  // Before the first open the page has no session, so withOpenPage refuses and points to open.
  expect(await refused('eval', ...page, ...code)).toMatchObject({
    type: 'PageError',
    next_step: '`orlend browser open --target shop` shows where it is',
  })
  const shop = { url: 'https://shop.example.com/', title: 'Shop', state: 'ready' }
  expect(await browser('open', ...page)).toEqual(shop)
  expect(await browser('pages')).toMatchObject({
    pages: [
      { id: 'news', open: false },
      { id: 'shop', open: true },
    ],
  })
  const [view] = views
  // The é is one character but two bytes, and content-length counts bytes: an answer measured in
  // characters would never seem complete.
  view!.evaluate = async () => ({ __orlendEval: 1, status: 'ok', json: '"é"' })
  expect(await browser('eval', ...page, ...code)).toEqual({ result: 'é' })
  // A script that leaves the page never settles; the eval has to end by the navigation and then
  // report the new address.
  view!.evaluate = async () => {
    view!.navigate(`${shop.url}next`)
    return new Promise(() => {})
  }
  const next = { ...shop, url: `${shop.url}next` }
  expect(await browser('eval', ...page, ...code)).toEqual({ navigated: next })
  expect(await browser('goto', ...page, '--url', '/cart')).toMatchObject({ url: `${shop.url}cart` })

  const file = join(home, 'page.png')
  expect(await browser('screenshot', ...page, '--file', file)).toEqual({ file, bytes: 1 })
  expect(readFileSync(file)).toHaveLength(1)
  expect(await browser('stop', ...page)).toEqual({ stopped: true })
  expect(view!.isDestroyed).toBe(true)
})

test('an agent that calls many times at once is asked to call again', async () => {
  const { browser, refused, views } = await openSeat()
  await browser('open', '--target', 'shop')
  const answer = Promise.withResolvers<{ __orlendEval: 1; status: 'ok'; json: string }>()
  const evaluate = vi.fn(() => answer.promise)
  views[0]!.evaluate = evaluate
  const code = ['--target', 'shop', '--code', 'x']
  const first = browser('eval', ...code)
  // Until the first eval has reached the view, one of the 40 below could take its place and hang.
  await expect.poll(() => evaluate).toHaveBeenCalled()
  // This is more than the 8 places of one agent, so some connections are turned away and tried
  // again by patiently; those must end as busy, too.
  const others = await Promise.all(Array.from({ length: 40 }, () => refused('eval', ...code)))
  const busy = {
    type: 'PageError',
    message: 'the page is busy with another call',
    next_step: 'call again in a moment',
  }
  expect(others).toEqual(others.map(() => busy))
  answer.resolve({ __orlendEval: 1, status: 'ok', json: '1' })
  expect(await first).toEqual({ result: 1 })
})

test('says what is wrong with the address of a page', async () => {
  const { browser, refused, draw } = await openSeat()
  const typed = page('shop', { url: 'shop.example.com' })
  const asked = () => refused('open', '--target', 'shop')
  const answer = {
    type: 'ScopeError',
    message: 'url not allowed (http/https only): shop.example.com',
    next_step: expect.stringContaining('has to begin with https://'),
  }
  // The node with the mistyped address replaces the fixture's own shop node, so the id stays
  // unique.
  draw(canvas([typed, ...NODES.filter(({ id }) => id !== 'shop')], [SHOP, NEWS]))
  expect(await asked()).toMatchObject(answer)
  expect(await browser('pages')).toMatchObject({ pages: [{ id: 'news' }, { id: 'shop', open: false }] })
  // Now shop is the only joined page, and the refusal has to stay the same.
  draw(canvas([typed, ...NODES.filter(({ id }) => id !== 'shop')], [SHOP]))
  expect(await asked()).toMatchObject(answer)
})

test('says why a page cannot be used', async () => {
  const { browser, refused, views, server, folder } = await openSeat()
  expect(await refused('open', '--target', 'bank')).toMatchObject({
    type: 'ScopeError',
    expected: ['news', 'shop'],
  })
  await browser('open', '--target', 'shop')
  // The tool refuses this itself by comparing origins, before any goto is sent.
  expect(await refused('goto', '--target', 'shop', '--url', 'https://bank.example.com/')).toMatchObject({
    type: 'ScopeError',
    next_step: 'ask the operator for a page with that address',
  })
  const message = 'eval result is not finite plain JSON'
  views[0]!.evaluate = async () => ({ __orlendEval: 1, status: 'unsupported_result', message })
  expect(await refused('eval', '--target', 'shop', '--code', 'x')).toMatchObject({
    type: 'PageError',
    next_step: expect.stringContaining('the script has run'),
  })
  // The folder "missing" does not exist, so the copy fails after the picture was taken.
  const file = join(folder, 'missing', 'page.png')
  expect(await refused('screenshot', '--target', 'shop', '--file', file)).toMatchObject({
    type: 'InputError',
  })
  expect(existsSync(file)).toBe(false)

  await server.drainOnQuit()
  expect(await refused('pages')).toMatchObject({ type: 'RuntimeDown' })
  // Without the folder the token cannot be read, which fails before any connection is tried and
  // still has to count as RuntimeDown.
  rmSync(folder, { recursive: true })
  expect(await refused('pages')).toMatchObject({ type: 'RuntimeDown' })
})
