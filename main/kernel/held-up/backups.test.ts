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
  const then = new Date(2030, 11, 13, 9)
  utimesSync(last, then, then)
  const lookOn = (day: number, hour = 8) => backUpOnceADay(engine, new Date(2030, 11, day, hour).getTime())

  const full = vi.spyOn(engine, 'backup').mockReturnValue(Effect.die(new Error('no room; make some')))
  await lookOn(14)
  expect(missingBackups()).toEqual([])
  // Whatever is saved after that will be lost as well.
  full.mockReturnValueOnce(Effect.die(new Error('state database is damaged: orlend.db')))
  await lookOn(14, 10)
  expect(missingBackups()).toHaveLength(1)
  await lookOn(15)
  expect(missingBackups()).toMatchObject([
    {
      who: 'No backup',
      what: 'since 13 December: no room',
      todo: 'Make some. It is tried again every hour.',
    },
  ])
  full.mockRestore()
  await lookOn(16)
  expect(missingBackups()).toEqual([])
})
