import { copyFileSync, mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { canvas, note } from '../shared/canvas/fixtures.ts'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import type { RunningApplication } from './harness/application.ts'
import { becomeCenter, writeAside } from './harness/canvas.ts'
import { startTwoStations } from './harness/second-station.ts'

declare const orlend: OrlendRendererApi

const far = note('far', { entity: { kind: 'task' }, host: 'box' })

const stateOf = (home: string) => join(home, '.orlend/state')

/** Answers a way back to how everything is now. The application must not run then. */
function backupOf(app: RunningApplication) {
  const copy = join(mkdtempSync('/tmp/ob-'), 'orlend.db')
  const db = app.openDatabase()
  db.exec(`VACUUM INTO '${copy}'`)
  db.close()
  return () => {
    for (const file of ['orlend.db-wal', 'orlend.db-shm'])
      rmSync(join(stateOf(app.home), file), { force: true })
    copyFileSync(copy, join(stateOf(app.home), 'orlend.db'))
  }
}

const textsIn = async (app: RunningApplication) =>
  (await app.canvas()).nodes
    .flatMap(({ devev }) => devev?.tasks?.items ?? [])
    .map(
      ({ history, state }) =>
        `${history[0]!.parts.map((part) => part.kind === 'text' && part.text)} ${state}`,
    )
    .toSorted()

test('two machines live through backups, a new disk and a removal', async () => {
  await using stations = await startTwoStations()
  const page = () => stations.center.page
  await becomeCenter(page())
  await stations.enrol()
  await writeAside(page(), canvas([far]))
  const order = (...texts: string[]) =>
    page().evaluate(async (texts) => {
      for (const text of texts) {
        const created = await orlend.workTaskCreate('factory', 'far', text)
        if (!created.ok) throw new Error(created.message)
      }
    }, texts)
  const probe = () => page().evaluate(() => orlend.hostsTest('box'))
  const arrive = async (...texts: string[]) => {
    const all = texts.map((text) => `${text} submitted`).toSorted()
    await expect.poll(() => textsIn(stations.remote).catch(() => [])).toEqual(all)
    await expect.poll(() => textsIn(stations.center)).toEqual(all)
  }

  await order('monday')
  await arrive('monday')
  const [centerOfMonday, remoteOfMonday] = [backupOf(stations.center), backupOf(stations.remote)]
  await order('tuesday')
  await writeAside(page(), canvas([far, note('new')]))
  await arrive('monday', 'tuesday')

  // This machine, from yesterday's backup.
  await stations.restartCenter(centerOfMonday)
  await order('wednesday')
  await arrive('monday', 'tuesday', 'wednesday')
  await expect.poll(async () => (await stations.remote.canvas()).nodes.map(({ id }) => id)).toEqual(['far'])

  // The other one, which cannot go on like that, and says what to do.
  stations.remote.process.kill('SIGTERM')
  await stations.restartRemote(remoteOfMonday)
  await expect.poll(async () => (await probe()).detail).toContain('move the folder ~/.orlend/state away')
  stations.remote.process.kill('SIGTERM')
  await stations.restartRemote(() => rmSync(stateOf(stations.remote.home), { recursive: true }))

  // To take it up anew gives up what was open there.
  await expect.poll(async () => (await probe()).detail).toContain('set up anew')
  const asked = await page().evaluate(() => orlend.hostsConfigureRemote('box'))
  expect(asked).toMatchObject({ ok: false, question: expect.stringContaining('set up anew') })
  expect(await page().evaluate(() => orlend.hostsConfigureRemote('box', true))).toMatchObject({
    ok: true,
    hostId: 'box-2',
  })
  await stations.restartRemote()
  await order('thursday')
  const all = ['monday canceled', 'thursday submitted', 'tuesday canceled', 'wednesday canceled']
  await expect.poll(() => textsIn(stations.center)).toEqual(all)
  await expect.poll(() => textsIn(stations.remote).catch(() => [])).toEqual(['thursday submitted'])

  // Removed while it is away, it comes back as it was.
  stations.server.line.cut()
  const question = () => page().evaluate(() => orlend.hostsRemovalQuestion('box-2'))
  await expect.poll(question).toContain('cannot be reached')
  const box = await page().evaluate(async () => {
    const listed = await orlend.hostsList()
    return listed.ok && listed.hosts.find(({ id }) => id === 'box-2')
  })
  expect(await page().evaluate(() => orlend.hostsRemove('box-2'))).toMatchObject({ ok: true })
  stations.server.line.mend()
  await page().evaluate((one) => orlend.hostsUpsert(one as never), { ...box, id: 'again' })
  expect(await page().evaluate(() => orlend.hostsConfigureRemote('again'))).toMatchObject({
    ok: true,
    hostId: 'box-2',
  })
  await order('friday')
  await expect.poll(() => textsIn(stations.remote)).toEqual(['friday submitted', 'thursday submitted'])
})
