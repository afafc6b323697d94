/*
 * Drives the development page of the canvas cards in a real browser and checks what a person at
 * mouse and keyboard gets. Tests act through locators and keys, then read the result from the
 * page's own state or from its recorded calls. They share one page and one document, so what a
 * test writes is still there for the next, and several put a text or a setting back for that
 * reason. Before a test the view is fitted again; after it the collected page errors must be
 * empty. As state follows input with a delay, many checks poll instead of reading once.
 */
import type { Page } from 'playwright-core'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { findBrowser } from '../../../platform/browser/find-browser.ts'
import type { CanvasNode, DevevNodeExtension } from '../../../shared/canvas/types.ts'
import type { PageState } from '../../app/state.ts'
import { openDevPage } from '../../dev/open-page.ts'
import { rest } from '../../../test/harness/canvas.ts'
import { forAllTests } from '../../../test/harness/for-all-tests.ts'

/**
 * These exist in the page, not in the test process, so they can be used only inside functions
 * handed to page.evaluate.
 */
declare const state$: { getState(): PageState; setState(state: Partial<PageState>): void }
declare const calls: unknown[][]
declare const editText: (id: string, text: string) => void

let page: Page
let errors: string[]
let close: () => Promise<void>

forAllTests(async (things) => {
  ;({ page, errors, close } = await openDevPage({ name: 'cards', executablePath: findBrowser() }))
  // Registered before the page is loaded, so that a load that fails has its cleanup in place
  // already.
  things.defer(close)
  // It has buttons of the same names.
  await page.goto('about:blank')
  // Coming from about:blank makes this a full load. Where only the hash differs, a browser keeps
  // the open document and runs nothing again.
  await page.goto('http://page.localhost/dev/cards.html#without command bar')
  await card('working').waitFor()
  await viewAtRest()
})
beforeEach(async () => {
  // The last test may have looked elsewhere.
  await page.emulateMedia({ reducedMotion: 'reduce' })
  // Motion is reduced just for this step, so that the view need not travel; afterwards null takes
  // the emulation back and the tests meet the usual animations.
  await button('Fit readable view').click()
  await rest(page)
  await page.emulateMedia({ reducedMotion: null })
})
afterEach(async () => {
  // Nothing here empties the list between tests, so an error shows up in the test that caused it
  // and in those after it.
  expect(errors).toEqual([])
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
})

/** Of the field, under the wheel. */
const PAN_SPEED = 1.2

/** The field frames the canvas when it opens, and the page counts the time that this takes. */
const viewAtRest = () => page.evaluate(() => new Promise((done) => setTimeout(done, 500)))
const card = (id: string) => page.locator(`.react-flow__node[data-id="${id}"]`)
/**
 * Exact, because names contain each other: "kill tab" would also match "confirm kill tab".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = (name: string) => page.getByRole('textbox', { name, exact: true })
/**
 * The keyboard way to a button. The pointer stays where it is, so no hover changes and nothing
 * that lies over the button matters.
 */
const press = async (name: string) => {
  await button(name).focus()
  await page.keyboard.press('Enter')
}
const node = (id: string) =>
  page.evaluate((wanted) => state$.getState().doc.nodes.find((one) => one.id === wanted)!, id)
const textOf = async (id: string) => ((await node(id)) as CanvasNode & { text: string }).text
/**
 * Selects as a person does. The selection is emptied first, so the click is a real change also
 * when the card was selected before, and the poll at the end makes sure that the state has
 * followed.
 */
const select = async (id: string) => {
  await page.evaluate(() => state$.setState({ selectedNodeId: '', selectedNodeIds: [], selectedEdgeId: '' }))
  // The field hears of it with the next picture, and a click on a card that is selected there changes nothing.
  await page.locator(`.react-flow__node[data-id="${id}"]:not(.selected)`).click({ position: { x: 60, y: 8 } })
  await expect.poll(() => page.evaluate(() => state$.getState().selectedNodeId)).toBe(id)
}
/**
 * Sets the same field that the page uses to ask a card for its editor. The card empties it when it
 * serves the request, so the same id can be asked for again.
 */
const request = (editNodeId: string) => page.evaluate((id) => state$.setState({ editNodeId: id }), editNodeId)
/**
 * Takes the calls out of the list, so a check sees only what came since the last one. Of a call
 * only the name and the first argument are kept.
 */
