import type { CanvasDoc } from '../../../shared/canvas/types.ts'
import { state$ } from '../state.ts'
import { keepUnsaved } from './unsaved.ts'
import type { TypedNote } from './unsaved.ts'

/** What the page knows of each canvas's way to the disk, and how it shows it. Saving itself is `saving.ts`. */

export interface SaveRequest {
  readonly name: string
  readonly doc: CanvasDoc
}

/**
 * The newest document of each canvas that waits to be written. One that was refused will be refused again, as long as
 * it stays as it is.
 */
export const pendingSaves = new Map<
  string,
  { readonly doc: CanvasDoc; readonly failed?: keyof typeof HELP }
>()

/** The revision that the main process holds, and its document as far as the page has seen it. */
export const storedCanvases = new Map<string, { readonly revision: string; readonly doc?: CanvasDoc }>()

/** Canvases that are being removed: nothing is written for them any more. */
export const abandonedNames = new Set<string>()

export function getCanvasRevision(name: string): string | undefined {
  return storedCanvases.get(name)?.revision
}

/** `doc` is the document that the main process holds under this revision, when the page has it. */
export function acceptCanvasRevision(name: string, revision: string, doc?: CanvasDoc): void {
  storedCanvases.set(name, { revision, doc })
}

let typed: TypedNote | undefined

/** Puts on the disk what a page that dies would take along. */
export const leaveUnsaved = (): void => keepUnsaved(pendingSaves, storedCanvases, typed)

/** Tells what stands in the open editor of a note; nothing when it closes. */
export function keepTypedNote(note: TypedNote | undefined): void {
  typed = note
  leaveUnsaved()
}

/** A canvas of this name is shown or made again. */
export function clearAbandonedCanvas(name: string): void {
  abandonedNames.delete(name)
}

let shownFailure = ''

/** What becomes of edits whose save has failed. */
const HELP = {
  'for now':
    'are not saved yet. They are safe as long as this window stays open. Retry the save before you quit; your next ' +
    'edit tries again as well.',
  refused: 'cannot be saved as they are. Undo or correct them; the next start shows them again.',
  'no database': 'are not saved. They wait until there is a database again, also for the next start.',
} as const

/** Shows "saved" only when nothing waits. Takes away the message of an earlier failed save, and no other. */
export function showSaveProgress(): void {
  leaveUnsaved()
  const waiting = [...pendingSaves.values()]
  if (waiting.some(({ failed }) => failed)) return state$.setState({ saveState: 'error' })
  const { error } = state$.getState()
  state$.setState({
    saveState: waiting.length > 0 ? 'saving' : 'saved',
    saveHelp: '',
    error: error === shownFailure ? '' : error,
  })
  shownFailure = ''
}

export function showSaveFailure(name: string, message: string): void {
  leaveUnsaved()
  shownFailure = message
  const help = HELP[pendingSaves.get(name)?.failed ?? 'for now']
  state$.setState({
    saveState: 'error',
    error: message,
    saveHelp: `Your latest changes to canvas "${name}" ${help}`,
  })
}
