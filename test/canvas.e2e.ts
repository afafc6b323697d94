/*
 * Drives the running application with mouse and keyboard and checks the outcome in what the page
 * shows, in the stored document that `app.canvas()` returns and in the file that records the
 * questions put to the operator. The tests share one application and one page; before each of them
 * the canvas is emptied and filled anew from `START`. Window size, zoom and held keys are not part
 * of that document, so a test that changes the window size or holds a key has to restore it
 * itself. Screen positions depend on pan and zoom, so they are read again once the view is at
 * rest.
 */
import { existsSync, readFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { beforeEach, expect, test } from 'vitest'
import type { Locator, Page } from 'playwright-core'
import type { CanvasDoc, CanvasNode } from '../shared/canvas/types.ts'
import { addAgent, HomeWithAgents } from './harness/agents.ts'
import { type RunningApplication, startApplication } from './harness/application.ts'
import {
  becomeCenter,
  drag,
  rest,
  showAll,
  type Spot,
  spotOf,
  takesInput,
  typeText,
  writeAside,
} from './harness/canvas.ts'
import { forAllTests } from './harness/for-all-tests.ts'

/**
 * Callbacks handed to `evaluate` run in the page, where this function exists; the declaration
 * gives the compiler just the three properties that are read there.
 */
declare const getComputedStyle: (element: unknown) => {
  readonly opacity: string
  readonly direction: string
  readonly stroke: string
}

// Every gesture that the interaction map names, on a canvas that is drawn anew for each test.
let home: HomeWithAgents
let app: RunningApplication
let page: Page

/**
 * What `home.answerDialogs` is given: after 0 the edge is still there, after 1 it is gone. One
 * answer serves later questions too, which the loop over the kinds relies on.
 */
const CANCEL = 0
const OK = 1

/**
 * The text doubles as the id, so that `data-id` can be compared with the word on the card. Where a
 * text is unfit for that, the test overwrites the id after the spread.
 */
const note = (text: string, x: number, y: number): CanvasNode => {
  return { id: text, type: 'text', text, x, y, width: 200, height: 80 }
}
/**
 * Covers x 0 to 640 and y 240 to 440. `inside` spans (60, 300) to (260, 380) and lies wholly
 * within; the other three notes end at y 80, well above. Several tests depend on these numbers.
 */
const HOLDS: CanvasNode = {
  id: 'region',
  type: 'group',
  label: 'yard',
  x: 0,
  y: 240,
  width: 640,
  height: 200,
  devev: { region: { hold: true } },
}
/**
 * The three upper notes leave gaps of 100 between them, in which an edge can be hit without
 * hitting a card. There are no edges, so that their count starts at 0.
 */
const START: CanvasDoc = {
  nodes: [HOLDS, note('one', 0, 0), note('two', 300, 0), note('three', 600, 0), note('inside', 60, 300)],
  edges: [],
}

forAllTests(async (things) => {
  home = things.use(new HomeWithAgents())
  app = things.use(await startApplication({ home: home.path, env: { ORLEND_DIALOGS: home.dialogs } }))
  page = app.page
  // Later tests count on this size: 1320 is the right border of the window, and 660 is where a
  // card stands that the view was centred on.
  await page.setViewportSize({ width: 1320, height: 900 })
  await becomeCenter(page)
})

beforeEach(async () => {
  // A save of the previous test that is still under way must not meet the document that is written
  // next.
  await saved()
  // The detour over an empty canvas tells old cards from new ones. Without it, waiting for
  // `inside` could succeed on the card that the previous test left behind.
  await writeAside(page, { nodes: [], edges: [] })
  await page.getByText('empty canvas').waitFor()
  await writeAside(page, START)
  await page.getByText('empty canvas').waitFor({ state: 'detached' })
  await showAll(page)
  await card('inside').waitFor()
})

const button = (name: string) => page.getByRole('button', { name, exact: true })
const item = (name: string) => page.getByRole('menuitem', { name, exact: true })
/**
 * Without `exact`, `row 1` would also match `row 10` to `row 19`, since Playwright otherwise looks
 * for a part of the name.
 */
const card = (name: string) => page.getByRole('group', { name, exact: true })
const edges = () => page.getByRole('button', { name: /^Select edge/ })
const selected = () => page.locator('.react-flow__node.selected')
const saved = () => page.getByRole('status').getByText('saved').waitFor()
const at = ({ x, y }: Spot) => [x, y] as const
const rightClick = ({ x, y }: Spot) => page.mouse.click(x, y, { button: 'right' })
/** An empty place left of all cards. */
const aside = async (): Promise<Spot> => ({ x: 20, y: (await spotOf(card('one'))).y })
/** What the operator was last asked. */
const question = () => {
  // Each line of the file is one question as JSON, and the last line is the latest. As long as the
  // file does not exist, `{}` is parsed and the result is undefined, so a poll simply goes on
  // waiting.
  const asked = `${home.dialogs}.asked`
  const last = existsSync(asked) ? readFileSync(asked, 'utf8').trim().split('\n').at(-1)! : '{}'
  const { message, detail } = JSON.parse(last).options ?? {}
  return detail ? `${message} ${detail}` : message
}
/** How far cards went on the screen while something was done. */
async function moved(names: readonly string[], act: () => Promise<void>): Promise<Spot[]> {
  // Results keep the order of `names`, so entry i belongs to name i. The second reading has to
  // wait for `rest`, or a card still in motion would seem to have gone less far. Rounding keeps
  // fractions out of exact comparisons: from x 100.4 to 140.2 counts as 40.
  const spots = () => Promise.all(names.map((name) => spotOf(card(name))))
  const before = await spots()
  await act()
  await rest(page)
  return (await spots()).map(({ x, y }, i) => ({
    x: Math.round(x - before[i]!.x),
    y: Math.round(y - before[i]!.y),
  }))
}

test('a card is selected, moved and resized, and the document follows', async () => {
  await card('one').click()
  await button('Delete node').waitFor()
  // Reads the document again on each call, so that a poll sees a change arrive.
  const stored = async () => (await app.canvas()).nodes.find(({ id }) => id === 'one')!
  // The card starts at x 0, so a single step to the left already makes the stored x negative.
  await page.keyboard.press('ArrowLeft')
  await expect.poll(async () => (await stored()).x).toBeLessThan(0)
  const from = await spotOf(card('one'))
  // The drag goes 60 pixels straight up. Sideways nothing may change, while the height is given 10
  // pixels of tolerance.
  const [by] = await moved(['one'], () => drag(page, from, { x: from.x, y: from.y - 60 }))
  expect(by!.x).toBe(0)
  expect(by!.y).toBeLessThan(-50)

  // At the bottom right corner a drag resizes the card instead of moving it. Only growth beyond
  // 200 × 80 is checked, because 50 screen pixels are a different number of canvas units at each
  // zoom.
  const corner = await spotOf(card('one'), 1, 1)
  await drag(page, corner, { x: corner.x + 50, y: corner.y + 40 })
  await saved()
  const one = await stored()
  expect(one.y).toBeLessThan(0)
  expect(one.width).toBeGreaterThan(200)
  expect(one.height).toBeGreaterThan(80)

  await page.mouse.click((await aside()).x, from.y)
  expect(await selected().count()).toBe(0)
})

test('Escape leads from the commands of a card back to it', async () => {
  const commands = [
    page.getByRole('toolbar', { name: 'Node actions' }).getByRole('button', { name: 'Focus' }),
    page.locator('.react-flow__node-toolbar').getByRole('button', { name: 'Flag blocker' }),
  ]
  // The card is selected again in each round, because Escape has cleared the selection in the
  // round before.
  for (const command of commands) {
    await card('one').click()
    await command.focus()
    await page.keyboard.press('Escape')
    await expect.poll(() => selected().count()).toBe(0)
    // Losing the selection must not lose the keyboard: the card itself has to hold the focus, not
    // something inside it.
    await expect.poll(() => card('one').evaluate((element) => element.matches(':focus'))).toBe(true)
  }
})

test('a region takes along what it holds, and nothing else', async () => {
  // The grip at 0.9 of the region falls at about (576, 420) in canvas units. `inside` ends at
  // (260, 380), so the pointer takes hold of the region and not of the card in it.
  const from = await spotOf(card('yard'), 0.9, 0.9)
  const [yard, inside, one] = await moved(['yard', 'inside', 'one'], () =>
    drag(page, from, { x: from.x + 60, y: from.y + 40 }),
  )
  expect(yard!.x).toBeGreaterThan(50)
  // Equal distances show that the region and its content moved as one.
  expect(inside).toEqual(yard)
  expect(one).toEqual({ x: 0, y: 0 })
  // A single undo has to bring the content back as well; the distance is negative because it runs
  // against the drag.
  const [back] = await moved(['inside'], () => page.keyboard.press('Control+z'))
  expect(back!.x).toBeLessThan(-50)
})

test('cards are connected by hand and by menu; an edge is selected and deleted', async () => {
  await card('one').hover()
  const handle = card('one').getByLabel('Connect from right')
  await drag(page, await spotOf(handle), await spotOf(card('two')))
  await expect.poll(() => edges().count()).toBe(1)

  // A question comes before anything is deleted.
  const middle = await spotOf(edges())
  await page.mouse.click(middle.x, middle.y)
  // Laid down before the key is pressed, so that the answer is there when the question comes.
  home.answerDialogs(CANCEL)
  await page.keyboard.press('Delete')
  await expect.poll(question).toBe('Delete this relation?')
  // The count after this is read once, without polling, since it shows that nothing happened. It
  // would mean little while the question is still being dealt with.
  await takesInput(page)
  expect(await edges().count()).toBe(1)
  home.answerDialogs(OK)
  await page.keyboard.press('Delete')
  await expect.poll(() => edges().count()).toBe(0)

  // The selected card is joined to the one under the pointer.
  await card('one').click()
  // The right-click must not make `three` the selection: the menu speaks of one source, the
  // selected `one`, and takes the card under the pointer as its target.
  await card('three').click({ button: 'right' })
  await item('Connect → target: 1 source to three').click()
  await expect.poll(() => edges().count()).toBe(1)
  await card('one').click()
  // An edge that runs over a card leaves the card to the pointer.
  const middleOfEdge = await spotOf(edges())
  // With Shift, the right-click connects at once, without a choice from the menu. The edge count
  // rises from 1 to 2 only if the click reached `two`.
  await page.keyboard.down('Shift')
  await rightClick(middleOfEdge)
  await page.keyboard.up('Shift')
  await expect.poll(() => edges().count()).toBe(2)
  expect(await selected().getAttribute('data-id')).toBe('one')

  // The next edge begins where others do. A twitch of the hand begins none.
  await card('one').hover()
  await handle.hover()
  const rim = await spotOf(handle, 0.9)
  // The drag is about 6 pixels long (5 across, 4 down) and ends close to where it began, on the
  // same card. It must not even count as a failed attempt, so the message about connecting a card
  // to itself has to stay away.
  await drag(page, rim, { x: rim.x + 5, y: rim.y + 4 })
  expect(await page.getByText('A node cannot connect to itself.').count()).toBe(0)
  await drag(page, rim, await spotOf(card('inside')))
  await expect.poll(() => edges().count()).toBe(3)
})

test('an edge ends where the pointer is released, also when the view moved under it', async () => {
  // Clicks alone draw nothing.
  for (const name of ['one', 'two']) {
    // Two clicks on two handles could be taken for the start and the end of an edge. The count of
    // 0 at the end of the test covers this as well.
    await card(name).hover()
    await card(name).getByLabel('Connect from bottom').click()
  }
  await card('one').hover()
  // The gesture is made step by step instead of with `drag`, because the wheel has to turn while
  // the button is still held.
  await page.mouse.move(...at(await spotOf(card('one').getByLabel('Connect from right'))))
  await page.mouse.down()
  const { x, y } = await spotOf(card('two'), 0)
  // Stops 20 pixels short of the left border of `two`, near enough to be offered a connection, as
  // the text that appears next shows.
  await page.mouse.move(x - 20, y, { steps: 8 })
  await page.getByText('geography → geography').waitFor()
  // The pointer stays where it is while the view scrolls `two` away from it. The offer has to
  // vanish before the button is released, and the release must go by where the cards are now, not
  // by the last offer.
  await page.mouse.wheel(0, 200)
  await page.getByText('geography → geography').waitFor({ state: 'detached' })
  await page.mouse.up()
  await rest(page)
  expect(await edges().count()).toBe(0)
})

test('the keys reach what is in sight', async () => {
  const next = [
    { id: 'a', fromNode: 'one', toNode: 'two' },
    { id: 'b', fromNode: 'two', toNode: 'three' },
  ]
  await writeAside(page, { ...START, edges: next })
  await expect.poll(() => edges().count()).toBe(2)
  const { x, y } = await spotOf(edges().last())
  // Pans by 1320 - x, which puts the middle of the last edge, formerly at x, on the right border
  // of the window. With x at 900 the view moves by 420, and 900 becomes 1320.
  await drag(page, { x: 20, y }, { x: 1340 - x, y }, 'middle')
  await rest(page)
  await card('two').focus()
  const reached: string[] = []
  // Ends at the button for adding or after 20 stops, so that a focus that goes round in circles
  // fails the test instead of hanging it.
  while (reached.at(-1) !== 'Add canvas item' && reached.length < 20) {
    await page.keyboard.press('Tab')
    // An element without a label reports its tag name, so that a nameless stop shows up in the
    // list too.
    reached.push(await page.evaluate('document.activeElement.ariaLabel ?? document.activeElement.tagName'))
  }
  // There are two edges, but only the one in sight may be a stop.
  expect(reached.filter((name) => name.startsWith('Select edge'))).toHaveLength(1)
  // SVG elements keep their tag names in lower case, so `g` would stand for a group that takes the
  // focus without having a name.
  expect(reached).not.toContain('g')
})

test('several edges are picked one by one and deleted together', async () => {
  home.answerDialogs(OK)
  const next = [
    { id: 'a', fromNode: 'one', toNode: 'two' },
    { id: 'b', fromNode: 'two', toNode: 'three' },
  ]
  await writeAside(page, { ...START, edges: next })
  await expect.poll(() => edges().count()).toBe(2)
  // Clicks by coordinates and not on the locator, so that whatever lies on top at that place gets
  // the click, as it would by hand.
  const press = async (edge: Locator) => {
    const { x, y } = await spotOf(edge)
    await page.mouse.click(x, y)
  }
  const picked = page.locator('g.react-flow__edge.selected')
  // These are locators by position, not fixed elements. They stay valid as long as the page keeps
  // its edges in the same order.
  const [first, second] = await edges().all()
  await card('one').click()
  await card('two').click({ modifiers: ['Control'] })
  await expect.poll(() => selected().count()).toBe(2)
  // The cards are not picked any more: the next Delete would take them along.
  await press(second!)
  await expect.poll(() => selected().count()).toBe(0)
  await expect.poll(() => picked.count()).toBe(1)

  await page.keyboard.down('Control')
  await press(first!)
  await page.keyboard.up('Control')
  await expect.poll(() => picked.count()).toBe(2)
  // A plain click on one of two picked edges leaves only that one. Ctrl then adds the other again,
  // so that Delete finds two.
  await press(first!)
  await expect.poll(() => picked.count()).toBe(1)
  await page.keyboard.down('Control')
  await press(second!)
  await page.keyboard.up('Control')
  await page.keyboard.press('Delete')
  await expect.poll(question).toBe('Delete 2 relations?')
  await expect.poll(() => edges().count()).toBe(0)
})

test('several cards are caught at once, flagged, put into a region and deleted', async () => {
  const first = await spotOf(card('one'), 0, 0)
  const last = await spotOf(card('two'), 0.5, 0.5)
  // The band starts 15 pixels outside `one` and ends in the middle of `two`. For a note, being
  // covered in part is enough.
  await drag(page, { x: first.x - 15, y: first.y - 15 }, last)
  expect(await selected().count()).toBe(2)

  // `last` lies on `two`, so the right-click falls on a member of the selection, which has to
  // survive it.
  const menu = () => rightClick(last)
  await menu()
  await item('Flag blocker').click()
  await card('two').getByText('blocker').waitFor()
  expect(await card('three').getByText('blocker').count()).toBe(0)

  // Clears the selection, so that the second band starts from nothing like the first one.
  await page.keyboard.press('Escape')
  await drag(page, { x: first.x - 15, y: first.y - 15 }, last)
  await menu()
  await item('Create region from selection').click()
  await card('new region').waitFor()

  await page.keyboard.press('Escape')
  // The view changes here, so the corner of the new region is read afterwards; spots taken earlier
  // no longer hold.
  await showAll(page)
  const region = await spotOf(card('new region'), 0, 0)
  await drag(page, { x: region.x - 15, y: region.y - 15 }, await spotOf(card('two')))
  home.answerDialogs(OK)
  await page.keyboard.press('Delete')
  // The region was not covered whole.
  await expect.poll(question).toBe('Delete 2 nodes? “one”, “two”.')
  await card('one').waitFor({ state: 'detached' })
  await page.keyboard.press('Control+z')
  await card('one').waitFor()
})

test('Delete takes the card that has the keyboard, and a band a region that it covers whole', async () => {
  // Answers with `CANCEL`, so that the cards are still there for the next step. The question mark
  // before the names and the full stop after them pin the whole list: one name too many at either
  // end would fail.
  const isAsked = async (names: string) => {
    home.answerDialogs(CANCEL)
    await page.keyboard.press('Delete')
    await expect.poll(question).toContain(`? ${names}.`)
    await takesInput(page)
  }
  await card('three').click()
  await isAsked('“three”')
  // `three` was the card clicked, but the keyboard has moved on to `two`, and Delete has to follow
  // the keyboard.
  for (let stops = 0; stops < 2; stops++) await page.keyboard.press('Shift+Tab')
  await isAsked('“two”')
  await card('one').click()
  await card('three').click({ modifiers: ['Control'] })
  // Picked and dropped again by the same gesture, so `two` must be missing from the question.
  await card('two').click({ modifiers: ['Control'] })
  await card('two').click({ modifiers: ['Control'] })
  await isAsked('“one”, “three”')

  await page.keyboard.press('Shift+Tab')
  const corner = await spotOf(card('one'), 0, 0)
  const yard = await spotOf(card('yard'), 0.9, 0.9)
  const end = await spotOf(card('yard'), 1, 1)
  const start = { x: corner.x - 15, y: corner.y - 15 }
  // In canvas units the band ends at about (576, 420). That misses `three`, which begins at x 600,
  // and leaves a strip of the region uncovered, so neither is asked about.
  await drag(page, start, yard)
  await isAsked('“one”, “two”, “inside”')
  // Five pixels past its corner the region is covered whole and joins in; so does `three`, since
  // the band now reaches beyond x 640. The question lists the names in the order of the document.
  await drag(page, start, { x: end.x + 5, y: end.y + 5 })
  await isAsked('“yard”, “one”, “two”, “three”, “inside”')
  // Starts at about y 420, below `inside`, which ends at 380. The band crosses only the lower part
  // of the region, and that must select nothing.
  await drag(page, { x: start.x, y: yard.y }, { x: yard.x, y: end.y + 5 })
  expect(await selected().count()).toBe(0)
  expect(await button('Delete selection').count()).toBe(0)

  // The keyboard stays among the cards.
  await card('three').click()
  for (let stops = 0; stops < 2; stops++) await page.keyboard.press('Shift+Tab')
  home.answerDialogs(OK)
  await page.keyboard.press('Delete')
  // With `two` gone, the focus has to pass to another card, here `one`. `and` requires that the
  // card itself has it.
  await card('one').and(page.locator(':focus')).waitFor()
  expect(await card('two').count()).toBe(0)
})

test('the view pans, zooms, jumps and magnifies', async () => {
  // Returns a function, because `moved` has to call it between its two readings. The wheel acts
  // where the pointer is, hence the move first.
  const wheel = (x: number, y: number) => async () => {
    await page.mouse.move(20, 300)
    await page.mouse.wheel(x, y)
  }
  const [scrolled] = await moved(['one'], wheel(0, 50))
  expect(scrolled!.x).toBe(0)
  expect(scrolled!.y).toBeLessThan(0)
  const pan = () => drag(page, { x: 20, y: 300 }, { x: 60, y: 330 }, 'middle')
  // Panning by hand is one to one: from 20 to 60 is 40 across, from 300 to 330 is 30 down.
  expect(await moved(['one'], pan)).toEqual([{ x: 40, y: 30 }])

  const width = async () => (await card('two').boundingBox())!.width
  const before = await width()
  await button('Zoom In').click()
  await rest(page)
  expect(await width()).toBeGreaterThan(before * 1.1)
  await button('Zoom Out').click()
  await button('Fit readable view').click()
  await rest(page)

  const minimap = page.getByRole('img', { name: /^Strategic minimap/ })
  // Close to the left border of the minimap. Going there brings the left of the canvas into the
  // middle of the view, so the region moves to the right on the screen.
  const corner = await spotOf(minimap, 0.08, 0.5)
  const [jumped] = await moved(['yard'], () => page.mouse.click(corner.x, corner.y))
  expect(jumped!.x).toBeGreaterThan(100)

  // The view is the whole of the minimap now, so that the card stands there as it stands in the view.
  await showAll(page)
  const field = page.getByRole('application')
  const [center, view, inside] = await Promise.all([minimap, field, card('inside')].map((one) => spotOf(one)))
  // Turns a distance in the view into one on the minimap. If the field were 1320 wide and the
  // minimap 220, the scale would be 1/6, and a card 300 pixels left of the centre would be clicked
  // 50 pixels left of the minimap's centre.
  const scale = (await minimap.boundingBox())!.width / (await field.boundingBox())!.width
  await page.mouse.click(center!.x + (inside!.x - view!.x) * scale, center!.y + (inside!.y - view!.y) * scale)
  await rest(page)
  expect(await selected().getAttribute('data-id')).toBe('inside')

  await card('inside').hover()
  const lens = page.getByText('field scan · 0.8×')
  // The lens stays in the page and is hidden by its opacity alone. Playwright counts an element of
  // opacity 0 as visible, so waiting for visibility would prove nothing.
  const opacity = () => lens.evaluate((line) => getComputedStyle(line.closest('[aria-hidden]')).opacity)
  expect(await opacity()).toBe('0')
  await page.keyboard.down('Alt')
  await expect.poll(opacity).toBe('1')
  await page.keyboard.up('Alt')
  await expect.poll(opacity).toBe('0')
})

test('all means all, also in a small window, and an edge is a hint over cards that it passes', async () => {
  // The last card starts at 39 × 160 = 6240 and ends at 6320. In a window 450 high this calls for
  // a zoom of about 0.07 or less.
  const tower = Array.from({ length: 40 }, (_, row) => note(`row ${row}`, 0, row * 160))
  // Runs from the bottom of `row 0` to the top of `row 2` and so passes over `row 1`.
  const lines = [{ id: 'e', fromNode: 'row 0', toNode: 'row 2', fromSide: 'bottom', toSide: 'top' } as const]
  await writeAside(page, { nodes: tower, edges: lines })
  await edges().waitFor({ state: 'attached' })
  await page.setViewportSize({ width: 660, height: 450 })
  await showAll(page)
  const top = (await page.locator('.react-flow').boundingBox())!.y
  const first = (await card('row 0').boundingBox())!
  expect(first.y).toBeGreaterThan(top)
  // From there, too, one goes closer step by step.
  await button('Zoom In').click()
  await rest(page)
  // One step may enlarge, but must not leap from the tiny zoom straight to an ordinary one.
  expect((await card('row 0').boundingBox())!.height).toBeLessThan(first.height * 2)
  // The other tests share this page and need the usual size again.
  await page.setViewportSize({ width: 1320, height: 900 })

  await writeAside(page, { nodes: tower.slice(0, 3), edges: lines })
  await card('row 39').waitFor({ state: 'detached' })
  await showAll(page)
  const above = page.locator('g.react-flow__edge path')
  // Takes the last number of the computed colour as its opacity: `rgba(90, 90, 90, 0.15)` gives
  // 0.15.
  const strength = () =>
    above.evaluate((line) => Number(/([\d.]+)\)$/.exec(getComputedStyle(line).stroke)?.[1] ?? 1))
  expect(await strength()).toBeLessThan(0.2)
  // 1.5 card heights below the top of `row 0` is y 120, the middle of the gap between 80 and 160,
  // where the edge lies free.
  const between = await spotOf(card('row 0'), 0.5, 1.5)
  await page.mouse.move(between.x, between.y)
  await expect.poll(strength).toBeGreaterThan(0.5)
  // The card gets the click although the edge runs over it, and the edge fades again because the
  // pointer has left the gap.
  await card('row 1').click()
  expect(await selected().getAttribute('data-id')).toBe('row 1')
  await expect.poll(strength).toBeLessThan(0.2)
})

