import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { ChangeEvent, KeyboardEvent } from 'react'
import { registerCanvasDraftCommit } from '../app/document/flush-edits.ts'
import { state$ } from '../app/state.ts'
import { useTypedEdit } from '../app/use-typed-edit.ts'
import css from './card-editors.module.css'
import { isQuickToEdit } from './text-part.ts'

interface EditorProps {
  /** The accessible name. */
  label: string
  initial: string
  /** Puts a text that was changed into the document. */
  onSave: (text: string) => void
  onClose: () => void
}

/** A field that takes the place of what it edits. Leaving it keeps the text, Escape drops it. */
export function LineEditor(props: EditorProps) {
  const [initial] = useState(() => (isQuickToEdit(props.initial) ? props.initial : ''))
  const isEnter = (event: KeyPress) => event.key === 'Enter'
  const { field, ...bound } = useCardEditor<HTMLInputElement>({ ...props, initial }, isEnter)
  const placeholder = initial === props.initial ? undefined : 'too long to show: write it anew'
  return <input ref={field} type="text" spellCheck={false} placeholder={placeholder} {...bound} />
}

/** The same for many lines: Enter makes a new one. */
export function TextEditor(props: EditorProps) {
  const { field, ...bound } = useCardEditor<HTMLTextAreaElement>(props, isSaveKey)
  return <textarea ref={field} {...bound} />
}

export const isSaveKey = ({ key, metaKey, ctrlKey }: KeyPress): boolean =>
  key === 'Enter' && (metaKey || ctrlKey)

type KeyPress = Pick<KeyboardEvent, 'key' | 'metaKey' | 'ctrlKey'>

function useCardEditor<Field extends HTMLInputElement | HTMLTextAreaElement>(
  { label, initial, onSave, onClose }: EditorProps,
  isCommit: (event: KeyPress) => boolean,
) {
  // What others write meanwhile does not disturb the draft, and an untouched draft does not undo it.
  const [start] = useState(initial)
  const [draft, setDraft] = useState(start)
  const field = useRef<Field>(null)
  const ended = useRef(false)
  const end = (keep: boolean) => {
    if (ended.current) return
    ended.current = true
    onClose()
    if (keep && draft !== start) onSave(draft)
  }
  useTypedEdit(draft === start ? undefined : () => onSave(draft))
  useLayoutEffect(() => {
    field.current!.focus({ preventScroll: true })
    field.current!.select()
    comeCloser(field.current!)
  }, [])
  // The card may leave the view while somebody writes on it.
  const leave = useEffectEvent(() => end(true))
  useEffect(() => {
    const unregister = registerCanvasDraftCommit(() => leave())
    return () => {
      unregister()
      leave()
    }
  }, [])
  return {
    field,
    'aria-label': label,
    // Arabic and Hebrew are written from the right.
    dir: 'auto',
    className: `${css.editor} nodrag nopan nowheel`,
    value: draft,
    onChange: (event: ChangeEvent<Field>) => setDraft(event.target.value),
    onBlur: () => end(true),
    onKeyDown: (event: KeyboardEvent<Field>) => {
      event.stopPropagation()
      if (event.nativeEvent.isComposing) return
      const commits = isCommit(event)
      if (!commits && event.key !== 'Escape') return
      event.preventDefault()
      end(commits)
      event.currentTarget.closest<HTMLElement>('.react-flow__node')?.focus({ preventScroll: true })
    },
    onClick: stop,
    onDoubleClick: stop,
  }
}

/** From far away nobody can read what is typed. */
function comeCloser(field: HTMLElement): void {
  const card = field.closest('[data-far], [data-distance]')?.closest('.react-flow__node')
  if (card) state$.setState({ focusNodeId: card.getAttribute('data-id')!, addedNodeId: '' })
}

const stop = (event: { stopPropagation(): void }) => event.stopPropagation()
