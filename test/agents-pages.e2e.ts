/*
 * Lets an agent open, read, fill, photograph and follow web pages through the `orlend browser`
 * commands, and checks that the edges of the canvas decide who may. One agent is joined to four
 * pages and a place for results, its neighbour to none of them. The steps build on each other: the
 * open pages push out an early one, then one edge is removed, and at last the neighbour tries the
 * commands and is refused.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { edge, note } from '../shared/canvas/fixtures.ts'
import type { CanvasDoc, CanvasNode } from '../shared/canvas/types.ts'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { addAgent, commandsOf, HomeWithAgents, screen } from './harness/agents.ts'
import { startApplication } from './harness/application.ts'
import { becomeCenter, showAll, writeAside } from './harness/canvas.ts'
import { openSite } from './harness/site.ts'

declare const orlend: OrlendRendererApi

/** News to read, a form to fill, and three rooms that lead to each other. */
const openNews = () =>
  openSite('news.example.com', ({ url = '/' }, response) => {
    // A request carries only path and query, so a base is needed to parse it; the base's host is
    // not used.
    const { pathname, searchParams } = new URL(url, 'http://site')
    response.setHeader('content-type', 'text/html; charset=utf-8')
    response.end(
      `<!doctype html><title>${pathname} ${searchParams.get('name') ?? ''}</title>
       <h1>The news of today</h1>
       <form action="/greeting"><input name="name"></form>
       <a href="/next">next</a>`,
    )
  })

const webPage = (id: string, url: string, x: number): CanvasNode => ({
  id,
  type: 'link',
  x,
  y: 900,
  width: 260,
  height: 110,
  url,
  devev: { entity: { kind: 'page' }, browser: { profile: 'personal' } },
})

test('an agent uses the pages that it is joined to, its neighbour none, and nobody after the edge', async () => {
  const { origin: address, env } = await openNews()
  using home = new HomeWithAgents()
  await using app = await startApplication({
    home: home.path,
    // It leads nowhere for certain, so neither the application nor its tool may use it.
    env: { ORLEND_DIALOGS: home.dialogs, ...env, ORLEND_BROWSER_HOME: 'relative/home' },
  })
  const { page } = app
  await becomeCenter(page)
  const closeTerminal = () => page.getByRole('button', { name: 'Close', exact: true }).click()
  await addAgent(page, 'Claude Code', 'sonnet')
  await expect.poll(() => screen(page)).toContain('❯')
  await closeTerminal()
  // The first agent has to be stored before the second is added: a sole node is surely its own,
  // and `me` is then whichever of the two is not `other`.
  await expect.poll(async () => (await app.canvas()).nodes).toHaveLength(1)
  const other = (await app.canvas()).nodes[0]!.id
  await addAgent(page, 'Claude Code', 'opus', 'high')
  await expect.poll(() => screen(page)).toContain('❯')
  await expect.poll(async () => (await app.canvas()).nodes).toHaveLength(2)
  const doc = await app.canvas()
  const me = doc.nodes.find(({ id }) => id !== other)!.id
  const pages = ['news', 'form', 'one', 'two']
  // The pages are 260 wide and stand 300 apart, at 0, 300, 600 and 900, with the results at 1200,
  // so none covers another.
  const canvas: CanvasDoc = {
    ...doc,
    nodes: [
      ...doc.nodes,
      ...pages.map((id, index) => webPage(id, `${address}/${id}`, 300 * index)),
      note('results', { entity: { kind: 'artifacts' } }, { x: 1200, y: 900 }),
    ],
    edges: [...pages, 'results'].map((id) => edge(me, id)),
  }
  await writeAside(page, canvas)
  await page.evaluate(() => orlend.factoryPauseSet('factory', { kind: 'canvas' }, false))
  const run = commandsOf(app)

  expect(await run('orlend onboard')).toMatchObject({ web_pages: expect.stringContaining('orlend browser') })
  expect(await run('orlend browser open --target news')).toMatchObject({ state: 'ready' })
  expect(await run('orlend browser open --target form')).toMatchObject({ url: `${address}/form` })
  const { result: headline } = await run(
    `orlend browser eval --target news --code "document.querySelector('h1').innerText"`,
  )
  expect(headline).toBe('The news of today')
  const fill = `const form = document.forms[0]; form.name.value = 'Ada'; form.submit()`
  // Submitting leads the page to `/greeting?name=Ada`, and the site makes its title of the path
  // and the name. The answer therefore tells where the page went, under `navigated`, and not what
  // the script returned.
  expect(await run(`orlend browser eval --target form --code "${fill}"`)).toMatchObject({
    navigated: { url: `${address}/greeting?name=Ada`, title: '/greeting Ada' },
  })
  const picture = join(home.path, 'page.png')
  await run(`orlend browser screenshot --target form --file ${picture}`)
  // A PNG file starts with one byte that is no letter, followed by the letters `PNG` at 1 to 3.
  expect(readFileSync(picture).subarray(1, 4).toString()).toBe('PNG')
  await run(`orlend artifact publish --target results --text "${headline}"`)
  const results = await page.evaluate(async () => {
    const { doc } = await orlend.readCanvas('factory')
    return JSON.stringify(doc.nodes.find(({ id }) => id === 'results')!.devev)
  })
  expect(results).toContain(headline)

  // More pages than there is room for, each with a link to follow, and news for the canvas in between.
  for (const id of ['one', 'two', 'news', 'form']) {
    const click = `orlend browser eval --target ${id} --code "document.querySelector('a').click()"`
    expect(await run(`orlend browser open --target ${id} > /dev/null && ${click}`)).toMatchObject({
      navigated: { url: `${address}/next` },
    })
    const publish = `orlend artifact publish --target results --text "Read ${id}" > /dev/null`
    // Publishing has just changed the canvas. The page must still be at `/next`; had the change
    // loaded it anew, it would be back at its own address, such as `/one`.
    expect(await run(`${publish} && orlend browser eval --target ${id} --code "location.pathname"`)).toEqual({
      result: '/next',
    })
  }

  const closed = expect.stringContaining('closed to make room for another one')
  // After the loop `one` is the page used longest ago, and it had to go. A script for it is
  // refused with the reason, opening it gives the reason once more, and from then on it answers
  // again.
  expect(await run('orlend browser eval --target one --code 1')).toMatchObject({ message: closed })
  expect(await run('orlend browser open --target one')).toMatchObject({ opened_afresh: closed })
  expect(await run('orlend browser eval --target one --code 1')).toEqual({ result: 1 })

  await writeAside(page, { ...canvas, edges: canvas.edges.filter(({ toNode }) => toNode !== 'news') })
  expect(await run('orlend browser eval --target news --code 1')).toMatchObject({ error: 'ScopeError' })
  expect(await run('orlend browser eval --target form --code 1')).toEqual({ result: 1 })

  await closeTerminal()
  await showAll(page)
  await page.getByRole('group', { name: 'Claude Code · sonnet' }).dblclick()
  await expect.poll(() => screen(page)).toContain('❯')
  const calls = [
    'open --target form',
    'eval --target form --code document.title',
    `eval --target form --code "${fill}"`,
    `screenshot --target form --file ${picture}`,
  ].map((call) => `orlend browser ${call}`)
  // All four calls make one shell line that prints a JSON array: `[`, the answers with `,` between
  // them, and `]`. The semicolons let the later calls run though the earlier ones fail.
  const refusals = await run(`(echo [; ${calls.join('; echo ,; ')}; echo ])`)
  expect(refusals).toEqual(calls.map(() => expect.objectContaining({ error: 'ScopeError' })))
  expect(app.complaints()).toBe('')
})
