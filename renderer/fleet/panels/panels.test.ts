/*
 * Drives the fleet manager in a real browser page against a fake station and a fake provider of
 * rented machines, then checks the texts for probe results without the page. One page serves all
 * tests, so hosts, boxes and recorded calls carry over from one test to the next, and the order of
 * the tests matters. Tests change the fakes through page.evaluate and act on the page as an
 * operator would, by role and name.
 */
import type { Locator, Page } from 'playwright-core'
import { afterEach, expect, test } from 'vitest'
import { findBrowser } from '../../../platform/browser/find-browser.ts'
import type { BoxResourceRow, BoxResult } from '../../../shared/ipc/records/hosts.ts'
import type { PageBridge } from '../../app/bridge.ts'
import type { FleetProbe } from '../../app/state.ts'
import type { FakeStation } from '../../dev/fake-bridge.ts'
import { openDevPage } from '../../dev/open-page.ts'
import { reachabilityLine } from '../probe-text.ts'
import { forAllTests } from '../../../test/harness/for-all-tests.ts'

/**
 * These globals exist in the page and not in the test process, so they may only be used inside
 * functions given to page.evaluate.
 */
declare const station: FakeStation
/**
 * The mapped type takes away readonly, so that a test can put its own function in place of a
 * bridge method.
 */
declare const bridge: { -readonly [Name in keyof PageBridge]: PageBridge[Name] }
/** The provider's machines, and how a call that waits is answered. */
declare const provider: { boxes: BoxResourceRow[]; asked: string[]; answer: (result: BoxResult) => void }

let page: Page
let errors: string[]
let close: () => Promise<void>

forAllTests(async (things) => {
  ;({ page, errors, close } = await openDevPage({ name: 'shell', executablePath: findBrowser() }))
  things.defer(close)
  await page.evaluate(() => {
    station.hosts = [
      ...station.hosts,
      {
        id: 'mac-mini',
        label: 'Mac mini',
        kind: 'remote',
        sshEndpoint: 'op@mini',
        capabilities: ['terminal'],
      },
    ]
    Object.assign(window, { provider: { boxes: [], asked: [] } })
    // Makes a bridge method that notes its name and then stays open. The resolver is kept in
    // provider.answer, so the test decides when and how the call ends. There is one slot: a second
    // waiting call would take the place of the first resolver.
    const wait = (what: string) => () => {
      provider.asked.push(what)
      return new Promise<BoxResult>((done) => (provider.answer = done))
    }
    const known = {
      available: true,
      authenticated: true,
      healthy: true,
      detail: 'Box CLI 1.4.0 is authenticated',
    }
    bridge.boxAvailability = async () => ({ ok: true, ...known })
    bridge.boxListOwned = async () => ({ ok: true, boxes: provider.boxes })
    bridge.boxCreate = wait('create')
    bridge.boxResume = wait('resume')
  })
  await page.getByRole('button', { name: 'Open fleet manager' }).click()
})
// Page errors are collected in one array for the whole run, so an error in one test also fails
// those after it.
afterEach(() => expect(errors).toEqual([]))
afterEach(async () => {
  // Closes what a test has left open until one dialog remains, the fleet manager, from which the
  // next test starts.
  while ((await page.getByRole('dialog').count()) > 1) await page.keyboard.press('Escape')
})

const button = (name: string) => page.getByRole('button', { name, exact: true })
const endpoints = () => page.evaluate(() => station.hosts.map(({ sshEndpoint }) => sshEndpoint))
const box = (fields: Partial<BoxResourceRow>): BoxResourceRow => ({
  boxId: 'bx_aaaaaaaa',
  name: 'rented',
  ip: null,
  state: 'provisioning',
  createdAt: null,
  updatedAt: null,
  enrolledAt: new Date().toISOString(),
  ...fields,
})
/**
 * The row is built in the test process and passed in as an argument, because a function sent to
 * the page cannot reach the variables around it. The list is replaced, so the provider knows
 * exactly one machine afterwards.
 */
const provide = (fields: Partial<BoxResourceRow>) =>
  page.evaluate((one) => void (provider.boxes = [one]), box(fields))

