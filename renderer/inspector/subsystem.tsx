import { isInPanel } from '../app/page-keys.ts'
import type { PageSubsystem } from '../app/subsystem.ts'
import { onIdleHerdrKey } from './bar/idle-herdr.tsx'
import { onRegionKey } from './bar/region-keys.ts'
import { RtsBottomBar } from './bar/rts-bottom-bar.tsx'

/** The bar under the field: where to go, who needs the operator, and what the selected thing is and can do. */
export const commandBar: PageSubsystem = {
  name: 'command bar',
  places: { commandBar: RtsBottomBar },
  onKey: (event) => !isInPanel(event.target) && (onIdleHerdrKey(event) || onRegionKey(event)),
}
