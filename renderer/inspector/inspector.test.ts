/*
 * Drives the inspector in a real browser and checks it by what is drawn and by the document in the
 * page's store. The tests share one page: before each, the document is put back to a common start,
 * and after each, the list of page errors must be empty. Selection, snapshots and kernel state are
 * not put back by these hooks, so a test selects what it needs first, and one that resizes the
 * window restores the size itself. Controls are mostly found by their accessible names, so a
 * changed label breaks tests here.
 */
import type { Page } from 'playwright-core'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { findBrowser } from '../../platform/browser/find-browser.ts'
import type { CanvasDoc, CanvasEdge } from '../../shared/canvas/types.ts'
import type { SnapshotBundle } from '../../shared/ipc/records/factory.ts'
import type { KernelState } from '../app/kernel.ts'
import type { PageState } from '../app/state.ts'
import { openDevPage } from '../dev/open-page.ts'
import { forAllTests } from '../../test/harness/for-all-tests.ts'

/**
 * These live in the page, not in the test process, so they can be used only inside functions that
 * are handed to page.evaluate. Such functions see no variables of this file, which is why values
 * go in as arguments.
 */
declare const state$: { getState(): PageState; setState(state: Partial<PageState>): void }
declare const editText: (id: string, text: string) => void
declare const kernel$: { getState(): KernelState; setState(state: Partial<KernelState>): void }

let page: Page
let errors: string[]
let close: () => Promise<void>
/**
 * What each test begins with: the nodes of the opened page, joined by the edges below instead of
 * its own.
 */
let start: CanvasDoc

const EDGES: readonly CanvasEdge[] = [
  { id: 'waits', fromNode: 'queue', toNode: 'working', devev: { criteria: { mode: 'tasks' } } },
  { id: 'soft', fromNode: 'working', toNode: 'page' },
]

forAllTests(async (things) => {
  ;({ page, errors, close } = await openDevPage({ name: 'cards', executablePath: findBrowser() }))
  things.defer(close)
  // The nodes are read after a card is drawn, so that start is taken from a page that has them.
  await card('working').waitFor()
  start = { nodes: (await doc()).nodes, edges: EDGES }
})
beforeEach(() =>
  page.evaluate((start) => {
    // The counters are raised from their present values, so the restored document comes with new
    // numbers although its content has been seen before.
    const { docVersion, docEpoch } = state$.getState()
    state$.setState({ doc: start, docVersion: docVersion + 1, docEpoch: docEpoch + 1 })
  }, start),
)
// Nothing here empties the list, so an error fails the test it came up in and also those after it.
afterEach(() => expect(errors).toEqual([]))

const doc = () => page.evaluate(() => state$.getState().doc)
const node = async (id: string) => (await doc()).nodes.find((one) => one.id === id)!
const card = (id: string) => page.locator(`.react-flow__node[data-id="${id}"]`)
const bar = () => page.getByRole('region', { name: 'RTS bottom bar' })
const key = (name: string) => bar().getByRole('button', { name, exact: true })
const field = (name: string) => page.getByLabel(name, { exact: true })
const selected = () => page.evaluate(() => state$.getState().selectedNodeId)

/**
 * Sets the selection in the store, without a click. The single id is filled for exactly one node:
 * one id gives that id, while none or two give an empty text. An edge that is not named is
 * deselected.
 */
async function select(nodeIds: readonly string[], edgeId = ''): Promise<void> {
  await page.evaluate(
    ([ids, selectedEdgeId]) =>
      state$.setState({
        selectedNodeId: ids.length === 1 ? ids[0]! : '',
        selectedNodeIds: ids,
        selectedEdgeId,
      }),
    [nodeIds, edgeId] as const,
  )
}

const slots = () => bar().getByRole('button', { name: /^Region slot/ })
/**
 * The text of a slot is its digit and the region's name run together, as in “1three”.
 */
const slotNames = () => slots().evaluateAll((all) => all.map((one) => one.textContent))

