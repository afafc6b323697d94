/*
 * Starts the application twice on the same home folder and works its station bar as a user would,
 * by keyboard and by pointer. The first run fills the bar with a long canvas name, a playing
 * factory and provider limits, and measures where its controls stand at two window sizes. It then
 * changes settings and polls until each change is stored. The second run reads the canvas, the
 * play state and the settings back from the window. The box helpers at the end are called again
 * and again until the layout has settled.
 */
import type { Page } from 'playwright-core'
import { expect, test, vi } from 'vitest'
import { overlaps } from '../renderer/app/document/placement.ts'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { HomeWithAgents } from './harness/agents.ts'
import { startApplication } from './harness/application.ts'
import { becomeCenter } from './harness/canvas.ts'

declare const orlend: OrlendRendererApi

/**
 * The canvas of this name stays active during both layout checks, so the bar has to hold the long
 * text while it is measured.
 */
const LONG_NAME = 'everything-that-has-to-be-done-before-the-summer-holidays-begin'
/**
 * The index counts from 0, so the three providers have used 30, 60 and 90 percent. The last of
 * these is the `90%` awaited in the Providers dialog.
 */
const usage = ['claude', 'codex', 'grok'].map((provider, index) => ({
  provider,
  usage: { primary: { usedPercent: 30 * (index + 1) }, updatedAt: 'then' },
}))

/**
 * Locators look their element up at each use, so these can be made before the dialog is open.
 * `section` and `field` search inside Settings only, `button` the whole page.
 */
const controls = (page: Page) => {
  const settings = page.getByRole('dialog', { name: 'Settings' })
  return {
    button: (name: string) => page.getByRole('button', { name, exact: true }),
    settings,
    section: (name: string) => settings.getByRole('navigation').getByRole('button', { name }),
    field: (name: string) => settings.getByLabel(name, { exact: true }),
  }
}

test('the bar is whole in a narrow window, and what it sets outlives the application', async () => {
  using home = new HomeWithAgents()
  // The script ends quietly for `--version` and prints the usage for any other call. The JSON
  // stands between single quotes of the shell, so the data must not contain one.
  home.replaceTool('codexbar', `[ "$1" = --version ] || echo '${JSON.stringify(usage)}'`)
  // The block bounds the life of the first application: it is disposed of at the closing brace,
  // while `home` stays for the second start.
  {
    await using app = await startApplication({ home: home.path })
    const { page } = app
    const { button, settings, section, field } = controls(page)
    // A failed read gives `false`, which matches none of the expected objects, so the polls below
    // simply try again.
    const stored = async () => {
      const answer = await page.evaluate(() => orlend.settingsGet())
      return answer.ok && answer.settings
    }
    await page.setViewportSize({ width: 960, height: 700 })
    await becomeCenter(page)
    await button('Play factory').waitFor()
    await page.evaluate(async () => {
      for (let i = 1; i <= 10; i++) await orlend.createCanvas(`canvas-${i}`)
    })
    await button('New canvas').click()
    await page.getByRole('textbox', { name: 'Canvas name' }).fill(LONG_NAME)
    await page.keyboard.press('Enter')
    await expect.poll(() => button('Active canvas').textContent()).toBe(LONG_NAME)
    await button('Active canvas').press('Enter')
    // Ten canvases made through the API, one made with the button and the one that was there
    // before: 10 + 1 + 1 = 12.
    await expect.poll(() => page.getByRole('option').count()).toBe(12)
    await page.keyboard.press('Escape')

    await button('Play factory').press('Enter')
    // The exact match keeps this button apart from `Play factory`, whose name also contains the
    // word.
    await button('play').press('Enter')
    await button('Pause factory').waitFor()
    await button('Provider limits').waitFor()
    await vi.waitFor(() => expectWhole(page), 60_000)
    // As a page looks that is zoomed in.
    await page.setViewportSize({ width: 660, height: 450 })
    // At this size the controls may wrap into several rows, which `expectWhole` would refuse. Only
    // overlaps and the right edge are checked here.
    await vi.waitFor(() => expectApart(page), 60_000)
    await page.setViewportSize({ width: 960, height: 700 })

    await button('Provider limits').press('Enter')
    await page.getByRole('dialog', { name: 'Providers' }).getByText('90%').waitFor()
    await page.keyboard.press('Escape')

    await button('Open settings').press('Enter')
    await field('Density').press('Enter')
    await page.getByRole('option', { name: 'compact' }).click()
    await expect.poll(stored).toMatchObject({ appearance: { density: 'compact' } })
    await section('Kernel').press('Enter')
    // One above the upper end of the range, so the message has to appear. The 40 typed afterwards
    // lies inside the range and is what gets stored.
    await field('Pulse log retention').fill('501')
    await settings
      .getByRole('region', { name: 'Kernel' })
      .getByText('Expected a value between 5 and 500', { exact: true })
      .waitFor()
    // Selects the old digits, so that the new ones replace 501 instead of being added to it.
    await field('Pulse log retention').press('ControlOrMeta+a')
    await page.keyboard.type('40')
    await expect.poll(stored).toMatchObject({ kernel: { pulseLogRetention: 40 } })
    await section('Audio').click()
    // End takes the slider to its maximum. The field shows this as 100 and the settings store it
    // as 1, which is why the two checks of the volume differ.
    await field('Master volume').press('End')
    await expect.poll(stored).toMatchObject({ audio: { masterVolume: 1 } })
    await section('Advanced').click()
    await settings.getByText('systemd user', { exact: true }).waitFor()
    await section('Hosts').click()
    await settings.getByText('Add remote host', { exact: true }).waitFor()
    await page.keyboard.press('Escape')
    await settings.waitFor({ state: 'detached' })
  }

  await using app = await startApplication({ home: home.path })
  const { button, section, field } = controls(app.page)
  await button('Active canvas').click()
  await app.page.getByRole('option', { name: LONG_NAME }).click()
  // This button is only there to be clicked if the factory still plays after the restart. Pausing
  // and playing once more shows that the control still works too.
  await button('Pause factory').click()
  await button('Play factory').click()
  await button('Pause factory').waitFor()

  await button('Open settings').click()
  await expect.poll(() => field('Density').textContent()).toBe('compact')
  await section('Kernel').click()
  expect(await field('Pulse log retention').inputValue()).toBe('40')
  await section('Audio').click()
  expect(await field('Master volume').inputValue()).toBe('100')
})

