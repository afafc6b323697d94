/*
 * Draws the cards of watchers and timers from two sources: the node in the document and the
 * runtime records that kernel$ keeps under the node's id. Such a record may be absent, so the
 * readings have fallbacks. Both cards take their time from useRelativeNow, which renders them
 * again even when no store changes, and both leave the warning about unreached receivers to
 * Missed.
 */
import { useStore } from 'zustand'
import { ownValue } from '../../../shared/canvas/own-value.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { kernel$ } from '../../app/kernel.ts'
import { usePageState } from '../../app/state.ts'
import { ActivityMarkFromSpec } from '../../ui/marks/activity-mark.tsx'
import { timerActivity, watcherActivity } from '../../ui/marks/activity.ts'
import { oneLine } from '../../../shared/one-line.ts'
import { CardBody, CardLine, CardName, nodeName } from '../../cards/card-body.tsx'
import { formatAgo, formatCountdown, useRelativeNow } from './relative-time.ts'

/**
 * The phrases count whole minutes, so a text lags behind by about half a minute at most.
 */
const TICK_MS = 30_000

export function WatcherCard({ node }: { node: CanvasNode }) {
  const runtime = useStore(kernel$, ({ watchers }) => ownValue(watchers, node.id))
  const now = useRelativeNow(TICK_MS)
  // `||` and not `??`: an empty detail falls back to 'watching' as well.
  const detail = oneLine(runtime?.detail || 'watching')
  return (
    <CardBody
      caption="watcher"
      mark={<ActivityMarkFromSpec size="inline" spec={watcherActivity(runtime?.status ?? 'unknown')} />}
    >
      <CardName>{nodeName(node)}</CardName>
      <CardLine tip={detail}>{detail}</CardLine>
      {runtime?.lastFiredAt !== undefined && <CardLine dim>{formatAgo(runtime.lastFiredAt, now)}</CardLine>}
      <Missed nodeId={node.id} />
    </CardBody>
  )
}

/** Whom the next pulse will not reach. */
function Missed({ nodeId }: { nodeId: string }) {
  // Without an outlook there is no line at all. One that reaches nobody is marked as needing the
  // user, a partial one is only dimmed.
  const outlook = useStore(kernel$, ({ outlooks }) => ownValue(outlooks, nodeId))
  if (!outlook) return null
  const { reachesNobody, why } = outlook
  const text = `${reachesNobody ? 'reaches nobody' : 'not everybody'}: ${why}`
  return (
    <CardLine needsYou={reachesNobody} dim={!reachesNobody} tip={text}>
      {text}
    </CardLine>
  )
}

export function TimerCard({ node }: { node: CanvasNode }) {
  const nextFire = useStore(kernel$, (kernel) => ownValue(kernel.nextFire, node.id))
  // Undefined without an outlook, which counts as not blocked, so the countdown shows. When true,
  // the countdown gives way to the line from Missed.
  const reachesNobody = useStore(kernel$, ({ outlooks }) => ownValue(outlooks, node.id)?.reachesNobody)
  const isRemote = usePageState(({ settings }) => settings.station.role === 'remote')
  // Stands in for the countdown while no next firing is known.
  const unknown = isRemote ? 'set off by the Ruvoded Center' : '—'
  const now = useRelativeNow(TICK_MS)
  // Undefined and 0 both drop the 'every' line below; Boolean() is needed there because React
  // would print a bare 0.
  const every = node.devev?.timer?.everyMinutes
  return (
    <CardBody
      caption="timer"
      mark={<ActivityMarkFromSpec size="inline" spec={timerActivity({ nextFire, now })} />}
    >
      <CardName>{nodeName(node)}</CardName>
      {!reachesNobody && (
        <CardLine>{nextFire === undefined ? unknown : formatCountdown(nextFire, now)}</CardLine>
      )}
      <Missed nodeId={node.id} />
      {Boolean(every) && <CardLine dim>every {every}m</CardLine>}
    </CardBody>
  )
}
