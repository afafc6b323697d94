/*
 * Runs profile wipes against real folders in a temporary home and checks what is left on disk, in
 * the list of profiles and at the gate. The tests with a restart share one path: open an
 * installation, break a wipe off, start a second run on the same installation and let
 * `recoverPendingWipe` go on from there. The folders and the state engine belong to the
 * installation, so a pending wipe can reach the next run through them, while each run gets a gate
 * of its own. Where a failure is expected, `console.error` is silenced and its last argument gives
 * the error code.
 */
import {
  chownSync,
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { hasLogin, openInstallation, startProfiles, wipeIncompletely } from './profiles.fixture.ts'

const ids = async ({ profiles }: ReturnType<typeof startProfiles>) =>
  (await profiles.readState()).profiles.map(({ id }) => id)

test('a wiped profile is gone at once, and there again, empty, when a page names it', async () => {
  const installation = openInstallation()
  const run = startProfiles(installation)
  const before = run.profileGate.snapshot('work')!
  // The second round wipes a profile that was made anew by its name, so a wipe must leave nothing
  // behind that hinders the next one.
  for (let time = 0; time < 2; time++) {
    expect(await run.profiles.wipeProfile('work')).toEqual({ status: 'complete' })
    expect(await ids(run)).toEqual(['personal'])
    expect([readdirSync(installation.partitions), existsSync(installation.own)]).toEqual([[], false])
    const admitted = run.profileGate.snapshot('work')!
    expect(await run.profiles.partitionName('work')).toBe('persist:orlend-profile-work')
    // The wipe makes the old snapshot stale for good, while the one taken after it, before the
    // profile exists again, stays current once `partitionName` has made the profile.
    expect([before, admitted].map(run.profileGate.isCurrent)).toEqual([false, true])
    // Without `recursive` this throws if the folder exists, so it also shows that asking for the
    // partition's name has not created it. The next round needs a folder to remove.
    mkdirSync(installation.work)
  }
})

test('a wiped profile whose folder stays is closed at once, gone after a restart, and made anew', async () => {
  const installation = openInstallation()
  // `wipeIncompletely` leaves its spy on `console.error` in place, so it is taken off here.
  onTestFinished(() => void vi.restoreAllMocks())
  const first = await wipeIncompletely(installation)
  // The storage is emptied before its folder is moved, so the login is gone even though the move
  // failed.
  expect(hasLogin(installation)).toBe(false)
  expect(await ids(first)).toEqual(['personal'])
  expect(first.profileGate.snapshot('work')).toBeUndefined()
  const pending = { code: 'pending_wipe', message: 'browser profile wipe incomplete; recovery required' }
  await expect(first.profiles.partitionName('work')).rejects.toMatchObject(pending)
  // One pending wipe blocks a wipe of any other profile too, but the next check shows that a new
  // profile can still be opened meanwhile.
  await expect(first.profiles.wipeProfile('personal')).rejects.toMatchObject(pending)
  expect(await first.profiles.partitionName('shop')).toBe('persist:orlend-profile-shop')

  const next = startProfiles(installation)
  await next.profiles.recoverPendingWipe()
  expect(readdirSync(installation.partitions)).toEqual([])
  expect(existsSync(installation.own)).toBe(false)
  // "shop" was made by the first run and is read by the second, so finishing the wipe must not
  // touch profiles that were added while it was pending.
  expect(await ids(next)).toEqual(['personal', 'shop'])

  const admitted = next.profileGate.snapshot('work')!
  expect(await next.profiles.partitionName('work')).toBe('persist:orlend-profile-work')
  expect(next.profileGate.isCurrent(admitted)).toBe(true)
  expect((await next.profiles.readState()).profiles.at(-1)).toMatchObject({ id: 'work', label: 'Work' })
})

/** A run that is killed before its change number `lifetime + 1`. Answers whether it got that far. */
async function killedAfter(
  lifetime: number,
  installation: ReturnType<typeof openInstallation>,
  work: (run: ReturnType<typeof startProfiles>) => Promise<unknown>,
) {
  const killed = Promise.withResolvers<true>()
  let steps = 0
  const run = startProfiles(installation, {
    // With a `lifetime` of 2 the first two steps pass, and the third reports the kill and stops
    // before its change is made.
    step: async () => {
      if (++steps <= lifetime) return
      killed.resolve(true)
      // A promise that stays pending is closer to a kill than an error would be: no `catch` or
      // `finally` behind this step gets to run.
      await new Promise(() => {})
    },
  })
  // Work that ends by itself answers false, which stops the loops of the callers. Work that fails
  // rejects the race and so fails the test.
  return Promise.race([killed.promise, work(run).then(() => false)])
}

describe('a process that is killed', () => {
  test('while it wipes: the next start finishes what was begun', async () => {
    const seen = new Set<string>()
    // Each round starts from a fresh installation and lets the wipe live one step longer, until it
    // completes. That way every gap between two changes is tried, however many there are.
    for (let lifetime = 0, isKilled = true; isKilled; lifetime++) {
      const installation = openInstallation()
      isKilled = await killedAfter(lifetime, installation, ({ profiles }) => profiles.wipeProfile('work'))
      const next = startProfiles(installation)
      await next.profiles.recoverPendingWipe()
      const isThere = (await ids(next)).includes('work')
      // Login and folder must both agree with the list: a profile that is still listed has kept
      // its login, and one that is gone has left no folder.
      expect([hasLogin(installation), existsSync(installation.work)]).toEqual([isThere, isThere])
      seen.add(isThere ? 'never begun' : 'finished')
    }
    // A set keeps the order of first insertion, so this demands that both outcomes were seen and
    // that the earliest kill came before the wipe had begun.
    expect([...seen]).toEqual(['never begun', 'finished'])
  })

  test('while it finishes a wipe: the start after it goes on from there', async () => {
    let lifetime = 0
    for (let isKilled = true; isKilled; lifetime++) {
      const installation = openInstallation()
      // Killed before its storage was emptied, so that there is a tree to remove.
      await killedAfter(2, installation, ({ profiles }) => profiles.wipeProfile('work'))
      isKilled = await killedAfter(lifetime, installation, ({ profiles }) => profiles.recoverPendingWipe())
      const next = startProfiles(installation)
      await next.profiles.recoverPendingWipe()
      expect(await ids(next)).toEqual(['personal'])
      expect(readdirSync(installation.partitions)).toEqual([])
    }
    // The last round, which completes, is counted as well: seven steps give kills at lifetimes 0
    // to 6, completion at 7 and a final value of 8. The check thus asks for at least seven steps,
    // so that the loop cannot pass by having had little to interrupt.
    expect(lifetime).toBeGreaterThan(7)
  })
})

describe('what others do to the folders before the next start', () => {
  type Place = ReturnType<typeof openInstallation> & { readonly foreign: string }
  type Change = (place: Place) => unknown

  // Breaks a wipe off, lets `tamper` change the folders and then recovers. With a `refusal` the
  // first recovery must fail with it and leave the profile closed until `repair` has undone the
  // change; without one it must succeed. Either way a last run ends with no storage and a healthy
  // registry, and the foreign file survives.
  async function recoverAfter(tamper: Change, refusal?: object, repair?: Change) {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {})
    onTestFinished(() => log.mockRestore())
    const installation = openInstallation()
    const foreign = join(installation.home, 'foreign')
    mkdirSync(foreign)
    writeFileSync(join(foreign, 'precious'), '')
    await wipeIncompletely(installation)
    tamper({ ...installation, foreign })

    const next = startProfiles(installation)
    // A refused recovery does not reject: the failure goes to the log, and the wipe stays pending.
    await next.profiles.recoverPendingWipe()
    expect(existsSync(join(foreign, 'precious'))).toBe(true)
    expect(await ids(next)).toEqual(['personal'])
    if (refusal) {
      // Runs that were killed in an earlier test may still complain of their own.
      const failures = log.mock.calls.filter(([message]) => String(message).includes('recovery failed'))
      expect(failures).toEqual([[expect.any(String), expect.objectContaining(refusal)]])
      expect(await next.profiles.doctor()).toMatchObject({ detail: 'profile wipe recovery required' })
      await expect(next.profiles.partitionName('work')).rejects.toMatchObject({ code: 'pending_wipe' })
      repair?.({ ...installation, foreign })
    }
    const last = startProfiles(installation)
    await last.profiles.recoverPendingWipe()
    expect(await last.profiles.doctor()).toMatchObject({ detail: 'registry v1 · 1 profiles' })
    expect(readdirSync(installation.partitions)).toEqual([])
  }

  test('a link in the storage is removed, and not what it leads to', () =>
    recoverAfter(({ work, foreign }) => symlinkSync(foreign, join(work, 'link'))))

  // Each row holds a name, the expected error, the change and its repair. In the endless tree the
  // storage is depth 0, so the 129th of the 130 nested folders exceeds the limit of 128. By then
  // the storage has been moved to its quarantine name, which is why that repair looks the name up
  // with `readdirSync`.
  test.each<[string, object, Change, Change]>([
    [
      'a link in place of the storage',
      { code: 'unsafe_path' },
      ({ work, foreign }) => (rmSync(work, { recursive: true }), symlinkSync(foreign, work)),
      ({ work }) => rmSync(work),
    ],
    [
      'a link in place of the folder above',
      { code: 'unsafe_path' },
      ({ partitions, home }) => (
        renameSync(partitions, join(home, 'moved')),
        symlinkSync(join(home, 'moved'), partitions)
      ),
      ({ partitions, home }) => (rmSync(partitions), renameSync(join(home, 'moved'), partitions)),
    ],
    [
      'a tree without end',
      { code: 'delete_limit' },
      ({ work }) => mkdirSync(join(work, ...Array<string>(130).fill('d')), { recursive: true }),
      ({ partitions }) => rmSync(join(partitions, readdirSync(partitions)[0]!), { recursive: true }),
    ],
    [
      'a hidden file in the own folder of the profile',
      { code: 'corrupt' },
      ({ own }) => writeFileSync(join(own, '.hidden'), ''),
      ({ own }) => rmSync(join(own, '.hidden')),
    ],
  ])('%s keeps the wipe waiting', (_what, refusal, tamper, repair) => recoverAfter(tamper, refusal, repair))

  // Giving a file to another user takes root. Root could also delete such a file, so the refusal
  // has to come from the comparison of owners. The repair hands the file to user 0, under the
  // quarantine name that the storage has by then.
  test.runIf(process.getuid!() === 0)('a file of somebody else keeps the wipe waiting', () =>
    recoverAfter(
      ({ work }) => (writeFileSync(join(work, 'theirs'), ''), chownSync(join(work, 'theirs'), 12345, 12345)),
      { code: 'unsafe_path' },
      ({ partitions }) => chownSync(join(partitions, readdirSync(partitions)[0]!, 'theirs'), 0, 0),
    ),
  )

  test('nothing is removed for a home that has another name now', async () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {})
    onTestFinished(() => log.mockRestore())
    const installation = openInstallation()
    await wipeIncompletely(installation)
    const userData = join(installation.home, 'renamed')
    renameSync(installation.userData, userData)
    // The engine is still the same, so the pending wipe it knows was begun under the old path of
    // the user data.
    const renamed = { ...installation, userData, partitions: join(userData, 'partitions') }
    const next = startProfiles(renamed)
    await next.profiles.recoverPendingWipe()
    expect(log.mock.lastCall![1]).toMatchObject({ code: 'root_changed' })
    expect(readdirSync(renamed.partitions)).toHaveLength(1)
    expect(await ids(next)).toEqual(['personal'])
  })
})

