import { Check } from 'lucide-react'
import type { ReactNode } from 'react'
import css from './field-row.module.css'
import type { Outcome } from './use-stored.ts'

interface FieldRowProps {
  label: string
  hint?: string
  outcome?: Outcome
  children: ReactNode
}

/** A press on the text works the control. A refusal stands in place of the hint, so that nothing moves. */
export function FieldRow({ label, hint, outcome, children }: FieldRowProps) {
  const refusal = outcome?.refusal
  return (
    <label className={css.row}>
      <span className={css.text}>
        <b>{label}</b>
        <small data-refused={refusal ? true : undefined}>{refusal || hint}</small>
      </span>
      <span role="status">
        {outcome?.isStored && (
          <span className={css.stored}>
            <Check aria-hidden="true" />
            stored
          </span>
        )}
      </span>
      <span className={css.control}>{children}</span>
    </label>
  )
}
