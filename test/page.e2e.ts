/*
 * Drives the running application through its page, once as a new user who draws and restarts, once
 * beside a second writer and a blocked database, and once by keyboard. Each test starts its own
 * application, which `await using` shuts down when the test's scope ends. Actions go in through
 * the page, and results are read back from the page or through app.canvas(). Since a save follows
 * an edit with a delay, the tests wait for the saved status before they stop the application or
 * compare what was stored.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { CanvasDoc, CanvasNode } from '../shared/canvas/types.ts'
import { startApplication } from './harness/application.ts'
import { addNote, becomeCenter, drag, rest, showAll, spotOf, typeText, writeAside } from './harness/canvas.ts'

/**
 * These locators belong to one page, so a restarted application needs a set of its own. Playwright
 * looks a locator up anew at each use, which is why `edges` can be a plain value and still count
 * the edges of the moment.
 */
const controls = (page: Page) => ({
  button: (name: string) => page.getByRole('button', { name, exact: true }),
  card: (name: string) => page.getByRole('group', { name, exact: true }),
  textbox: (name: string) => page.getByRole('textbox', { name, exact: true }),
  edges: page.getByRole('button', { name: /^Select edge/ }),
  saved: () => page.getByRole('status').getByText('saved').waitFor(),
})

test('a new user draws, edits, connects, undoes, and finds everything again', async () => {
  await using first = await startApplication()
  const { page } = first
  const { button, card, textbox, edges, saved } = controls(page)
  await becomeCenter(page)
  await page.getByText('empty canvas').waitFor()

  // At once, while the canvas still opens. What a new note says gives way to the first word.
  await button('Add canvas item').click()
  await button('Add note').click()
  await textbox('Note markdown').waitFor()
  await typeText(page, 'Port the totals')
  await page.keyboard.press('Control+Enter')
  await button('Add canvas item').click()
  await button('Add tasks').click()
  await card('tasks').waitFor()
  await showAll(page)

  await card('Port the totals').dblclick()
  await textbox('Edit note').fill('Port the cart')
  await page.keyboard.press('Control+Enter')

  await card('tasks').hover()
  // Both spots are measured before the drag begins, because arguments are evaluated first. The
  // cards must therefore stand still from here on.
  await drag(
    page,
    await spotOf(card('tasks').getByLabel('Connect from left')),
    await spotOf(card('Port the cart')),
  )
  // count() answers at once without waiting, so the number has to be polled until the page has
  // caught up.
  await expect.poll(() => edges.count()).toBe(1)

  // Undo runs newest first: the first press takes away the edge, the second the renaming, so the
  // card is called 'Port the totals' again. The two redos bring back the renaming and then the
  // edge.
  await page.keyboard.press('Control+z')
  await expect.poll(() => edges.count()).toBe(0)
  await page.keyboard.press('Control+z')
  await card('Port the totals').waitFor()
  await page.keyboard.press('Control+Shift+z')
  await page.keyboard.press('Control+Shift+z')
  await card('Port the cart').waitFor()
  await expect.poll(() => edges.count()).toBe(1)
  await saved()
  await first.stop()

  // The same home is what makes this a test of persistence: the cards and the edge have to come
  // from what the first run left there.
  await using again = await startApplication({ home: first.home })
  const found = controls(again.page)
  await found.card('Port the cart').waitFor()
  await found.card('tasks').waitFor()
  // waitFor insists on a single match, so an edge that came back twice would fail here as well.
  await found.edges.waitFor()

  // A page that is loaded anew brings along what stood in an open editor.
  await rest(again.page)
  await found.card('Port the cart').dblclick({ position: { x: 60, y: 20 } })
  await found.textbox('Edit note').fill('Ship the cart')
  // No Control+Enter comes before this, so the new text exists just in the open editor when the
  // page goes away.
  await again.page.reload()
  await found.card('Ship the cart').waitFor()
  expect(again.complaints()).toBe('')
})