const did = () => page.evaluate(() => calls.splice(0).map(([name, about]) => [name, about]))

describe('a note', () => {
  test('the first click selects, the second opens the editor; leaving keeps the text', async () => {
    await select('note')
    expect(await field('Edit note').count()).toBe(0)
    await card('note').getByText('Why totals drift').click()
    await field('Edit note').fill('# kept')
    // Escape throws the draft away; a click elsewhere, further down, keeps it.
    await page.keyboard.press('Escape')
    expect(await textOf('note')).toContain('Why totals drift')

    await card('note').getByText('Why totals drift').click()
    // Nothing is cleared before typing: the editor opens with its whole text selected, so the
    // first key replaces it. The large editor differs, there the caret stands at the end.
    await page.keyboard.type('# Typed **over**')
    await page.mouse.click(5, 5)
    expect(await textOf('note')).toBe('# Typed **over**')
    expect(await card('note').locator('h1 strong').textContent()).toBe('over')
  })

  test('an open editor that nobody touched does not undo what others write', async () => {
    await select('note')
    await card('note').locator('h1').click()
    await field('Edit note').waitFor()
    // The write arrives while the editor is open and holds the older text. Closing it must not
    // save that older text over the new one, as nothing was typed.
    await page.evaluate(() => editText('note', '# From elsewhere'))
    await page.mouse.click(5, 5)
    expect(await textOf('note')).toBe('# From elsewhere')
  })

  test('what is being written is kept when its card leaves the view or grows large', async () => {
    await select('note')
    await card('note').locator('h1').click()
    await page.keyboard.type('# half')
    await page.mouse.move(5, 5)
    await page.mouse.wheel(0, 5000)
    // The field takes a card out of the page when it is far outside the view, and its editor goes
    // with it. The draft has to reach the document by then, without any key that saves.
    await card('note').waitFor({ state: 'detached' })
    expect(await textOf('note')).toBe('# half')

    await page.mouse.wheel(0, -5000)
    await card('note').locator('h1').click()
    await page.keyboard.type('# whole')
    // The draft of the small editor must be in the document or handed on before the large one
    // reads its text.
    await button('Expand note editor').click()
    expect(await field('Note markdown').inputValue()).toBe('# whole')
    // Escape drops only what was typed in the large editor, which is nothing here, so the text
    // from the card stays.
    await page.keyboard.press('Escape')
    expect(await textOf('note')).toBe('# whole')
    await page.evaluate(() => editText('note', '# From elsewhere'))
  })

  test('the keyboard alone edits it, in the card and in the large editor', async () => {
    await page.evaluate(() => editText('note', '# From elsewhere'))
    await select('note')
    // The rendered text is itself a button named after its content, which is what lets the
    // keyboard open the editor.
    await card('note').getByRole('button', { name: 'From elsewhere' }).focus()
    await page.keyboard.press('Enter')
    await page.keyboard.type('# one')
    await page.keyboard.press('Control+Enter')
    expect(await textOf('note')).toBe('# one')

    await press('Expand note editor')
    await page.keyboard.type(' two')
    await page.keyboard.press('Control+Enter')
    expect(await textOf('note')).toBe('# one two')

    await request('note')
    await page.getByRole('dialog', { name: 'Edit note' }).waitFor()
    // Typed and then dropped by Escape, so the text below still ends in "two".
    await page.keyboard.type(' three')
    await page.keyboard.press('Escape')
    expect(await page.getByRole('dialog').count()).toBe(0)
    expect(await textOf('note')).toBe('# one two')
    // The request has been taken back and the card is still selected: Escape closed the dialog and
    // did not go on to the field.
    expect(
      await page.evaluate(() => [state$.getState().editNodeId, state$.getState().selectedNodeId]),
    ).toEqual(['', 'note'])
  })

  test('no text can hurt the page', async () => {
    // Covers markup, addresses that must not be followed, a link that never closes, one very long
    // word, and marks that open again and again. The last part alone has 9 times 110,000 = 990,000
    // characters.
    const hostile = [
      '<img src=x onerror="document.title=1"> [run](javascript:document.title=2) [read](file:///etc/passwd)',
      '[ok](https://example.com/a_(b))',
      `[a](https://${'a'.repeat(40)}`,
      'A'.repeat(45_000),
      '**a* [b]('.repeat(110_000),
    ].join('\n\n')
    const ms = await page.evaluate(async (text) => {
      const start = performance.now()
      editText('note', text)
      // The timeout set inside the animation frame runs after that frame has been drawn, so the
      // measured time includes rendering and not just the change of state.
      await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))
      return performance.now() - start
    }, hostile)
    expect(hostile.length).toBeGreaterThan(980_000)
    expect(ms).toBeLessThan(30_000)
    const links = await card('note')
      .locator('a')
      .evaluateAll((all) => all.map((link) => link.getAttribute('href')))
    // The two refused addresses become "#", the bracket inside the third belongs to its address,
    // and the unclosed link yields no anchor at all.
    expect(links).toEqual(['#', '#', 'https://example.com/a_(b)'])
    expect(await card('note').locator('img').count()).toBe(0)
    // Both the image handler and the script link would have changed the title.
    expect(await page.title()).toBe('cards')
    // Puts a short text back, so the tests that follow do not have to draw a million characters.
    await page.evaluate(() => editText('note', '# note'))
  })

  // Different ways of being slow: 50,000 marks stacked on one letter, 72,000 characters of joined
  // script, and 25,000 list items.
  test.each([
    ['marks on one letter', `a${'\u0301'.repeat(50_000)}`],
    ['words that join', 'بسم الله '.repeat(8000)],
    ['thousands of lines', '- a\n'.repeat(25_000)],
  ])('%s leave the page usable, and can be read and mended', async (_, slow) => {
    const text = `first\n${slow}\nlast`
    // Drawing may be spread over several frames, so twenty are timed and the longest pause counts,
    // not the sum.
    const worst = await page.evaluate(async (written) => {
      const pauses = []
      editText('note', written)
      for (let frame = 0; frame < 20; frame++) {
        const start = performance.now()
        await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))
        pauses.push(performance.now() - start)
      }
      return Math.max(...pauses)
    }, text)
    expect(worst).toBeLessThan(5000)
    await card('note').getByText('first').first().waitFor()

    await select('note')
    await press('Expand note editor')
    await page.keyboard.type('!')
    // The large editor shows such a text in parts. One character goes to the end of the last part
    // and one into the part before it, so that joining them again is put to the test.
    await button('earlier').click()
    await page.keyboard.type('?')
    await button('later').click()
    await page.keyboard.press('Control+Enter')
    const kept = await textOf('note')
    expect(kept.endsWith('last!')).toBe(true)
    // Without the first question mark the text must be the old one plus "!", so no part was lost,
    // doubled or moved. Comparing to a boolean keeps a failure from printing the whole text.
    expect(kept.replace('?', '') === `${text}!`).toBe(true)
    await page.evaluate(() => editText('note', '# note'))
  })
})

