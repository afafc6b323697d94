/*
 * Puts a Preferences file in one of three states, runs prepareProfile on its folder and reads back
 * what was merged.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { prepareProfile } from './profile.ts'

test.each([
  ['a new profile', undefined, {}],
  ['a damaged one', '{"download": ', {}],
  [
    'one in use, which keeps the rest',
    { download: { directory_upgrade: true }, profile: { name: 'mine' } },
    { directory_upgrade: true },
  ],
])('%s asks where a file is to be saved', async (_, before, kept) => {
  const folder = mkdtempSync(join(tmpdir(), 'profile-'))
  const file = join(folder, 'Default/Preferences')
  mkdirSync(join(folder, 'Default'))
  // Nothing is written for the new profile; a string goes in unparsed, so that its JSON can break
  // off.
  if (before) writeFileSync(file, typeof before === 'string' ? before : JSON.stringify(before))
  await prepareProfile(folder, { profile: { volume: 1 } })
  const preferences = JSON.parse(readFileSync(file, 'utf8'))
  expect(preferences.download).toEqual({ ...kept, prompt_for_download: true })
  // Spreading false adds nothing: the first two cases expect { volume: 1 }, the third { name:
  // 'mine', volume: 1 }.
  expect(preferences.profile).toEqual({ ...(typeof before === 'object' && before.profile), volume: 1 })
  rmSync(folder, { recursive: true })
})