test('a search leaves what matches and leads there, and the help opens beside the canvas', async () => {
  await button('Fit readable view').click()
  await rest(page)
  const before = await spotOf(card('one'))
  await page.keyboard.press('/')
  // The odd capitals show that case does not matter.
  await typeText(page, 'tWo')
  await card('one').waitFor({ state: 'detached' })
  expect(await card('two').isVisible()).toBe(true)
  // Continues the text in the field to `tWofold`, which no card contains.
  await page.keyboard.type('fold')
  await page.getByText('no matching node').waitFor()
  await page.keyboard.press('Escape')
  await card('one').waitFor()
  await rest(page)
  // Leaving the search has to restore the view exactly, not just the cards.
  expect(await spotOf(card('one'))).toEqual(before)

  // Enter goes to what was found, unless it takes a suggestion of an input method.
  await page.keyboard.press('/')
  await typeText(page, 'two')
  const search = page.getByRole('textbox', { name: 'Search factory' })
  // Sent by hand, since an ordinary key press does not carry `isComposing`. Neither the text nor
  // the focus may react to it.
  await search.dispatchEvent('keydown', { key: 'Enter', isComposing: true })
  expect(await search.inputValue()).toBe('two')
  await page.keyboard.press('Enter')
  const arrives = async (name: string) => {
    await card(name).and(page.locator(':focus')).waitFor()
    await rest(page)
    // 660 is half of the window's 1320. A precision of -1 allows a deviation of less than 5
    // pixels.
    expect((await spotOf(card(name))).x).toBeCloseTo(660, -1)
  }
  await arrives('two')
  // Arriving has ended the search, so the cards it had hidden are back.
  await card('one').waitFor()
  // So does whoever goes to what the search hides.
  await page.keyboard.press('/')
  await typeText(page, 'one')
  await card('yard').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: /^Region slot 1: yard/ }).click()
  await arrives('yard')
  await page.keyboard.press('Escape')
  await button('Fit readable view').click()
  await rest(page)

  await button('Open interaction help').click()
  const help = page.getByRole('dialog', { name: 'Interaction help' })
  await help.getByText('rubber-band multi-select').waitFor()
  await page.keyboard.press('Escape')
  await help.waitFor({ state: 'detached' })
})