test('the large editor keeps the keyboard and the text when it is asked for again, as a double click does', async () => {
  await page.evaluate(
    (text) => {
      state$.setState({ selectedNodeId: '', selectedNodeIds: [] })
      editText('note', text)
    },
    `first\n${`a${'\u0301'.repeat(50_000)}`}`,
  )
  // Reads the element that has the focus, so it also shows that the keyboard is still in a text
  // field.
  const end = () => page.evaluate(() => (document.activeElement as HTMLTextAreaElement).value.slice(-2))
  await page.locator('.react-flow__node[data-id="note"]:not(.selected)').dblclick()
  await field('Note markdown').waitFor()
  await page.keyboard.type('!')
  expect(await end()).toMatch(/!$/)
  await request('note')
  // An empty field means the second request has been served. Typing sooner would not show what it
  // does to the open editor.
  await expect.poll(() => page.evaluate(() => state$.getState().editNodeId)).toBe('')
  await page.keyboard.type('?')
  // Both characters side by side: the draft, the caret and the focus survived the second request.
  expect(await end()).toBe('!?')
  await page.keyboard.press('Escape')
  await page.evaluate(() => editText('note', '# note'))
})

describe('the toolbar', () => {
  test('pauses and resumes, and flags a blocker', async () => {
    await select('paused')
    await button('Resume node').click()
    await press('Pause node')
    await button('Resume node').waitFor()
    await button('Flag blocker').click()
    expect((await node('paused')).devev?.flags).toEqual(['blocker'])
    await press('Clear blocker flag')
    // The last flag takes the whole field with it; no empty list stays behind.
    expect((await node('paused')).devev?.flags).toBeUndefined()
  })

  test('an undone deletion brings back what was being written', async () => {
    await select('file')
    await button('Edit item').first().click()
    await page.keyboard.type('half.md')
    // The press on the button ends the editing first, which saves half.md, and only then the node
    // goes. That makes two steps in the history.
    await button('Delete node').click()
    await card('file').waitFor({ state: 'detached' })
    await page.keyboard.press('Control+z')
    expect(await node('file')).toMatchObject({ file: 'half.md' })
    // The first undo brought the node back, this one takes back the path. A later test looks for
    // the old name, totals.md, on this card.
    await page.keyboard.press('Control+z')
  })

  // Each row gives the place where the card's corner is to be and the height of the window. At 340
  // there is no room above or below the card, so the toolbar has to lie over it.
  test.each([
    ['under the upper edge', { x: 300, y: 10 }, 900],
    ['in a corner', { x: -150, y: -40 }, 900],
    ['that is as high as the field', { x: 300, y: 10 }, 340],
    ['under a notice', { x: 540, y: 60 }, 900],
  ])('can be reached at a card %s', async (_, place, height) => {
    await page.setViewportSize({ width: 1320, height })
    // A filter is told of at the top of the field.
    await page.evaluate(() => state$.setState({ edgeFilter: 'blocks' }))
    await select('note')
    const from = (await card('note').boundingBox())!
    await page.mouse.move(5, 5)
    // The field moves by 1.2 times what the wheel reports, so a card that is to move by 120 needs
    // a wheel of 100.
    await page.mouse.wheel((from.x - place.x) / PAN_SPEED, (from.y - place.y) / PAN_SPEED)
    await rest(page)
    expect((await card('note').boundingBox())!.y).toBeCloseTo(place.y, 0)
    // A button counts as reached when the topmost element at its centre belongs to it. Covered or
    // outside the window it gives false.
    const reached = () =>
      page.locator('.react-flow__node-toolbar button').evaluateAll((all) =>
        all.map((one) => {
          const { x, y, width, height } = one.getBoundingClientRect()
          return one.contains(document.elementFromPoint(x + width / 2, y + height / 2))
        }),
      )
    await expect.poll(reached).toEqual([true, true, true, true])
    // The filter and the window size belong to the shared page and would otherwise stay for the
    // tests that follow.
    await page.evaluate(() => state$.setState({ edgeFilter: '' }))
    await page.setViewportSize({ width: 1320, height: 900 })
  })

  test('arming one action of a pane disarms the other', async () => {
    await select('pane')
    await button('kill pane').click()
    await button('kill tab').click()
    // An armed button bears a "confirm" name, so finding the plain one again shows that the first
    // action is disarmed.
    await button('kill pane').waitFor()
    await button('confirm kill tab').click()
    expect(await button('recreate pane').count()).toBe(1)
    await button('Open work surface').click()
    // Only the confirmed action and the opening were called; the first click on "kill pane" left
    // no trace.
    expect(await did()).toEqual([
      ['kill tab', 't1'],
      ['open', 'pane'],
    ])
  })
})

