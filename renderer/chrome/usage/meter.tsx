/*
 * Draws a share of a limit as a bar and a figure as tinted text; the bar takes its tone from the
 * exact value and its width from the clamped one.
 */
import type { ReactNode } from 'react'
import { clampPercent, usageHue } from './figures.ts'
import type { UsageTone } from './figures.ts'
import css from './meter.module.css'

export function Meter({ usedPercent }: { usedPercent: number }) {
  return (
    <span className={css.track} data-tone={usageHue(usedPercent)}>
      <i style={{ width: `${clampPercent(usedPercent)}%` }} />
    </span>
  )
}

export function Figure({ tone, children }: { tone: UsageTone; children: ReactNode }) {
  return (
    <b className={css.figure} data-tone={tone}>
      {children}
    </b>
  )
}
