import { TriangleAlert } from 'lucide-react'
import { Button } from '../../ui/button.tsx'
import css from './refusal.module.css'

/** Why something that the operator wanted did not happen. */
export function Refusal({ text, onDismiss }: { text: string; onDismiss: () => void }) {
  if (!text) return null
  return (
    <div role="alert" className={css.refusal}>
      <TriangleAlert aria-hidden="true" />
      <p>{text}</p>
      <Button size="xs" onClick={onDismiss}>
        Dismiss
      </Button>
    </div>
  )
}
