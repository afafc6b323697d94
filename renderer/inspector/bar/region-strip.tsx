/*
 * Draws the hotbar, one chip for each region in slot order, and keeps the stored order in step
 * with the document. On render it works out the current order; if that differs from the stored
 * one, an effect writes it back, and dropping a chip writes a new one. Names and severities come
 * from the rollups, the paused state from the pause store.
 */
import { Pause } from 'lucide-react'
import { useEffect, useRef } from 'react'
import type { DragEvent } from 'react'
import { useStore } from 'zustand'
import { state$, usePageState } from '../../app/state.ts'
import { focusNode } from '../../app/selection.ts'
import { ensurePauseState, pause$, regionPausedIn } from '../../cards/pause.ts'
import type { RegionRollup } from '../../../shared/ipc/records/factory.ts'
import { apart } from '../../ui/apart.ts'
import { ActivityMark } from '../../ui/marks/activity-mark.tsx'
import { SEVERITY_TONE } from '../../ui/marks/activity.ts'
import { signalMark } from '../../ui/marks/signal-marks.ts'
import { useRegionRollups } from '../attention/region-rollups.ts'
import { KeyRow } from '../key-row.tsx'
import { BarPanel } from './bar-panel.tsx'
import { IdleHerdrButton } from './idle-herdr.tsx'
import { currentSlotOrder } from './region-keys.ts'
import css from './region-strip.module.css'
import { assignSlot } from './slot-order.ts'

/** The hotbar: a digit key for each region. */
export function RegionStrip() {
  const canvasName = usePageState((state) => state.canvasName)
  const stored = usePageState((state) => state.regionSlotOrder)
  const rollups = useRegionRollups()
  // The document's regions: a rollup follows a moment later, and a new region would lose the slot that it was given.
  const order = currentSlotOrder()
  // A ref, since nothing drawn depends on it and a drag should not cause a render. It is filled
  // only by chips of this strip, so anything else dropped here is ignored.
  const dragged = useRef('')
  // Compares the ids and their sequence, not the arrays themselves. An empty order is not written
  // back.
  const isNew = order.length > 0 && order.join() !== stored.join()

  useEffect(() => {
    if (canvasName) ensurePauseState(canvasName)
  }, [canvasName])
  // Without a dependency list this runs after every render, and isNew is what ends the loop: once
  // the order is stored, the next render finds both equal. Dropping that check would set the state
  // without end.
  useEffect(() => {
    if (isNew) state$.setState({ regionSlotOrder: order })
  })

  return (
    <BarPanel label="regions" meta={<IdleHerdrButton />}>
      {order.length === 0 ? (
        <p className={css.empty}>No regions yet — group nodes, or Ctrl+1–9 on a selection</p>
      ) : (
        <KeyRow
          aria-label="Region slots"
          className={css.slots}
          onDragEnd={() => {
            // The browser fires dragend after drop, so the id is still there when a chip receives
            // it.
            dragged.current = ''
          }}
        >
          {order.map((id, index) => {
            const rollup = rollups.find(({ regionId }) => regionId === id)
            // The index comes from the whole order, so a region whose rollup is still to come
            // leaves a gap and the other chips keep their right digits.
            if (!rollup) return null
            return (
              <RegionChip
                key={id}
                index={index}
                rollup={rollup}
                onDragStart={() => {
                  dragged.current = id
                }}
                onDrop={() => {
                  const moved = dragged.current
                  // Takes the slot of the chip it was dropped on: the first chip dropped on the
                  // third goes to index 2.
                  if (moved) state$.setState({ regionSlotOrder: assignSlot(order, moved, index) })
                }}
              />
            )
          })}
        </KeyRow>
      )}
    </BarPanel>
  )
}

interface RegionChipProps {
  /**
   * Counts from 0; the chip shows it plus one, as the digit to press.
   */
  index: number
  rollup: RegionRollup
  onDragStart: () => void
  onDrop: () => void
}

function RegionChip({ index, rollup: { regionId, label, severity }, onDragStart, onDrop }: RegionChipProps) {
  const selected = usePageState((state) => state.selectedNodeId === regionId)
  const paused = useStore(pause$, ({ state }) => regionPausedIn(state, regionId))
  const mark = signalMark(severity)
  // Paused outranks the severity in the label, the tone and the mark: a paused chip is dim and
  // shows no wave.
  const state = paused ? 'paused' : mark.label
  // Dragover is cancelled on the chip because a browser allows a drop only where that was done.
  return (
    <button
      type="button"
      className={css.chip}
      aria-label={`Region slot ${index + 1}: ${label}, ${state}`}
      aria-pressed={selected}
      data-tooltip={`${apart(label)} — ${state}`}
      data-tone={paused ? 'dim' : mark.tone}
      draggable
      onDragStart={onDragStart}
      onDragOver={(event: DragEvent) => event.preventDefault()}
      onDrop={onDrop}
      onClick={() => focusNode(regionId)}
    >
      <i>{index + 1}</i>
      <span>{label}</span>
      {paused && <Pause aria-hidden="true" />}
      {mark.mode === 'wave' && severity !== 'parked' && !paused && (
        <ActivityMark mode="wave" size="inline" tone={SEVERITY_TONE[severity]} label={state} />
      )}
    </button>
  )
}
