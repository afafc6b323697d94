/*
 * Edits a note's markdown in a large panel while the parent holds the whole draft. The textarea
 * shows only the slice that `part` marks out, and each change is spliced back into the full text
 * before it goes up. Save keys, the done button and the closing of the surface commit, while
 * Escape discards; that is why FocusSurface is told not to close on Escape itself. While mounted,
 * the editor is also registered for canvas draft commits, so an outside flush saves it too.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { registerCanvasDraftCommit } from '../../app/document/flush-edits.ts'
import { NEW_NOTE } from '../../app/document/factories.ts'
import { Button, IconButton } from '../../ui/button.tsx'
import { Eyebrow } from '../../ui/captions.tsx'
import { FocusSurface } from '../../ui/focus-surface.tsx'
import { keyHint } from '../../ui/key-hint.ts'
import { isSaveKey } from '../../cards/card-editors.tsx'
import css from './note-edit-modal.module.css'
import { partAfter, partBefore } from '../../cards/text-part.ts'
import type { TextPart } from '../../cards/text-part.ts'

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
  // Opens on the part before the end of the text, since that is where the caret goes.
  const [part, setPart] = useState(() => partBefore(draft, draft.length))
  // The effect below runs once, but the parent passes a new onCommit with every draft. Calling it
  // through an effect event saves the latest text; a plain closure would save the text of the
  // first render.
  const commit = useEffectEvent(onCommit)
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    // Skips keys that something inside has handled, and those of an input method, where Enter or
    // Escape belongs to the composition.
    if (event.defaultPrevented || event.isComposing) return
    if (event.key === 'Escape') onDiscard()
    else if (isSaveKey(event)) onCommit()
    else return
    event.preventDefault()
  })

  useEffect(() => {
    field.current!.focus({ preventScroll: true })
    // The preset text of a new note is selected, so that typing replaces it. Otherwise the caret
    // goes to the end: -1 wraps to a huge unsigned offset, which the browser cuts down to the
    // length.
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

  // Moves to a neighbouring part so that reading goes on where it stopped. From 100–200 back to
  // 0–100 the caret and the scroll land at the end; going forward they land at the start.
  const goTo = (next: TextPart) => {
    // The textarea must hold the new slice before the caret is set, so React has to update the DOM
    // right here.
    flushSync(() => setPart(next))
    const caret = next.from < part.from ? -1 : 0
    field.current!.setSelectionRange(caret, caret)
    field.current!.scrollTop = next.from < part.from ? field.current!.scrollHeight : 0
    field.current!.focus()
  }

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
          ×
        </IconButton>
      </header>
      <textarea
        ref={field}
        className={css.text}
        aria-label="Note markdown"
        spellCheck
        dir="auto"
        placeholder={SAMPLE}
        value={draft.slice(part.from, part.to)}
        onChange={({ target: { value } }) => {
          // With the draft "abcdef" and part 2 to 4, typing "xyz" there gives "abxyzef" and part 2
          // to 5. The part has to grow with its text, or the next slice would cut off what was
          // typed.
          onChange(draft.slice(0, part.from) + value + draft.slice(part.to))
          setPart({ from: part.from, to: part.from + value.length })
        }}
      />
      <footer className={css.footer}>
        <span>{keyHint('⌘↵ save · esc discard')}</span>
        <PartPicker text={draft} part={part} onPick={goTo} />
      </footer>
    </FocusSurface>
  )
}

interface PartPickerProps {
  text: string
  part: TextPart
  onPick: (part: TextPart) => void
}

/** For a text that would hold up the page if it were shown as a whole. */
function PartPicker({ text, part: { from, to }, onPick }: PartPickerProps) {
  // An empty text, with both ends at 0, stops here too, so `share` never divides by zero.
  if (from === 0 && to === text.length) return null
  const share = (at: number) => `${Math.round((100 * at) / text.length)} %`
  return (
    <div role="group" aria-label="Part of the note" className={css.parts}>
      <span role="status">{`A long note, shown in parts: ${share(from)} to ${share(to)}`}</span>
      <Button size="xs" disabled={from === 0} onClick={() => onPick(partBefore(text, from))}>
        earlier
      </Button>
      <Button size="xs" disabled={to === text.length} onClick={() => onPick(partAfter(text, to))}>
        later
      </Button>
    </div>
  )
}
