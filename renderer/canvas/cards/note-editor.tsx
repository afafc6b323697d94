import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import { commitCanvasEditorDrafts } from '../../app/canvas/drafts.ts'
import { keepTypedNote } from '../../app/canvas/saves.ts'
import { editText } from '../../app/canvas/setters.ts'
import { state$ } from '../../app/state.ts'
import { NoteEditModal } from './note-edit-modal.tsx'

interface NoteDraft {
  readonly nodeId: string
  readonly start: string
  readonly text: string
}

const draft$ = createStore<NoteDraft | undefined>()(() => undefined)

/** How much of the typing a page that dies may take along. */
const COPY_MS = 500
let copying: ReturnType<typeof setTimeout> | undefined

draft$.subscribe((draft) => {
  if (draft) return void (copying ??= setTimeout(copyDraft, COPY_MS))
  clearTimeout(copying)
  copyDraft()
})

function copyDraft(): void {
  copying = undefined
  const draft = draft$.getState()
  const isTyped = draft && draft.text !== draft.start
  keepTypedNote(isTyped ? { canvas: state$.getState().canvasName, ...draft } : undefined)
}

/** Opens the large editor, with what was typed on the card until now. */
export function editNote(nodeId: string): void {
  commitCanvasEditorDrafts()
  const node = state$.getState().doc.nodes.find(({ id }) => id === nodeId)
  if (node?.type === 'text') draft$.setState({ nodeId, start: node.text, text: node.text })
}

/** Belongs to the field and not to the card, which is taken away whenever it leaves the view. */
export function NoteEditor() {
  const draft = useStore(draft$)
  if (!draft) return null
  const close = () => draft$.setState(undefined)
  const commit = () => {
    close()
    if (draft.text !== draft.start) editText(draft.nodeId, draft.text)
  }
  return (
    <NoteEditModal
      key={draft.nodeId}
      draft={draft.text}
      onChange={(text) => draft$.setState({ text })}
      onCommit={commit}
      onDiscard={close}
    />
  )
}
