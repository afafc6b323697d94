/*
 * Keeps the last known update status and a busy flag in one store, fed from two sides: events of
 * the bridge, and answers to the calls made here. An event sets both fields at once, with busy
 * following from its phase. A check or an installation raises busy before its call and settles it
 * afterwards, also on failure. Where the bridge lacks the method, the store stays as it is.
 */
import { createStore } from 'zustand/vanilla'
import type { UpdatePhase, UpdateStatus } from '../../shared/ipc/records/application.ts'
import { getOrlendApi } from './bridge.ts'

export interface UpdateState {
  readonly status: UpdateStatus
  readonly busy: boolean
}

export const updateState$ = createStore<UpdateState>()(() => ({
  status: { phase: 'idle', currentVersion: '0.0.0', canInstall: false },
  busy: false,
}))

const BUSY_PHASES: ReadonlySet<UpdatePhase> = new Set(['checking', 'downloading', 'installing'])

let started = false

/** Answers nothing while it runs already. */
export function startUpdateBridge(): (() => void) | undefined {
  const api = getOrlendApi()
  if (started || !api?.updateGetState) return undefined
  started = true
  const unsubscribe = api.onUpdateStateChanged?.((status) =>
    updateState$.setState({ status, busy: BUSY_PHASES.has(status.phase) }),
  )
  // The first answer sets only the status and leaves busy alone; a failed query changes nothing.
  api.updateGetState().then(
    (status) => updateState$.setState({ status }),
    () => undefined,
  )
  return () => {
    unsubscribe?.()
    started = false
  }
}

export async function checkForUpdates(): Promise<UpdateStatus | undefined> {
  const check = getOrlendApi()?.updateCheck
  if (!check) return undefined
  updateState$.setState({ busy: true })
  // A failure still reaches the caller, but the finally block settles busy first.
  try {
    const status = await check()
    updateState$.setState({ status })
    return status
  } finally {
    updateState$.setState({ busy: false })
  }
}

export async function restartAndInstallUpdate(): Promise<UpdateStatus | undefined> {
  const install = getOrlendApi()?.updateRestartAndInstall
  if (!install) return undefined
  updateState$.setState({ busy: true })
  try {
    const status = await install()
    updateState$.setState({ status })
    return status
  } finally {
    // While installing the application is about to restart: the controls stay busy.
    updateState$.setState(({ status }) => ({ busy: status.phase === 'installing' }))
  }
}
