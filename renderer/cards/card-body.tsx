import type { ReactNode } from 'react'
import type { CanvasNode } from '../../shared/canvas/types.ts'
import { oneLine } from '../../shared/one-line.ts'
import { Eyebrow } from '../ui/captions.tsx'
import css from './card-body.module.css'

/** The first line of a text node. */
export function nodeName(node: CanvasNode): string {
  return node.type === 'text' ? oneLine(node.text.split('\n', 1)[0]!) : ''
}

interface CardBodyProps {
  /** The kind, in small capitals. */
  caption: ReactNode
  captionTip?: string
  /** Before the caption. */
  mark?: ReactNode
  /** Beside the caption, at the right. */
  aside?: ReactNode
  children?: ReactNode
}

/** The order that all cards of one look share: caption, name, and what else there is to say. */
export function CardBody({ caption, captionTip, mark, aside, children }: CardBodyProps) {
  return (
    <div className={css.body}>
      <div className={css.caption}>
        {mark}
        <span className={css.line} data-tooltip={captionTip}>
          <Eyebrow size="xs">{caption}</Eyebrow>
        </span>
        {aside}
      </div>
      {children}
    </div>
  )
}

export function CardName({ children, tip, color }: { children: string; tip?: string; color?: string }) {
  return (
    <strong className={css.name} data-tooltip={tip ?? children} style={{ color }}>
      {children}
    </strong>
  )
}

interface CardLineProps {
  children: ReactNode
  tip?: string
  /** Said more quietly. */
  dim?: boolean
  /** The operator has to do something about it. */
  needsYou?: boolean
  /** How many lines it may take. */
  lines?: 1 | 2
}

export function CardLine({ children, tip, dim = false, needsYou = false, lines = 1 }: CardLineProps) {
  return (
    <p
      className={lines === 1 ? css.line : css.lines}
      data-dim={dim || undefined}
      data-needs-you={needsYou || undefined}
      data-tooltip={tip}
    >
      {children}
    </p>
  )
}
