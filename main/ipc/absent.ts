import type { DemoApi, UpdateApi } from '../../shared/ipc/page-api.ts'
import type { OpenSubsystem, Shell } from '../app/subsystem.ts'
import { type CallsOf, NOT_YET } from './calls.ts'

const message = NOT_YET
const refused = { ok: false, error: message } as const

const demo: CallsOf<DemoApi> = {
  demoState: () => ({ active: false, autoroll: false }),
  demoCommand: () => refused,
  demoWriteEdl: () => refused,
}

const update = (currentVersion: string): CallsOf<UpdateApi> => {
  const status = { currentVersion, canInstall: false }
  const cannot = () => ({ ...status, phase: 'error', error: { code: 'unknown', message } }) as const
  return {
    updateGetState: () => ({ ...status, phase: 'idle' }),
    updateCheck: cannot,
    updateRestartAndInstall: cannot,
  }
}

/**
 * What the page is told about subsystems that are still to come: nothing known, or a refusal in the form that it
 * understands. A subsystem that arrives answers its calls itself and takes its group from here.
 */
export const absent = {
  open: ({ installation }: Shell<never>): OpenSubsystem => ({
    calls: {
      ...demo,
      ...update(installation.version),
    },
  }),
}
