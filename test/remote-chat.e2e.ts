/*
 * Follows one chat between the Center and an agent whose home is on the other machine. It first
 * checks that the agent's name and picture come across, then holds a conversation, cuts the line
 * during an answer, and takes the chat up again once the line is mended. Removing the host at the
 * end must close the chat with its reason.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { agent, canvas } from '../shared/canvas/fixtures.ts'
import type { OrlendRendererApi } from '../shared/ipc/page-api.ts'
import { HomeWithAgents, say } from './harness/agents.ts'
import { becomeCenter, writeAside } from './harness/canvas.ts'
import { startTwoStations } from './harness/second-station.ts'

declare const orlend: OrlendRendererApi

const PICTURE =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg=='

test('an operator chats with an agent of another machine, loses the line and goes on', async () => {
  using here = new HomeWithAgents()
  using there = new HomeWithAgents()
  // The profile is written before the stations start, in the home of the Remote alone, so the
  // Center can show it only by asking there.
  const profile = join(there.path, '.hermes/assets')
  mkdirSync(profile, { recursive: true })
  writeFileSync(join(profile, 'identity-brief.md'), 'Display name/code: Zoë\n')
  writeFileSync(join(profile, 'profile-picture.png'), Buffer.from(PICTURE, 'base64'))

  await using stations = await startTwoStations({
    center: { home: here.path },
    remote: { home: there.path },
  })
  const { page } = stations.center
  await becomeCenter(page)
  await stations.enrol()
  const size = { width: 260, height: 120 }
  await writeAside(page, canvas([agent('zoe', { entity: { kind: 'agent', name: 'box:default' } }, size)], []))
  const card = page.getByRole('group', { name: 'zoe' })
  await card.getByText('Zoë').waitFor()
  // The source must end in the very same base64 text, so the picture has to arrive unchanged.
  await card.locator(`img[src$="${PICTURE}"]`).waitFor()

  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const transcript = page.getByRole('log')
  await card.click()
  await button('Open chat').click()
  await button('attach').click()
  await say(page, 'hello')
  await transcript.getByText('model-x heard: hello').waitFor()

  // The agent holds this answer back for a minute, so the turn is still open when the line is cut.
  await say(page, '/late 60000')
  stations.server.line.cut()
  await page.getByText('ACP session closed.').waitFor()
  // With the line still cut this attempt has to fail and say why; only after `mend` can attaching
  // succeed.
  await button('reconnect').click()
  await page.getByText('Box cannot be reached').waitFor()
  stations.server.line.mend()
  await button('attach').click()
  await transcript.getByText('the connection to Box was lost').waitFor()
  await say(page, 'go on')
  await transcript.getByText('heard: go on').waitFor()
  expect(stations.center.complaints()).toBe('')

  await page.evaluate(() => orlend.hostsRemove('box'))
  await page.getByText('ACP session closed.').waitFor()
  await page.getByText('remote chat closed because host box routing changed').waitFor()
})
