/*
 * Shows short-lived toasts for kernel pulses and for changes in the snapshots. One effect
 * subscribes to both stores, turns what is new into toasts and appends them to a single list, from
 * which a timer removes each batch. The pulse side also remembers when the canvas was last
 * switched, to hold back older pulses.
 */
import { Power } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { PulseRecord } from '../../../shared/ipc/records/factory.ts'
import { nodeTitle } from '../../app/document/node-text.ts'
import { kernel$ } from '../../app/kernel.ts'
import { state$ } from '../../app/state.ts'
import { apart } from '../../ui/apart.ts'
import { SOURCE_HUE } from '../../ui/palette.ts'
import { comparePulse, freshPulses } from './pulse-changes.ts'
import type { SnapshotChangeItem } from './pulse-changes.ts'
import css from './pulse-tray.module.css'

const TOAST_AUTO_DISMISS_MS = 8000
const MAX_VISIBLE_TOASTS = 4

interface TrayToast {
  readonly id: string
  readonly hue?: string
  readonly isPulse?: boolean
  /** The pulse was a trial: no agent was woken. */
  readonly dry?: boolean
  readonly text: string
  readonly tooltip?: string
}

/** Says for a moment what has just happened: pulses, and changes of what the nodes stand for. */
export function PulseTray() {
  const toasts = useToasts()
  if (toasts.length === 0) return null
  // The list runs in order of arrival, so the first four are drawn and later ones are counted: six
  // toasts give "+2 more".
  const more = toasts.length - MAX_VISIBLE_TOASTS
  return (
    <div role="log" aria-label="Pulses" className={css.tray}>
      {toasts.slice(0, MAX_VISIBLE_TOASTS).map(({ id, hue, isPulse, dry, text, tooltip }) => (
        <div
          key={id}
          className={css.toast}
          data-dry={dry || undefined}
          data-tooltip={tooltip || text}
          style={{ borderLeftColor: hue }}
        >
          {isPulse && <Power aria-hidden="true" />}
          {text}
        </div>
      ))}
      {more > 0 && <small>+{more} more</small>}
    </div>
  )
}

function useToasts(): readonly TrayToast[] {
  const [toasts, setToasts] = useState<readonly TrayToast[]>([])
  useEffect(() => {
    const show = (added: readonly TrayToast[]) => {
      if (added.length === 0) return
      const ids = new Set(added.map(({ id }) => id))
      // A toast whose id is already shown replaces the old one and moves to the end, which keeps
      // ids unique as React keys.
      setToasts((shown) => [...shown.filter(({ id }) => !ids.has(id)), ...added])
      // Matches by object, not by id. If a toast was replaced under the same id, the timer of the
      // old one finds nothing to remove and the new one keeps its full time.
      const dismiss = () => setToasts((shown) => shown.filter((toast) => !added.includes(toast)))
      setTimeout(dismiss, TOAST_AUTO_DISMISS_MS)
    }
    const stops = [
      state$.subscribe(({ snapshots }, before) => {
        // The store also notifies for other fields, so the comparison runs only when the snapshots
        // object itself was exchanged.
        if (snapshots !== before.snapshots) show(comparePulse(before.snapshots, snapshots).map(snapshotToast))
      }),
      followPulses((pulses) => show(pulses.map(pulseToast))),
    ]
    return () => stops.forEach((stop) => stop())
  }, [])
  return toasts
}

/** What happened before the canvas was opened is no news. */
function followPulses(onPulses: (pulses: readonly PulseRecord[]) => void): () => void {
  let { canvasName } = state$.getState()
  // Zero lets every fresh pulse through until the canvas changes for the first time.
  let openedAt = 0
  const look = (after: readonly PulseRecord[], before: readonly PulseRecord[]) => {
    const open = state$.getState().canvasName
    // Checked on every call, from either store. The time is thus renewed before the filter below
    // uses it, even if the log of the new canvas comes in ahead of the canvas subscription.
    if (open !== canvasName) openedAt = Date.now()
    canvasName = open
    const fresh = after === before ? [] : freshPulses(before, after)
    onPulses(fresh.filter(({ at }) => at >= openedAt))
  }
  const stops = [
    kernel$.subscribe((now, before) => look(now.pulseLog, before.pulseLog)),
    state$.subscribe((now, before) => now.canvasName !== before.canvasName && look([], [])),
  ]
  return () => stops.forEach((stop) => stop())
}

const snapshotToast = ({ id, source, text }: SnapshotChangeItem): TrayToast => ({
  id,
  text,
  hue: SOURCE_HUE[source],
})

function pulseToast({ id, regionId, sourceNodeId, delivered, dry, missed, summary }: PulseRecord): TrayToast {
  // A pulse with a region is told under the region's name, any other under that of its source
  // node.
  const targetId = regionId ?? sourceNodeId
  // Looked up in the document open at this moment; a target that is not in it is shown by its id.
  const target = state$.getState().doc.nodes.find((node) => node.id === targetId)
  const agents = `${delivered.length} ${delivered.length === 1 ? 'agent' : 'agents'}`
  return {
    id: `kernel-${id}`,
    isPulse: true,
    dry,
    text: `${target ? apart(nodeTitle(target)) : targetId} pulsed · ${agents}${dry ? ' · dry' : ''}${missed ? ` · ${missed}` : ''}`,
    tooltip: summary,
  }
}