test('things are added where the operator points', async () => {
  // This point has to be free of cards, because a double click on a card opens that card's editor.
  await page.mouse.dblclick(300, 690)
  await page.getByRole('textbox', { name: 'Note markdown' }).waitFor()
  await typeText(page, 'at the pointer')
  await page.keyboard.press('Control+Enter')
  await card('at the pointer').waitFor()
  await showAll(page)

  // Into the region, whose member it becomes, also at its edge.
  await rightClick(await spotOf(card('yard'), 0.97, 0.5))
  await button('Add watcher').click()
  await card('watcher').waitFor()
  await saved()
  const { nodes } = await app.canvas()
  // A new card is appended, so the last node of the document is the watcher.
  const watcher = nodes.find(({ id }) => id === nodes.at(-1)!.id)!
  expect(watcher.devev?.watch).toMatchObject({ stat: 'running', op: 'eq', value: 1 })
  // The click fell at 0.97 × 640, about x 621, only 19 units from the right border. A card placed
  // right there would stick out, so these checks require that it was moved inside whole.
  expect(watcher.x).toBeGreaterThan(HOLDS.x)
  expect(watcher.x + watcher.width).toBeLessThan(HOLDS.x + HOLDS.width)
  expect(watcher.y).toBeGreaterThan(HOLDS.y)
  expect(watcher.y + watcher.height).toBeLessThan(HOLDS.y + HOLDS.height)

  await rightClick({ x: 1200, y: 250 })
  const filter = page.getByRole('textbox', { name: 'Filter add menu' })
  await filter.waitFor()
  await page.keyboard.press('Escape')
  await filter.waitFor({ state: 'detached' })
})

