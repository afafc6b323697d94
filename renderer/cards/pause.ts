import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import { PAUSED_CANVAS } from '../../shared/canvas/factory-pause.ts'
import type { PauseScope, PauseState } from '../../shared/ipc/records/factory.ts'
import { messageOf } from '../../shared/message-of.ts'
import { getOrlendApi } from '../app/bridge.ts'
import { state$ } from '../app/state.ts'

/** What the page knows of who may act on the open canvas. The main process decides. */
export interface PauseView {
  readonly canvasName: string
  /** False after a read that failed: the next view that needs the state reads again. */
  readonly hydrated: boolean
  readonly state: PauseState
  /** Why the last change was refused. */
  readonly error: string
}

export const pause$ = createStore<PauseView>()(() => ({
  canvasName: '',
  hydrated: false,
  state: PAUSED_CANVAS,
  error: '',
}))

export async function refreshPauseState(canvasName: string): Promise<void> {
  const read = getOrlendApi()?.factoryPauseState
  if (!read || !canvasName) return
  const state = await read(canvasName).catch(() => undefined)
  if (state$.getState().canvasName !== canvasName) return
  pause$.setState({ canvasName, hydrated: state !== undefined, state: state ?? PAUSED_CANVAS, error: '' })
}

/** Others may play and pause, too: another window, or the Ruvoded Center of a Remote. Answers how to stop. */
export function followPauses(): () => void {
  const stop = getOrlendApi()?.onFactoryPauseChanged?.(({ canvasName, state }) => {
    if (state$.getState().canvasName !== canvasName) return
    pause$.setState({ canvasName, hydrated: true, state, error: '' })
  })
  return () => stop?.()
}

const reading = new Set<string>()

/** Every card asks when it appears; they share one read. */
export function ensurePauseState(canvasName: string): void {
  const held = pause$.getState()
  if ((held.hydrated && held.canvasName === canvasName) || reading.has(canvasName)) return
  reading.add(canvasName)
  void refreshPauseState(canvasName).finally(() => reading.delete(canvasName))
}

/** Answers why the change was refused, or nothing. */
export async function setScopePaused(scope: PauseScope, paused: boolean): Promise<string> {
  const change = getOrlendApi()?.factoryPauseSet
  const { canvasName } = state$.getState()
  if (!change || !canvasName) return 'no canvas is open'
  try {
    const answer = await change(canvasName, scope, paused)
    if (state$.getState().canvasName !== canvasName) return ''
    if (!answer.ok) return refuse(answer.error)
    pause$.setState({ canvasName, hydrated: true, state: answer.state, error: '' })
    return ''
  } catch (cause) {
    return refuse(messageOf(cause))
  }
}

function refuse(error: string): string {
  pause$.setState({ error })
  return error
}

export const nodePausedIn = ({ pausedNodes }: PauseState, nodeId: string): boolean =>
  pausedNodes.includes(nodeId)

export const regionPausedIn = ({ pausedRegions }: PauseState, regionId: string): boolean =>
  pausedRegions.includes(regionId)

export const useNodePaused = (nodeId: string): boolean =>
  useStore(pause$, ({ state }) => nodePausedIn(state, nodeId))
