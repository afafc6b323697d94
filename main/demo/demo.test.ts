/*
 * Plays demo commands against a mirror and writes take records below a temporary home. Refusals
 * are expected as results with `ok: false`, not as thrown errors.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { DemoCommand, DemoEdl } from '../../shared/ipc/records/demo.ts'
import { HerdrMirror } from '../herdr/mirror.ts'
import { scriptedTransportFor } from '../herdr/scripted-mirror-transport.ts'
import { applyDemoCommand } from './commands.ts'
import { writeDemoEdl } from './take-record.ts'

test('the herdr of a host does what the film says', async () => {
  // Mirror and commands meet through the host name alone, since `applyDemoCommand` looks up the
  // transport of `studio` by itself.
  const mirror = new HerdrMirror('studio', scriptedTransportFor('studio'), { changeCoalesceMs: 0 })
  mirror.start()
  const pane = { host: 'studio', paneId: 'w1:p1', agent: 'codex', label: 'Search' }
  const status = { kind: 'set-status', host: 'studio', paneId: 'w1:p1', status: 'blocked' } as const
  // Polled below, because the mirror learns of a change some time after the command has returned.
  const shown = () => mirror.paneRecord('w1:p1')?.agent_status

  expect(applyDemoCommand(status)).toEqual({ ok: false, error: 'pane not found: w1:p1' })
  expect(applyDemoCommand({ kind: 'ensure-pane', pane, status: 'working' })).toEqual({ ok: true })
  await expect.poll(shown).toBe('working')
  expect(applyDemoCommand(status)).toEqual({ ok: true })
  await expect.poll(shown).toBe('blocked')
  expect(applyDemoCommand({ kind: 'reset-host', host: 'studio' })).toEqual({ ok: true })
  // The reset took the pane away, so the command that worked a moment ago fails again.
  expect(applyDemoCommand(status)).toMatchObject({ ok: false })
  // The cast lets a command without a pane through the type check.
  expect(applyDemoCommand({ kind: 'ensure-pane' } as DemoCommand)).toMatchObject({ ok: false })
  mirror.stop()
})

const take: DemoEdl = { scenarioId: 'trailer-60', bpm: 110, startedAtEpochMs: 1_780_000_000_000, entries: [] }

test('the record of a take lands among the files of the operator', async () => {
  const home = mkdtempSync('/tmp/or-')
  // No demo was isolated in this process, so `homeOfOperator` falls back to `homedir`, which
  // follows HOME.
  vi.stubEnv('HOME', home)
  const written = await writeDemoEdl(take)
  const path = join(home, '.orlend', 'demo', 'edl-trailer-60-1780000000000.json')
  expect(written).toEqual({ ok: true, path })
  expect(JSON.parse(readFileSync(path, 'utf8'))).toEqual(take)
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true })
})

// Each case spoils one field of a good record: the first three are no plain file names, 0.5 is no
// whole number, and a text in place of the time could carry a path.
test.each([
  { scenarioId: '' },
  { scenarioId: '..' },
  { scenarioId: '../trailer' },
  { startedAtEpochMs: 0.5 },
  { startedAtEpochMs: '/../x' },
])('a record that would land elsewhere is refused: %o', async (wrong) => {
  expect(await writeDemoEdl({ ...take, ...wrong } as DemoEdl)).toMatchObject({ ok: false })
})