/** What the palette offers, and how a new one is given the text `named`. */
const KINDS: Readonly<
  Record<string, { readonly editor?: string; readonly text?: string; readonly card: string }>
> = {
  'Add note': { editor: 'Note markdown', text: 'named', card: 'named' },
  'Add file': { editor: 'Edit file path', text: 'src/named.ts', card: 'named.ts' },
  'Add link': { editor: 'Edit URL', text: 'https://named.example/a', card: 'named.example' },
  'Add browser page work surface': {
    editor: 'Edit URL',
    text: 'https://page.example/a',
    card: 'page.example',
  },
  'Add watcher': { editor: 'Edit note', text: 'named watcher', card: 'named watcher' },
  'Add timer': { editor: 'Edit note', text: 'named timer', card: 'named timer' },
  'Add tasks': { card: 'tasks' },
  'Add requests': { card: 'requests' },
  'Add artifacts': { card: 'artifacts' },
  'Add native terminal work surface': { card: 'terminal' },
}

test('new cards gather in one place, and the view goes no further than it must', async () => {
  const add = async () => {
    await button('Add canvas item').click()
    await button('Add timer').click()
    await rest(page)
  }
  // The style holds the pan and zoom of the canvas; the same string means that the view has not
  // moved at all.
  const view = () => page.locator('.react-flow__viewport').getAttribute('style')
  const before = await view()
  await add()
  expect(await view()).toBe(before)

  for (let more = 0; more < 9; more++) await add()
  await saved()
  const timers = (await app.canvas()).nodes.filter(({ devev }) => devev?.entity?.kind === 'timer')
  expect(timers).toHaveLength(10)
  for (const side of ['x', 'y'] as const) {
    const places = timers.map((timer) => timer[side])
    // However the ten are arranged, they have to stay within 1500 units in each direction.
    expect(Math.max(...places) - Math.min(...places)).toBeLessThan(1500)
  }
  const last = (await page.locator('.react-flow__node.selected').boundingBox())!
  expect(last.x).toBeGreaterThan(0)
  expect(last.x + last.width).toBeLessThan(1320)
})