test('from far away a card shows its name and what needs the operator, and comes closer to be written on', async () => {
  const detail = card('watch').getByText('failing checks')
  expect(await detail.isVisible()).toBe(true)
  // The card holds its name for near and for far, so only the visible one is counted.
  const name = card('watch').getByText('CI turns red').filter({ visible: true })
  for (let i = 0; i < 8; i++) await button('Zoom Out').click()
  await detail.waitFor({ state: 'hidden' })
  expect(await name.count()).toBe(1)
  expect((await name.boundingBox())!.height).toBeGreaterThan(6)
  const farTitle = async (id: string) =>
    (await card(id).locator('strong').filter({ visible: true }).allTextContents()).join()
  expect(await Promise.all(['queue', 'inbox', 'attention', 'idle'].map(farTitle))).toEqual([
    'tasks · 1',
    'requests',
    'attention · waits',
    'idle',
  ])

  await card('watch').dblclick()
  await page.keyboard.type('CI turns green')
  // On the small card the editor would be too tiny to use; the view has to come closer until the
  // field is over 200 pixels wide.
  await expect.poll(async () => (await field('Edit note').boundingBox())!.width).toBeGreaterThan(200)
  // Drops the typed text. A later test still expects "CI turns red" here.
  await page.keyboard.press('Escape')
  await button('Fit readable view').click()
  await detail.waitFor()
})

