/*
 * Shows a reason as an alert with a button that dismisses it, and shows nothing for an empty text.
 * The button remembers where the focus came from, so that dismissing can lead back there.
 */
import { TriangleAlert } from 'lucide-react'
import { useRef } from 'react'
import { Button } from '../../ui/button.tsx'
import { giveFocus } from '../../ui/focus-return.ts'
import css from './refusal.module.css'

/** Why something that the operator wanted did not happen. */
export function Refusal({ text, onDismiss }: { text: string; onDismiss: () => void }) {
  const before = useRef<Element>(null)
  const dismiss = () => {
    // Comes before onDismiss: once the caller clears the text, the button that holds the focus is
    // gone.
    giveFocus(before.current)
    onDismiss()
  }
  if (!text) return null
  return (
    <div role="alert" className={css.refusal}>
      <TriangleAlert aria-hidden="true" />
      <p>{text}</p>
      <Button
        size="xs"
        onFocus={({ relatedTarget }) => void (before.current = relatedTarget)}
        onClick={dismiss}
      >
        Dismiss
      </Button>
    </div>
  )
}
