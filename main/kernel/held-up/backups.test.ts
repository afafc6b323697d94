/*
 * Takes one real backup, dates it back, makes the later ones fail, and reads what the operator is
 * told after each try. The steps build on each other: `missingBackups` takes no argument and
 * answers from what the tries before it have left.
 */
import { utimesSync } from 'node:fs'
import { Effect } from 'effect'
import { expect, test, vi } from 'vitest'
import { backUpOnceADay } from '../../state/daily-backups.ts'
import { openTemporaryState } from '../../state/home.fixture.ts'
import { missingBackups } from './backups.ts'

test('backups that fail are named from the second day on, or at once for damage, until there is one', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { engine } = openTemporaryState()
  const { path: last } = await Effect.runPromise(engine.backup())
  // Months count from 0, so this is 13 December, 09:00 local time.
  const then = new Date(2030, 11, 13, 9)
  utimesSync(last, then, then)
  const lookOn = (day: number, hour = 8) => backUpOnceADay(engine, new Date(2030, 11, day, hour).getTime())

  const full = vi.spyOn(engine, 'backup').mockReturnValue(Effect.die(new Error('no room; make some')))
  // 23 hours after the last backup, which is too early to tell.
  await lookOn(14)
  expect(missingBackups()).toEqual([])
  // 47 hours after it. The message is cut at its semicolon, and `make some` becomes the advice.
  await lookOn(15)
  expect(missingBackups()).toMatchObject([
    {
      who: 'No backup',
      what: 'since 13 December: no room',
      todo: 'Make some. It is tried again every hour.',
    },
  ])
  const rescue = { path: last, isRescue: true, schemaSha256: '', schemaVersion: 1 } as const
  // Once only: the try after this one fails again.
  full.mockReturnValueOnce(Effect.succeed(rescue))
  await lookOn(15, 10)
  const todo = `uit, and put a copy of that backup in its place: ${last}.`
  expect(missingBackups()).toMatchObject([
    {
      who: 'The database',
      what: 'is damaged. All that was in it on 15 December at 10:00 is saved',
      todo: `Q${todo}`,
    },
  ])
  await lookOn(15, 12)
  // From 13 December at 09:00 to 15 December at 12:00 are 51 hours.
  expect(missingBackups()).toMatchObject([
    {
      what: expect.stringMatching(
        /cannot be saved: no room; make some\. Its newest sound backup is of 13 December at 09:00; what came in the 51 hours/,
      ),
      todo: `Mend that; if it is of no use, q${todo}`,
    },
  ])
  // The real backup runs again, and its success clears the row.
  full.mockRestore()
  await lookOn(16)
  expect(missingBackups()).toEqual([])
})
