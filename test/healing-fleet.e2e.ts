/*
 * Runs a center and a second station that is reached over SSH, and checks that the two agree again
 * after a database was put back, a state folder was emptied, or the machine was removed or
 * doubled. In these tests the center is made and the station enrolled before a canvas is written,
 * since the cards name their host by the id `box`. Work is created through the page of the center
 * and read back from the canvases on both sides. Delivery takes its time, so most results are
 * polled for. A result that is read just once must hold as soon as the call before it has
 * answered.
 */
import { appendFileSync, copyFileSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { agent, canvas, edge, inbox, note, queue } from '../shared/canvas/fixtures.ts'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { HomeWithAgents } from './harness/agents.ts'
import { startApplication } from './harness/application.ts'
import type { RunningApplication } from './harness/application.ts'
import { becomeCenter, writeAside } from './harness/canvas.ts'
import { startRemote, startTwoStations } from './harness/second-station.ts'
import { startSshServer } from './harness/ssh-server.ts'
import type { SshServer } from './harness/ssh-server.ts'

/**
 * Exists in the page only, so it may be used just inside functions given to `evaluate`. Such a
 * function runs in the page and sees no variable from here unless it is passed as an argument.
 */
declare const orlend: OrlendRendererApi

const far = note('far', { entity: { kind: 'task' }, host: 'box' })

const stateOf = (home: string) => join(home, '.orlend/state')

/** Answers a way back to how everything is now. The application must not run then. */
function backupOf(app: RunningApplication) {
  // A new folder for each backup, because VACUUM INTO refuses a target that already has content.
  const copy = join(mkdtempSync('/tmp/ob-'), 'orlend.db')
  const db = app.openDatabase()
  // Writes one consistent file that includes what is still in the write-ahead log, so the copy
  // needs no side files and can be taken while the application runs.
  db.exec(`VACUUM INTO '${copy}'`)
  db.close()
  // Without an argument the database goes back to where it came from. With another home it makes
  // that machine a double of this one.
  return (home = app.home) => {
    // These files belong to the database that is being replaced. If they stayed, SQLite could
    // apply the old log to the restored file. They may be missing, hence `force`.
    for (const file of ['orlend.db-wal', 'orlend.db-shm']) rmSync(join(stateOf(home), file), { force: true })
    copyFileSync(copy, join(stateOf(home), 'orlend.db'))
  }
}

/**
 * Makes a line such as "monday submitted" of each task, from the first entry of its history and
 * its present state. The lines are sorted, so expected lists must be in alphabetical order, not in
 * order of creation.
 */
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
  // A function, because the center is restarted below and a page kept from before would belong to
  // the application that has ended.
  const page = () => stations.center.page
  await becomeCenter(page())
  await stations.enrol()
  await writeAside(page(), canvas([far]))
  // Creates the tasks one after the other. A refusal is thrown in the page and fails the test
  // here, not later as a poll that runs out.
  const order = (...texts: string[]) =>
    page().evaluate(async (texts) => {
      for (const text of texts) {
        const created = await orlend.workTaskCreate('factory', 'far', text)
        if (!created.ok) throw new Error(created.message)
      }
    }, texts)
  const probe = () => page().evaluate(() => orlend.hostsTest('box'))
  // Takes all tasks that should exist, not just the new ones: the lists are compared as a whole,
  // so a lost or doubled task fails too. While the remote cannot be read it counts as empty, and
  // the poll goes on.
  const arrive = async (...texts: string[]) => {
    const all = texts.map((text) => `${text} submitted`).toSorted()
    await expect.poll(() => textsIn(stations.remote).catch(() => [])).toEqual(all)
    await expect.poll(() => textsIn(stations.center)).toEqual(all)
  }

  await order('monday')
  await arrive('monday')
  // Both backups know monday and the card `far`, and nothing of what follows. They are taken after
  // monday has arrived on both sides, so they agree with each other.
  const [centerOfMonday, remoteOfMonday] = [backupOf(stations.center), backupOf(stations.remote)]
  await order('tuesday')
  await writeAside(page(), canvas([far, note('new')]))
  await arrive('monday', 'tuesday')

  // This machine, from yesterday's backup.
  await stations.restartCenter(centerOfMonday)
  await order('wednesday')
  // Tuesday is not in the backup of the center, so it can only have come back from the other
  // machine.
  await arrive('monday', 'tuesday', 'wednesday')
  // The canvas goes the other way: the restored center does not know the card `new`, so it has to
  // disappear from the remote as well.
  await expect.poll(async () => (await stations.remote.canvas()).nodes.map(({ id }) => id)).toEqual(['far'])

  // The other one, which cannot go on like that, and says what to do.
  stations.remote.process.kill('SIGTERM')
  await stations.restartRemote(remoteOfMonday)
  await expect.poll(async () => (await probe()).detail).toContain('move the folder ~/.orlend/state away')
  const links = await page().evaluate(() => orlend.machineLinks())
  expect(links).toMatchObject([{ state: 'away', away: { isUnusable: true } }])
  stations.remote.process.kill('SIGTERM')
  // Does what the message asked for. The database goes with the folder, so the machine starts
  // without any memory of its enrolment.
  await stations.restartRemote(() => rmSync(stateOf(stations.remote.home), { recursive: true }))

  // To take it up anew gives up what was open there.
  await expect.poll(async () => (await probe()).detail).toContain('set up anew')
  // Without the second argument the call only answers with a question. The same call with `true`
  // goes through, and the machine gets a new id, `box-2`.
  const asked = await page().evaluate(() => orlend.hostsConfigureRemote('box'))
  expect(asked).toMatchObject({ ok: false, question: expect.stringContaining('set up anew') })
  expect(await page().evaluate(() => orlend.hostsConfigureRemote('box', true))).toMatchObject({
    ok: true,
    hostId: 'box-2',
  })
  await stations.restartRemote()
  // The card `far` was written for `box` and is not written again, so thursday arrives only if the
  // card follows the machine to its new id.
  await order('thursday')
  // The three tasks that were open before the new start end as canceled on the center. The remote
  // began with an empty database and knows thursday alone.
  const all = ['monday canceled', 'thursday submitted', 'tuesday canceled', 'wednesday canceled']
  await expect.poll(() => textsIn(stations.center)).toEqual(all)
  await expect.poll(() => textsIn(stations.remote).catch(() => [])).toEqual(['thursday submitted'])

  // Removed while it is away, it comes back as it was.
  stations.server.line.cut()
  const question = () => page().evaluate(() => orlend.hostsRemovalQuestion('box-2'))
  await expect.poll(question).toContain('cannot be reached')
  // The entry is kept before the removal, so that the same machine can be entered again
  // afterwards.
  const box = await page().evaluate(async () => {
    const listed = await orlend.hostsList()
    return listed.ok && listed.hosts.find(({ id }) => id === 'box-2')
  })
  expect(await page().evaluate(() => orlend.hostsRemove('box-2'))).toMatchObject({ ok: true })
  stations.server.line.mend()
  // Entered under another id, the machine is still `box-2`: the id in the answer comes from what
  // the machine remembers, not from the new entry.
  await page().evaluate((one) => orlend.hostsUpsert(one as never), { ...box, id: 'again' })
  expect(await page().evaluate(() => orlend.hostsConfigureRemote('again'))).toMatchObject({
    ok: true,
    hostId: 'box-2',
  })
  await order('friday')
  // Thursday is still submitted, so a removal that could not reach the machine has canceled
  // nothing there.
  await expect.poll(() => textsIn(stations.remote)).toEqual(['friday submitted', 'thursday submitted'])
})

