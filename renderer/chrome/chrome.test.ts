/*
 * Drives one page in a real browser through Playwright and checks the play switch, the help and
 * the settings against a fake station that lives in that page. The tests share the page, so they
 * depend on their order: the factory left playing by one is paused by the next, the node selected
 * for the help is still expected in the settings, and the settings dialog stays open until the
 * last test closes it. Bridge methods that a test wraps or replaces stay so for the tests after
 * it.
 */
import type { Page } from 'playwright-core'
import { afterEach, describe, expect, test } from 'vitest'
import { findBrowser } from '../../platform/browser/find-browser.ts'
import type { PageBridge } from '../app/bridge.ts'
import type { PageState } from '../app/state.ts'
import type { FakeStation } from '../dev/fake-bridge.ts'
import { openDevPage } from '../dev/open-page.ts'
import { forAllTests } from '../../test/harness/for-all-tests.ts'

/**
 * These names exist only in the page: functions given to page.evaluate run there and may use them,
 * while the test process has no such values.
 */
declare const station: FakeStation
declare const bridge: PageBridge
declare const state$: { getState(): PageState; setState(state: Partial<PageState>): void }

let page: Page
let errors: string[]
let close: () => Promise<void>

forAllTests(async (things) => {
  ;({ page, errors, close } = await openDevPage({ name: 'shell', executablePath: findBrowser() }))
  things.defer(close)
  await button('Play factory').waitFor()
})
afterEach(async () => {
  await page.evaluate(() => station.failures.clear())
  // The list is not emptied here, so one page error also fails the tests that follow.
  expect(errors).toEqual([])
})

/**
 * Without exact, a name matches as a part and in either case, so “play” in the dialog would also
 * match “Play factory”.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const dialog = (name: string | RegExp) => page.getByRole('dialog', { name })
/**
 * Reads the aria-label attribute, not the computed name: a button named only by its text would
 * give null.
 */
const focused = () => page.evaluate(() => document.activeElement?.ariaLabel)
/**
 * Undefined means that the station has no pause record for the factory, which differs from a
 * recorded false.
 */
const isPlaying = () => page.evaluate(() => station.pauses.get('factory')?.playing)
/**
 * The function runs in the page and can't see the variables here, so both strings go in as its one
 * argument. The void keeps the Map that set returns from being sent back.
 */
const fail = (call: string, message: string) =>
  page.evaluate(([name, text]) => void station.failures.set(name!, text!), [call, message])
const select = (id: string) => page.evaluate((selectedNodeId) => state$.setState({ selectedNodeId }), id)
const selected = () => page.evaluate(() => state$.getState().selectedNodeId)

describe('the play switch', () => {
  const question = () => dialog('Play the factory on “factory”?')

  test('asks before the first play and never again', async () => {
    await page.evaluate(() => {
      const { factoryPauseSet } = bridge
      // The slow answer gives the switch a time of waiting that the test can meet. The original is
      // taken out first, or the wrapper would call itself.
      bridge.factoryPauseSet = async (...args) => {
        await new Promise((resolve) => setTimeout(resolve, 100))
        return factoryPauseSet!(...args)
      }
    })
    await button('Play factory').click()
    expect(await question().getByRole('listitem').count()).toBe(4)
    await page.keyboard.press('Escape')
    expect(await question().count()).toBe(0)
    expect(await isPlaying()).toBeUndefined()

    // Escape did not count as a yes, so the question comes a second time. After “play”, Enter in
    // the loop pauses the factory and then plays it again, with no dialog between.
    await button('Play factory').press('Enter')
    await button('play').press('Enter')
    // It waits for an answer each time, and has the focus again after that.
    for (const name of ['Pause factory', 'Play factory']) {
      await expect.poll(focused).toBe(name)
      await page.keyboard.press('Enter')
    }
    await button('Pause factory').waitFor()
    expect(await isPlaying()).toBe(true)
  })

  test('keeps its state when a change is refused, and says why', async () => {
    const reason = 'no space left for the state database; make room on its disk: /orlend.db'
    await fail('factoryPauseSet', `pause not saved (${reason}) — nothing changed`)
    await button('Pause factory').click()
    const refusal = page.getByRole('alert')
    // These words are not in the message set above, so the page has to put the reason in its own.
    expect(await refusal.textContent()).toContain('The disk is full')
    expect(await button('Pause factory').count()).toBe(1)
    await page.evaluate(() => station.failures.clear())
    await button('Pause factory').click()
    await button('Play factory').waitFor()
    expect(await refusal.count()).toBe(0)
  })
})

