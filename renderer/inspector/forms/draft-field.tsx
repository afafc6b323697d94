import { useLayoutEffect, useRef, useState } from 'react'
import type { ComponentProps, KeyboardEvent } from 'react'
import { sameValue } from '../../app/document/values.ts'
import { useTypedEdit } from '../../app/use-typed-edit.ts'
import { FieldLabel, Input, Textarea } from '../../ui/fields.tsx'

/** What the operator types, until the document itself says something else. */
export function useDrafts<Drafts extends object>(stored: Drafts) {
  const [held, setHeld] = useState({ stored, drafts: stored })
  const isStale = !sameValue(held.stored, stored)
  if (isStale) setHeld({ stored, drafts: stored })
  const drafts = isStale ? stored : held.drafts
  const change = (patch: Partial<Drafts>) =>
    setHeld((now) => ({ ...now, drafts: { ...now.drafts, ...patch } }))
  return [drafts, change] as const
}

interface DraftInputProps extends Omit<ComponentProps<'input'>, 'value' | 'onChange'> {
  caption: string
  draft: string
  /** What Escape brings back. */
  stored: string
  multiline?: boolean
  onDraft: (draft: string) => void
  /** Puts the draft into the document, and does nothing else. */
  onCommit: () => void
}

/** A field whose text counts when it is left, or with Enter. Nothing happens when it is the stored one. */
export function DraftInput({
  caption,
  draft,
  stored,
  multiline = false,
  onDraft,
  onCommit,
  onBlur,
  ...rest
}: DraftInputProps) {
  const isReverting = useRef(false)
  // What others write meanwhile does not disturb the draft.
  const [typed, setTyped] = useState<string>()
  useLayoutEffect(() => {
    if (typed !== undefined && typed !== draft) onDraft(typed)
  })
  useTypedEdit(draft === stored ? undefined : onCommit)
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const isEnd = event.key === 'Escape' || (event.key === 'Enter' && !multiline)
    if (!isEnd) return
    // The key ends what is being composed, and neither the draft nor the form.
    if (event.nativeEvent.isComposing) return event.stopPropagation()
    // The form itself stays open.
    event.preventDefault()
    isReverting.current = event.key === 'Escape'
    if (isReverting.current) onDraft(stored)
    event.currentTarget.blur()
    isReverting.current = false
  }
  const Field = (multiline ? Textarea : Input) as typeof Input
  return (
    <FieldLabel>
      {caption}
      <Field
        spellCheck={multiline}
        autoComplete="off"
        data-unsaved={draft !== stored || undefined}
        value={typed ?? draft}
        onChange={({ target }) => {
          setTyped(target.value)
          onDraft(target.value)
        }}
        onBlur={(event) => {
          setTyped(undefined)
          // What is no number comes here as an empty text, and would take the old number along.
          if (event.target.validity.badInput) {
            event.target.value = stored
            onDraft(stored)
          } else if (!isReverting.current && draft !== stored) onCommit()
          onBlur?.(event)
        }}
        onKeyDown={onKeyDown}
        {...rest}
      />
    </FieldLabel>
  )
}

interface DraftFieldProps extends Omit<DraftInputProps, 'draft' | 'onDraft' | 'onCommit'> {
  onCommit: (text: string) => void
}

/** The same for a field that stands by itself. */
export function DraftField({ stored, onCommit, ...rest }: DraftFieldProps) {
  const [{ text }, change] = useDrafts({ text: stored })
  return (
    <DraftInput
      draft={text}
      stored={stored}
      onDraft={(next) => change({ text: next })}
      onCommit={() => onCommit(text)}
      {...rest}
    />
  )
}