test('every kind is added, edited, connected and removed', async () => {
  home.answerDialogs(OK)
  // All kinds go through the same canvas, so each round has to remove its card and the edge before
  // the next one counts edges again.
  for (const [add, { editor, text, card: name }] of Object.entries(KINDS)) {
    await rightClick({ x: 1100, y: 600 })
    await button(add).click()
    if (add.includes('terminal')) {
      await button('Create terminal').click()
      await button('Close').click()
    }
    // These kinds do not open their editor when they are added; the others that have one do.
    if (editor === 'Edit note') await button('Edit item').first().click()
    if (editor) {
      await page.getByRole('textbox', { name: editor }).fill(text!)
      await page.keyboard.press('Control+Enter')
    }
    await card(name).waitFor()
    await rest(page)
    await showAll(page)
    await card('three').click({ button: 'right' })
    // The card just added is still selected and is therefore the one source.
    await item('Connect → target: 1 source to three').click()
    await expect.poll(() => edges().count()).toBe(1)

    // Clicks near the corner, away from the card's content in the middle.
    await card(name).click({ position: { x: 8, y: 8 } })
    await button('Delete node').click()
    await card(name).waitFor({ state: 'detached' })
    // Deleting a terminal also stops its program, which puts a line of its own between the names
    // and the edges. For the other kinds only a blank stands there.
    const fate = add.includes('terminal') ? '\n1 running program will be stopped.\n' : ' '
    expect(question()).toContain(`”.${fate}Connected edges (1) will also be removed.`)
    expect(await edges().count()).toBe(0)
  }
})

