import type { DevevBrowser, DevevHerdr, DevevTerminal } from './types.ts'

// What deleting a node does to the thing that it is bound to.

export const resolveHerdrOnDelete = (herdr?: DevevHerdr) => herdr?.onDelete ?? 'detach'
export const resolveTerminalOnDelete = (terminal?: DevevTerminal) => terminal?.onDelete ?? 'detach'
export const resolveBrowserOnDelete = (browser?: DevevBrowser) => browser?.onDelete ?? 'kill-session'

type HerdrDeleteAction = 'kill-pane' | 'detach' | 'noop'

export function herdrDeleteAction({
  onDelete,
  paneId,
  explicitKill,
}: Pick<DevevHerdr, 'onDelete' | 'paneId'> & { readonly explicitKill: boolean }): HerdrDeleteAction {
  if (explicitKill) return paneId ? 'kill-pane' : 'noop'
  return onDelete === 'kill-pane' && paneId ? 'kill-pane' : 'detach'
}

/** The program in a terminal ends with its card, unless the card itself says otherwise. */
export const outlivesItsCard = (terminal?: DevevTerminal) => terminal?.onDelete === 'detach'