test('from far away, too, Tab leaves the view where it is', async () => {
  const view = page.locator('.react-flow__viewport')
  for (let i = 0; i < 8; i++) await button('Zoom Out').click()
  await page.mouse.move(660, 300)
  // Moves the cards out of sight. A browser scrolls to what gets the focus, so this is where Tab
  // could shift the view.
  await page.mouse.wheel(0, 4000)
  await viewAtRest()
  const place = await view.getAttribute('style')
  await page.mouse.click(660, 300)
  await card('working').waitFor({ state: 'attached' })
  await page.keyboard.press('Tab')
  await viewAtRest()
  expect(await view.getAttribute('style')).toBe(place)
})

test('the view stops under a card that is pressed, and another selection stays', async () => {
  // All of it runs inside the page, since a round trip between two steps could take longer than
  // the motion that is to be interrupted.
  const [pressed, rested] = await page.evaluate(async () => {
    const view = () => document.querySelector<HTMLElement>('.react-flow__viewport')!.style.transform
    const frame = () => new Promise(requestAnimationFrame)
    const before = view()
    state$.setState({ focusNodeId: 'timer' })
    // Waits until the view really moves; a press before that would stop nothing.
    while (view() === before) await frame()
    const card = document.querySelector('.react-flow__node[data-id=watch]')!
    card.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
    state$.setState({ selectedNodeId: 'watch', selectedNodeIds: ['watch'] })
    await frame()
    const at = view()
    await new Promise((done) => setTimeout(done, 500))
    return [at, view()]
  })
  // Half a second later the view is where it was one frame after the press, so the motion did not
  // go on.
  expect(rested).toBe(pressed)
  expect(await page.evaluate(() => state$.getState().selectedNodeId)).toBe('watch')
})

test('a double-click opens what the card stands for', async () => {
  await card('scout').dblclick({ position: { x: 80, y: 50 } })
  await card('pane').dblclick({ position: { x: 80, y: 50 } })
  // Only the pane is in the list: the double click on scout makes no recorded call.
  expect(await did()).toEqual([['open', 'pane']])
  await card('watch').dblclick({ position: { x: 80, y: 50 } })
  expect(await field('Edit note').inputValue()).toBe('CI turns red')
})

test('paths and addresses are edited in place; blanks change nothing', async () => {
  await select('file')
  await card('file').getByRole('button', { name: 'totals.md' }).click()
  // The blanks around the path are cut off on saving, as the check below shows.
  await field('Edit file path').fill(' src/cart.ts ')
  await page.keyboard.press('Enter')
  expect(await node('file')).toMatchObject({ file: 'src/cart.ts' })

  await request('link')
  await field('Edit URL').fill('   ')
  await page.keyboard.press('Enter')
  expect(await node('link')).toMatchObject({ url: 'https://example.com/orders/failing?day=1' })
  await request('link')
  await field('Edit URL').fill('https://me@Example.com/Orders?day=2')
  await page.keyboard.press('Enter')
  await card('link').getByText('/Orders?day=2', { exact: true }).waitFor()
  await request('link')
  // The text is accepted and shown, but the card then offers no button to open it.
  await field('Edit URL').fill('javascript:alert(1)')
  await page.keyboard.press('Enter')
  await card('link').getByText('javascript:').first().waitFor()
  expect(await card('link').getByRole('button', { name: 'Open external link' }).count()).toBe(0)

  await card('link').getByRole('button', { name: 'page', exact: true }).click()
  expect((await node('link')).devev).toMatchObject({
    entity: { kind: 'page' },
    browser: { profile: 'personal' },
  })
  await card('link').getByText('personal').waitFor()
})

