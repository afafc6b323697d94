import type { Application } from '../../platform/index.ts'
import { platformSupervisor } from './supervisor.ts'
import type { Supervisor } from './supervisor.ts'

interface Options {
  readonly app: Pick<Application, 'requestSingleInstanceLock' | 'releaseSingleInstanceLock' | 'quit'>
  readonly exit: (reason: string) => Promise<void>
  readonly supervisor?: Supervisor | undefined
}

/** Leaves the run to the service of the system, where there is one that waits for it. Answers whether to go on here. */
export async function ensureSupervised({
  app,
  exit,
  supervisor = platformSupervisor(),
}: Options): Promise<boolean> {
  const state = await supervisor?.observe()
  if (supervisor === undefined || (state !== 'stopped' && state !== 'other')) return true
  app.releaseSingleInstanceLock()
  if (await supervisor.start()) {
    await exit(`${supervisor.name}-handoff`)
    return false
  }
  if (!app.requestSingleInstanceLock()) {
    app.quit()
    return false
  }
  console.error(`[${supervisor.name}] handoff failed — running unsupervised this session`)
  return true
}
