/*
 * Asks for the installation id twice and expects one answer, then lists the canvases after a
 * configuration row was written straight into the database.
 */
import { expect, test } from 'vitest'
import { openCanvases } from '../canvas/canvases.fixture.ts'
import { ensureInstallation } from './installation.ts'

test('an installation keeps its identity, under which a Ruvoded Center reads its canvases', async () => {
  const station = await openCanvases()
  const id = await station.run(ensureInstallation)
  // Also fails if the first id was not stored.
  expect(await station.run(ensureInstallation)).toBe(id)
  station.tamper(
    "INSERT INTO station_configuration VALUES (1, 'command-center', 'local', NULL, NULL, 0, 'now')",
  )
  expect(await station.run(station.service.list)).toEqual([])
  await station.discard()
})
