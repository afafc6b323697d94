import type { ReactNode } from 'react'
import { commitCanvasEditorDrafts } from '../../app/document/flush-edits.ts'
import { IconButton } from '../../ui/button.tsx'
import { FocusSurface } from '../../ui/focus-surface.tsx'
import { OverlayHeader } from '../../ui/overlay-header.tsx'
import css from './form.module.css'

interface FieldsFormProps {
  label: string
  eyebrow: string
  title: string
  status: ReactNode
  onClose: () => void
  children: ReactNode
}

/** The panel in which the fields of the selected thing are changed. Each counts as soon as it is left. */
export function FieldsForm({ label, eyebrow, title, status, onClose, children }: FieldsFormProps) {
  const close = () => {
    // A press beside the panel takes the field away before it is left.
    commitCanvasEditorDrafts()
    onClose()
  }
  return (
    <FocusSurface label={label} measure="form" height="fit" layer="detail" onClose={close}>
      <OverlayHeader
        className={css.header}
        eyebrow={eyebrow}
        title={title}
        status={status}
        actions={
          <IconButton
            aria-label="Close fields"
            data-tooltip="Close fields"
            // A field that is left may change the panel's height, and this button would not be there at the release.
            onMouseDown={(event) => event.preventDefault()}
            onClick={close}
          >
            ×
          </IconButton>
        }
      />
      <div className={css.body}>{children}</div>
    </FocusSurface>
  )
}