/** All at the same moment. */
async function boxesOfBar(page: Page) {
  const boxes = await page
    .getByRole('banner')
    .locator('button, input, [role=status]')
    .evaluateAll((controls) =>
      controls.map((control) => {
        // Copied into a plain object because a DOMRect has these as inherited getters, not as
        // properties of its own that would travel out of the page.
        const { x, y, width, height } = control.getBoundingClientRect()
        return { x, y, width, height }
      }),
    )
  // Controls that are not displayed measure zero and would all seem to lie in the same corner.
  return boxes.filter(({ width }) => width > 0)
}

/** In as many rows as it takes. */
async function expectApart(page: Page): Promise<void> {
  const boxes = await boxesOfBar(page)
  for (const [index, box] of boxes.entries()) {
    expect(box.x + box.width).toBeLessThanOrEqual(page.viewportSize()!.width)
    // Each box is compared with the later ones only, so every pair is looked at once and no box
    // meets itself.
    expect(boxes.slice(index + 1).filter((other) => overlaps(box, other))).toEqual([])
  }
}

/** Every control of the bar stands in the window, and none lies on another. */
async function expectWhole(page: Page): Promise<void> {
  const seen = (await boxesOfBar(page)).toSorted((a, b) => a.x - b.x)
  // With few or no controls on the page yet, the comparisons below would pass without proving
  // anything.
  expect(seen.length).toBeGreaterThanOrEqual(10)
  const ends = seen.map(({ x, width }) => x + width)
  // `slice(1)` shifts the index by one, so `ends[index]` belongs to the left neighbour. With a box
  // at 10 that is 30 wide, the next may start at 40 or later, but not at 38.
  seen.slice(1).forEach(({ x }, index) => expect(x).toBeGreaterThanOrEqual(ends[index]!))
  expect(ends.at(-1)).toBeLessThanOrEqual(page.viewportSize()!.width)
}