test('a storage that is replaced while the pages end is not emptied', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => log.mockRestore())
  const installation = openInstallation()
  const { work, home } = installation
  const run = startProfiles(installation, {
    // This runs after the gate has closed and before the storage is cleared, which is the gap in
    // which the folder's identity can change unnoticed unless it is compared again.
    endPages: async () => {
      renameSync(work, join(home, 'moved'))
      mkdirSync(join(work, 'Network'), { recursive: true })
      writeFileSync(join(work, 'Network', 'Cookies'), 'of somebody else')
    },
  })
  await expect(run.profiles.wipeProfile('work')).rejects.toMatchObject({ code: 'pending_wipe' })
  expect(log.mock.lastCall![1]).toMatchObject({ code: 'path_changed' })
  // The file found here is the one written by `endPages` at the same path, so the replacement was
  // left alone.
  expect(hasLogin(installation)).toBe(true)
  expect(run.profileGate.disposition('work')).toBe('quiescing')
})

test('a browser that never lets go of its storage keeps neither the operator nor a quit', async () => {
  // Only these timers are faked, so promises and file operations go on in real time while the test
  // moves the clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  onTestFinished(() => void vi.useRealTimers())
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => log.mockRestore())
  const clearing = Promise.withResolvers<void>()
  const run = startProfiles(openInstallation(), {
    clear: () => (clearing.resolve(), new Promise<void>(() => {})),
  })
  // The expectation is attached before the clock moves, so that the rejection has a handler when
  // it comes.
  const wipe = expect(run.profiles.wipeProfile('work')).rejects.toMatchObject({ code: 'pending_wipe' })
  // The clock may not move before the wipe has reached the clearing, or the time would pass in an
  // earlier phase.
  await clearing.promise
  const drained = run.storage.drainOnQuit()
  // A second request to quit joins the drain that is under way.
  expect(run.storage.drainOnQuit()).toBe(drained)
  await vi.advanceTimersByTimeAsync(15_000)
  await wipe
  expect(log.mock.lastCall![1]).toMatchObject({ code: 'storage_clear_timeout' })
  await vi.advanceTimersByTimeAsync(30_000)
  // The wipe has given up, so no operation counts as active, but the clearing underneath has not
  // settled and is reported on its own.
  expect(await drained).toMatchObject({
    clean: false,
    timedOut: true,
    operations: ['execute_live', 'browser_data'],
    activeOperations: [],
    activeRawClearOperations: ['browser_data'],
  })
})
