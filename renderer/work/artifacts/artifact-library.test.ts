/*
 * Opens the dev page "work" in a browser and walks through its artifact library by role and
 * visible text. All steps share one page and one panel, so their order matters: the row clicked
 * last decides what the panel shows and what Save downloads. Request addresses and page errors
 * gather from the start and are checked at the end, when each artifact the test clicks has been
 * shown.
 */
import { readFile } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { findBrowser } from '../../../platform/browser/find-browser.ts'
import { openDevPage } from '../../dev/open-page.ts'

declare const openWorkDetail: (nodeId: string) => void

test('what agents hand in is shown, saved and never run', async () => {
  const { page, errors, close } = await openDevPage({ name: 'work', executablePath: findBrowser() })
  const asked: string[] = []
  page.on('request', (request) => void asked.push(request.url()))
  try {
    await page.locator('[data-id=artifacts]').waitFor()
    await page.evaluate(() => openWorkDetail('artifacts'))
    const rows = page.getByRole('region', { name: 'Published' }).getByRole('button')
    await expect
      .poll(() => rows.locator('strong').allTextContents())
      .toEqual(['Why totals drift', 'Basket page', 'Sketches', '01K7C3', 'totals.csv'])
    const first = await rows.first().textContent()
    expect(first).toMatch(/2025.* · Task #01K5A7 · factory\/tasks · 1 part/)
    const card = page.locator('[data-id=artifacts]').getByRole('listitem')
    expect(await card.first().textContent()).toMatch(/2025.* · Why totals drift$/)
    const panel = page.getByRole('complementary')
    expect(await panel.locator('dl').textContent()).toBe('commit4f2a91ctests212flags["slow"]')

    // The wait begins before the click, since a download that started earlier would be missed.
    const saveText = page.waitForEvent('download')
    await panel.getByRole('button', { name: 'Save' }).click()
    const text = await saveText
    expect(text.suggestedFilename()).toBe('Why totals drift.txt')
    expect(await readFile(await text.path(), 'utf8')).toMatch(/^Rounding .* 1077\.$/s)

    await rows.nth(1).click()
    // Of the addresses handed in, the web one becomes a link, while the javascript one appears as
    // mere text.
    expect(await panel.getByRole('link').allTextContents()).toEqual(['https://example.com/pull/12'])
    expect(await panel.textContent()).toContain('javascript:document.title="hurt"')
    expect(await panel.getByRole('img', { name: 'Basket page-1' }).count()).toBe(1)
    expect(await panel.textContent()).toContain('application/zip3 bytes')
    const save = async () => {
      const saved = page.waitForEvent('download')
      await panel.getByRole('button', { name: 'Save' }).click()
      return saved
    }
    const download = await save()
    expect(download.suggestedFilename()).toMatch(/^Basket page-2/)
    expect([...(await readFile(await download.path()))]).toEqual([0, 1, 2])
    await rows.last().click()
    // Saving before the panel has changed would download from the artifact shown before.
    await panel.getByText('Binary data').waitFor()
    expect((await save()).suggestedFilename()).toBe('totals.csv')

    await rows.nth(2).click()
    expect(await panel.textContent()).toContain('image/svg+xml')
    // Polled, because a picture is known to be broken only after the browser has tried to load it.
    await expect.poll(() => panel.getByText('This picture cannot be shown.').count()).toBe(2)
    await panel.getByRole('img', { name: 'Sketches-3' }).waitFor()
    // A name given as a string matches any part of a label, so "Sketches" would also count
    // "Sketches-1" or "Sketches-2"; a single hit means that just the third picture is left.
    expect(await panel.getByRole('img', { name: 'Sketches' }).count()).toBe(1)
    expect(asked.filter((url) => /127\.0\.0\.1|example\.com/.test(url))).toEqual([])
    expect(errors).toEqual([])
  } finally {
    await close()
  }
})