test('clicks with a key held pick cards and let them go', async () => {
  await select('note')
  const names = [
    ['file', ['note', 'file']],
    ['file', ['note']],
    ['file', ['note', 'file']],
    ['note', ['file']],
  ] as const
  // A click with Control adds a card or takes it out, and the order is that of picking: note, then
  // file. The last row removes the card that was selected first.
  for (const [name, picked] of names) {
    await card(name).click({ modifiers: ['Control'], position: { x: 60, y: 20 } })
    await expect.poll(() => page.evaluate(() => state$.getState().selectedNodeIds)).toEqual(picked)
  }
})

test('a page keeps its buttons in sight under a row of flags', async () => {
  await select('page')
  await button('Flag blocker').click()
  const frame = (await card('page').boundingBox())!
  const stop = (await button('stop page').boundingBox())!
  // Both boxes are measured in window pixels, so the comparison holds at any zoom.
  expect(stop.y + stop.height).toBeLessThan(frame.y + frame.height)
  await button('stop page').click()
  expect(await card('page').getByRole('alert').textContent()).toBe('Stop Page is unavailable.')
})

test('a region is renamed and gets its folders', async () => {
  await card('region').getByText('Checkout rewrite').dblclick()
  await field('Edit region label').fill('Basket')
  await page.keyboard.press('Enter')
  expect(await node('region')).toMatchObject({ label: 'Basket' })

  await page.evaluate(() => state$.setState({ selectedNodeId: 'region' }))
  await button('Region folder paths (set)').click()
  const dialog = page.getByRole('dialog', { name: 'Region folder paths' })
  const place = await card('region').boundingBox()
  await dialog.getByRole('button', { name: 'Host for path 1' }).press('Enter')
  // The region is selected behind the dialog. Were these keys to reach the field, the arrow could
  // move it and Delete could remove it, hence the comparison of its place below.
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Delete')
  await page.keyboard.press('Escape')
  expect(await card('region').boundingBox()).toEqual(place)
  await dialog.getByRole('button', { name: 'add host' }).press('Enter')
  await page.keyboard.press('Delete')
  await dialog.getByRole('textbox', { name: 'Default path for box' }).fill('/srv/shop ')
  await page.keyboard.press('Enter')
  await dialog.waitFor({ state: 'detached' })
  expect((await node('region')).devev?.region?.defaults).toEqual({
    paths: { local: '/work', box: '/srv/shop' },
  })
})

test('an agent is chosen by host, model and effort', async () => {
  await button('Add canvas item').click()
  await button('Choose Claude Code agent host and model').hover()
  await page.getByRole('menuitem', { name: 'Sonnet' }).hover()
  await page.getByRole('menu', { name: 'Sonnet effort' }).getByRole('menuitem', { name: 'high' }).click()
  const nodes = await page.evaluate(() => state$.getState().doc.nodes)
  // A new node is appended to the document, so the last one is the agent just added.
  const { argv } = nodes.at(-1)!.devev!.terminal!.launch!
  expect(argv).toEqual(expect.arrayContaining(['--model', 'sonnet', '--effort', 'high']))
  expect(nodes.at(-1)!.devev!.entity!.name).toBe('studio-key:claude')
})

test('the add menu is as high as what its filter leaves, and the filter stays under the eye', async () => {
  await button('Add canvas item').click()
  const filter = field('Filter add menu')
  // The parent of the filter is the menu, whose height shrinks with the entries.
  const height = async () => (await filter.locator('..').boundingBox())!.height
  const [whole, place] = [await height(), await filter.boundingBox()]
  await page.keyboard.type('timer')
  await expect.poll(height).toBeLessThan(whole / 2)
  expect(await filter.boundingBox()).toEqual(place)
})

test('the keys alone choose an agent, at every depth and back', async () => {
  await button('Add canvas item').focus()
  await page.keyboard.press('Enter')
  await page.keyboard.type('claude')
  await page.keyboard.press('Enter')
  await page.getByRole('menuitem', { name: 'Sonnet' }).waitFor()
  // Goes into the columns, back once and in again. The pick at the end must be the same as with
  // the mouse: Sonnet at high effort.
  const walk = ['Right', 'Right', 'Down', 'Left', 'Right', 'Right', 'Up']
  for (const way of walk) {
    await page.keyboard.press(`Arrow${way}`)
    // The first column takes the focus in the next frame.
    await viewAtRest()
  }
  await page.keyboard.press('Enter')
  const { argv } = (await page.evaluate(() => state$.getState().doc.nodes.at(-1)!)).devev!.terminal!.launch!
  expect(argv).toEqual(expect.arrayContaining(['--model', 'sonnet', '--effort', 'high']))
})

