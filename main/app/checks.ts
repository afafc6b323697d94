import type { DoctorResult } from '../../shared/ipc/records/application.ts'
import { messageOf } from '../../shared/message-of.ts'
import { inTime } from '../base/deadlines.ts'
import type { Check } from '../base/subsystem.ts'

/** Longer than any check takes by its own limits: remote machines have 20 seconds. */
const CHECK_LIMIT_MS = 25_000

/** All side by side. One that fails or stays silent gets a row that says so. */
export function runChecks(
  checks: readonly Check[],
  limitMs = CHECK_LIMIT_MS,
): Promise<readonly DoctorResult[]> {
  const silent = () => new Error(`gave no answer within ${limitMs / 1000} seconds`)
  const rows = checks.map(async ({ name, run }): Promise<DoctorResult> => {
    try {
      return await inTime(run(), limitMs, silent)
    } catch (error) {
      const detail = messageOf(error)
      return { id: name, label: name, status: 'error', detail }
    }
  })
  return Promise.all(rows)
}
