/*
 * Draws the small status mark of an activity: a still dot, or a grid of nine cells that light in
 * turn. The mode picks the shape, the tone its colours and the pattern the delay of each cell. CSS
 * runs the animation, so no timer or state is kept here.
 */
import type { CSSProperties } from 'react'
import { classNames } from '../class-names.ts'
import { ACTIVITY_TONE_HEX, houseGradientStops } from './activity.ts'
import type { ActivityPattern, ActivitySpec, ActivityTone } from './activity.ts'
import css from './activity-mark.module.css'

interface ActivityMarkProps {
  mode: ActivitySpec['mode']
  tone: ActivityTone
  label: string
  size?: 'node' | 'inline'
  className?: string
  pattern?: ActivityPattern
  active?: boolean
}

const CELL = { node: 4, inline: 3 } as const
const GAP = 2
/**
 * A cell's delay is its phase minus one, times this: phase 0.25 gives -562.5 ms. Being negative,
 * it starts each cell partway through the cycle instead of making it wait.
 */
const WAVE_PERIOD_MS = 750

export function ActivityMark({
  mode,
  tone,
  label,
  size = 'node',
  className,
  pattern = 'snake',
  active = true,
}: ActivityMarkProps) {
  const cell = CELL[size]
  // Three cells and two gaps: 16 pixels for "node", 13 for "inline".
  const box = 3 * cell + 2 * GAP
  const common = { role: 'status', 'aria-label': label, title: label } as const

  if (mode === 'static' || !active) {
    // Gives 12 and 9 pixels for the two sizes.
    const dot = Math.max(5, box - 4)
    return (
      <span
        {...common}
        className={classNames(css.box, className)}
        style={{ width: box, height: box, color: ACTIVITY_TONE_HEX[tone] }}
      >
        <i className={css.dot} data-glow={GLOWS.has(tone)} style={{ width: dot, height: dot }} />
      </span>
    )
  }

  // One stop for each row, by index, top first.
  const rows = houseGradientStops(tone)
  return (
    <span
      {...common}
      // A new key restarts the animation of every cell together.
      key={`${tone} ${pattern}`}
      className={classNames(css.grid, className)}
      style={{ '--cell': `${cell}px`, '--period': `${WAVE_PERIOD_MS}ms` } as CSSProperties}
    >
      {CELLS.map(({ row, column }) => (
        <i
          key={`${row} ${column}`}
          className={css.cell}
          style={{
            background: rows[row]!.color,
            animationDelay: `${(PHASE[pattern](row, column) - 1) * WAVE_PERIOD_MS}ms`,
          }}
        />
      ))}
    </span>
  )
}

interface ActivityMarkFromSpecProps {
  spec: ActivitySpec
  size?: 'node' | 'inline'
  className?: string
}

export function ActivityMarkFromSpec({ spec, ...rest }: ActivityMarkFromSpecProps) {
  return <ActivityMark {...spec} {...rest} />
}

const GLOWS: ReadonlySet<ActivityTone> = new Set(['green', 'amber', 'cyan'])

const CELLS = [0, 1, 2].flatMap((row) => [0, 1, 2].map((column) => ({ row, column })))

/** When a cell lights within the period, 0 to 1. Rows count from the top. */
const PHASE: Record<ActivityPattern, (row: number, column: number) => number> = {
  // Winds up from the bottom left, turning at each row. The right cell of the middle row has place
  // 3 and phase 0.75; the next one, place 4, starts again at 0.
  snake: (row, column) => {
    const band = 2 - row
    const place = band * 3 + (band % 2 === 0 ? column : 2 - column)
    return (place % 4) / 4
  },
  'arrow-up': (row, column) => (2 - row + Math.abs(column - 1)) / 4,
  // The centre has phase 0, the eight cells around it 0.25.
  ripple: (row, column) => Math.max(Math.abs(row - 1), Math.abs(column - 1)) / 4,
  // The bottom right cell has sum 4, so it lights together with the top left one.
  diagonal: (row, column) => ((row + column) % 4) / 4,
}
