/*
 * Builds a help panel from parts: a framed map with a title, an optional close button and a body,
 * and the groups, key lists and primer paragraphs that a caller nests in that body. The parts
 * share no state, since everything arrives through props and children. The map remembers the focus
 * as it mounts and may give it back when it is removed.
 */
import type { ComponentProps, ReactNode } from 'react'
import { IconButton } from './button.tsx'
import { Eyebrow, Kbd } from './captions.tsx'
import { classNames } from './class-names.ts'
import { useFocusReturn } from './focus-return.ts'
import css from './help-map.module.css'
import { keyHint } from './key-hint.ts'

/**
 * The string `title` of an aside is left out, so that a heading may be any node.
 */
interface HelpMapProps extends Omit<ComponentProps<'aside'>, 'title'> {
  eyebrow?: ReactNode
  title: ReactNode
  onClose?: () => void
  closeLabel?: string
  tone?: 'amber' | 'cyan'
  narrow?: boolean
  /** Pins the map below the top bar at the right edge. */
  docked?: boolean
}

export function HelpMap({
  eyebrow,
  title,
  onClose,
  closeLabel = 'Close',
  tone = 'amber',
  narrow = false,
  docked = false,
  className,
  children,
  ...rest
}: HelpMapProps) {
  // Reads the focused element in the first render, so it has to stay in the component that comes
  // and goes with the panel.
  useFocusReturn()
  // `rest` is spread last, so a caller can replace the role or the accessible name; `className` is
  // taken out before and merged instead.
  return (
    <aside
      role="dialog"
      aria-label={typeof title === 'string' ? title : 'Help'}
      data-tone={tone}
      className={classNames(css.map, narrow && css.narrow, docked && css.docked, className)}
      {...rest}
    >
      <header className={css.header}>
        <div>
          {eyebrow && <Eyebrow tone={tone}>{eyebrow}</Eyebrow>}
          <div className={css.title}>{title}</div>
        </div>
        {onClose && (
          <IconButton size="sm" aria-label={closeLabel} onClick={onClose}>
            ×
          </IconButton>
        )}
      </header>
      <div className={css.body}>{children}</div>
    </aside>
  )
}

interface HelpMapGroupProps {
  label: string
  'aria-label'?: string
  children?: ReactNode
}

export function HelpMapGroup({ label, 'aria-label': name = label, children }: HelpMapGroupProps) {
  return (
    <section className={css.group} aria-label={name}>
      <h3 className={css.label}>{label}</h3>
      {children}
    </section>
  )
}

interface HelpMapKeysProps {
  /** The `keys` are unique within one list, and written for `keyHint`. */
  rows: readonly { readonly keys: string; readonly action: string }[]
  /**
   * Any CSS track size; the actions take the width that is left.
   */
  keyWidth?: string
}

/**
 * The raw `keys` text identifies a row for React, before `keyHint` rewrites it.
 */
export function HelpMapKeys({ rows, keyWidth = '132px' }: HelpMapKeysProps) {
  return (
    <dl className={css.keys} style={{ gridTemplateColumns: `${keyWidth} 1fr` }}>
      {rows.map(({ keys, action }) => (
        <div key={keys} className={css.row}>
          <dt>
            <Kbd>{keyHint(keys)}</Kbd>
          </dt>
          <dd>{action}</dd>
        </div>
      ))}
    </dl>
  )
}

export function HelpMapPrimer({ children }: { children?: ReactNode }) {
  return <div className={css.primer}>{children}</div>
}

export function HelpMapPrimerBlock({ lead, children }: { lead: ReactNode; children?: ReactNode }) {
  return (
    <p>
      <strong>{lead}</strong> — {children}
    </p>
  )
}
