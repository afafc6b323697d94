import type { ReactNode } from 'react'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { oneLine } from '../../../shared/one-line.ts'
import { writtenOut } from '../../../shared/written-out.ts'
import { useSeenElsewhere } from '../../app/machines.ts'
import { CardBody, CardLine } from '../../cards/card-body.tsx'
import css from './sink-card.module.css'

const ROWS = 4

interface SinkRow {
  readonly id: string
  /** Whose item it is, or from when. */
  readonly from?: ReactNode
  readonly text: string
  readonly hue?: string
}

interface SinkCardProps {
  node: CanvasNode
  caption: string
  captionTip?: string
  glance: string
  needsYou?: boolean
  /** Why nobody works on it. */
  stoppage?: string
  /** The first few are shown. */
  rows: readonly SinkRow[]
  nothing?: string
  /** What else helps while no row is shown. */
  hint?: string
}

/** The inside of a card that stands for a list of work. */
export function SinkCard({
  node,
  caption,
  captionTip = caption,
  glance,
  needsYou = false,
  stoppage,
  rows,
  nothing,
  hint,
}: SinkCardProps) {
  const elsewhere = useSeenElsewhere(node)
  return (
    <CardBody
      caption={caption}
      captionTip={captionTip}
      aside={
        <span className={css.glance} data-needs-you={needsYou || undefined}>
          {!elsewhere && glance}
        </span>
      }
    >
      {stoppage && (
        <CardLine needsYou tip={stoppage}>
          {stoppage}
        </CardLine>
      )}
      {rows.length > 0 && (
        <ul className={css.rows}>
          {rows.slice(0, stoppage || elsewhere ? ROWS - 1 : ROWS).map(({ id, from, text, hue }) => (
            <li key={id}>
              {hue && <span style={{ color: hue }}>● </span>}
              {from}
              {writtenOut(oneLine(text))}
            </li>
          ))}
        </ul>
      )}
      {nothing && !elsewhere && <CardLine dim>{nothing}</CardLine>}
      {(elsewhere || hint) && <CardLine dim>{elsewhere ?? hint}</CardLine>}
    </CardBody>
  )
}