test('a new machine never takes the place of another, also of one that the page has not seen yet', async () => {
  // Attic is added to the station's data directly and not through the form, so the refusal below
  // has to come from there.
  await page.evaluate(() => {
    station.hosts = [
      ...station.hosts,
      { ...station.hosts[1]!, id: 'attic', label: 'Attic', sshEndpoint: 'op@attic' },
    ]
  })
  const before = await endpoints()
  await button('Add host').click()
  // The refused form stays open, so the second round overwrites the same fields. "Mac Mini"
  // becomes the id mac-mini, which is taken although the label is written differently.
  for (const label of ['Mac Mini', 'Attic']) {
    await page.getByRole('textbox', { name: 'Host label' }).fill(label)
    await page.getByRole('textbox', { name: 'Host endpoint' }).fill('elsewhere')
    await page.keyboard.press('Enter')
    await page.getByText(`duplicate host id: ${label.toLowerCase().replace(' ', '-')}`).waitFor()
  }
  expect(await endpoints()).toEqual(before)

  await page.getByRole('textbox', { name: 'Host label' }).fill(' Подвал ')
  // The form starts with terminal and browser. The four presses add hermes, take out terminal,
  // take out browser and add terminal again, which leaves hermes, terminal in that order.
  for (const capability of ['hermes', 'terminal', 'browser', 'terminal']) await button(capability).click()
  await button('save host').click()
  await page.getByRole('dialog', { name: 'Add remote host' }).waitFor({ state: 'detached' })
  expect(await page.evaluate(() => station.hosts.at(-1))).toEqual({
    id: 'elsewhere',
    label: 'Подвал',
    kind: 'remote',
    sshEndpoint: 'elsewhere',
    capabilities: ['hermes', 'terminal'],
  })
})

test('a double click removes no machine, and what a removal means is in sight', async () => {
  // The page is shared, so its size is kept here and set back at the end.
  const size = page.viewportSize()!
  await page.setViewportSize({ width: 960, height: 680 })
  await page.evaluate(() => {
    // The text is repeated five times to make it long enough that, in the small window, the panel
    // has to scroll to show its end.
    bridge.hostsRemovalQuestion = async () => 'Canceled then: Scout on “Paint the door”. '.repeat(5)
    bridge.hostsRemove = async (id) => {
      station.hosts = station.hosts.filter((host) => host.id !== id)
      return { ok: true, hosts: station.hosts }
    }
  })
  await page.getByRole('button', { name: /^Mac mini, enrolled machine/ }).press('Enter')
  // The first click asks for the question, and the second must not count as the answer to it. The
  // host is therefore still expected in the list once the confirm button is there.
  await button('Remove host').dblclick()
  const confirm = button('Confirm remove mac-mini')
  await confirm.waitFor()
  expect(await endpoints()).toContain('op@mini')
  const panel = page.getByRole('complementary', { name: 'Fleet node detail' })
  const bottomOf = async (part: Locator) => {
    const { y, height } = (await part.boundingBox())!
    return Math.floor(y + height)
  }
  expect(await bottomOf(panel.getByText('Canceled then'))).toBeLessThanOrEqual(await bottomOf(panel))
  await expect
    .poll(async () => {
      // Confirm ignores presses for a short time after the question appears, so the press is
      // repeated until the host is gone. The count is checked first because the button disappears
      // with the removed machine.
      if ((await confirm.count()) > 0) await confirm.press('Enter')
      return endpoints()
    })
    .not.toContain('op@mini')
  await panel.waitFor({ state: 'detached' })
  await page.setViewportSize(size)
})

test('a machine is rented once, and its name is told although nobody looks', async () => {
  await button('Box').dblclick()
  // Who marks a text and lets go over the button wants no machine.
  await page.getByText('0 locally owned').hover()
  await page.mouse.down()
  await button('New Box').hover()
  await page.mouse.up()
  await button('New Box').dblclick()
  await page.getByText('Asking Box for a machine…').waitFor()
  // The create call is still open here. The row shows up in the provider's list first, and the
  // dialog is expected to tell the box id from that.
  await provide({})
  await page.getByText('bx_aaaaaaaa is created. Waiting until it runs…').waitFor()
  await page.keyboard.press('Escape')
  await button('Box').click()
  // The dialog was closed and opened again, and the running creation must still block the button.
  expect(await button('Creating…').isDisabled()).toBe(true)
  await page.keyboard.press('Escape')
  // The answer arrives while the dialog is closed. The failure has to appear as an alert at once,
  // and again as a status line when the dialog is opened.
  await page.evaluate(() =>
    provider.answer({
      ok: false,
      code: 'io',
      message: 'no key today',
      recoveryBoxId: 'bx_aaaaaaaa',
      provisioningStage: 'prepare-ssh',
    }),
  )
  const failure = 'no key today. Box bx_aaaaaaaa exists; retry from stage prepare-ssh.'
  await page.getByRole('alert').getByText(failure).waitFor()
  await button('Box').click()
  await page.getByRole('status').getByText(failure).waitFor()
  // Neither the double click nor the drag that ended over the button may have led to another call.
  expect(await page.evaluate(() => provider.asked)).toEqual(['create'])
})

