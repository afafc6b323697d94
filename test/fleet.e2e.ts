import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { kill, startApplication } from './harness/application.ts'
import { becomeCenter, typeText } from './harness/canvas.ts'
import { startTwoStations } from './harness/second-station.ts'

declare const orlend: OrlendRendererApi

test('an operator looks after his machines without a mouse', async () => {
  await using stations = await startTwoStations()
  const { page, home } = stations.center
  installBoxTool(home)
  await becomeCenter(page)
  const fleet = await openFleet(page)
  const detail = fleet.getByRole('complementary', { name: 'Fleet node detail' })

  await press(fleet.getByRole('button', { name: 'Add host' }))
  await typeText(page, 'Box')
  await page.getByRole('textbox', { name: 'Host endpoint' }).fill('box')
  await page.keyboard.press('Enter')
  // Its link is tested at once.
  await press(fleet.getByRole('button', { name: /^Box, enrolled machine/ }))
  const state = detail.getByRole('status')
  // The machine answers but is no remote yet, and that is what offers the enrolment pressed next.
  await state.getByText('not set up yet').waitFor()
  await press(detail.getByRole('button', { name: 'Enroll fresh Remote' }))
  // It starts anew, and is looked for until it has.
  await state.getByText('probing link…').waitFor()
  await stations.restartRemote()
  await state.getByText(/^reachable · \d+ ms/).waitFor()
  await detail.getByRole('button', { name: 'Configure Remote' }).waitFor()

  await press(detail.getByRole('button', { name: 'Set machine color #8B7BEB' }))
  // The empty object accepts whatever host comes first, but the list must have exactly two
  // entries.
  await expect.poll(() => hosts(page)).toMatchObject([{}, { id: 'box', appearance: { color: '#8B7BEB' } }])

  // It goes on without the panel that began it.
  await press(fleet.getByRole('button', { name: 'Box', exact: true }))
  await press(page.getByRole('button', { name: 'New Box' }))
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  await fleet.waitFor({ state: 'detached' })
  await openFleet(page)
  await fleet.getByRole('button', { name: 'rented, enrolled machine' }).waitFor()
  await press(fleet.getByRole('button', { name: 'Box', exact: true }))
  const rented = page.getByRole('listitem', { name: 'rented' })
  await rented.getByText('SSH verified').waitFor()
  await press(rented.getByRole('button', { name: 'Stop' }))
  await rented.getByText('stopped').waitFor()
  // A stopped machine leaves the list of hosts and comes back when it is resumed: two entries
  // here, three after "Resume".
  expect(await hosts(page)).toHaveLength(2)
  await press(rented.getByRole('button', { name: 'Resume' }))
  await rented.getByText('SSH verified').waitFor()
  expect(await hosts(page)).toHaveLength(3)
})

test('a machine that refuses the keys is left alone until the operator tests its link', async () => {
  await using stations = await startTwoStations()
  const { page } = stations.center
  const { line, log, program } = stations.server
  await becomeCenter(page)
  await stations.enrol()
  const links = () => page.evaluate(() => orlend.machineLinks())
  await expect.poll(links).toMatchObject([{ state: 'connected' }])

  // The server reads the allowed key from this file beside its program. Emptied, it lets nobody
  // in; the old content is kept to be put back later.
  const key = join(program, '..', 'user.pub')
  const allowed = readFileSync(key)
  writeFileSync(key, '')
  // A standing connection is not asked for its key again, so it has to be broken before the
  // refusal can show.
  line.cut()
  line.mend()
  await expect.poll(links).toMatchObject([{ state: 'away', away: { isUnusable: true } }])
  const fleet = await openFleet(page)
  await press(fleet.getByRole('button', { name: /^Box, enrolled machine/ }))
  const detail = fleet.getByRole('complementary', { name: 'Fleet node detail' })
  await detail.getByText('choose “Test link” in the fleet').waitFor()
  // Exactly one refused attempt in the server's log shows that the center did not keep trying by
  // itself.
  expect(log().match(/authenticating user .* \[preauth\]/g)).toHaveLength(1)

  writeFileSync(key, allowed)
  await press(detail.getByRole('button', { name: 'Test link' }))
  await detail
    .getByRole('status')
    .getByText(/^reachable/)
    .waitFor()
})

