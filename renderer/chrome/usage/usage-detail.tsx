/*
 * Draws the overlay that lists every visible quota as a card. Rows come from `visibleQuotas`, the
 * same function that feeds the bar, so both show the same providers in the same order. Each card
 * has a head with plan and balance, and a body that depends on the quota: the error if it failed,
 * else its windows, else its token counts.
 */
import type { ProviderQuota, UsageState } from '../../../shared/ipc/records/usage.ts'
import { IconButton } from '../../ui/button.tsx'
import { FocusSurface } from '../../ui/focus-surface.tsx'
import { HarnessMark } from '../../ui/marks/harness-mark.tsx'
import { OverlayHeader } from '../../ui/overlay-header.tsx'
import {
  extraNumber,
  extraText,
  formatPercent,
  formatTokens,
  providerLabel,
  rowKey,
  shortLimit,
  tokenSummary,
  usageHue,
  visibleQuotas,
} from './figures.ts'
import { Figure, Meter } from './meter.tsx'
import css from './usage-detail.module.css'

/** Every limit of every provider. */
export function UsageDetail({ state, onClose }: { state: UsageState; onClose: () => void }) {
  // Empty if no snapshot is ok or none has a quota; the overlay then says so and does not stay
  // blank.
  const rows = visibleQuotas(state)
  return (
    <FocusSurface
      label="Providers"
      measure="document"
      height="fit"
      layer="detail"
      panelClassName={css.panel}
      onClose={onClose}
    >
      <OverlayHeader
        title="Providers"
        actions={
          <IconButton aria-label="Close providers" onClick={onClose}>
            ×
          </IconButton>
        }
      />
      <div className={css.body}>
        {rows.length === 0 && <p>No quotas available.</p>}
        {rows.map((row) => (
          <DetailCard key={rowKey(row)} quota={row.quota} />
        ))}
      </div>
    </FocusSurface>
  )
}

function DetailCard({ quota }: { quota: ProviderQuota }) {
  // `filter(Boolean)` drops missing and empty parts, so no separator stands alone. If nothing
  // remains, the card shows a dash.
  const plan = [quota.source, quota.plan, extraText(quota, 'billingMode')].filter(Boolean).join(' · ')
  return (
    <article className={css.card} data-failed={quota.status === 'error' || undefined}>
      <header className={css.head}>
        <HarnessMark agent={quota.provider} size={22} title={false} />
        <div>
          <h3>{providerLabel(quota)}</h3>
          <small>{plan || '—'}</small>
        </div>
        <span className={css.balance}>{balanceOf(quota)}</span>
      </header>
      {quota.status === 'error' ? (
        <p className={css.failure}>{quota.error || 'provider error'}</p>
      ) : quota.windows.length > 0 ? (
        <Windows quota={quota} />
      ) : (
        <Tokens quota={quota} />
      )}
    </article>
  )
}

function balanceOf(quota: ProviderQuota): string {
  // Compared with undefined, so that a balance of 0 is still shown as '0 credits'. Credits go
  // before costs when both are known.
  if (quota.creditsRemaining !== undefined) return `${quota.creditsRemaining} credits`
  const { costUsd = 0 } = tokenSummary(quota)
  // A cost of zero or none leaves the place empty; 12.5 is written as $12.50.
  return costUsd > 0 ? `$${costUsd.toFixed(2)}` : ''
}

function Windows({ quota }: { quota: ProviderQuota }) {
  // The id may be missing, and labels can repeat, so the index completes the fallback key.
  return quota.windows.map((window, index) => (
    <div key={window.id ?? `${window.label}-${index}`} className={css.window}>
      <span>{shortLimit(window)}</span>
      <Figure tone={usageHue(window.usedPercent)}>{formatPercent(window.usedPercent)}</Figure>
      <Meter usedPercent={window.usedPercent} />
      {window.resetDescription && <small>{window.resetDescription}</small>}
    </div>
  ))
}

function Tokens({ quota }: { quota: ProviderQuota }) {
  // An unknown total shows a dash and hides the line of inputs and outputs. A total of 0 is known
  // and keeps it.
  const { totalTokens, note } = tokenSummary(quota)
  // Within that line a missing part counts as 0.
  const tokens = (name: string) => formatTokens(extraNumber(quota, name) ?? 0)
  // Zero or missing ticks are left out of the line.
  const ticks = extraNumber(quota, 'costUsdTicks') ?? 0
  return (
    <div className={css.window}>
      <span>7d tokens</span>
      <Figure tone="amber">{totalTokens === undefined ? '—' : formatTokens(totalTokens)}</Figure>
      {totalTokens !== undefined && (
        <small>
          in {tokens('inputTokens')} · out {tokens('outputTokens')}
          {ticks > 0 && ` · cost ticks ${formatTokens(ticks)}`}
        </small>
      )}
      {note && <small>{note}</small>}
    </div>
  )
}
