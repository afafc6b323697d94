import { createStore } from 'zustand/vanilla'
import type { CanvasDoc } from '../../../shared/canvas/types.ts'
import { state$ } from '../state.ts'
import { leaveEdits } from './left-store.ts'
import { editsOf } from './unsaved.ts'
import type { UnsavedEdits } from './unsaved.ts'

/** A canvas's way to the disk, as far as the page knows it. `saving.ts` goes it. */
export interface CanvasSave {
  /** The newest document until it is stored, also while it is being written. */
  readonly unsaved?: CanvasDoc
  /** Why that could not be written. What was refused will be refused again, as long as it stays as it is. */
  readonly failed?: keyof typeof HELP
  /** What the main process holds, */
  readonly revision?: string
  /** and its document as far as the page has seen it. */
  readonly stored?: CanvasDoc
  /** What an earlier page had not saved, while the canvas cannot be read. */
  readonly left?: UnsavedEdits
  /** The canvas is being removed: nothing of it is to be saved. */
  readonly abandoned?: boolean
}

const saves$ = createStore<ReadonlyMap<string, CanvasSave>>()(() => new Map())

export const saveOf = (name: string): CanvasSave => saves$.getState().get(name) ?? {}

/** A new document takes away the failure of the one before. */
export function setSave(name: string, change: CanvasSave): void {
  const save = { ...saveOf(name), ...('unsaved' in change && { failed: undefined }), ...change }
  saves$.setState(new Map(saves$.getState()).set(name, save), true)
}

export const unsavedCanvases = (): string[] =>
  [...saves$.getState()].filter(([, { unsaved }]) => unsaved).map(([name]) => name)

export const hasPendingCanvasChanges = (name: string): boolean => saveOf(name).unsaved !== undefined

/** How much of the typing a page that dies may take along. */
const COPY_MS = 500
let copying: ReturnType<typeof setTimeout> | undefined
let typed: (() => CanvasDoc) | undefined

/**
 * What stands in an open editor may be an hour's work, and is no edit yet. `withTyped` answers the open document with
 * it; nothing when the editor closes, or holds nothing new.
 */
export function keepTyped(withTyped: (() => CanvasDoc) | undefined): void {
  typed = withTyped
  copying ??= setTimeout(leaveUnsaved, COPY_MS)
}

/** Puts on the disk what a page that dies would take along. */
function leaveUnsaved(): void {
  clearTimeout(copying)
  copying = undefined
  const { canvasName } = state$.getState()
  leaveEdits(
    [...saves$.getState()].flatMap(([name, { unsaved, stored, left }]) => {
      const doc = (name === canvasName && typed?.()) || unsaved
      return doc ? editsOf(name, doc, stored) : (left ?? [])
    }),
  )
}

/** What becomes of edits whose save has failed. */
const HELP = {
  'for now':
    'are not saved yet. They are safe as long as this window stays open, and saving is tried again every few seconds. ' +
    'Retry the save before you quit.',
  refused: 'cannot be saved as they are. Undo or correct them; the next start shows them again.',
  'no database': 'are not saved. They wait until there is a database again, also for the next start.',
} as const

let shownFailure = ''

/** Says "saved" only when nothing waits. Takes away the message of an earlier failed save, and no other. */
function showSaveState(): void {
  const waiting = unsavedCanvases()
  const saveState = waiting.some((name) => saveOf(name).failed)
    ? 'error'
    : waiting.length > 0
      ? 'saving'
      : 'saved'
  const { saveState: shown, error } = state$.getState()
  if (saveState !== shown) state$.setState({ saveState })
  if (saveState !== 'saved' || !shownFailure) return
  state$.setState({ saveHelp: '', error: error === shownFailure ? '' : error })
  shownFailure = ''
}

export function showSaveFailure(name: string, message: string): void {
  shownFailure = message
  const help = HELP[saveOf(name).failed ?? 'for now']
  state$.setState({ error: message, saveHelp: `Your latest changes to canvas "${name}" ${help}` })
}

saves$.subscribe(leaveUnsaved)
saves$.subscribe(showSaveState)