test('a machine that was being rented when the application died is named at the next start', async () => {
  await using app = await startApplication()
  installBoxTool(app.home)
  const broken = (command: string) => writeFileSync(join(app.home, 'box-fails'), command)
  broken('hang:created')
  await becomeCenter(app.page)
  const fleet = await openFleet(app.page)
  await fleet.getByRole('button', { name: 'Box', exact: true }).click()
  await app.page.getByRole('button', { name: 'New Box' }).click()
  // The id is the first word of the message, so "bx_ab12cd34 is created" would give "bx_ab12cd34".
  // It has to be read before the kill, as it is what the next start is searched for.
  const step = await app.page.getByText(/^bx_\w{8} is created/).textContent()
  const [boxId] = step!.split(' ')
  app.process.kill('SIGKILL')
  await app.exited
  // SIGKILL gives the application no chance to end its children, such as the hanging tool. Each
  // line of processes() begins with the process id, and parseInt stops at the first character
  // after it.
  for (const line of app.processes()) kill(Number.parseInt(line, 10))
  broken('')

  // A run that is given a home does not delete it. The first one owns it and is disposed last,
  // after this one has stopped.
  await using next = await startApplication({ home: app.home })
  const notice = next.page.getByRole('alert').filter({ hasText: boxId! })
  await notice.getByRole('button', { name: 'Open Ruvoded Fleet' }).click()
  await next.page
    .getByRole('dialog', { name: 'Fleet manager' })
    .getByRole('button', { name: 'Box', exact: true })
    .click()
  const rented = next.page.getByRole('listitem').filter({ hasText: boxId! })
  await rented.getByRole('button', { name: 'Refresh' }).click()
  await rented.getByRole('button', { name: 'Stop' }).click()
  await rented.getByText('stopped').waitFor()
})

test('a rented Remote works again after its rest, whatever was done to other machines meanwhile', async () => {
  await using stations = await startTwoStations()
  const { page, home } = stations.center
  installBoxTool(home)
  await becomeCenter(page)
  // Throws inside the page when renting fails, so the test ends with the tool's own message
  // instead of an undefined id.
  const hostId = await page.evaluate(async () => {
    const made = await orlend.boxCreate()
    if (!made.ok) throw new Error(made.message)
    await orlend.hostsConfigureRemote(made.box.hostId!)
    return made.box.hostId!
  })
  await stations.restartRemote()
  const links = () => page.evaluate(() => orlend.machineLinks())
  await expect.poll(links).toMatchObject([{ hostId, state: 'connected' }])

  await page.evaluate(
    async (boxId) => {
      await orlend.boxStop(boxId)
      // The list of hosts changes while the rented machine is stopped and absent from it. Resuming
      // must still bring back the same link, under the same host id.
      await orlend.hostsUpsert({
        id: 'nas',
        label: 'NAS',
        kind: 'remote',
        sshEndpoint: 'nas',
        capabilities: ['terminal'],
      })
      await orlend.boxResume(boxId)
    },
    hostId.replace('box-', 'bx_'),
  )
  // The other machine is in the list as well, so only this entry is looked for. The box id is the
  // host id with another prefix: "box-ab12" stands for "bx_ab12".
  await expect.poll(links).toContainEqual({ hostId, label: 'rented', state: 'connected' })
  const question = await page.evaluate((id) => orlend.hostsRemovalQuestion(id), hostId)
  expect(question).toContain('stays rented')

  const remove = (isSure: boolean) =>
    page.evaluate(([id, isSure]) => orlend.boxRemove(id, isSure), [
      hostId.replace('box-', 'bx_'),
      isSure,
    ] as const)
  // Being sure is not enough while the machine runs. After the stop, an unsure call answers with a
  // question and removes nothing, and only the sure one goes through.
  expect(await remove(true)).toMatchObject({ message: expect.stringContaining('Stop it first') })
  await page.evaluate((boxId) => orlend.boxStop(boxId), hostId.replace('box-', 'bx_'))
  // While stopped it goes by its host id, no longer by the label "rented".
  await expect.poll(links).toContainEqual({ hostId, label: hostId, state: 'stopped' })
  expect(await remove(false)).toMatchObject({ question: expect.stringContaining('can be resumed') })
  expect(await remove(true)).toEqual({ ok: true })
  await expect.poll(links).toMatchObject([{ hostId: 'nas' }])
})

async function openFleet(page: Page): Promise<Locator> {
  await press(page.getByRole('button', { name: 'Open fleet manager' }))
  return page.getByRole('dialog', { name: 'Fleet manager' })
}

/**
 * A key press does not wait for a button to be enabled, and a disabled one would swallow it.
 * Narrowing the locator to enabled elements makes Playwright wait.
 */
const press = (button: Locator) => button.and(button.page().locator(':enabled')).press('Enter')

/**
 * A failed answer counts as an empty list, so a poll simply looks again.
 */
const hosts = (page: Page) =>
  page.evaluate(async () => {
    const answer = await orlend.hostsList()
    return answer.ok ? answer.hosts : []
  })

/** Where the provider's own installer puts it. */
function installBoxTool(home: string): void {
  const folder = join(home, '.ascii/bin')
  mkdirSync(folder, { recursive: true })
  // Under a name by which it counts as one of this run's processes.
  const tool = join(folder, 'box.mjs')
  symlinkSync(join(import.meta.dirname, 'stand-ins/box.mjs'), tool)
  // The wrapper starts the script with the Node that runs the tests, whatever the PATH holds, and
  // "$@" hands on the arguments unsplit. It must be executable to be found as a command.
  writeFileSync(join(folder, 'box'), `#!/bin/sh\nexec '${process.execPath}' '${tool}' "$@"\n`, {
    mode: 0o755,
  })
}
