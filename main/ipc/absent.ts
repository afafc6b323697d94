import type { DemoApi } from '../../shared/ipc/page-api.ts'
import type { OpenSubsystem } from '../app/subsystem.ts'
import { type CallsOf, NOT_YET } from './calls.ts'

const refused = { ok: false, error: NOT_YET } as const

const demo: CallsOf<DemoApi> = {
  demoState: () => ({ active: false, autoroll: false }),
  demoCommand: () => refused,
  demoWriteEdl: () => refused,
}

/**
 * What the page is told about subsystems that are still to come: nothing known, or a refusal in the form that it
 * understands. A subsystem that arrives answers its calls itself and takes its group from here.
 */
export const absent = {
  open: (): OpenSubsystem => ({ calls: demo }),
}
