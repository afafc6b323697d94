/*
 * Draws the form for adding or changing a remote host. The draft belongs to the parent: every
 * change hands up a whole new draft through `onChange`, and the form shows what comes back.
 * Nothing is checked here beyond locking fields; saving only calls `onSave`, and the parent judges
 * the draft. Whether `editingId` is given decides between adding and editing, in the headings, the
 * buttons and the lock on the id.
 */
import { useEffect, useRef } from 'react'
import type { FormEvent } from 'react'
import { HOST_CAPABILITIES } from '../../../../shared/ipc/records/hosts.ts'
import type { HostCapability } from '../../../../shared/ipc/records/hosts.ts'
import { Button } from '../../../ui/button.tsx'
import { Input } from '../../../ui/fields.tsx'
import { Toggle } from '../../../ui/toggle.tsx'
import { FieldRow } from '../field-row.tsx'
import type { HostDraft } from './host-draft.ts'
import css from './host-editor.module.css'

interface HostEditorProps {
  /**
   * Has to be the current draft at each render, since every change is built on top of it.
   */
  draft: HostDraft
  /** The host being edited. Its id is how everybody else knows it, and stays. */
  editingId?: string
  /**
   * Locks every field and button, so the draft cannot change while a request runs.
   */
  busy: boolean
  onChange: (draft: HostDraft) => void
  onSave: () => void
  onCancel: () => void
}

/**
 * The mapped type asks for a name for every capability, so adding one to HostCapability without a
 * name here does not compile.
 */
const NAMES: { readonly [Capability in HostCapability]: string } = {
  terminal: 'Terminal',
  browser: 'Browser',
  herdr: 'Herdr',
  hermes: 'Hermes',
}

export function HostEditor({ draft, editingId, busy, onChange, onSave, onCancel }: HostEditorProps) {
  // Compares with undefined, so that an empty string would still count as an id.
  const isEdit = editingId !== undefined
  const form = useRef<HTMLFormElement>(null)
  const name = useRef<HTMLInputElement>(null)
  // Brings the form into view when a host is picked for editing, and again when another one is
  // picked. It depends on the id alone, so typing does not move the page or the focus.
  useEffect(() => {
    // Without this the form would take the focus as soon as the section opens, and again when
    // editing ends.
    if (editingId === undefined) return
    // It stands below all machines.
    form.current!.scrollIntoView({ block: 'nearest' })
    // The display name gets the focus because the id is locked while editing. The form has just
    // been scrolled into view as a whole, and a second scroll to the field would undo that.
    name.current!.focus({ preventScroll: true })
  }, [editingId])
  // Ties an input to one text field of the draft. Typing "studio" under "endpoint" hands up the
  // draft with only `endpoint` changed, spaces and all.
  const text = (field: 'id' | 'label' | 'endpoint' | 'hermesId') => ({
    value: draft[field],
    onChange: ({ target }: { target: HTMLInputElement }) => onChange({ ...draft, [field]: target.value }),
  })
  return (
    <form
      ref={form}
      role="group"
      aria-label={isEdit ? 'Edit host' : 'Add remote host'}
      className={css.editor}
      onSubmit={(event: FormEvent) => {
        // Otherwise the browser would send the form itself and load the page anew.
        event.preventDefault()
        onSave()
      }}
    >
      <h3>{isEdit ? `Edit ${editingId}` : 'Add remote host'}</h3>
      <FieldRow label="Host id" hint="stable product id (not a leading dash)">
        <Input
          aria-label="Host id"
          placeholder="e.g. studio"
          spellCheck={false}
          disabled={busy || isEdit}
          {...text('id')}
        />
      </FieldRow>
      <FieldRow label="Display name" hint="shown in UI chrome">
        <Input
          ref={name}
          aria-label="Display name"
          placeholder="optional — defaults to id"
          disabled={busy}
          {...text('label')}
        />
      </FieldRow>
      <FieldRow label="SSH endpoint" hint="alias, user@host, or IPv6; ports via ~/.ssh/config">
        <Input
          aria-label="SSH endpoint"
          placeholder="studio or ada@192.168.1.20"
          spellCheck={false}
          disabled={busy}
          {...text('endpoint')}
        />
      </FieldRow>
      <FieldRow label="Capabilities" hint="which product surfaces use this host">
        <span className={css.capabilities}>
          {HOST_CAPABILITIES.map((capability) => (
            <label key={capability}>
              <Toggle
                aria-label={`${NAMES[capability]} capability`}
                disabled={busy}
                checked={draft[capability]}
                onChange={({ target }) => onChange({ ...draft, [capability]: target.checked })}
              />
              {NAMES[capability]}
            </label>
          ))}
        </span>
      </FieldRow>
      <FieldRow label="Hermes agent-key id" hint="optional override for agent keys (defaults to host id)">
        <Input
          aria-label="Hermes agent-key id"
          placeholder="optional"
          spellCheck={false}
          disabled={busy || !draft.hermes}
          {...text('hermesId')}
        />
      </FieldRow>
      <footer>
        {isEdit && (
          <Button disabled={busy} onClick={onCancel}>
            cancel
          </Button>
        )}
        <Button type="submit" variant="primary" disabled={busy}>
          {isEdit ? 'Save changes' : 'Add host'}
        </Button>
      </footer>
    </form>
  )
}