test('Escape closes the help and leaves the selection', async () => {
  await select('a')
  await button('Open interaction help').click()
  await page.keyboard.press('Escape')
  expect(await dialog('Interaction help').count()).toBe(0)
  expect(await selected()).toBe('a')
})

describe('the settings', () => {
  const settings = () => dialog('Settings')
  // Looking only in the navigation keeps “Audio” from also matching the button “Reset Audio”.
  const section = (name: string) => settings().getByRole('navigation').getByRole('button', { name })
  const stored = () => page.evaluate(() => station.settings)
  const retention = () => settings().getByRole('spinbutton', { name: 'Pulse log retention' })

  test('open where they were left, and Escape closes nothing else', async () => {
    await button('Open settings').click()
    await settings().getByRole('heading', { name: 'Appearance' }).waitFor()
    await section('Canvas').press('Enter')
    await settings().getByRole('textbox', { name: 'Default canvas' }).focus()
    await page.keyboard.press('Escape')
    expect(await settings().count()).toBe(0)
    expect(await selected()).toBe('a')

    await button('Open settings').press('Enter')
    await settings().getByRole('heading', { name: 'Canvas' }).waitFor()
    await section('Kernel').click()
    await page.keyboard.press('/')
    expect(await settings().evaluate((panel) => panel.contains(document.activeElement))).toBe(true)
  })

  test('lose no letter while the station is slow', async () => {
    await section('Canvas').click()
    await page.evaluate(() => {
      const { settingsPatch } = bridge
      // The letters of “research” are typed without a pause, so more of them come while a patch
      // still waits its 40 ms. The answer to an earlier patch must not put back a shorter text.
      bridge.settingsPatch = async (patch) => {
        await new Promise((resolve) => setTimeout(resolve, 40))
        return settingsPatch!(patch)
      }
    })
    await settings().getByRole('textbox', { name: 'Default canvas' }).pressSequentially('research')
    await settings().getByRole('status').getByText('stored').waitFor()
    expect((await stored()).canvas.defaultCanvas).toBe('research')
  })

  test('say beside the field why a value is refused, and nothing moves', async () => {
    await section('Kernel').click()
    const next = settings().getByText('Verbose debug', { exact: true })
    // The place of this neighbour is compared after the refusal, to show that the message pushes
    // nothing aside.
    const before = await next.boundingBox()
    await fail('settingsPatch', 'settings patch invalid: Expected a value between 5 and 500\n  at ["kernel"]')
    await retention().fill('3')
    const row = settings()
      .locator('label')
      .filter({ has: page.getByRole('spinbutton') })
    // Only the middle of the message is shown: the prefix “settings patch invalid:” and the second
    // line with the path are cut off.
    await row.getByText('Expected a value between 5 and 500', { exact: true }).waitFor()
    expect(await next.boundingBox()).toEqual(before)
    // The refused 3 gives way to 20 some time after the answer, so the value is polled.
    await expect.poll(() => retention().inputValue()).toBe('20')

    await page.evaluate(() => station.failures.clear())
    await retention().fill('40')
    await row.getByText('stored').waitFor()
    expect(await settings().getByRole('alert').count()).toBe(0)
    expect((await stored()).kernel.pulseLogRetention).toBe(40)
  })

  test('return a section to its defaults', async () => {
    await section('Audio').click()
    await settings().getByRole('checkbox', { name: 'Mute all alerts' }).click()
    await expect.poll(() => settings().getByRole('slider', { disabled: true }).count()).toBe(6)
    await settings().getByRole('button', { name: 'Reset Audio' }).click()
    await expect.poll(() => settings().getByRole('slider', { disabled: true }).count()).toBe(0)

    await section('Machine').click()
    await settings().getByRole('button', { name: 'Reset Machine' }).click()
    await settings().getByRole('alert').getByText("role can't be changed from Settings").waitFor()
  })

  test('wipe a browser profile only when its exact name was typed', async () => {
    await page.evaluate(() => {
      // The answers are given in this order, one for each wipe: the first is cancelled, the second
      // succeeds. A third call would find none.
      const wipes = [
        { ok: false, code: 'cancelled', message: 'browser profile wipe cancelled' },
        { ok: true, data: { profileId: 'work', status: 'restart_required', recovery: 'pending_restart' } },
      ] as const
      let asked = 0
      bridge.browserProfiles = async () => ({
        ok: true,
        data: [{ id: 'home', default: true }, { id: 'work' }],
      })
      bridge.browserWipeProfile = async () => wipes[asked++]!
    })
    await section('Browser').click()
    await settings().getByRole('button', { name: 'wipe…' }).nth(1).click()
    const confirm = settings().getByRole('group', { name: 'Confirm wipe work' })
    const typed = confirm.getByRole('textbox')
    const wipe = confirm.getByRole('button', { name: 'Wipe profile' })
    // Neither the capital nor the trailing space is forgiven: the text must not be folded or
    // trimmed before it is compared.
    for (const text of ['Work', 'work ']) {
      await typed.fill(text)
      expect(await wipe.isDisabled()).toBe(true)
    }
    await typed.fill('work')
    await wipe.click()
    await settings().getByRole('alert').getByText('browser profile wipe cancelled').waitFor()
    expect(await typed.inputValue()).toBe('work')
    await wipe.click()
    await settings().getByText('Profile work is isolated. Restart Orlend to finish disk removal.').waitFor()
    expect(await confirm.count()).toBe(0)
  })

  test('add a machine and keep its draft until it is stored', async () => {
    await section('Hosts').click()
    const add = settings().getByRole('group', { name: 'Add remote host' })
    await add.getByRole('textbox', { name: 'Host id' }).fill('studio')
    await add.getByText('Browser', { exact: true }).click()
    await page.keyboard.press('Enter')
    await add.getByRole('button', { name: 'Add host' }).click()
    await settings().getByRole('alert').getByText('SSH endpoint are required').waitFor()
    // Whoever looks something up elsewhere finds it again.
    await section('Canvas').click()
    await section('Hosts').click()
    expect(await add.getByRole('textbox', { name: 'Host id' }).inputValue()).toBe('studio')

    await add.getByRole('textbox', { name: 'SSH endpoint' }).fill('ada@studio')
    await page.keyboard.press('Enter')
    await settings().getByText('Added studio.').waitFor()
    await settings().getByText('ada@studio · terminal, browser, hermes').waitFor()
    // The draft is emptied only now that the host is stored; the refusal and the change of section
    // before left it alone.
    expect(await add.getByRole('textbox', { name: 'Host id' }).inputValue()).toBe('')
  })

  test('deploy to a machine, where an administrator has to agree', async () => {
    await page.evaluate(() => {
      const request = {
        kind: 'linux-administrator-password',
        hostId: 'studio',
        endpoint: 'ada@studio',
        version: '2.0.0',
        manifestSha256: 'a1',
        debSha256: 'b2',
        inventorySha256: 'c3',
      } as const
      bridge.hostsDeployCapabilities = async () => ({
        ok: true,
        stationRole: 'command-center',
        release: { managedRemoteDeploy: true, darwinRemoteDeploy: false },
        operator: { remoteManagedInstalls: true },
        effective: { deployRemote: true },
        detail: {},
      })
      // The first call carries no authorization, so it is refused with the request that the dialog
      // needs. The second brings the password and the same request, with “b2” in it, and succeeds.
      bridge.hostsDeployRemote = async ({ authorization }) =>
        authorization?.password === 'open sesame' && authorization.request.debSha256 === 'b2'
          ? { ok: true, detail: '' }
          : { ok: false, detail: '', authorizationRequest: request }
    })
    // Hosts was left open by the test before. Going away and back opens it after the bridge
    // methods were replaced.
    await section('Canvas').click()
    await section('Hosts').click()
    await settings().getByRole('button', { name: 'Deploy Orlend Remote' }).click()
    await dialog('Fresh administrator authorization').getByText('2.0.0').waitFor()
    // Nothing is clicked first, so the dialog itself has to put the focus in its password field.
    await page.keyboard.type('open sesame')
    await page.keyboard.press('Enter')
    await settings().getByText('studio: Remote deployed').waitFor()
    expect(await dialog('Fresh administrator authorization').count()).toBe(0)
    await page.keyboard.press('Escape')
  })
})
