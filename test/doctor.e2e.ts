/*
 * Checks what the application says about its own health, once through the page's `doctor` call and
 * once through the settings. The first test sets up a center with several things amiss and a
 * second station, compares the findings, then stops the remote process to see how silence is
 * reported. The second holds a lock on the database and expects advice in the row it concerns,
 * while another row still works.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { FramletApi } from '../shared/ipc/page-api.ts'
import { startApplication } from './harness/application.ts'
import { becomeCenter } from './harness/canvas.ts'
import { startTwoStations } from './harness/second-station.ts'

declare const framlet: FramletApi

test('the doctor names what is missing, what did not start, and who does not answer', async () => {
  const home = mkdtempSync('/tmp/or-')
  onTestFinished(() => rmSync(home, { recursive: true, force: true }))
  // Other machines cannot reach the terminals when this is no folder, and the application runs on.
  mkdirSync(join(home, '.orlend'))
  writeFileSync(join(home, '.orlend', 'term'), '')
  // The short PATH keeps tools installed elsewhere out of reach, which leads to the ENOENT
  // expected for codex below.
  await using stations = await startTwoStations({ center: { home, env: { PATH: '/usr/bin:/bin' } } })
  const { page } = stations.center
  await becomeCenter(page)
  await stations.enrol()

  const examine = async () => {
    const { services, recommendations } = await page.evaluate(() => framlet.doctor())
    // Rows are keyed by their id, so the expectations do not depend on the order in which the
    // services come.
    return { rows: Object.fromEntries(services.map((row) => [row.id, row])), recommendations }
  }
  await expect.poll(async () => (await examine()).rows.station!.detail).toContain('Station API ready')
  // On a busy machine a check may run out of time for once.
  let found = await examine()
  await expect
    .poll(async () => (found = await examine()).rows)
    .toMatchObject({
      canvases: { status: 'ok' },
      codex: { status: 'warning', detail: 'spawn codex ENOENT' },
      terminal: { status: 'warning', detail: expect.stringContaining('control socket is missing') },
      'remote-hosts': { detail: expect.stringMatching(/missing herdr on PATH.*Station API ready/) },
    })
  // `found` is replaced at every poll, so it now holds the very examination that matched, with
  // recommendations from the same moment.
  const { rows, recommendations } = found
  using database = stations.center.openDatabase()
  const facts = database.prepare('SELECT record_json FROM station_status_facts WHERE kind = ?')
  expect(facts.get('kernel')).toMatchObject({ record_json: expect.stringContaining('armedRegionCount') })
  expect(recommendations).toContain('Codex CLI: spawn codex ENOENT')

  // It hangs. All rows find that out side by side, in 25 seconds at most.
  stations.remote.process.kill('SIGSTOP')
  const start = performance.now()
  // `finally` wakes the station even when the examination fails. A stopped process handles no
  // ordinary request to end until it is continued, which would hold up the disposal of `stations`.
  const silent = await examine().finally(() => stations.remote.process.kill('SIGCONT'))
  // Leaves 8 seconds above the 25 for a slow machine. Two full waits one after the other would
  // take 50 and fail here.
  expect(performance.now() - start).toBeLessThan(33_000)
  expect(silent.rows).toMatchObject({
    codex: rows.codex,
    terminal: rows.terminal,
    'remote-hosts': { status: 'error', detail: expect.stringContaining('did not complete') },
    station: { status: 'error', detail: expect.stringContaining('fleet-blind: Station did not complete') },
  })
})

test('the operator checks his machine, and learns that another program has locked the database', async () => {
  await using app = await startApplication()
  const { page } = app
  await becomeCenter(page)
  await page.getByRole('button', { name: 'Open settings' }).press('Enter')
  await page.getByRole('button', { name: /^Machine/ }).press('Enter')
  const check = page.getByRole('button', { name: 'Check this machine' })
  const row = (name: string) =>
    page.getByRole('listitem').filter({ has: page.getByText(name, { exact: true }) })
  await check.press('Enter')
  await row('Canvases').getByText('works').waitFor()

  using database = app.openDatabase()
  // Takes SQLite's write lock at once, without waiting for a first write. Nothing commits, so the
  // lock lasts until the handle is closed at the end of the test.
  database.exec('BEGIN IMMEDIATE')
  await check.press('Enter')
  await row('Canvases').getByText('Close the program that has the database open.').waitFor()
  await row('Terminals').getByText('works').waitFor()
})