test('an agent whose tool lists no models is added with its own default', async () => {
  await button('Add canvas item').click()
  await button('Choose Grok agent host and model').hover()
  await page.getByText('No models found.').waitFor()
  await page.getByRole('menuitem', { name: 'Its own default' }).click()
  const added = await page.evaluate(() => state$.getState().doc.nodes.at(-1)!)
  expect(added.devev!.terminal).toMatchObject({ harness: 'grok' })
  // Without the argument the tool itself decides on the model.
  expect(added.devev!.terminal!.launch!.argv).not.toContain('--model')
})

test('Enter opens the selected card as often as one likes, and Tab leads from it to its toolbar', async () => {
  await select('note')
  await card('note').focus()
  // The second round works without a click only if saving gives the focus back to the card.
  for (const text of ['# once', '# again']) {
    await page.keyboard.press('Enter')
    await page.keyboard.type(text)
    await page.keyboard.press('Control+Enter')
    await expect.poll(() => textOf('note')).toBe(text)
  }
  const focused = () => page.evaluate(() => document.activeElement!.ariaLabel)
  const stops = []
  for (const key of ['Tab', 'Tab', 'Tab', 'Tab', 'Tab', 'Tab', 'Shift+Tab']) {
    await page.keyboard.press(key)
    stops.push(await focused())
  }
  const toolbar = ['Edit item', 'Expand note editor', 'Flag blocker', 'Delete node']
  // The first stop has no label, then come the four buttons of the toolbar, then something beyond
  // it; Shift+Tab leads back to the last button.
  expect(stops).toEqual([null, ...toolbar, expect.stringContaining('.'), 'Delete node'])
})

test('a card that is brought into sight leaves the keyboard to whoever went on meanwhile', async () => {
  await page.evaluate(async () => {
    state$.setState({ focusNodeId: 'note' })
    // Two frames let the move to the note begin, so the focus on the other card falls in the
    // middle of it.
    for (let i = 0; i < 2; i++) await new Promise(requestAnimationFrame)
    document.querySelector<HTMLElement>('.react-flow__node[data-id="file"]')!.focus()
  })
  await expect.poll(() => page.evaluate(() => state$.getState().focusNodeId)).toBe('')
  expect(await page.evaluate(() => document.activeElement!.getAttribute('data-id'))).toBe('file')
})

test('whoever selects another card right after he has added one keeps that selection', async () => {
  const selected = await page.evaluate(async () => {
    // Both changes happen before the page can draw, so the wish to show the note is still open
    // when the link is selected. It must be dropped without taking the selection back.
    state$.setState({ focusNodeId: 'note', addedNodeId: 'note' })
    state$.setState({ selectedNodeId: 'link', selectedNodeIds: ['link'] })
    for (let i = 0; i < 4; i++) await new Promise(requestAnimationFrame)
    const { selectedNodeId, focusNodeId } = state$.getState()
    return { selectedNodeId, focusNodeId }
  })
  expect(selected).toEqual({ selectedNodeId: 'link', focusNodeId: '' })
})

test('the keyboard goes to a card that was added, and from a deleted one to its neighbour', async () => {
  const focused = () => page.evaluate(() => document.activeElement!.getAttribute('data-id'))
  const ids = () => page.evaluate(() => state$.getState().doc.nodes.map(({ id }) => id))
  const before = await ids()
  // Gives the focus a known starting point. After the deletion it must go to a neighbour and not
  // simply return here.
  await card('region').focus()
  await press('Add canvas item')
  await page.keyboard.type('interval')
  await page.keyboard.press('Enter')
  await expect.poll(async () => (await ids()).length).toBe(before.length + 1)
  const added = (await ids()).at(-1)!
  await expect.poll(focused).toBe(added)

  await page.keyboard.press('Delete')
  await expect.poll(ids).toEqual(before)
  await expect.poll(focused).toEqual(expect.any(String))
  expect(await focused()).not.toBe('region')
})