test('regions change their keys when one is dragged onto another', async () => {
  await page.evaluate((start) => {
    // Copies of the first node under new ids and labels, so that there are three slots and each
    // can be told by its name.
    const groups = ['two', 'three'].map((id) => ({ ...start.nodes[0]!, id, label: id, x: 5000 }))
    const { docVersion, docEpoch } = state$.getState()
    state$.setState({
      doc: { ...start, nodes: [...start.nodes, ...groups] },
      docVersion: docVersion + 1,
      docEpoch: docEpoch + 1,
    })
  }, start)
  // The third slot is dropped on the first. The expected texts pair each digit with the region
  // that has it afterwards.
  await slots().nth(2).dragTo(slots().first())
  await expect.poll(slotNames).toEqual(['1three', '2Checkout rewrite', '3two'])
})

test('every key is in reach in the smallest window at 200 %, also of a card that stands still', async () => {
  // Kept so that it can be put back: the loop below replaces it for each card, and later tests use
  // the same page.
  const heldUp = await page.evaluate(() => kernel$.getState().heldUp!)
  const keys = bar()
    .getByRole('toolbar', { name: /actions$/ })
    .getByRole('button')
  // Names the buttons that are not fully in reach. Four points are tried, 4 px inside the corners:
  // a button from x 10 to 50 is tried at 14 and 46. A point outside the window hits nothing, and
  // contains(null) is false, so a button that is out of view is counted, too.
  const covered = () =>
    keys.evaluateAll((all) =>
      all
        .filter((one) => {
          const { left, top, right, bottom } = one.getBoundingClientRect()
          const corners = [left + 4, right - 4].flatMap((x) =>
            [top + 4, bottom - 4].map((y) => [x, y] as const),
          )
          return corners.some(([x, y]) => !one.contains(document.elementFromPoint(x, y)))
        })
        .map((one) => one.ariaLabel),
    )
  // Half of 960 × 680, since a zoom of 200 % halves the CSS pixels that a window has.
  await page.setViewportSize({ width: 480, height: 340 })
  try {
    for (const id of ['region', 'working', 'queue', 'inbox', 'watch', 'pane']) {
      await select([id])
      // One held-up entry is pointed at the selected card, so its bar is measured while that card
      // is held up.
      await page.evaluate(([one, agentId]) => kernel$.setState({ heldUp: [{ ...one, agentId }] }), [
        heldUp[0]!,
        id,
      ] as const)
      await keys.first().waitFor()
      // Polled, because the layout may need a moment after the selection. The message tells which
      // card failed.
      await expect.poll(covered, { message: id }).toEqual([])
    }
  } finally {
    await page.setViewportSize({ width: 1320, height: 900 })
    await page.evaluate((heldUp) => kernel$.setState({ heldUp }), heldUp)
  }
})

const FLAGS = ['Flag blocker', 'Flag attention', 'Flag parked']
const COMMON = ['Focus', 'Edit', 'Connect', 'Copy reference']

// The order counts, as the names are compared one by one with the buttons in the toolbar. A new
// action has to be put in its place in each row whose node offers it.
test.each<[string, string, readonly string[]]>([
  ['working', 'command · actor', ['Pause node', ...FLAGS, ...COMMON, 'Delete']],
  ['queue', 'command · sink', ['Pause node', 'Open detail', ...FLAGS, ...COMMON, 'Delete']],
  ['page', 'command · sink', ['Pause node', ...FLAGS, 'Open link', ...COMMON, 'Delete']],
  ['watch', 'command · scheduler', ['Pause node', ...FLAGS, ...COMMON, 'Delete']],
  ['pane', 'command · herdr', [...FLAGS, ...COMMON, 'Delete']],
  ['link', 'command · link', [...FLAGS, 'Open link', ...COMMON, 'Delete']],
  ['note', 'command · default', [...FLAGS, ...COMMON, 'Select only this node', 'Delete']],
])('the bar offers for %s: %s', async (id, label, keys) => {
  await select([id])
  await bar().getByText(label, { exact: true }).waitFor()
  const names = bar().getByRole('toolbar', { name: 'Node actions', exact: true }).getByRole('button')
  expect(await names.evaluateAll((all) => all.map((one) => one.ariaLabel))).toEqual(keys)
})

test('a flag for several nodes takes none away', async () => {
  await select(['blocker', 'note'])
  await bar().getByText('2 selected').waitFor()
  await key('Flag blocker').click()
  expect((await node('note')).devev?.flags).toEqual(['blocker'])
  // It must come out as it went in. A plain toggle over both nodes would have changed it.
  expect(await node('blocker')).toEqual(start.nodes.find(({ id }) => id === 'blocker'))
})

