import { createStore } from 'zustand/vanilla'
import type { BoxAvailability, BoxFailure, BoxResourceRow } from '../../../../shared/ipc/records/hosts.ts'
import { messageOf } from '../../../../shared/message-of.ts'
import { getOrlendApi } from '../../../app/bridge.ts'
import { confirmDestructive } from '../../../app/document/questions.ts'
import { plainReason } from '../../../app/document/values.ts'
import { setError } from '../../../app/navigation.ts'

export type BoxOperation = 'refresh' | 'prepare' | 'stop' | 'resume'
type Work = 'loading' | 'create' | `${BoxOperation | 'remove'}:${string}`

interface Boxes {
  /** None until the first answer. */
  readonly availability?: BoxAvailability
  /** None until it could be read. */
  readonly list?: readonly BoxResourceRow[]
  readonly busy: readonly Work[]
  /** The machine that is being made, from the moment it has a name. */
  readonly newBoxId?: string
  /** Empty when there is nothing to say. */
  readonly message: string
  readonly failed: boolean
}

/** It takes minutes to rent a machine: what was begun goes on while nobody looks, and is here when he comes back. */
export const boxes$ = createStore<Boxes>()(() => ({ busy: [], message: '', failed: false }))

let isShown = false

/** For a panel that shows the machines. Answers what to call when it closes. */
export function showBoxes(): () => void {
  isShown = true
  void loadBoxes()
  return () => {
    isShown = false
    boxes$.setState({ message: '', failed: false })
  }
}

export function loadBoxes(): Promise<void> {
  return during('loading', async () => {
    const { boxAvailability, boxListOwned } = getOrlendApi() ?? {}
    if (!boxAvailability || !boxListOwned) throw new Error('Box integration is unavailable in this build.')
    // The list is there at once, the tool takes its time.
    await Promise.all([
      boxAvailability().then((availability) => boxes$.setState({ availability })),
      readList(),
    ])
  })
}

async function readList(): Promise<void> {
  const answer = await getOrlendApi()?.boxListOwned?.()
  if (!answer) return
  boxes$.setState({ list: answer.ok ? answer.boxes : undefined })
  if (!answer.ok) throw new Error(answer.message || 'Could not read owned Boxes.')
}

const PROGRESS_MS = 1500

export async function createBox(onFleetChanged: () => Promise<void>): Promise<void> {
  const create = getOrlendApi()?.boxCreate
  if (!create) return
  say('')
  const start = new Date().toISOString()
  const look = async () => {
    await readList()
    boxes$.setState(({ list }) => ({
      newBoxId: list?.findLast(({ enrolledAt }) => enrolledAt >= start)?.boxId,
    }))
  }
  const progress = setInterval(() => void look().catch(() => undefined), PROGRESS_MS)
  await during('create', async () => {
    try {
      const answer = await create()
      if (!answer.ok) throw new Error(creationFailure(answer))
      say('Box created, SSH verified, and enrolled in Ruvoded Fleet.')
    } finally {
      clearInterval(progress)
      // Also after a failure the machine may exist.
      await Promise.all([loadBoxes(), onFleetChanged()])
      boxes$.setState({ newBoxId: undefined })
    }
  })
}

function creationFailure({ message, recoveryBoxId, provisioningStage }: BoxFailure): string {
  const what = message || 'Box creation failed.'
  return recoveryBoxId && provisioningStage
    ? `${what.replace(/[^.!?]$/, '$&.')} Box ${recoveryBoxId} exists; retry from stage ${provisioningStage}.`
    : what
}

export async function operateBox(
  operation: BoxOperation,
  boxId: string,
  onFleetChanged: () => Promise<void>,
): Promise<void> {
  const { boxRefresh, boxPrepareSsh, boxStop, boxResume } = getOrlendApi() ?? {}
  const call = { refresh: boxRefresh, prepare: boxPrepareSsh, stop: boxStop, resume: boxResume }[operation]
  if (!call) return
  say('')
  await during(`${operation}:${boxId}`, async () => {
    try {
      const answer = await call(boxId)
      if (!answer.ok) throw new Error(answer.message || `Box ${operation} failed.`)
    } finally {
      // A machine that was woken up and then could not be reached runs all the same.
      await Promise.all([readList().catch(() => undefined), onFleetChanged()])
    }
  })
}

/** For a machine that does not run. */
export async function removeBox(boxId: string, onFleetChanged: () => Promise<void>): Promise<void> {
  const remove = getOrlendApi()?.boxRemove
  if (!remove) return
  say('')
  await during(`remove:${boxId}`, async () => {
    try {
      let answer = await remove(boxId)
      if ('question' in answer) {
        if (!(await confirmDestructive(answer.question))) return
        answer = await remove(boxId, true)
      }
      if (!answer.ok) throw new Error('message' in answer ? answer.message : 'The machine was not removed.')
    } finally {
      await Promise.all([readList().catch(() => undefined), onFleetChanged()])
    }
  })
}

async function during(work: Work, action: () => Promise<void>): Promise<void> {
  boxes$.setState(({ busy }) => ({ busy: [...busy, work] }))
  try {
    await action()
  } catch (cause) {
    const message = plainReason(messageOf(cause))
    say(message, true)
    if (!isShown && work !== 'loading') setError(message)
  } finally {
    boxes$.setState(({ busy }) => ({ busy: busy.toSpliced(busy.indexOf(work), 1) }))
  }
}

const say = (message: string, failed = false) => boxes$.setState({ message, failed })
