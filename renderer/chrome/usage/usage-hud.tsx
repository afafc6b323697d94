/*
 * Shows the usage of all providers as a small rail in the top bar, with a tooltip on hover and the
 * full overlay on click. `UsageHud` computes the rows once and gives them to the cells and to the
 * tooltip; the overlay takes the raw usage and derives its own. Cells and tooltip lines judge a
 * quota in the same order: error first, then the fullest window, then tokens.
 */
import { useMemo, useState } from 'react'
import type { ProviderQuota } from '../../../shared/ipc/records/usage.ts'
import { usePageState } from '../../app/state.ts'
import { Eyebrow, StatusDot } from '../../ui/captions.tsx'
import { HarnessMark } from '../../ui/marks/harness-mark.tsx'
import {
  formatPercent,
  formatTokens,
  minuteOf,
  providerLabel,
  rowKey,
  shortLimit,
  tokenSummary,
  usageHue,
  visibleQuotas,
  worstWindow,
} from './figures.ts'
import type { UsageRow } from './figures.ts'
import { Figure, Meter } from './meter.tsx'
import { UsageDetail } from './usage-detail.tsx'
import meter from './meter.module.css'
import css from './usage-hud.module.css'

/** How much of each provider's plan is used, at a glance. Without figures it takes no room. */
export function UsageHud() {
  const usage = usePageState((state) => state.usage)
  // Hovering and opening render this anew, but the rows are rebuilt only when the usage itself is
  // replaced.
  const rows = useMemo(() => visibleQuotas(usage), [usage])
  const [hover, setHover] = useState(false)
  const [open, setOpen] = useState(false)
  // Stands after the hooks, since React needs them to run in the same order at every render.
  if (rows.length === 0) return null

  const isStale = usage.stale === true
  // The time of the last live reading is told only while the figures are stale. It goes into both
  // the button's label and the tooltip's caption.
  const readAt = isStale && usage.lastLiveAt ? ` · ${minuteOf(usage.lastLiveAt)}` : ''
  const name = `Provider limits${isStale ? ', stale' : ''}${readAt}`
  return (
    <div className={css.area} onPointerEnter={() => setHover(true)} onPointerLeave={() => setHover(false)}>
      <button
        type="button"
        className={css.rail}
        aria-label={name}
        aria-expanded={open}
        data-stale={isStale || undefined}
        // The list below says it all.
        data-tooltip=""
        onClick={() => {
          // A hover left standing would bring the tooltip back as soon as the overlay closes.
          setHover(false)
          setOpen(true)
        }}
      >
        {isStale && <StatusDot tone="amber" />}
        {rows.map((row) => (
          <Cell key={rowKey(row)} quota={row.quota} />
        ))}
      </button>
      {hover && !open && <Tooltip caption={name} rows={rows} />}
      {open && <UsageDetail state={usage} onClose={() => setOpen(false)} />}
    </div>
  )
}

function Cell({ quota }: { quota: ProviderQuota }) {
  const worst = worstWindow(quota)
  const bar = () => {
    // A failed quota is hatched in crimson, whatever windows it still carries.
    if (quota.status === 'error') return <span className={meter.track} data-hatched data-tone="crimson" />
    if (worst) return <Meter usedPercent={worst.usedPercent} />
    const hasTokens = tokenSummary(quota).totalTokens !== undefined
    // Tokens have no limit to measure against, so the track has no fill: hatched if a total is
    // known, plain if not. `undefined` leaves the attribute out, where false would be written as
    // text.
    return <span className={meter.track} data-hatched={hasTokens || undefined} data-tone="amber" />
  }
  return (
    <span className={css.cell}>
      <HarnessMark agent={quota.provider} size={12} title={false} />
      {bar()}
    </span>
  )
}

function Tooltip({ caption, rows }: { caption: string; rows: readonly UsageRow[] }) {
  return (
    <div className={css.tooltip}>
      <Eyebrow>{caption}</Eyebrow>
      {rows.map((row) => (
        <TooltipLine key={rowKey(row)} quota={row.quota} />
      ))}
    </div>
  )
}

function TooltipLine({ quota }: { quota: ProviderQuota }) {
  const [limit, value, tone] = figureOf(quota)
  return (
    <div className={css.line}>
      <HarnessMark agent={quota.provider} size={14} title={false} />
      <strong>{providerLabel(quota)}</strong>
      <span>{limit}</span>
      <Figure tone={tone}>{value}</Figure>
    </div>
  )
}

/**
 * Returns limit, value and tone in that order. `as const` makes each a tuple with literal tones,
 * as `Figure` requires.
 */
function figureOf(quota: ProviderQuota) {
  if (quota.status === 'error') return ['error', '—', 'crimson'] as const
  const worst = worstWindow(quota)
  if (worst)
    return [shortLimit(worst), formatPercent(worst.usedPercent), usageHue(worst.usedPercent)] as const
  const { totalTokens } = tokenSummary(quota)
  // A total of 0 is a known figure and reads 0; only a missing one gives dashes.
  return totalTokens === undefined
    ? (['—', '—', 'amber'] as const)
    : (['7d tokens', formatTokens(totalTokens), 'amber'] as const)
}
