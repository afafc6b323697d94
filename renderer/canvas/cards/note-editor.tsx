import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import type { TextNode } from '../../../shared/canvas/types.ts'
import { commitDoc } from '../../app/document/document.ts'
import { commitCanvasEditorDrafts } from '../../app/document/flush-edits.ts'
import { nodeById } from '../../app/document/edit.ts'
import { editText } from '../../app/document/setters.ts'
import { state$ } from '../../app/state.ts'
import { useTypedEdit } from '../../app/use-typed-edit.ts'
import { NoteEditModal } from './note-edit-modal.tsx'

interface NoteDraft {
  /** As it was when the editor opened. */
  readonly node: TextNode
  readonly text: string
}

const draft$ = createStore<NoteDraft | undefined>()(() => undefined)

/** Opens the large editor, with what was typed on the card until now. */
export function editNote(nodeId: string): void {
  // The end of a double click asks for it again.
  if (draft$.getState()?.node.id === nodeId) return
  commitCanvasEditorDrafts()
  const node = nodeById(state$.getState().doc, nodeId)
  if (node?.type === 'text') draft$.setState({ node, text: node.text })
}

/** For every editor of a note. `node` is the note as it was when the editor opened. */
export function saveNote(node: TextNode, text: string): void {
  const { doc } = state$.getState()
  if (text === node.text) return
  if (nodeById(doc, node.id)) editText(node.id, text)
  // The note was deleted meanwhile: it comes back, with the new text.
  else commitDoc({ ...doc, nodes: [...doc.nodes, { ...node, text }] })
}

/** Belongs to the field and not to the card, which is taken away whenever it leaves the view. */
export function NoteEditor() {
  const draft = useStore(draft$)
  const isTyped = draft && draft.text !== draft.node.text
  useTypedEdit(isTyped ? () => saveNote(draft.node, draft.text) : undefined)
  if (!draft) return null
  const close = () => draft$.setState(undefined)
  const commit = () => {
    saveNote(draft.node, draft.text)
    close()
  }
  return (
    <NoteEditModal
      key={draft.node.id}
      draft={draft.text}
      onChange={(text) => draft$.setState({ text })}
      onCommit={commit}
      onDiscard={close}
    />
  )
}