test('an agent is placed from the cascade, and a region takes a name', async () => {
  const agent = await addAgent(page, 'Claude Code', 'opus', 'high')
  await button('Close').click()
  await agent.getByText('agent · claude').waitFor()

  // By keyboard, Enter goes on from each choice to the next.
  await button('Add canvas item').press('Enter')
  await page.getByRole('textbox', { name: 'Filter add menu' }).fill('codex')
  // Each Enter must move the focus on: from the filter to Codex, then to this computer by its host
  // name, then to the model. The fourth Enter, after the loop, accepts.
  for (const choice of [/^Choose Codex/, hostname(), 'gpt-large']) {
    await page.keyboard.press('Enter')
    // Excludes the text field of the filter, which would otherwise count as focused before the
    // menu has taken over.
    const chosen = page.locator(':focus').and(page.getByRole('button').or(page.getByRole('menuitem')))
    await expect.poll(() => chosen.evaluate((item) => item.ariaLabel ?? item.textContent)).toMatch(choice)
    await item('gpt-large').waitFor()
  }
  await page.keyboard.press('Enter')
  await button('Close').click()
  await card('Codex · gpt-large').waitFor()

  await button('Add canvas item').click()
  await button('Add region').click()
  await page.getByRole('textbox', { name: 'Edit region label' }).fill('harbour')
  await page.keyboard.press('Enter')
  await card('harbour').waitFor()
  home.answerDialogs(OK)
  await button('Delete region').first().click()
  await card('harbour').waitFor({ state: 'detached' })
})

