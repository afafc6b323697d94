import { afterEach, expect, it, vi } from 'vitest'
import { timeOf } from './time.ts'

afterEach(() => {
  vi.unstubAllEnvs()
  vi.useRealTimers()
})

// The first two are alike in winter only, and in the last one it is the next day already.
it.each(['Europe/London', 'Africa/Abidjan', 'Pacific/Kiritimati'])(
  'times are those of the laptop, which is in %s now',
  (timeZone) => {
    const noon = Date.UTC(2030, 6, 1, 12)
    vi.useFakeTimers({ now: noon })
    vi.stubEnv('TZ', timeZone)
    const format = (dateStyle?: 'medium') =>
      new Intl.DateTimeFormat(undefined, { timeStyle: 'short', dateStyle, timeZone })
    expect(timeOf(noon)).toBe(format().format(noon))
    expect(timeOf(noon - 86_400_000)).toBe(format('medium').format(noon - 86_400_000))
  },
)
