import { createCanvas, deleteCanvas, openCanvas } from '../app/navigation.ts'
import type { PageSubsystem } from '../app/subsystem.ts'
import { CanvasChrome } from './field/canvas-chrome.tsx'
import { KernelStatus } from './kernel-status.tsx'
import { Settings } from './settings/settings.tsx'
import { TopBar } from './top-bar.tsx'

/** The bar across the window with what it opens, and what is said over the field. */
export const stationBar: PageSubsystem = {
  name: 'station bar',
  places: {
    top: () => (
      <>
        <TopBar onOpen={openCanvas} onCreate={createCanvas} onDelete={deleteCanvas} />
        <KernelStatus />
      </>
    ),
    onField: CanvasChrome,
    stage: Settings,
  },
}
