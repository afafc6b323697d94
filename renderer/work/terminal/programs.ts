import { outlivesItsCard } from '../../../shared/canvas/on-delete.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { getOrlendApi } from '../../app/bridge.ts'
import type { RunningPrograms } from '../../app/document/programs.ts'
import { saveOf } from '../../app/document/saves.ts'
import { nativeBinding } from '../../app/document/terminal-binding.ts'
import { state$ } from '../../app/state.ts'
import { closeTerminalSurface, isLive, rememberTerminalSession } from './terminals.ts'

export async function runningPrograms(cards: readonly CanvasNode[]): Promise<RunningPrograms> {
  const { canvasName } = state$.getState()
  const running = await Promise.all(cards.map((card) => ownsRunningProgram(card, canvasName)))
  const owners = cards.filter((_card, index) => running[index])
  const staying = owners.filter(({ devev }) => outlivesItsCard(devev?.terminal)).length
  return { ending: owners.length - staying, staying }
}

async function ownsRunningProgram(card: CanvasNode, canvasName: string): Promise<boolean> {
  const binding = nativeBinding(card)
  const get = getOrlendApi()?.terminalGet
  if (!binding || !get) return false
  const session = await get(binding.bindingId, binding.hostId).catch(() => undefined)
  if (!session || !isLive(session)) return false
  // A canvas may hold a copy of a card that stands on another one.
  return session.detached || (session.canvasName === canvasName && session.nodeId === card.id)
}

/**
 * The cards are deleted: nothing shows their programs any more. The main process ends these as soon as it has stored
 * the canvas. Of a card that was never stored it does not know.
 */
export function leavePrograms(cards: readonly CanvasNode[]): void {
  const { canvasName } = state$.getState()
  const stored = saveOf(canvasName).stored
  for (const card of cards) {
    const binding = nativeBinding(card)
    if (!binding) continue
    closeTerminalSurface(card.id)
    rememberTerminalSession(binding.bindingId, undefined)
    const isStored = stored?.nodes.some(({ id }) => id === card.id)
    if (!isStored && !outlivesItsCard(card.devev?.terminal)) void stopProgram(card, canvasName)
  }
}

async function stopProgram(card: CanvasNode, canvasName: string): Promise<void> {
  if (!(await ownsRunningProgram(card, canvasName))) return
  const { bindingId, hostId } = nativeBinding(card)!
  await getOrlendApi()
    ?.terminalKill?.(bindingId, hostId)
    .catch(() => undefined)
}