describe('the fields', () => {
  const open = () => key('Open fields').click()
  const panel = () => page.getByRole('dialog')
  const press = (name: string) => panel().getByRole('button', { name, exact: true }).click()
  // Enter stores the text. Filling alone leaves a draft, which some rows below use to test leaving
  // the field.
  const type = async (name: string, text: string) => {
    await field(name).fill(text)
    await page.keyboard.press('Enter')
  }
  // The button is sought in the panel but the option on the whole page, so the list may be drawn
  // outside the dialog.
  const pick = async (name: string, option: string) => {
    await press(name)
    await page.getByRole('option', { name: option, exact: true }).click()
  }

  // Each row has a name, a way to select and a run of edits. The edits build on each other: “clear
  // defaults”, for one, needs the two defaults that were typed before it.
  test.each<[string, () => Promise<void>, readonly (() => Promise<void>)[]]>([
    [
      'an agent',
      () => select(['working']),
      [
        () => type('Work role for claim routing', 'tester'),
        () => press('reviewer'),
        () => field('Node label').fill('renamed'),
      ],
    ],
    [
      'a region',
      () => select(['region']),
      [
        () => type('Region label', 'Yard'),
        () => type('Region background source', 'floor.png'),
        () => pick('Region background fit', 'contain'),
        () => press('Hold contents'),
        () => type('Region herdr host default', 'box'),
        () => type('Region page profile default', 'work'),
        () => press('clear defaults'),
        () => field('Region pulse briefing').fill('Go on'),
      ],
    ],
    [
      'a watcher',
      () => select(['watch']),
      [
        () => type('Watcher stat name', 'open'),
        () => pick('Watcher comparison', 'less than'),
        () => type('Watcher threshold value', '3'),
      ],
    ],
    ['a timer', () => select(['timer']), [() => type('Timer interval minutes', '7.5')]],
    ['a queue', () => select(['queue']), [() => pick('Task queue home host', 'Box (box)')]],
    [
      'a page',
      () => select(['page']),
      [() => type('Link URL', 'https://shop.test/'), () => type('Page browser profile', 'work')],
    ],
    [
      'a file',
      () => select(['file']),
      [() => type('File path', 'README.md'), () => type('File subpath', '')],
    ],
    [
      'a relation',
      () => select([], 'waits'),
      [
        () => press('tasks.list'),
        () => press('msg.send'),
        () => press('restore full default'),
        () => pick('Edge phase filter mode', 'none · soft relates'),
        () => type('Edit edge label', 'feeds'),
        () => press('Toggle target arrow'),
      ],
    ],
  ])('of %s change the canvas, each in one step that undo takes back', async (_name, pickIt, edits) => {
    await pickIt()
    await open()
    // Holds the document before the first edit and after each one, so three edits give four
    // entries.
    const steps = [await doc()]
    for (const edit of edits) {
      await edit()
      // Pressing beside the panel leaves the field, too.
      if (edit === edits.at(-1)) await page.mouse.click(5, 5)
      // Compared with the latest entry, so an edit that changes nothing fails here and not later
      // at the undo.
      await expect.poll(doc).not.toEqual(steps.at(-1))
      steps.push(await doc())
    }
    // The press beside the panel has to close it first, or the undo keys could go to a field
    // instead of the canvas.
    await panel().waitFor({ state: 'detached' })
    // Goes back from the newest but one: after A, B and C, the first undo must give B and the
    // second A. An edit that took two steps would show something in between and fail.
    for (const step of steps.toReversed().slice(1)) {
      await page.keyboard.press('Control+z')
      await expect.poll(doc).toEqual(step)
    }
  })

  test('Escape takes back what was typed and leaves the form open; another one closes it', async () => {
    await select(['timer'])
    await open()
    // The header is split into lines and one must match entirely. That keeps “esc takes back what
    // you typed” apart from the longer hint that begins with the same words.
    const says = (line: string) =>
      expect.poll(async () => (await panel().locator('header').innerText()).split('\n')).toContain(line)
    await says('edit fields · esc closes')
    await field('Timer interval minutes').fill('7.5')
    await says('esc takes back what you typed · leaving the field keeps it')
    // 4 is below the minimum of 5, so the hint may no longer say that leaving the field keeps it.
    await field('Timer interval minutes').fill('4')
    await says('esc takes back what you typed')
    // Refused although it would round to 5: the number is compared as it was typed.
    await type('Timer interval minutes', '4.6')
    await panel().getByText('minimum is 5m').waitFor()
    await says('edit fields · esc closes')
    // The refused text is still in the field. The first Escape brings back the stored 60, and the
    // refusal goes with it, since the text is no longer the one that was left; the second Escape
    // closes the form.
    await field('Timer interval minutes').press('Escape')
    expect(await field('Timer interval minutes').inputValue()).toBe('60')
    expect(await panel().getByText('minimum is 5m').count()).toBe(0)
    await page.keyboard.press('Escape')
    await panel().waitFor({ state: 'detached' })
    expect(await doc()).toEqual(start)
    expect(await selected()).toBe('timer')
  })

  test('keep the old number where the new text is none', async () => {
    await select(['watch'])
    await open()
    await type('Watcher threshold value', '3')
    const before = await node('watch')
    await field('Watcher threshold value').press('End')
    // A number field takes the e of an exponent, but “3e” is no number, and the browser then
    // reports an empty value. That must not be stored as a missing threshold.
    await page.keyboard.type('e')
    await page.keyboard.press('Tab')
    expect(await field('Watcher threshold value').inputValue()).toBe('3')
    expect(await node('watch')).toEqual(before)
    await page.keyboard.press('Escape')
  })

  test('stay open, with the draft, when Escape ends what an input method composes', async () => {
    await select(['region'])
    await open()
    await field('Region pulse briefing').fill('Read ')
    // Key presses alone start no composition, so it is set through the browser's debugging
    // protocol.
    const keyboard = await page.context().newCDPSession(page)
    await keyboard.send('Input.imeSetComposition', { text: 'にほん', selectionStart: 3, selectionEnd: 3 })
    // This Escape belongs to the input method. Both the form and the text in the field must
    // outlast it.
    await page.keyboard.press('Escape')
    expect(await field('Region pulse briefing').inputValue()).toBe('Read にほん')
    // Puts the final text in place of the composition. Of the two presses that follow, one takes
    // back the draft and the other closes the form.
    await keyboard.send('Input.insertText', { text: '日本' })
    await page.keyboard.press('Escape')
    await page.keyboard.press('Escape')
    await panel().waitFor({ state: 'detached' })
    expect(await doc()).toEqual(start)
  })

  test('are in reach in a window that is zoomed to 200 %', async () => {
    // Half of the usual 1320 × 900, which is what a zoom of 200 % leaves.
    await page.setViewportSize({ width: 660, height: 450 })
    try {
      await select(['watch'])
      await open()
      await field('Watcher stat name').waitFor()
      await page.keyboard.press('Escape')
      await select([], 'waits')
      // The click is itself a test of reach, because Playwright waits until the button is in view
      // and receives the pointer.
      await key('Edit stop criteria').click()
      await page.getByRole('dialog', { name: 'Stop criteria' }).getByText('stop when').waitFor()
    } finally {
      await page.setViewportSize({ width: 1320, height: 900 })
    }
  })

  test('keep what is being typed while somebody else writes there', async () => {
    await select(['region'])
    await open()
    await field('Region label').fill('Yard')
    await page.evaluate(() => {
      // Plays another writer, who changes the label in the store while the field holds a draft.
      // Only docVersion goes up; the hook that restores the document raises docEpoch as well.
      const { doc, docVersion } = state$.getState()
      const nodes = doc.nodes.map((node) => (node.id === 'region' ? { ...node, label: 'Theirs' } : node))
      state$.setState({ doc: { ...doc, nodes }, docVersion: docVersion + 1 })
    })
    // The other label has to be drawn before typing goes on, or it would not be shown that the
    // draft outlasts it.
    await card('region').getByText('Theirs').waitFor()
    await field('Region label').press('End')
    await page.keyboard.type(' two')
    await page.keyboard.press('Enter')
    await card('region').getByText('Yard two').waitFor()
    await page.keyboard.press('Escape')
  })

  test('of a watcher offer what there is to watch, and say why there is nothing', async () => {
    // Replaces the snapshots by a single bundle, which is ok and empty unless the argument says
    // otherwise. An empty argument therefore means an answer with nothing in it.
    const look = (hermes: Partial<SnapshotBundle>) =>
      page.evaluate((hermes) => {
        const bundle = { source: 'hermes', fetchedAt: '', ok: true, entities: [], ...hermes } as const
        state$.setState({ snapshots: { bundles: [bundle] } })
      }, hermes)
    // The model is a text and running is a number, so only running can be offered. Its 0 makes
    // sure that zero counts as a figure.
    const agent = {
      source: 'hermes',
      kind: 'agent',
      stats: { model: 'x', running: 0 },
      updatedAt: '',
    } as const
    await look({ entities: ['local:default', 'box:coder'].map((name) => ({ ...agent, key: name })) })
    await select(['watch'])
    await open()
    // The option's accessible name is its label followed by its detail.
    await pick('Can be watched now', 'box:coder running is 0')
    expect((await node('watch')).devev?.watch).toMatchObject({ key: 'box:coder', stat: 'running' })
    await look({ ok: false })
    await panel().getByText('does not answer. Is it installed?').waitFor()
    await look({})
    await panel().getByText('the agents of Hermes, and it has none').waitFor()
    await page.keyboard.press('Escape')
  })

  test('of a watcher offer nothing that never happens', async () => {
    await select(['watch'])
    await open()
    expect(await panel().getByRole('button', { name: 'Flag when unsatisfied' }).isDisabled()).toBe(true)
    await press('Watcher kind')
    const kinds = page.getByRole('option')
    // In the order of the options: null is the kind that can be chosen, and the two about glyphs
    // are disabled.
    expect(await kinds.evaluateAll((all) => all.map((one) => one.ariaDisabled))).toEqual([
      null,
      'true',
      'true',
    ])
    // The list, then the form.
    for (let layers = 0; layers < 2; layers++) await page.keyboard.press('Escape')
  })

  test('are in sight when the keyboard comes back to the first', async () => {
    await page.setViewportSize({ width: 960, height: 680 })
    try {
      await select(['watch'])
      await open()
      // Starts near the end of the form, from where two presses of Tab are to lead round to its
      // first control.
      await field('Watcher threshold value').focus()
      for (let steps = 0; steps < 2; steps++) await page.keyboard.press('Tab')
      // An element can have the focus while it is scrolled out of view or covered, so a point 20
      // px in and 5 px down from its corner is tested for what is really drawn there.
      const isInSight = await page.evaluate(() => {
        const { x, y } = document.activeElement!.getBoundingClientRect()
        return document.activeElement!.contains(document.elementFromPoint(x + 20, y + 5))
      })
      expect(isInSight).toBe(true)
      await page.keyboard.press('Escape')
    } finally {
      await page.setViewportSize({ width: 1320, height: 900 })
    }
  })

  test('a terminal is renamed although its card has no editor', async () => {
    await select(['shell'])
    await key('Edit').click()
    await panel().waitFor()
    // No field is focused by the test, so the text lands in the name only if the panel has put the
    // keyboard there.
    await page.keyboard.type('database')
    // Leaving the field stores the name. Escape pressed in it would take the text back instead.
    await page.keyboard.press('Tab')
    await page.keyboard.press('Escape')
    await card('shell').getByText('database').waitFor()
  })

  test('a queue is not named: what stands on it is made from its work', async () => {
    await select(['queue'])
    await key('Open fields').click()
    // Waits until the form is drawn, because the count below does not wait and would be 0 for a
    // form that is not there yet.
    await field('Work role for claim routing').waitFor()
    expect(await field('Node label').count()).toBe(0)
    await page.keyboard.press('Escape')
  })

  test('a node is connected by its name', async () => {
    await select(['queue'])
    await key('Connect').click()
    await page.keyboard.type('scout')
    await page.getByRole('button', { name: 'Connect to node' }).click()
    await page.getByRole('option', { name: 'scout · agent' }).click()
    await page.getByRole('button', { name: 'create edge' }).click()
    await bar().getByText('tasks → scout').first().waitFor()
    expect((await doc()).edges.at(-1)).toMatchObject({
      toNode: 'scout',
      devev: { criteria: { mode: 'tasks' } },
    })
  })

  test('of a relation show what that one grants, not what others between its ends do', async () => {
    await page.evaluate(() => {
      const { doc, docVersion, docEpoch } = state$.getState()
      // Both edges join the same two nodes. The narrow one names two ports, of which only msg.send
      // is expected as granted; the wide one names none and is expected to show the full set.
      const between = { fromNode: 'queue', toNode: 'working' }
      const edges = [
        { id: 'narrow', ...between, devev: { ports: ['msg.send', 'browser.automate'] } },
        { id: 'wide', ...between },
      ] as const
      state$.setState({ doc: { ...doc, edges }, docVersion: docVersion + 1, docEpoch: docEpoch + 1 })
    })
    const granted = page.getByRole('list', { name: 'Granted ports' }).getByRole('listitem')
    for (const [id, ports] of [
      ['narrow', ['msg.send']],
      ['wide', ['tasks.list', 'tasks.claim', 'tasks.update', 'msg.list', 'msg.send']],
    ] as const) {
      await select([], id)
      await open()
      await expect.poll(() => granted.allTextContents()).toEqual(ports)
      await page.keyboard.press('Escape')
    }
  })

  test('a watcher is said to wake the agent, before it is joined to it and afterwards', async () => {
    // Hidden copies of these words are left out, so that the count is about what can be seen.
    const said = () => page.getByText('its pulses wake the agent').filter({ visible: true })
    await select(['watch'])
    await key('Connect').click()
    await page.keyboard.type('build queue')
    // The button says “tasks” once the queue is chosen. Without this wait, the count of 0 below
    // could be taken too early.
    await page.getByRole('button', { name: 'Connect to node' }).getByText('tasks').waitFor()
    expect(await said().count()).toBe(0)
    await field('Find a node').fill('scout')
    await said().waitFor()
    await page.keyboard.press('Enter')
    await bar().getByText('command · relation').waitFor()
    await bar().getByText('its pulses wake the agent').waitFor()
    await key('Open fields').click()
    await panel().getByText('its pulses wake the agent').waitFor()
    await page.keyboard.press('Escape')
  })

  test('a name that only one node has is enough to connect it, and the keyboard goes on from the card', async () => {
    await select(['queue'])
    await key('Connect').click()
    await page.keyboard.type('scout')
    await page.keyboard.press('Enter')
    await expect.poll(async () => (await doc()).edges.at(-1)).toMatchObject({ toNode: 'scout' })
    const focused = () => page.evaluate(() => document.activeElement?.getAttribute('data-id'))
    // The keyboard returns to the card from which the connection was begun, not to the one it
    // leads to.
    await expect.poll(focused).toBe('queue')
  })
})