test('two writers keep their edits, and a save that fails says what to do', async () => {
  await using app = await startApplication()
  const { page } = app
  const { button, card, textbox, saved } = controls(page)
  await becomeCenter(page)
  await addNote(page, 'mine')
  await saved()
  // The id equals the text, so that a node can be looked up by its name later. `more` is spread
  // last and overrides the defaults: note('late', { y: 60 }) starts at 60, below a default note
  // that reaches from -60 to 20.
  const note = (text: string, more: object = {}): CanvasNode => {
    return { id: text, type: 'text', text, x: 150, y: -60, width: 200, height: 80, ...more }
  }

  // Another program writes while the operator does, on the same card too.
  await rest(page)
  await card('mine').dblclick()
  await textbox('Edit note').fill('mine, still typing')
  const [mine] = (await app.canvas()).nodes
  // The node is taken from the stored canvas and changed in its colour alone. Its text is still
  // 'mine', which must not replace what stands in the open editor.
  await writeAside(page, { nodes: [{ ...mine!, color: '5' }, note('theirs')], edges: [] })
  await card('theirs').waitFor()
  expect(await textbox('Edit note').inputValue()).toBe('mine, still typing')

  // Between the operator's edit and its save, half a second later.
  const [before] = (await app.canvas()).nodes
  // This must be armed before Enter is pressed, as it reads the revision and installs the key
  // listener now. The listener defers its write with setTimeout, so the write comes after the page
  // has handled the key. The document still carries the old text 'mine', so the outcome has to be
  // merged: text from the operator, colour and the note 'late' from the other writer.
  await writeAtEnter(page, { nodes: [before!, note('theirs'), note('late', { y: 60 })], edges: [] })
  await page.keyboard.press('Control+Enter')
  await card('mine, still typing').waitFor()
  await card('late').waitFor()
  await saved()
  const { nodes } = await app.canvas()
  // A node without text would give false here and fail the comparison instead of slipping through.
  expect(nodes.map((node) => 'text' in node && node.text)).toEqual(['mine, still typing', 'theirs', 'late'])
  expect(nodes[0]!.color).toBe('5')

  // A third one holds the database.
  const other = app.openDatabase()
  // BEGIN IMMEDIATE takes SQLite's write lock without changing anything, so the application cannot
  // save until the ROLLBACK.
  other.exec('BEGIN IMMEDIATE')
  await card('late').click()
  await button('Flag blocker').first().click()
  const warning = page.getByRole('alert')
  await warning.getByText('Your latest changes to canvas "factory" are not saved yet.').waitFor()
  // The lock has to go before the retry, or the retry would run into it again.
  other.exec('ROLLBACK')
  other.close()
  await warning.getByRole('button', { name: 'retry save' }).click()
  await saved()
  expect(await warning.count()).toBe(0)
  expect((await app.canvas()).nodes.find(({ id }) => id === 'late')!.devev?.flags).toEqual(['blocker'])
})

/** Another program writes at the moment at which the operator presses Enter. */
const writeAtEnter = (page: Page, doc: CanvasDoc): Promise<void> =>
  page.evaluate(`(async () => {
    const { revision } = await orlend.readCanvas('factory')
    const write = () => void orlend.writeCanvas('factory', ${JSON.stringify(doc)}, revision)
    addEventListener('keydown', ({ key }) => key === 'Enter' && setTimeout(write), true)
  })()`)

/**
 * Evaluated as a string inside the page. `reach` is how far the outline stands out from the
 * element: an offset of 2 and a width of 2 give 4, while an offset of -2 gives 0 and cannot be
 * clipped. An outline that stands out counts as cut off when some ancestor hides its overflow and
 * is no wider than the element. A stroke also counts as a mark, and the body passes because then
 * no control holds the focus.
 */
