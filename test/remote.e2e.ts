/*
 * Covers what a Remote may do with canvases that belong to its Center. The first test needs no
 * Center: it writes the Remote's state straight into the database of a stopped installation, then
 * tries edit after edit. The second uses two real stations and follows a Remote from its start
 * without a line, through the first canvas and the pausing of the factory, to the loss of that
 * canvas.
 */
import { expect, test } from 'vitest'
import { revisionOf } from '../main/canvas/generations.ts'
import { compileStationPortfolioBody } from '../main/canvas/station-portfolio.ts'
import { canvas, queue } from '../shared/canvas/fixtures.ts'
import type { CanvasDoc } from '../shared/canvas/types.ts'
import type { FramletApi, OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { launch, type RunningApplication, startApplication } from './harness/application.ts'
import { becomeCenter, drag, rest, spotOf, writeAside } from './harness/canvas.ts'
import { startTwoStations } from './harness/second-station.ts'

declare const framlet: FramletApi
declare const orlend: OrlendRendererApi

const NOTE = {
  id: 'note',
  type: 'text',
  text: 'from the center',
  x: 0,
  y: 0,
  width: 200,
  height: 80,
} as const

/** Makes an installation a Remote, with what its Ruvoded Center would have sent. */
function enroll(app: RunningApplication, name: string, doc: CanvasDoc): void {
  // The installation must have run once, so that its tables exist, and be stopped again before
  // this writes to them.
  const db = app.openDatabase()
  const body = compileStationPortfolioBody(new Map([[name, doc]]), new Map())
  const sha = revisionOf(body)
  // Values go in by position, so they must match the table's columns in number and order: two
  // values give `VALUES (?,?)`.
  const insert = (table: string, ...values: (string | number)[]) =>
    db.prepare(`INSERT INTO ${table} VALUES (${values.map(() => '?').join()})`).run(...values)
  insert('station_known_installations', 'center', 'now')
  insert('station_configuration', 1, 'remote', 'box', 'box', 'center', 0, 'now')
  insert('station_projection_versions', '1', sha, '1', sha, body, 'now', 'now')
  // The head names the same generation and revision as the row before it; the revision is computed
  // from the very body stored there.
  insert('station_projection_head', 1, '1', sha)
  db.close()
}

test('a Remote shows its canvases, takes no edits, says who does, and can be quit', async () => {
  await using first = await startApplication()
  await first.stop()
  enroll(first, 'sent', { nodes: [NOTE], edges: [] })

  await using app = await startApplication({ home: first.home })
  const { page } = app
  const refusal = page.getByRole('alert').getByText("A Remote can't edit the canvas")
  const refused = async (act: () => Promise<unknown>) => {
    await act()
    await refusal.waitFor()
    await page.getByRole('button', { name: 'Dismiss warning' }).click()
    // The warning must be gone before the next attempt, or the old one would count as the new
    // refusal.
    await refusal.waitFor({ state: 'detached' })
  }
  const card = page.getByRole('group', { name: 'from the center' })
  await card.waitFor()
  await page.getByRole('status').getByText('read only').waitFor()
  await rest(page)

  const place = await spotOf(card)
  await refused(() => drag(page, place, { x: place.x + 90, y: place.y + 60 }))
  // The card may follow the pointer for a while, so its return to the old place is polled.
  await expect.poll(() => spotOf(card)).toEqual(place)
  await refused(async () => {
    await page.getByRole('button', { name: 'Add canvas item' }).click()
    await page.getByRole('button', { name: 'Add note' }).click()
  })
  await refused(() => page.getByRole('button', { name: 'Delete node' }).click())
  await refused(async () => {
    await card.dblclick()
    await page.getByRole('textbox', { name: 'Edit note' }).fill('mine')
    await page.keyboard.press('Control+Enter')
  })
  // The card is found by its text, so seeing it again means that `mine` was not kept.
  await card.waitFor()
  await refused(() => page.getByRole('button', { name: 'New canvas' }).click())
  // One node is left: the refused note was not added, and the refused deletion took nothing away.
  expect(await page.locator('.react-flow__node').count()).toBe(1)

  await app.closeWindow()
  expect(await app.exited).toEqual({ code: 0, signal: null })
})

test('a Remote with a window knows what it is, and opens the first canvas that arrives', async () => {
  await using stations = await startTwoStations()
  const { center, server } = stations
  await becomeCenter(center.page)
  await writeAside(center.page, canvas([NOTE, queue('q')]))
  const next = 'Add an agent, to work through the tasks.'
  await center.page.getByText(next).waitFor()
  await stations.configure()
  // The line is cut before the Remote starts again, so its window opens while it still waits for
  // the Center.
  server.line.cut()
  await stations.remote.exited
  await using remote = await startApplication({ home: stations.remote.home })
  const { page } = remote
  await page.getByRole('status').getByText('This machine is a Remote.').waitFor()
  expect(await page.getByRole('alert').count()).toBe(0)
  await page.getByRole('button', { name: 'Open fleet manager' }).click()
  const fleet = page.getByRole('dialog', { name: 'Fleet manager' })
  await fleet.getByText('waits for its Ruvoded Center').waitFor()
  await stations.mendLine()
  await fleet.getByText('connected with its Ruvoded Center').waitFor()
  expect(await fleet.getByRole('button', { name: 'Add host' }).count()).toBe(0)
  await page.keyboard.press('Escape')
  await page.getByRole('group', { name: 'from the center' }).waitFor()

  // It rests with its Ruvoded Center, and may hold back more.
  const button = (name: string) => page.getByRole('button', { name })
  // The pause of the Center still holds, so playing here is refused. Once the Center lifts it, the
  // warning must go without being dismissed, and the Remote can then pause and play by itself.
  await button('Play factory').click()
  const refusal = page.getByRole('alert').getByText('only it can play it again')
  await refusal.waitFor()
  await center.page.evaluate(() => orlend.factoryPauseSet('factory', { kind: 'canvas' }, false))
  await refusal.waitFor({ state: 'detached' })
  await button('Pause factory').click()
  await button('Play factory').click()
  await button('Pause factory').waitFor()
  // What is to be done on the canvas is not for whoever sits here.
  expect(await page.getByText(next).count()).toBe(0)
  const { services } = await page.evaluate(() => framlet.doctor())
  expect(services.find(({ id }) => id === 'remote-hosts')!.status).not.toBe('error')

  // Canvases go as they came, also after a link was followed.
  const link = launch({ home: remote.home, args: ['orlend://canvas/factory?node=note'] })
  await link.exited
  await page.locator('.react-flow__node.selected').waitFor()
  // The new canvas comes before the old one goes, so the Remote has one to turn to when the canvas
  // it shows is deleted.
  await center.page.evaluate(async () => {
    await orlend.createCanvas('second')
    await orlend.deleteCanvas('factory')
  })
  await expect.poll(() => button('Active canvas').textContent()).toBe('second')
  expect(await page.getByRole('alert').count()).toBe(0)
})
