/*
 * Checks what a Remote's own window makes of cards that run on it and of cards that run on the
 * Center. The test builds the same set of cards for both hosts, writes them on the Center, and
 * starts the Remote again from the home it was configured in. In that window, cards of `local`
 * must name the Center as the place to go, while cards of `box` must open a live terminal. The
 * host is thus told from the Center's side: `local` is elsewhere for the window under test, and
 * `box` is the machine it runs on.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { agent, canvas, note, queue, region } from '../shared/canvas/fixtures.ts'
import type { CanvasNode } from '../shared/canvas/types.ts'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { HomeWithAgents } from './harness/agents.ts'
import { startApplication } from './harness/application.ts'
import { becomeCenter, showAll, writeAside } from './harness/canvas.ts'
import { StandInHerdr } from './harness/herdr.ts'
import { startTwoStations } from './harness/second-station.ts'

declare const orlend: OrlendRendererApi

interface Pane {
  readonly pane_id: string
  readonly terminal_id: string
}

/** A card of each kind that runs on this machine. The command leaves a file in the home there. */
function cardsOn(host: 'local' | 'box', x: number, pane: Pane): readonly CanvasNode[] {
  const place = (row: number) => ({ x, y: row * 130, width: 260, height: 110 })
  const launch = { kind: 'command', argv: ['/bin/sh', '-c', `touch ${host}-ran; exec cat`] } as const
  const herdr = { host, paneId: pane.pane_id, terminalId: pane.terminal_id }
  const page = { id: `page of ${host}`, type: 'link', url: 'https://example.com/', ...place(4) } as const
  // Beside the others: in a higher view the cards are too small to be read.
  const tasks = queue(`tasks of ${host}`, [], { ...place(0), x: 2 * x - (host === 'local' ? 300 : 0) })
  return [
    region(`region of ${host}`, { x: x - 10, y: -10, width: 280, height: 660 }),
    note(
      `command of ${host}`,
      { entity: { kind: 'terminal' }, host, terminal: { bindingId: `command-${host}`, launch } },
      place(0),
    ),
    note(`pane of ${host}`, { entity: { kind: 'herdr' }, host, herdr }, place(1)),
    agent(`seat of ${host}`, { host, terminal: { bindingId: `seat-${host}`, harness: 'claude' } }, place(2)),
    agent(`chat of ${host}`, { entity: { kind: 'agent', name: `${host}:default` }, host }, place(3)),
    { ...tasks, devev: { ...tasks.devev, host } },
    { ...page, devev: { entity: { kind: 'page' }, browser: { profile: 'personal' }, host } },
  ]
}

test('the window of a Remote opens what runs there, and says of the rest where it can be opened', async () => {
  // These are disposed in reverse order, so the applications and each herdr end before the homes
  // they work in are disposed of.
  using here = new HomeWithAgents()
  using there = new HomeWithAgents()
  await using herdrHere = new StandInHerdr(here.path)
  await using herdrThere = new StandInHerdr(there.path)
  const paneOf = async (herdr: StandInHerdr, cwd: string, agent_status: string): Promise<Pane> => {
    await herdr.start()
    const { root_pane: pane } = await herdr.ask('workspace.create', { cwd })
    await herdr.ask('agent.report', { pane_id: pane.pane_id, agent: 'claude', agent_status })
    return pane
  }
  const far = await paneOf(herdrHere, here.path, 'idle')
  const own = await paneOf(herdrThere, there.path, 'working')

  await using stations = await startTwoStations({
    center: { home: here.path },
    remote: { home: there.path },
  })
  const center = stations.center.page
  await becomeCenter(center)
  await writeAside(center, canvas([...cardsOn('local', 0, far), ...cardsOn('box', 300, own)]))
  await stations.configure()
  // The next application takes the same home, so the configured one must have ended first.
  await stations.remote.exited
  await using remote = await startApplication({ home: there.path })
  const { page } = remote
  const card = (id: string) => page.locator(`.react-flow__node[data-id="${id}"]`)
  await card('command of box').waitFor()
  await showAll(page)
  const elsewhere = 'it runs on the Ruvoded Center, and can be opened there'
  for (const kind of ['command', 'pane', 'seat', 'chat', 'page']) {
    await card(`${kind} of local`).getByText(elsewhere).waitFor()
    // `count()` does not wait, so the text on the `local` card is awaited first; otherwise a
    // window that has not yet worked out its notices would pass.
    expect(await card(`${kind} of box`).getByText(elsewhere).count()).toBe(0)
  }
  // Its own agents' tasks are all that a Remote knows of a queue elsewhere.
  await card('tasks of local').getByText('all of it is seen on the Ruvoded Center').waitFor()
  await card('tasks of box').getByText('0 in flight').waitFor()
  const states = async () =>
    (await page.evaluate(() => orlend.regionRollups('factory'))).map(({ severity }) => severity)
  // The reports of the two panes come back here: `far` was idle and `own` is working, so the
  // Remote also knows the state of a region it cannot open.
  await expect.poll(states).toEqual(['idle', 'working'])

  for (const kind of ['command', 'seat']) {
    await card(`${kind} of local`).dblclick()
    await page.getByRole('alert').getByText(`"${kind} of local" cannot be used here: ${elsewhere}.`).waitFor()
  }
  // A pane is refused as a status, unlike the other cards tried here, which raise an alert.
  await card('pane of local').dblclick()
  await page.getByRole('status').getByText(`cannot be used here: ${elsewhere}.`).waitFor()
  await card('page of local').dblclick()
  await page.getByRole('alert').getByText(`The page cannot be used here: ${elsewhere}.`).waitFor()

  const terminal = page.getByRole('region', { name: /terminal/i })
  const opens = async (kind: string, typed: string, shown: string) => {
    await card(`${kind} of box`).dblclick()
    // Keys go to whatever has the focus, so typing waits for the terminal. xterm keeps its
    // textarea out of sight, hence `attached` and not the default, visible.
    await terminal.locator('textarea:focus').waitFor({ state: 'attached' })
    await page.keyboard.type(typed)
    // What is typed into `cat` can show twice, as the terminal's echo and as the program's output,
    // so the first match is taken.
    await terminal.locator('.xterm-rows').getByText(shown).first().waitFor()
    await terminal.getByRole('button', { name: 'Close' }).click()
  }
  await opens('seat', '', 'Claude Code')
  await opens('pane', 'pwd\r', there.path)
  await opens('command', 'hello\r', 'hello')
  // The double click on the `local` command must not have started it on this machine, which its
  // file would give away.
  expect(existsSync(join(there.path, 'box-ran'))).toBe(true)
  expect(existsSync(join(there.path, 'local-ran'))).toBe(false)

  // The Ruvoded Center shows the same program.
  const session = () => center.evaluate(() => orlend.terminalGet('command-box', 'box'))
  // The view was closed before this, so `running` also shows that closing it leaves the program
  // alive.
  await expect.poll(session).toMatchObject({ status: 'running', hostId: 'box' })
  expect(remote.complaints()).toBe('')
})