test('what agents elsewhere did since the last backup is there again with their cards', async () => {
  using there = new HomeWithAgents()
  const env = { STAND_IN_LOG: join(there.path, 'log'), STAND_IN_FACTORY: '1' }
  await using stations = await startTwoStations({ remote: { home: there.path, env } })
  const page = () => stations.center.page
  await becomeCenter(page())
  await stations.enrol()
  const shelf = note('shelf', { entity: { kind: 'artifacts' } }, { y: 400 })
  const sinks = [queue('q'), inbox('ask', [], { y: 200 }), shelf]
  await writeAside(page(), canvas(sinks))
  // Taken before the agent is drawn: it holds three cards, without agent, edges or tasks. After a
  // restore the center knows nothing of the work that the remote has done.
  const yesterday = backupOf(stations.center)

  const launch = { kind: 'harness', argv: ['claude'], cwd: there.path } as const
  const terminal = { bindingId: 'b-far', harness: 'claude', label: 'far', launch } as const
  const far = agent('far', { host: 'box', terminal }, { x: 400, width: 260, height: 110 })
  const edges = sinks.map(({ id }) => edge('far', id))
  // Writes the agent with its edges and then lets the factory run. It is called again after the
  // first restore, as an operator would who draws the missing card anew.
  const draw = async () => {
    await writeAside(page(), canvas([...sinks, far], edges))
    await page().evaluate(() => orlend.factoryPauseSet('factory', { kind: 'canvas' }, false))
  }
  // Lists states in the order of the cards: tasks of the queue, then requests, then one `result`
  // for each artifact. The expected lists depend on the order of `sinks`.
  const shown = async () => {
    const { nodes } = await page().evaluate(async () => (await orlend.readCanvas('factory')).doc)
    return nodes.flatMap(({ devev }) => [
      ...(devev?.tasks?.items ?? []).map(({ state }) => state),
      ...(devev?.requests?.items ?? []).map(({ state }) => state),
      ...(devev?.artifacts?.items ?? []).map(() => 'result'),
    ])
  }
  await draw()
  for (const text of ['make a chair', 'ask for paint']) {
    await page().evaluate((text) => orlend.workTaskCreate('factory', 'q', text), text)
  }
  // The chair is completed and has left the result. The paint is still being worked on, and its
  // question is the one that requires input.
  const before = ['completed', 'working', 'input-required', 'result']
  await expect.poll(shown, { timeout: 60_000 }).toEqual(before)

  await stations.restartCenter(yesterday)
  await expect
    .poll(() => page().evaluate(() => orlend.hostsTest('box')))
    .toMatchObject({ reachability: 'reachable' })
  // Until the operator has decided the machine keeps the card of its agent.
  const question = page().getByText('Box has 1 agent at work whose card is missing')
  await question.waitFor()
  // Three sinks and the agent, so four cards on the remote, while the center shows no work at all.
  // Nothing may be dropped before the operator has answered.
  expect((await stations.remote.canvas()).nodes).toHaveLength(sinks.length + 1)
  expect(await shown()).toEqual([])
  await draw()
  await expect.poll(shown).toEqual(before)
  await question.waitFor({ state: 'detached' })

  // The same backup serves twice, since restoring copies it. This time the button brings the cards
  // back, not a new drawing.
  await stations.restartCenter(yesterday)
  await page().getByRole('button', { name: 'Go on, with their cards' }).click()
  await expect.poll(shown).toEqual(before)
  await page().getByText('1 needs you').waitFor()
  // Answering the question must let the paint task finish: two tasks and one request are then
  // completed, next to the result.
  await page().evaluate(async () => {
    const { doc } = await orlend.readCanvas('factory')
    const [question] = doc.nodes.flatMap(({ devev }) => devev?.requests?.items ?? [])
    await orlend.workRequestResolve('factory', 'ask', question!.id, 'Red.', 'completed')
  })
  await expect.poll(shown, { timeout: 60_000 }).toEqual(['completed', 'completed', 'completed', 'result'])
})

