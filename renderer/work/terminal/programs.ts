import { outlivesItsCard } from '../../../shared/canvas/on-delete.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import type { SessionSummary } from '../../../shared/ipc/records/terminal.ts'
import { getOrlendApi } from '../../app/bridge.ts'
import type { RunningPrograms } from '../../app/document/node-owners.ts'
import { saveOf } from '../../app/document/saves.ts'
import { nativeBinding } from '../../app/document/terminal-binding.ts'
import { state$ } from '../../app/state.ts'
import { closeTerminalSurface, isLive, rememberTerminalSession, terminal$ } from './terminals.ts'

/** Somebody waits for the question. */
const PATIENCE_MS = 1000

export async function runningPrograms(cards: readonly CanvasNode[]): Promise<RunningPrograms> {
  const { canvasName } = state$.getState()
  const running = await Promise.all(
    cards.map(async (card) => {
      const late = new Promise<never>((_resolve, reject) => setTimeout(reject, PATIENCE_MS))
      // A program on a machine that does not answer most likely runs as it did.
      const session = await Promise.race([sessionOf(card), late]).catch(() => knownSessionOf(card))
      return ownsProgram(card, canvasName, session)
    }),
  )
  const owners = cards.filter((_card, index) => running[index])
  const staying = owners.filter(({ devev }) => outlivesItsCard(devev?.terminal)).length
  return { ending: owners.length - staying, staying }
}

async function sessionOf(card: CanvasNode): Promise<SessionSummary | undefined> {
  const binding = nativeBinding(card)
  const session = binding && (await getOrlendApi()?.terminalGet?.(binding.bindingId, binding.hostId))
  return session ?? undefined
}

const knownSessionOf = (card: CanvasNode): SessionSummary | undefined =>
  terminal$.getState().sessionByBindingId[nativeBinding(card)!.bindingId]

function ownsProgram(card: CanvasNode, canvasName: string, session: SessionSummary | undefined): boolean {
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
  const session = await sessionOf(card).catch(() => undefined)
  if (!ownsProgram(card, canvasName, session)) return
  const { bindingId, hostId } = nativeBinding(card)!
  await getOrlendApi()
    ?.terminalKill?.(bindingId, hostId)
    .catch(() => undefined)
}
