import { useMemo } from 'react'
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import type { CanvasNode } from '../../shared/canvas/types.ts'
import type { SentWork } from '../../shared/ipc/records/canvas.ts'
import { textOf } from '../../shared/work/item-text.ts'
import type { Task } from '../../shared/work/types.ts'
import { getOrlendApi } from './bridge.ts'
import { setError } from './navigation.ts'
import { state$, usePageState } from './state.ts'
import type { PageState } from './state.ts'
import { unsentWork } from './unsent-text.ts'

/** What other machines have to do on the open canvas, and have not answered yet. */
const sent$ = createStore<readonly SentWork[]>()(() => [])

export const onSentWork = (listener: () => void): (() => void) => sent$.subscribe(listener)

/** Whether the operator has done his part, and the machine of the item has only not heard of it. */
export const isOnItsWay = (itemId: string | undefined): boolean =>
  sent$.getState().some((one) => one.itemId === itemId)

let looks = 0

export async function lookForSentWork(): Promise<void> {
  const mine = ++looks
  const { canvasName, machineLinks } = state$.getState()
  const call = getOrlendApi()?.workSent
  // Most canvases are the work of one machine.
  const answer = machineLinks.length > 0 && canvasName ? await call?.(canvasName).catch(() => undefined) : []
  if (!answer || mine !== looks) return
  const before = sent$.getState()
  for (const { id, itemId, refusal, hostId, message } of answer) {
    if (refusal === undefined || !before.some((one) => one.id === id)) continue
    setError(`${machineName(state$.getState(), hostId)} did not take your change: ${refusal}`)
    if (message) unsentWork.putBack(`answer to ${itemId}`, textOf(message.parts))
  }
  const waiting = answer.filter(({ refusal }) => refusal === undefined)
  if (waiting.length + before.length > 0) sent$.setState(waiting, true)
}

/** Busy agents change a canvas many times a second. */
const LOOK_AGAIN_MS = 300

/** Keeps the list up to date with the open canvas. */
export function followSentWork(): () => void {
  let next: ReturnType<typeof setTimeout> | undefined
  const look = () => {
    next ??= setTimeout(() => {
      next = undefined
      void lookForSentWork()
    }, LOOK_AGAIN_MS)
  }
  const stops = [
    getOrlendApi()?.onCanvasChanged?.((name) => name === state$.getState().canvasName && look()),
    state$.subscribe((now, before) => {
      const isOther = now.canvasName !== before.canvasName
      if (isOther || now.machineLinks.length !== before.machineLinks.length) look()
    }),
  ]
  look()
  return () => {
    clearTimeout(next)
    for (const stop of stops) stop?.()
  }
}

/** What is on its way to the machine that keeps the item. Until it has arrived, nothing else can be asked of it. */
export interface OnItsWay {
  readonly machine: string
  /** The item itself is. */
  readonly isNew: boolean
  readonly text: string
}

export function useOnItsWay(itemId: string): OnItsWay | undefined {
  const sent = useStore(sent$, (all) => all.find((one) => one.itemId === itemId))
  const machine = usePageState((state) => machineName(state, sent?.hostId))
  if (!sent) return undefined
  return { machine, isNew: sent.task !== undefined, text: textOf(sent.message?.parts ?? []) }
}

/** Those to which no answer is on its way. */
export function useUnanswered(requests: readonly Task[]): readonly Task[] {
  const sent = useStore(sent$)
  return requests.filter(({ id }) => !sent.some(({ itemId }) => itemId === id))
}

const machineName = ({ machineLinks }: PageState, hostId = 'another machine'): string =>
  machineLinks.find((link) => link.hostId === hostId)?.label ?? hostId

const NO_TASKS: readonly Task[] = []

/** The tasks of a queue, with those that its machine has not got yet. */
export function useTasksOf(node: CanvasNode): readonly Task[] {
  const tasks = node.devev?.tasks?.items ?? NO_TASKS
  const sent = useStore(sent$)
  return useMemo(() => {
    const isNew = ({ nodeId, itemId }: SentWork) =>
      nodeId === node.id && !tasks.some(({ id }) => id === itemId)
    const added = sent.flatMap((one) => (one.task && isNew(one) ? one.task : []))
    return added.length > 0 ? [...tasks, ...added] : tasks
  }, [tasks, sent, node.id])
}
