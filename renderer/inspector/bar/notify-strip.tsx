/*
 * Draws the notification panel of the bar: lasting notices on one side, a tray of passing toasts
 * on the other. The sections defined here read their own stores and return null when these hold
 * nothing for them, so the panel itself decides nothing. Clicks go out through imported actions
 * and no local state is kept, so a notice goes when its store changes and not because it was
 * pressed.
 */
import { Ban } from 'lucide-react'
import { useStore } from 'zustand'
import { disarmOrphan, kernel$, orphanName } from '../../app/kernel.ts'
import { focusNode } from '../../app/selection.ts'
import { usePageState } from '../../app/state.ts'
import { Button } from '../../ui/button.tsx'
import { Eyebrow, Kbd } from '../../ui/captions.tsx'
import { levelOf } from '../attention/alert-queue.ts'
import { alertQueue$, cycleAlertFocus } from '../attention/alerts.ts'
import { stoppages$ } from '../attention/stoppages.ts'
import type { Stoppage } from '../attention/stoppages.ts'
import { BarPanel } from './bar-panel.tsx'
import { HeldUpList } from './held-up-list.tsx'
import css from './notify-strip.module.css'
import { PulseTray } from './pulse-tray.tsx'

/**
 * Stoppages beyond this many are only counted in the caption.
 */
const MAX_VISIBLE = 4

/** What has to be known right now. */
export function NotifyStrip() {
  return (
    <BarPanel label="notify" role="group" aria-label="Notifications">
      <div className={css.lasting}>
        <Calls />
        <HeldUpList />
        <OrphanNotices />
        <StoppageRank />
      </div>
      <PulseTray />
    </BarPanel>
  )
}

function Calls() {
  // Sums levels, not items: an item without a nodeId adds nothing, and an absent queue counts as
  // empty. Items of levels 2 and 1 would read "3 need you". The selector returns a plain number,
  // so this renders again only when the sum changes.
  const count = useStore(alertQueue$, (queue) =>
    (queue?.items ?? []).reduce((sum, item) => sum + (item.nodeId ? levelOf(item) : 0), 0),
  )
  if (count === 0) return null
  return (
    <button type="button" className={css.calls} onClick={cycleAlertFocus}>
      {count} {count === 1 ? 'needs' : 'need'} you <Kbd>Space</Kbd>
    </button>
  )
}

/** Regions that are armed and gone, on any canvas. */
function OrphanNotices() {
  // The tooltip takes the part of a key before its first "::" as the place it was deleted from:
  // "factory::r1" gives "factory".
  const orphaned = useStore(kernel$, (kernel) => kernel.orphaned)
  if (orphaned.length === 0) return null
  return (
    <div role="group" aria-label="Orphaned arming" className={css.list}>
      {orphaned.map((key) => (
        <div key={key} className={css.orphan}>
          <span
            data-tooltip={`Deleted from "${key.split('::', 1)[0]}" while it was armed. Undo brings it back armed.`}
          >
            {orphanName(key)} · deleted, still armed
          </span>
          {/* The notice leaves when the kernel says that the region is disarmed. */}
          <Button size="xs" onClick={() => void disarmOrphan(key).catch(() => undefined)}>
            disarm
          </Button>
        </div>
      ))}
    </div>
  )
}

function StoppageRank() {
  const stoppages = useStore(stoppages$)
  // Six stoppages give 2 and the caption ends in "+2"; with four or fewer this is zero or negative
  // and nothing is added.
  const more = stoppages.length - MAX_VISIBLE
  if (stoppages.length === 0) return null
  return (
    <div role="group" aria-label="Stoppage ranking by blast radius" className={css.list}>
      <Eyebrow size="xs" className={css.caption}>
        stoppage · by impact
        {more > 0 && ` +${more}`}
      </Eyebrow>
      {stoppages.slice(0, MAX_VISIBLE).map((stoppage) => (
        <StoppageRow key={stoppage.seedNodeId} {...stoppage} />
      ))}
    </div>
  )
}

function StoppageRow({ seedNodeId, title, line, clearAction }: Stoppage) {
  // A boolean selector: when the selection moves, only the rows whose answer flips render again.
  const active = usePageState((state) => state.selectedNodeId === seedNodeId)
  return (
    <button
      type="button"
      className={css.stoppage}
      aria-label={`Stoppage: ${line}. Enter impact mode.`}
      aria-pressed={active}
      data-tooltip={`${line} · ${clearAction}`}
      onClick={() => focusNode(seedNodeId)}
    >
      <Ban aria-hidden="true" />
      <span>
        <strong>{title}</strong> {line}
      </span>
    </button>
  )
}