test('names that are read from right to left turn nothing round', async () => {
  await page.evaluate(() => {
    editText('working', 'שלום v2')
    editText('idle', 'תודה')
    const { doc } = state$.getState()
    const edge = { id: 'rtl', fromNode: 'working', toNode: 'idle' }
    state$.setState({ doc: { ...doc, edges: [edge] } })
  })
  await select([], 'rtl')
  const title = bar().locator('strong', { hasText: '→' }).first()
  // Measures where four parts of one text node begin on the screen, listed as they should stand
  // from left to right. The digits and Latin letters come before the Hebrew word of the first
  // name, because that name is read from right to left. If the arrow or the names changed sides, x
  // would not rise through the list.
  const places = await title.evaluate((strong) => {
    const text = strong.firstChild as Text
    return ['v2', 'שלום', '→', 'תודה'].map((part) => {
      const range = document.createRange()
      range.setStart(text, text.data.indexOf(part))
      range.setEnd(text, text.data.indexOf(part) + part.length)
      return range.getBoundingClientRect().x
    })
  })
  expect(places).toEqual(places.toSorted((a, b) => a - b))
})

test('the bar names who asks, and leads to the question', async () => {
  await bar()
    .getByRole('button', { name: /^scout asks: Which/ })
    .click()
  const inbox = page.getByRole('dialog', { name: 'Input requests' })
  await inbox.waitFor()
  // The button names the one who asks, yet the node that becomes selected is the inbox.
  expect(await selected()).toBe('inbox')
  await inbox.getByRole('button', { name: 'Close input requests' }).click()
})

