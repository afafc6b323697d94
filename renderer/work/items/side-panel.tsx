import { useEffect, useId, useRef } from 'react'
import type { KeyboardEvent, ReactNode } from 'react'
import { oneLine } from '../../../shared/one-line.ts'
import { writtenOut } from '../../../shared/written-out.ts'
import { IconButton } from '../../ui/button.tsx'
import { Eyebrow } from '../../ui/captions.tsx'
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
  useEffect(() => {
    const field = firstField(panel.current!)
    field?.focus({ preventScroll: true })
    // What is to be answered stands above it: where there is no room for both, that is in sight.
    field?.closest('section')?.scrollIntoView({ block: 'nearest' })
  }, [])
  const leave = () => {
    // An answer has moved the item to another place in the list.
    panel.current!.parentElement!.querySelector<HTMLElement>('[aria-current="true"]')?.focus()
    onClose()
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented) return
    event.preventDefault()
    leave()
  }
  return (
    <aside
      ref={panel}
      aria-label={label}
      tabIndex={-1}
      className={css.panel}
      onKeyDown={onKeyDown}
      {...{ [PANEL]: '' }}
    >
      <div className={css.scroller}>
        <header className={css.header}>
          <div className={css.chips}>{chips}</div>
          <h2>{writtenOut(oneLine(title))}</h2>
          <div className={css.identity}>{identity}</div>
          <IconButton
            className={css.close}
            aria-label={closeLabel}
            data-tooltip="Close details"
            onClick={leave}
          >
            ×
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

const PANEL = 'data-panel'

const firstField = (within: ParentNode) => within.querySelector<HTMLElement>(`[${FIRST_FIELD}]`)
const openPanel = () => document.querySelector<HTMLElement>(`[${PANEL}]`)

/** For an item that is picked while it is open: the focus goes to its panel. */
export function enterPanel(): void {
  const panel = openPanel()
  if (panel) (firstField(panel) ?? panel).focus()
}

/** On what stands for an item in a list, as long as the item waits for the operator. */
export const WAITS = 'data-waits'

/** When the caller leaves the page, the next item that waits for the operator gets the focus, or else the panel. */
export function useGoOn(): void {
  useEffect(
    () => () => {
      if (document.activeElement !== document.body) return
      const next = document.querySelector<HTMLElement>(`[${WAITS}]`) ?? openPanel()
      next?.focus()
    },
    [],
  )
}

export function PanelSection({ title, children }: { title: ReactNode; children: ReactNode }) {
  const heading = useId()
  return (
    <section className={css.section} aria-labelledby={heading}>
      <h3 id={heading}>
        <Eyebrow>{title}</Eyebrow>
      </h3>
      {children}
    </section>
  )
}