test('an agent whose folder is missing on its machine leaves the tasks to others, and says why', async () => {
  using there = new HomeWithAgents()
  const env = { STAND_IN_LOG: join(there.path, 'log'), STAND_IN_FACTORY: '1' }
  await using stations = await startTwoStations({ remote: { home: there.path, env } })
  const { page } = stations.center
  await becomeCenter(page)
  await stations.enrol()
  const seat = (id: string, cwd: string, y: number) => {
    const launch = { kind: 'harness', argv: ['claude'], cwd } as const
    const terminal = { bindingId: `b-${id}`, harness: 'claude', label: id, launch } as const
    return agent(id, { host: 'box', terminal }, { x: 400, y, width: 260, height: 110 })
  }
  // Both agents have an edge to the same queue, and only the folder differs. All four tasks can be
  // completed only if none stays with the agent that cannot start.
  const agents = [seat('lost', '/no/such/folder', 0), seat('well', there.path, 200)]
  await page.evaluate(() => orlend.factoryPauseSet('factory', { kind: 'canvas' }, false))
  await writeAside(
    page,
    canvas(
      [queue('q'), ...agents],
      agents.map(({ id }) => edge(id, 'q')),
    ),
  )
  for (const text of ['do one', 'do two', 'do three', 'do four']) {
    await page.evaluate((text) => orlend.workTaskCreate('factory', 'q', text), text)
  }
  const done = ['do four completed', 'do one completed', 'do three completed', 'do two completed']
  await expect.poll(() => textsIn(stations.center)).toEqual(done)
  const why = 'lost cannot start: there is no folder /no/such/folder on Box'
  await page.getByRole('button', { name: why }).waitFor()
})

