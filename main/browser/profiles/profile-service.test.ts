/*
 * Runs the profile registry over a database and folders on disk, and checks what it stores, what
 * it refuses and what the next start finds. Starting the service twice on one installation plays a
 * restart. States such as a canvas default or a damaged row are written straight into the tables
 * with SQL, past the checks of the service.
 */
import { chmodSync, mkdirSync, rmSync, statSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { write } from '../../state/home.fixture.ts'
import { openInstallation, startProfiles, wipeIncompletely } from './profiles.fixture.ts'

test('a new installation has two profiles, each with a folder for its operator alone', async () => {
  const installation = openInstallation()
  const { profiles } = startProfiles(installation)
  expect(await profiles.readState()).toEqual({
    defaultProfile: 'personal',
    profiles: [
      { id: 'personal', label: 'Personal', createdAt: expect.any(String) },
      { id: 'work', label: 'Work', createdAt: expect.any(String) },
    ],
  })
  // touchProfile leaves folders alone; it is the readState after it that sets 0o755 back to 0o700.
  chmodSync(installation.own, 0o755)
  await profiles.touchProfile('work')
  expect((await profiles.readState()).profiles[1]!.lastUsedAt).toEqual(expect.any(String))
  expect(statSync(installation.own).mode & 0o777).toBe(0o700)
})

test('a profile can be made before a page names it', async () => {
  const installation = openInstallation()
  const { profiles, profileGate } = startProfiles(installation)
  const made = await profiles.createProfile('team', '  Team ')
  expect(made).toEqual({ id: 'team', label: 'Team', createdAt: expect.any(String) })
  expect(statSync(join(installation.root, 'profiles', 'team')).mode & 0o777).toBe(0o700)
  expect(profileGate.snapshot('team')).toBeDefined()
  // A label of blanks is trimmed to nothing and stored as none.
  expect(await profiles.createProfile('plain', ' ')).not.toHaveProperty('label')
  // The two first profiles are skipped; new ones follow in the order of their making.
  expect((await profiles.readState()).profiles.slice(2)).toMatchObject([made, { id: 'plain' }])

  // The last label has 65 characters but 130 bytes in UTF-8, which is over the limit of 128.
  for (const [id, label, message] of [
    ['team', undefined, 'profile already exists'],
    ['Team', undefined, 'invalid profile id'],
    ['other', 'two\nlines', 'invalid profile label'],
    ['other', 'é'.repeat(65), 'invalid profile label'],
  ] as const) {
    await expect(profiles.createProfile(id, label)).rejects.toMatchObject({ code: 'invalid', message })
  }
  // Two first profiles, 'team' and 'plain': none of the refused calls has left a row.
  expect((await profiles.readState()).profiles).toHaveLength(4)
})

test('a canvas may have a default profile of its own, until that is wiped', async () => {
  const installation = openInstallation()
  const { profiles } = startProfiles(installation)
  await profiles.createProfile('team')
  write(installation.engine, "INSERT INTO browser_profile_canvas_defaults VALUES ('shop', 'team')")
  // Asks without a canvas, for a canvas with a row of its own and for one without.
  const defaults = () => Promise.all([undefined, 'shop', 'my_canvas'].map(profiles.resolveDefaultProfile))
  expect(await defaults()).toEqual(['personal', 'team', 'personal'])
  const refusal = { code: 'invalid', message: 'invalid canvas name' }
  await expect(profiles.resolveDefaultProfile('')).rejects.toMatchObject(refusal)

  // The wipe stays recorded, so 'team' and its canvas row are still stored; the profile is only
  // left out of the usable ones.
  const run = await wipeIncompletely(installation, 'team')
  expect(await run.profiles.resolveDefaultProfile('shop')).toBe('personal')
  const pending = { code: 'pending_wipe' }
  // A wipe that is pending for one profile stops the making of any other.
  await expect(run.profiles.createProfile('another')).rejects.toMatchObject(pending)
})

// Empty, with a capital, a leading hyphen, an underscore, a path or 64 letters: all three calls
// refuse these ids before they reach the database.
test.each(['', 'Work', '-work', 'my_work', '../work', 'work/', 'w'.repeat(64)])(
  'no page opens with the profile "%s"',
  async (name) => {
    const { profiles } = startProfiles(openInstallation())
    const refusal = { code: 'invalid', message: 'invalid profile id' }
    await expect(profiles.partitionName(name)).rejects.toMatchObject(refusal)
    await expect(profiles.touchProfile(name)).rejects.toMatchObject(refusal)
    await expect(profiles.wipeProfile(name)).rejects.toMatchObject(refusal)
  },
)

test('there are at most 64 profiles, and always one', async () => {
  const installation = openInstallation()
  const { profiles } = startProfiles(installation)
  // Two profiles come with the new registry, so 62 more fill it up to 64.
  for (let count = 3; count <= 64; count++) await profiles.partitionName(`p${count}`)
  const full = { code: 'forbidden', message: 'profile limit reached' }
  await expect(profiles.partitionName('one-more')).rejects.toMatchObject(full)
  await expect(profiles.createProfile('one-more')).rejects.toMatchObject(full)
  // The limit concerns new rows only; a profile that exists still opens in a full registry.
  expect(await profiles.partitionName('p64')).toBe('persist:orlend-profile-p64')

  // Leaves a single row, so that the wipe gets as far as the check for the last profile.
  write(installation.engine, "DELETE FROM browser_profiles WHERE id <> 'personal'")
  const last = { code: 'forbidden', message: 'cannot wipe the last browser profile' }
  await expect(profiles.wipeProfile('personal')).rejects.toMatchObject(last)
  // Whether the profile exists is asked before the count, so this is not reported as the last one.
  await expect(profiles.wipeProfile('work')).rejects.toMatchObject({ code: 'not_found' })
})

test('a wiped default profile hands over to the first that is left', async () => {
  const installation = openInstallation()
  const first = startProfiles(installation)
  await first.profiles.readState()
  // A canvas default that points to the profile must not keep it from being wiped.
  write(installation.engine, "INSERT INTO browser_profile_canvas_defaults VALUES ('main', 'personal')")
  await first.profiles.wipeProfile('personal')
  expect(await first.profiles.readState()).toMatchObject({ defaultProfile: 'work' })
  const next = startProfiles(installation)
  await next.profiles.recoverPendingWipe()
  // Opening makes the profile anew. It is placed behind 'work' and does not get its role as
  // default back.
  await next.profiles.partitionName('personal')
  expect(await next.profiles.readState()).toMatchObject({
    defaultProfile: 'work',
    profiles: [{ id: 'work' }, { id: 'personal' }],
  })
})

test('what cannot be trusted is not used, and the application starts all the same', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const requireCorrupt = async (installation: ReturnType<typeof openInstallation>) => {
    const { profiles } = startProfiles(installation)
    await profiles.recoverPendingWipe()
    // Recovery swallows the failure and logs it, with the error as the second argument.
    expect(log.mock.lastCall![1]).toMatchObject({ message: 'browser profile registry corrupt' })
    await expect(profiles.partitionName('personal')).rejects.toMatchObject({ code: 'corrupt' })
    expect(await profiles.doctor()).toMatchObject({ status: 'error', detail: 'profile registry corrupt' })
  }
  // The folder is replaced by a link to another one, which the service must not follow.
  const linked = openInstallation()
  await startProfiles(linked).profiles.readState()
  rmSync(linked.own, { recursive: true })
  mkdirSync(join(linked.home, 'elsewhere'))
  symlinkSync(join(linked.home, 'elsewhere'), linked.own)
  await requireCorrupt(linked)

  const edited = openInstallation()
  await startProfiles(edited).profiles.readState()
  // A valid date, but not in the full form that toISOString writes, so the whole registry is
  // refused.
  write(edited.engine, "UPDATE browser_profiles SET created_at = '2026-01-01'")
  await requireCorrupt(edited)
  log.mockRestore()
})