// The extra brackets are needed because a row is spread into arguments: the inner list arrives
// whole as the flags.
test.each([[[]], [['blocker']]])('the smallest cards cut nothing in half, flagged %j', async (flags) => {
  await page.evaluate((flags) => {
    const { doc, docVersion } = state$.getState()
    const small = { width: 170, height: 72 }
    const nodes = doc.nodes.map((node) =>
      node.type === 'group'
        ? node
        : { ...node, ...small, devev: { ...node.devev, flags } as DevevNodeExtension },
    )
    // The version is raised with the document, as the page is given a changed one from outside its
    // own editing.
    state$.setState({ doc: { ...doc, nodes }, docVersion: docVersion + 1 })
  }, flags)
  // A note fades out.
  const cards = page.locator('.react-flow__node:not(.react-flow__node-group, [data-id=note])')
  const cut = () =>
    cards.evaluateAll(
      (all, flags) =>
        (all as HTMLElement[]).flatMap((card) => {
          // A card that is not drawn in the new size with its flags is reported as a finding, so
          // the poll goes on instead of passing on the old picture. offsetHeight ignores the zoom,
          // which is why 72 can be compared directly.
          const isDrawn = card.offsetHeight === 72 && flags.every((flag) => card.textContent.includes(flag))
          if (!isDrawn) return [`${card.ariaLabel}: not yet as wanted`]
          const { right, bottom, height } = card.getBoundingClientRect()
          // The inner edge of 11 pixels scaled to the zoom: a card of 72 that appears 36 high has
          // 5.5.
          const padding = (11 * height) / 72
          return Array.from(card.querySelectorAll('strong, small, p, button'))
            .filter((part) => {
              const box = part.getBoundingClientRect()
              return (
                part.textContent &&
                box.height > 0 &&
                (box.bottom > bottom - padding || box.right > right - padding)
              )
            })
            .map((part) => `${card.ariaLabel}: ${part.textContent}`)
        }),
      flags,
    )
  await expect.poll(cut).toEqual([])
})

test.each(['card', 'large editor'])(
  'text in the %s stays although somebody deletes the note',
  async (where) => {
    await page.evaluate(() => editText('note', '# Notes'))
    await select('note')
    if (where === 'card') await card('note').locator('h1').click()
    else await request('note')
    // Moves the caret behind the text; in the card it is selected as a whole and typing would
    // replace it.
    await page.locator('textarea:focus').press('End')
    await page.keyboard.type(', an hour of work')
    // Removes the node from the document directly, as a change from elsewhere would, while the
    // editor holds unsaved text.
    await page.evaluate(() => {
      const { doc, docVersion } = state$.getState()
      const nodes = doc.nodes.filter(({ id }) => id !== 'note')
      state$.setState({ doc: { ...doc, nodes }, docVersion: docVersion + 1 })
    })
    if (where === 'large editor') {
      await card('note').waitFor({ state: 'detached' })
      // The card is gone by now, so saving has to bring the note back together with the text.
      await button('done').click()
    }
    await card('note').getByText('Notes, an hour of work').waitFor()
  },
)

test('the cards of a page that comes up stand where they stay', async () => {
  // Such a script runs before the page's own in documents loaded from now on, so no early position
  // of the card is missed.
  await page.addInitScript(() => {
    const seen = new Set<string>()
    const look = () => {
      const card = document.querySelector('.react-flow__node[data-id=watch]')
      // After the frame: what has not been painted yet nobody has seen.
      setTimeout(() => card && seen.add(JSON.stringify(card.getBoundingClientRect())))
      requestAnimationFrame(look)
    }
    look()
    Object.assign(window, { seen })
  })
  await page.goto('about:blank')
  await page.goto('http://page.localhost/dev/cards.html')
  await card('watch').waitFor()
  // Under load the page counts that time before it has drawn anything.
  for (let i = 0; i < 4; i++) await viewAtRest()
  // Equal rectangles give equal strings and count once. A second entry would mean that the card
  // was seen in two places or sizes.
  expect(await page.evaluate(() => [...(window as unknown as { seen: Set<string> }).seen])).toHaveLength(1)
})