test('a machine that is removed stops its agents, and belongs to one Ruvoded Center only', async () => {
  using there = new HomeWithAgents()
  // An hour of work is far longer than the test, so the task is still in hand when the machine is
  // removed.
  const env = { STAND_IN_LOG: join(there.path, 'log'), STAND_IN_FACTORY: '1', STAND_IN_WORK_MS: '3600000' }
  await using stations = await startTwoStations({ remote: { home: there.path, env } })
  const { page } = stations.center
  await becomeCenter(page)
  await stations.enrol()

  // A second center that uses the same SSH program and so reaches the same machine, which is
  // already enrolled.
  await using other = await startApplication({ env: { ORLEND_SSH: stations.server.program } })
  await becomeCenter(other.page)
  const refusal = await other.page.evaluate(async () => {
    await orlend.hostsUpsert({
      id: 'mine',
      label: 'Mine',
      kind: 'remote',
      sshEndpoint: 'box',
      capabilities: ['terminal'],
    })
    return orlend.hostsConfigureRemote('mine')
  })
  expect(refusal).toMatchObject({
    ok: false,
    detail: expect.stringMatching(/belongs to another Ruvoded Center/),
  })

  const launch = { kind: 'harness', argv: ['claude'], cwd: there.path } as const
  const terminal = { bindingId: 'b-scout', harness: 'claude', label: 'scout', launch } as const
  const scout = agent('scout', { host: 'box', terminal }, { x: 400, width: 260, height: 110 })
  await writeAside(page, canvas([queue('q'), scout], [edge('scout', 'q')]))
  await page.evaluate(async () => {
    await orlend.factoryPauseSet('factory', { kind: 'canvas' }, false)
    await orlend.workTaskCreate('factory', 'q', 'do the roof')
    await orlend.workTaskCreate('factory', 'q', 'do the walls')
  })
  const removalQuestion = () => page.evaluate(() => orlend.hostsRemovalQuestion('box'))
  // The text stops after "do the" because the agent may have taken either the roof or the walls
  // first.
  await expect.poll(removalQuestion).toContain('canceled then: scout on “do the ')
  expect(await page.evaluate(() => orlend.hostsRemove('box'))).toMatchObject({ ok: true })
  // The task in hand is canceled, and the one still waiting in the queue stays submitted. The
  // remote has only ever had the first. Both are read without polling, so the removal must be
  // complete when its call answers.
  const ends = ['canceled', 'submitted']
  const states = async (app: RunningApplication) =>
    (await textsIn(app)).map((text) => text.split(' ').at(-1)).toSorted()
  expect(await states(stations.center)).toEqual(ends)
  expect(await states(stations.remote)).toEqual(['canceled'])
  // It is paused there, as its own window would show.
  const paused = stations.remote.openDatabase()
  // The head names the current version by generation and hash, so the join leaves that one alone.
  // The operator ->> gives text, which is why a string is compared and not an array.
  const projection = paused
    .prepare(
      `SELECT body ->> '$.paused.canvases' AS canvases FROM station_projection_versions
        JOIN station_projection_head USING (generation, content_sha256)`,
    )
    .get()
  paused.close()
  expect(projection).toEqual({ canvases: '["factory"]' })
})

