/*
 * Lays out the command bar: the region strip, the notices, the card and kind surface of the
 * selection, and the minimap, which is handed in ready-made and only framed here with its tools.
 * The component keeps no state of its own, but its mounting starts the followers and its
 * unmounting ends them.
 */
import { useEffect } from 'react'
import type { CommandBarProps } from '../../cards/card-contract.ts'
import { followAlerts } from '../attention/alerts.ts'
import { followHeldUp } from '../attention/held-up.ts'
import { followRegionRollups } from '../attention/region-rollups.ts'
import { followStoppages } from '../attention/stoppages.ts'
import { KindSurface } from '../forms/kind-surface.tsx'
import { BarPanel } from './bar-panel.tsx'
import { CommandCard } from './command-card.tsx'
import { MinimapChrome } from './minimap-chrome.tsx'
import { NotifyStrip } from './notify-strip.tsx'
import { RegionStrip } from './region-strip.tsx'
import css from './rts-bottom-bar.module.css'

/** The operator's console: where to go, what needs him, what is selected and what can be done with it. */
export function RtsBottomBar({ minimap, tools }: CommandBarProps) {
  // The empty dependency list ties the followers to the mount, so a new minimap or other tools do
  // not restart them.
  useEffect(() => {
    // Each follower hands back its own stop function. One added here must do so too, because the
    // cleanup calls whatever the list holds.
    const stops = [followRegionRollups(), followStoppages(), followHeldUp(), followAlerts()]
    return () => stops.forEach((stop) => stop())
  }, [])
  return (
    <div className={css.room}>
      <section aria-label="RTS bottom bar" className={css.bar}>
        <RegionStrip />
        <NotifyStrip />
        <div className={css.selection} data-about-selection="">
          <CommandCard />
          <BarPanel label="kind">
            <KindSurface />
          </BarPanel>
        </div>
        <MinimapChrome tools={tools}>{minimap}</MinimapChrome>
      </section>
    </div>
  )
}
