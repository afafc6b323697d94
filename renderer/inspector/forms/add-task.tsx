/*
 * A small form that sends one typed line as a new task for a node. The text lives outside the
 * component, keyed by node, while the refusal and the sending flag are its own state. Enter runs
 * the submission, and its outcome either shows a reason or clears the text and closes the form.
 */
import { useState } from 'react'
import type { KeyboardEvent } from 'react'
import { unsentWork } from '../../app/unsent-text.ts'
import { FieldLabel, Input } from '../../ui/fields.tsx'
import { PopOver } from '../pop-over.tsx'
import { createWorkTask } from './create-work-task.ts'
import css from './form.module.css'

interface AddTaskProps {
  nodeId: string
  /** What was typed stays while the form is closed. */
  open: boolean
  onClose: () => void
}

export function AddTask({ nodeId, open, onClose }: AddTaskProps) {
  // The node id is part of the key, so two nodes never share a draft. Cleared text comes back as
  // undefined and is shown as empty.
  const [brief = '', setBrief] = unsentWork.useText(`brief of a new task for ${nodeId}`)
  const [refusal, setRefusal] = useState('')
  const [sending, setSending] = useState(false)
  // Stands after the hooks, which must run in the same order whether the form is open or not.
  if (!open) return null

  const submit = async () => {
    // Blank text is ignored, and so is a second Enter while the first is under way, which would
    // otherwise create the task twice.
    if (!brief.trim() || sending) return
    setSending(true)
    const reason = await createWorkTask(nodeId, brief.trim())
    setSending(false)
    setRefusal(reason)
    // An empty reason means success. With a refusal the text stays, so it can be corrected and
    // sent again.
    if (reason) return
    setBrief(undefined)
    onClose()
  }
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing, Enter confirms the characters and must not send half a
    // word.
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
    event.preventDefault()
    void submit()
  }
  return (
    <PopOver label="Add task" onClose={onClose}>
      <FieldLabel>
        new task · enter submits
        <Input
          autoFocus
          aria-label="New task brief"
          placeholder="what needs doing?"
          readOnly={sending}
          value={brief}
          onChange={({ target }) => setBrief(target.value)}
          onKeyDown={onKeyDown}
        />
      </FieldLabel>
      {refusal && (
        <p role="alert" className={css.refusal}>
          {refusal}
        </p>
      )}
    </PopOver>
  )
}