test('a machine that was woken up and cannot be reached is shown running', async () => {
  await provide({ state: 'stopped' })
  await button('Box').click()
  await button('Resume').click()
  // The list changes before the call fails, so the buttons must follow the machine's state and not
  // the failed answer: Stop is offered, not Resume.
  await provide({ state: 'running', ip: '127.0.0.1' })
  await page.evaluate(() => provider.answer({ ok: false, code: 'io', message: 'the line is dead' }))
  await page.getByText('the line is dead').waitFor()
  await button('Stop').waitFor()
  await button('Prepare SSH').waitFor()
})

test('a machine that its provider does not know any more is removed once the operator agrees', async () => {
  await provide({ state: 'unknown' })
  await page.evaluate(() => {
    // Empties the record, which still holds the calls of earlier tests.
    provider.asked = []
    bridge.boxRemove = async (_boxId, isSure) => {
      provider.asked.push(`remove${isSure ? ' surely' : ''}`)
      // The call without consent only brings the question back. The first round, answered with no,
      // records one remove; the second records remove and remove surely, hence three entries in
      // the end.
      if (!isSure) return { ok: false, question: 'Remove “rented”?' }
      provider.boxes = []
      return { ok: true }
    }
  })
  await button('Box').click()
  await page.evaluate(() => (globalThis.askUser = async () => false))
  await button('Remove').click()
  // Waits until the button can be pressed again, otherwise the second click could fall into the
  // first round.
  await button('Remove').and(page.locator(':enabled')).waitFor()
  await page.evaluate(() => (globalThis.askUser = async () => true))
  await button('Remove').click()
  await page.getByText('No Orlend-created Boxes').waitFor()
  expect(await page.evaluate(() => provider.asked)).toEqual(['remove', 'remove', 'remove surely'])
})

test('a key held down asks for one machine, however soon the answer is there', async () => {
  await page.evaluate(() => {
    provider.asked = []
    // Answers at once, so the button is soon enabled again between two key repeats and being
    // disabled cannot be what holds them back.
    bridge.boxCreate = async () => {
      provider.asked.push('create')
      return { ok: false, code: 'io', message: 'none left' }
    }
  })
  await button('Box').click()
  await button('New Box').and(page.locator(':enabled')).focus()
  for (let press = 0; press < 10; press++) {
    // Pressing down a key that was not let go is sent by Playwright as a repeat, the same as a key
    // held down.
    await page.keyboard.down('Enter')
    await button('New Box').and(page.locator(':enabled')).waitFor()
  }
  await page.keyboard.up('Enter')
  expect(await page.evaluate(() => provider.asked)).toEqual(['create'])
})

const protocol = { compatibility: 'compatible', negotiatedProtocol: 3, legacy: false } as const
// The expected text doubles as the name of the test. The rows include a latency of 0, which must
// still be shown, and an unreachable machine that also needs an update, where unreachable has to
// win.
test.each<[string, string, FleetProbe | undefined]>([
  ['link untested', 'dim', undefined],
  ['probing link…', 'cyan', { status: 'probing' }],
  ['reachable · 0 ms', 'green', { status: 'reachable', latencyMs: 0, protocol }],
  ['reachable', 'green', { status: 'reachable' }],
  ['not set up yet', 'amber', { status: 'reachable', next: 'configure' }],
  ['Orlend is not installed there', 'amber', { status: 'reachable', next: 'install' }],
  [
    'reachable · protocol 3 deprecated',
    'amber',
    { status: 'reachable', protocol: { ...protocol, compatibility: 'deprecated' } },
  ],
  [
    'reachable · protocol 3 legacy',
    'amber',
    { status: 'reachable', latencyMs: 4, protocol: { ...protocol, legacy: true } },
  ],
  [
    'reachable · update required',
    'amber',
    { status: 'reachable', protocol: { compatibility: 'update-required' } },
  ],
  ['unreachable', 'crimson', { status: 'unreachable', protocol: { compatibility: 'update-required' } }],
])('%s', (text, tone, probe) => {
  expect(reachabilityLine(probe)).toEqual({ text, tone })
})