const FOCUS = `(() => {
  const element = document.activeElement
  const { outlineStyle, outlineWidth, outlineOffset, stroke } = getComputedStyle(element)
  const reach = parseFloat(outlineOffset) + parseFloat(outlineWidth)
  const isCutOff = (around) =>
    around && ((reach > 0 && getComputedStyle(around).overflow === 'hidden' && around.offsetWidth <= element.offsetWidth) ||
      isCutOff(around.parentElement))
  const isMarked = (outlineStyle !== 'none' && !isCutOff(element.parentElement)) || stroke !== 'none'
  return { name: element.ariaLabel ?? '', isSeen: element === document.body || isMarked }
})()`

test('the keyboard reaches everything, and one always sees where it is', async () => {
  await using app = await startApplication()
  const { page } = app
  const { card, textbox, edges } = controls(page)
  const press = (key: string) => page.keyboard.press(key)
  const focus = () => page.evaluate<{ readonly name: string; readonly isSeen: boolean }>(FOCUS)
  /** Goes there as somebody without a mouse does. */
  const tabTo = async (name: string) => {
    // The focus is checked before Tab is pressed, so a target that already has it costs no key.
    // Every stop on the way must show its mark too, not just the target. The bound of 40 turns an
    // endless round through the page into an error.
    for (let stops = 0; stops < 40; stops++) {
      const at = await focus()
      expect(at, 'nothing shows where the focus is').toMatchObject({ isSeen: true })
      if (at.name === name) return
      await press('Tab')
    }
    throw new Error(`The Tab key never reaches "${name}"`)
  }
  const write = async (text: string) => {
    await tabTo('Add canvas item')
    await press('Enter')
    await typeText(page, 'freeform')
    await press('Enter')
    await textbox('Note markdown').waitFor()
    await typeText(page, text)
    await press('Control+Enter')
    // The new card must hold the focus before the next tabTo starts, otherwise that walk would
    // begin at a place that is about to change.
    await expect.poll(async () => (await focus()).name).toBe(text)
  }

  await expect.poll(async () => (await focus()).name).toBe('Set up as Ruvoded Center')
  // A tooltip would cover what the operator has to read first.
  await page.waitForTimeout(300)
  // Polling for zero would succeed before a late tooltip appears, hence the fixed pause first.
  expect(await page.getByRole('tooltip').count()).toBe(0)
  await press('Enter')
  await page.getByText('empty canvas').waitFor()

  await tabTo('New canvas')
  await press('Enter')
  await typeText(page, 'harbour')
  await press('Enter')
  const picker = page.getByRole('button', { name: 'Active canvas' })
  await expect.poll(() => picker.textContent()).toBe('harbour')
  await tabTo('Active canvas')
  await press('Enter')
  // The list has to be open before the letter is typed, since the letter picks the option inside
  // it.
  await page.getByRole('option').first().waitFor()
  await page.keyboard.type('f')
  await press('Enter')
  await expect.poll(() => picker.textContent()).toBe('factory')

  await write('one')
  await write('two')
  // What is called off gives the focus back.
  await tabTo('Add canvas item')
  await press('Enter')
  await typeText(page, 'terminal')
  await press('Enter')
  // The dialog must contain the focus already, or Escape would go to something else.
  await page.getByRole('dialog').and(page.locator(':focus-within')).waitFor()
  await press('Escape')
  await expect.poll(async () => (await focus()).name).toBe('Add canvas item')
  await tabTo('one')
  // Enter on the first card makes it the source that the context menu of the second one offers to
  // connect.
  await press('Enter')
  await tabTo('two')
  await press('Shift+F10')
  await page.getByRole('menuitem', { name: 'Connect → target: 1 source to two' }).waitFor()
  await press('Enter')
  await edges.waitFor()

  await tabTo('two')
  await press('Enter')
  const before = await spotOf(card('two'))
  await press('ArrowDown')
  // Page coordinates grow downwards, so a card that moved down has the larger y.
  await expect.poll(async () => (await spotOf(card('two'))).y).toBeGreaterThan(before.y)
  await tabTo('Flag blocker')
  await press('Enter')
  await card('two').getByText('blocker').waitFor()
  await press('Escape')
  await tabTo('Select edge · relates · relates')
  await press('Enter')
  await page.locator('.react-flow__edge.selected').waitFor()
})
