import { X } from 'lucide-react'
import { useEffect, useId, useRef } from 'react'
import type { KeyboardEvent, ReactNode } from 'react'
import { oneLine } from '../../canvas/cards/card-body.tsx'
import { IconButton } from '../../ui/button.tsx'
import { useFocusReturn } from '../../ui/focus-return.ts'
import css from './side-panel.module.css'

interface SidePanelProps {
  /** The accessible name. */
  label: string
  chips: ReactNode
  title: string
  closeLabel: string
  onClose: () => void
  /** What tells the item from all others, under its title. */
  identity: ReactNode
  /** Stays in sight. */
  footer?: ReactNode
  children: ReactNode
}

/** One item beside the list that it was picked from. Escape leads back there. */
export function SidePanel({
  label,
  chips,
  title,
  closeLabel,
  onClose,
  identity,
  footer,
  children,
}: SidePanelProps) {
  const panel = useRef<HTMLElement>(null)
  useFocusReturn()
  useEffect(() => enterPanel(panel.current!), [])
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented) return
    event.preventDefault()
    onClose()
  }
  return (
    <aside ref={panel} aria-label={label} className={css.panel} onKeyDown={onKeyDown}>
      <div className={css.scroller}>
        <header className={css.header}>
          <div className={css.chips}>{chips}</div>
          <h2>{oneLine(title)}</h2>
          <div className={css.identity}>{identity}</div>
          <IconButton
            className={css.close}
            aria-label={closeLabel}
            data-tooltip="Close details"
            onClick={onClose}
          >
            <X />
          </IconButton>
        </header>
        {children}
      </div>
      {footer && <footer className={css.footer}>{footer}</footer>}
    </aside>
  )
}

/** On the field that has the focus as soon as the panel opens. */
export const FIRST_FIELD = 'data-first-field'

/** Whoever picks the item again that is open already wants to go on there. */
export function enterPanel(within: ParentNode = document): void {
  within.querySelector<HTMLElement>(`[${FIRST_FIELD}]`)?.focus()
}

export function PanelSection({ title, children }: { title: ReactNode; children: ReactNode }) {
  const heading = useId()
  return (
    <section className={css.section} aria-labelledby={heading}>
      <h3 id={heading}>{title}</h3>
      {children}
    </section>
  )
}