test('one press closes the fields, also when what was just typed makes them longer', async () => {
  await select(['queue'])
  await key('Open fields').click()
  // Not stored yet. Pressing the mouse elsewhere leaves the field and stores it, and the new role
  // then adds a button to the form, which grows under the pointer.
  await field('Work role for claim routing').fill('builder')
  const form = page.getByRole('dialog', { name: /fields$/ })
  // It glides to its place first.
  await form.evaluate((panel) => Promise.all(panel.getAnimations().map(({ finished }) => finished)))
  // Measured before the press, as the button may move during it.
  const { x, y } = (await form.getByRole('button', { name: 'Close fields' }).boundingBox())!
  await page.mouse.move(x + 8, y + 24)
  await page.mouse.down()
  // Gives the form time to grow between press and release. A click without a pause could be over
  // before anything moves.
  await page.waitForTimeout(100)
  await page.mouse.up()
  await form.waitFor({ state: 'detached' })
  expect((await node('queue')).devev?.workRole).toBe('builder')
})

describe('without the mouse', () => {
  test('Space goes from one who needs the operator to the next, and Tab from there to what can be done', async () => {
    await select([])
    const focused = () => page.evaluate(() => document.activeElement!.getAttribute('data-id'))
    const visits = []
    // Five presses for four nodes, so the last one shows that the round begins again.
    for (let step = 0; step < 5; step++) {
      await page.keyboard.press('Space')
      visits.push(await selected())
      await expect.poll(focused).toBe(visits.at(-1))
    }
    expect(visits).toEqual(['attention', 'inbox', 'blocker', 'pane', 'attention'])
    await bar().getByText('4 need you').waitFor()

    // Past the other cards, and past whoever Notify names by then.
    const wanted = ['Use default accent', 'Pause node', 'Open terminal']
    const reached: (string | null)[] = []
    // Sixty is only a bound, so that a stop which cannot be reached ends in a failed comparison
    // and not in an endless loop.
    for (let step = 0; step < 60 && !wanted.every((stop) => reached.includes(stop)); step++) {
      await page.keyboard.press('Tab')
      reached.push(await page.evaluate(() => document.activeElement!.ariaLabel))
    }
    expect(reached).toEqual(expect.arrayContaining(wanted))
    await key('Flag parked').focus()
    await page.keyboard.press('Enter')
    expect((await node('attention')).devev?.flags).toEqual(['parked'])
    // Inside the toolbar the arrow moves on by one, from the last flag to the action after it.
    await page.keyboard.press('ArrowRight')
    expect(await page.evaluate(() => document.activeElement!.ariaLabel)).toBe('Focus')
  })

  test('in a field and in a panel keys are only keys', async () => {
    await select(['timer'])
    await key('Open fields').click()
    // On the canvas Space moves the selection. The checks below make sure that it stays on the
    // timer when a field or a button has the keyboard.
    await field('Node label').press('1')
    await field('Node label').press('Space')
    await page.getByRole('button', { name: 'Close fields' }).last().focus()
    await page.keyboard.press('1')
    expect(await selected()).toBe('timer')
    // Presses the focused button, which closes the panel, and must not go on to the next node as
    // well.
    await page.keyboard.press('Space')
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    expect(await selected()).toBe('timer')
  })
})

