import { X } from 'lucide-react'
import { useEffect, useEffectEvent, useRef } from 'react'
import { registerCanvasDraftCommit } from '../../app/canvas/drafts.ts'
import { NEW_NOTE } from '../../app/canvas/factories.ts'
import { Button, IconButton } from '../../ui/button.tsx'
import { Eyebrow } from '../../ui/captions.tsx'
import { FocusSurface } from '../../ui/focus-surface.tsx'
import { isSaveKey } from './card-editors.tsx'
import css from './note-edit-modal.module.css'

interface NoteEditModalProps {
  draft: string
  onChange: (draft: string) => void
  onCommit: () => void
  onDiscard: () => void
}

const SAMPLE = '# Title\n\n- a list item\n\nSome **bold** text and `inline code`.'

/** The large editor of a note. Only Escape and the cross drop the text. */
export function NoteEditModal({ draft, onChange, onCommit, onDiscard }: NoteEditModalProps) {
  const field = useRef<HTMLTextAreaElement>(null)
  const commit = useEffectEvent(onCommit)
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.defaultPrevented || event.isComposing) return
    if (event.key === 'Escape') onDiscard()
    else if (isSaveKey(event)) onCommit()
    else return
    event.preventDefault()
  })

  useEffect(() => {
    field.current!.focus({ preventScroll: true })
    if (field.current!.value === NEW_NOTE) field.current!.select()
    else field.current!.setSelectionRange(-1, -1)
    const unregister = registerCanvasDraftCommit(() => commit())
    const listener = (event: KeyboardEvent) => onKeyDown(event)
    // Before the page's own keys, which listen on the window.
    document.addEventListener('keydown', listener)
    return () => {
      unregister()
      document.removeEventListener('keydown', listener)
    }
  }, [])

  return (
    <FocusSurface
      label="Edit note"
      measure="document"
      height="resizable"
      layer="detail"
      closeOnEscape={false}
      onClose={onCommit}
    >
      <header className={css.header}>
        <Eyebrow>note · markdown</Eyebrow>
        <Button variant="primary" onClick={onCommit}>
          done
        </Button>
        <IconButton aria-label="Close without saving" data-tooltip="discard" onClick={onDiscard}>
          <X />
        </IconButton>
      </header>
      <textarea
        ref={field}
        className={css.text}
        aria-label="Note markdown"
        spellCheck
        placeholder={SAMPLE}
        value={draft}
        onChange={(event) => onChange(event.target.value)}
      />
      <footer className={css.footer}>⌘↵ save · esc discard</footer>
    </FocusSurface>
  )
}
