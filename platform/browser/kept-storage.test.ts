/*
 * Runs bringStorageToDisk on a temporary profile and counts its datasync calls while a log file is
 * written and then rewritten.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { bringStorageToDisk } from './kept-storage.ts'

test('what pages keep is brought to the disk once for each change, as soon as there is anything', async () => {
  const profile = mkdtempSync(join(tmpdir(), 'profile-'))
  const { promise: ended, resolve: end } = Promise.withResolvers<void>()
  onTestFinished(() => {
    end()
    vi.restoreAllMocks()
    rmSync(profile, { recursive: true })
  })
  const folder = join(profile, 'Default/Local Storage/leveldb')
  await using handle = await open(profile)
  // File handles share one prototype, so a spy there also counts calls on the handles that the
  // tested code opens for itself; the handle on the folder serves only to reach that prototype.
  const datasync = vi.spyOn(Object.getPrototypeOf(handle) as typeof handle, 'datasync')
  const becomes = (times: number) =>
    expect.poll(() => datasync.mock.calls.length, { timeout: 10_000 }).toBe(times)

  void bringStorageToDisk(profile, ended)
  await sleep(1500)
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, '000003.log'), 'a draft')
  await becomes(1)
  // Longer than the second between two rounds, so that another round meets the unchanged file and
  // has to skip it.
  await sleep(1500)
  expect(datasync).toHaveBeenCalledOnce()
  writeFileSync(join(folder, '000003.log'), 'a longer draft')
  await becomes(2)
})