test('a region made around the selection gets the digit that was pressed', async () => {
  await select(['note'])
  await page.keyboard.press('Control+1')
  // The new region takes digit 1, and the one that was there moves to 2.
  await expect.poll(slotNames).toEqual(['1new region', '2Checkout rewrite'])
})

test('everything that is held up can be reached, however much it is', async () => {
  await page.evaluate(() => {
    const [one] = kernel$.getState().heldUp!
    kernel$.setState({
      heldUp: Array.from({ length: 130 }, (_, index) => ({ ...one!, id: `${index}`, who: `agent ${index}` })),
    })
  })
  const rows = bar().getByRole('list', { name: 'Held up' }).getByRole('button')
  // Of 130 entries 111 are folded away, so 19 are drawn at first, agent 0 to 18. The press adds
  // 100 and leaves 11. The keyboard is expected on the first new row, agent 19, so that Tab leads
  // to agent 20.
  await key('+111 more').press('Enter')
  await page.keyboard.press('Tab')
  await rows.and(page.locator(':focus')).getByText('agent 20').waitFor()
  await key('+11 more').click()
  await rows.getByText('agent 129').waitFor()

  await page.evaluate(() => {
    const all = kernel$.getState().heldUp!
    // With one cause for all of them, the 130 entries are expected as a single row: agent 0 and
    // 129 more.
    kernel$.setState({ heldUp: all.map((one) => ({ ...one, cause: 'Nothing can be stored' })) })
  })
  await rows.getByText('Nothing can be stored for agent 0 and 129 more').waitFor()
})
