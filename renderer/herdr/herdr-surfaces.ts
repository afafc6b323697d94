import { dock$, forgetClosed, herdrSurfaceId, openWorkbenchSurface } from '../app/dock.ts'
import { surfaceById } from '../app/workbench.ts'

export interface HerdrTerminals {
  readonly openNodeIds: () => readonly string[]
  /** The node whose terminal takes the keyboard. */
  readonly focusedNodeId: () => string | null
  readonly close: (nodeId: string) => void
  /** Calls back after every change of the other two. */
  readonly subscribe: (listener: () => void) => () => void
}

let herdrTerminals: HerdrTerminals | undefined

/** The dock follows these terminals from now on; answers how to stop. */
export function provideHerdrTerminals(terminals: HerdrTerminals): () => void {
  herdrTerminals = terminals
  syncHerdrWorkbenchSlot()
  return terminals.subscribe(syncHerdrWorkbenchSlot)
}

export function syncHerdrWorkbenchSlot(): void {
  const open = herdrTerminals?.openNodeIds() ?? []
  const focused = herdrTerminals?.focusedNodeId()
  forgetClosed('herdr', open)
  for (const nodeId of open) {
    const id = herdrSurfaceId(nodeId)
    if (nodeId === focused || !surfaceById(dock$.getState().registry, id)) {
      openWorkbenchSurface({ id, kind: 'herdr' })
    }
  }
}

export const closeHerdrTerminal = (nodeId: string): void => herdrTerminals?.close(nodeId)