test('what a note holds does no harm', async () => {
  // The first two texts would set the global `hurt` if anything in them ran. The other two,
  // thousands of nested quotes and a million letters, must not bring the page to a halt.
  const hostile = [
    '<img src=x onerror="hurt=1"><script>hurt=1</script>',
    '[click](javascript:hurt=1) [data](data:text/html,<script>hurt=1</script>) <javascript:hurt=1>',
    `${'> '.repeat(5000)}**${'_*'.repeat(5000)}`,
    'a'.repeat(1_000_000),
  ]
  // The id is set after the spread, or the whole text would be the id.
  const nodes = hostile.map((text, i) => ({ ...note(text, i * 260, 0), id: `hostile-${i}` }))
  await writeAside(page, { nodes, edges: [] })
  await card('three').waitFor({ state: 'detached' })
  await showAll(page)
  await page.getByText('click', { exact: false }).first().click()
  expect(await page.evaluate('globalThis.hurt')).toBeUndefined()
  expect(await page.locator('.react-flow__node :is(img, script, iframe)').count()).toBe(0)

  // The largest one can still be looked at through the lens, and written on.
  const last = page.locator('[data-id=hostile-3]')
  await last.click()
  await page.keyboard.down('Alt')
  const name = page.getByText('field scan · 0.8×').locator('..').locator('strong')
  // The lens shows a shortened name and not the million letters.
  await expect.poll(async () => (await name.textContent())!.length).toBe(301)
  await page.keyboard.up('Alt')
  await button('Expand note editor').click()
  await typeText(page, 'end')
  await page.keyboard.press('Control+Enter')
  await saved()
  const { text } = (await app.canvas()).nodes[3] as { text: string }
  // The old last letter right before `end` shows that the text was appended and did not replace
  // the note.
  expect(text.endsWith('aend')).toBe(true)
})