test('two machines with one disk are told apart, and a thousand edits fill neither', async () => {
  await using stations = await startTwoStations()
  const { page } = stations.center
  await becomeCenter(page)
  await stations.enrol()

  await using copy = await startRemote()
  copy.process.kill('SIGTERM')
  // The database may be replaced only after the process has ended.
  await copy.exited
  backupOf(stations.remote)(copy.home)
  await using server = await startSshServer({ home: copy.home })
  const settingsOf = ({ program }: SshServer) => join(program, '..', 'ssh_config')
  // The section of the second server gets a name of its own and is added to the settings of the
  // first, so that one SSH program reaches both machines.
  const way = readFileSync(settingsOf(server), 'utf8').replace('Host box', 'Host copy')
  appendFileSync(settingsOf(stations.server), way)
  // The copy runs only for the length of the call. The `await` before the call matters: without it
  // the station would be stopped before the answer is there.
  const configure = async () => {
    await using _ = await startRemote({ home: copy.home })
    return await page.evaluate(() => orlend.hostsConfigureRemote('copy'))
  }
  await page.evaluate(() =>
    orlend.hostsUpsert({
      id: 'copy',
      label: 'Copy',
      kind: 'remote',
      sshEndpoint: 'copy',
      capabilities: ['terminal'],
    }),
  )
  expect(await configure()).toMatchObject({
    ok: false,
    detail: expect.stringMatching(
      /^Copy: it has the same identity as “Box”.*move the folder ~\/.orlend\/state/,
    ),
  })
  // Nothing runs in that home now, because `configure` has already stopped its station. Without
  // the folder the copy loses the identity it shared with Box.
  rmSync(stateOf(copy.home), { recursive: true })
  expect(await configure()).toMatchObject({ ok: true, station: { hostId: 'copy' } })
  expect(await page.evaluate(() => orlend.hostsTest('box'))).toMatchObject({ reachability: 'reachable' })

  // Each edit writes the whole document with about 20 kB of text, so keeping them all would take
  // some 20 MB.
  await page.evaluate(async () => {
    const text = 'x'.repeat(20_000)
    for (let edit = 1; edit <= 1000; edit++) {
      const note = {
        id: 'note',
        type: 'text',
        x: 0,
        y: 0,
        width: 100,
        height: 50,
        text: text + edit,
      } as const
      await orlend.writeCanvas('factory', { nodes: [note], edges: [] })
    }
  })
  // Five characters tell the last edit from those before it: 1000 ends in "x1000", 999 in "xx999".
  const shown = async () =>
    (await stations.remote.canvas()).nodes.map((one) => one.type === 'text' && one.text.slice(-5))
  await expect.poll(shown).toEqual(['x1000'])
  for (const app of [stations.center, stations.remote]) {
    const db = app.openDatabase()
    const counts = db.prepare(COUNT_PROJECTIONS).get()!
    db.close()
    // More than 40 versions have been recorded, yet fewer than 30 still carry their text. The rows
    // stay while the bodies of old ones shrink.
    expect(counts.sent).toBeGreaterThan(40)
    expect(counts.kept).toBeLessThan(30)
  }
})

/**
 * A body with the note in it is over 20,000 bytes, so 1000 separates full bodies from emptied
 * ones. Both kinds count as sent.
 */
const COUNT_PROJECTIONS = `SELECT count(*) AS sent, count(*) FILTER (WHERE octet_length(body) > 1000) AS kept
  FROM station_projection_versions`