test('Arabic and Hebrew are read from the right, on the card and in its editor', async () => {
  const text = 'مرحبا v2!\n\n- أولا\n\nand English from the left'
  await writeAside(page, { nodes: [{ ...note('note', 0, 0), text, height: 200 } as CanvasNode], edges: [] })
  await showAll(page)
  const lines = page.locator('[data-id=note]').getByText(/مرحبا|أولا|English/)
  const directions = () => lines.evaluateAll((all) => all.map((one) => getComputedStyle(one).direction))
  // The direction is decided for each block and not for the card: the first one contains `v2` and
  // still runs from the right, because it begins in Arabic.
  await expect.poll(directions).toEqual(['rtl', 'rtl', 'ltr'])
  await page.locator('[data-id=note]').dblclick()
  const editor = page.getByRole('textbox')
  const field = editor.and(page.locator(':focus'))
  // The editor is a single field, which follows the beginning of the text.
  expect(await field.evaluate((one) => getComputedStyle(one).direction)).toBe('rtl')
  await page.keyboard.press('Escape')
})

test('“Select all” on the canvas marks nothing', async () => {
  await card('one').click()
  await page.keyboard.press('Control+a')
  // `Range` is the type the browser reports when text is marked; a mere caret or nothing has
  // another.
  expect(await page.evaluate('getSelection().type')).not.toBe('Range')
})

test('on a Mac Option+F10 opens the menu of a right-click', async () => {
  const session = await page.context().newCDPSession(page)
  const userAgent = await page.evaluate<string>('navigator.userAgent')
  // The command demands a user agent, so the page's own is passed back and only the platform
  // changes.
  await session.send('Emulation.setUserAgentOverride', { userAgent, platform: 'MacIntel' })
  // Loaded anew, so that code which reads the platform at the start sees the new one.
  await page.reload()
  await card('one').click()
  // Moves only the keyboard: `one` stays selected and is the source, `three` becomes the target.
  await card('three').focus()
  await page.keyboard.press('Alt+F10')
  await item('Connect → target: 1 source to three').waitFor()
})
