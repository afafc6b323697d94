/*
 * Lays out the bar at the top of the window and joins its controls to the page state. `TopBar`
 * reads the canvas list, the current name and the loading flag, and passes the three navigation
 * callbacks on to the picker untouched. `Actions` holds the buttons on the right and owns the only
 * local state, whether the help popover is open. Opening the fleet or the settings closes the help
 * first.
 */
import { CircleHelp, Radar, Settings } from 'lucide-react'
import { useRef, useState } from 'react'
import { openSettings } from '../app/settings.ts'
import { usePageState } from '../app/state.ts'
import { IconButton } from '../ui/button.tsx'
import { CanvasPicker } from './canvas-picker.tsx'
import { openFleet, prefetchFleetChunk } from '../fleet/index.ts'
import { HelpPopover } from './help-popover.tsx'
import { FactoryPauseControl } from './play-switch.tsx'
import { SaveStatus } from './save-status.tsx'
import { SearchField } from './search-field.tsx'
import css from './top-bar.module.css'
import { UpdateChip } from './update-chip.tsx'
import { UsageHud } from './usage/usage-hud.tsx'

interface TopBarProps {
  onOpen: (name: string) => void
  onCreate: (name: string) => void
  onDelete: (name: string) => void
}

/** The station's switchboard, and on a Mac the window's title bar. */
export function TopBar(navigation: TopBarProps) {
  // One selector for each value, so that none has to build an object to return.
  const canvases = usePageState((state) => state.canvases)
  const canvasName = usePageState((state) => state.canvasName)
  const busy = usePageState((state) => state.canvasLoading)
  return (
    <header className={css.bar}>
      <UsageHud />
      <CanvasPicker canvases={canvases} canvasName={canvasName} busy={busy} {...navigation} />
      <SearchField canvasName={canvasName} />
      <SaveStatus />
      <Actions canvasName={canvasName} />
    </header>
  )
}

/**
 * The pause control has the canvas name as its key: another canvas mounts it anew, and no local
 * state of the former one lives on.
 */
function Actions({ canvasName }: { canvasName: string }) {
  // Spans all the buttons, the help button included, and is lent to the popover as its `group`.
  const group = useRef<HTMLDivElement>(null)
  const [helpOpen, setHelpOpen] = useState(false)
  const closeHelp = () => setHelpOpen(false)
  return (
    <div ref={group} className={css.actions}>
      <UpdateChip />
      <FactoryPauseControl key={canvasName} canvasName={canvasName} />
      <IconButton
        title="fleet"
        aria-label="Open fleet manager"
        onPointerEnter={prefetchFleetChunk}
        onFocus={prefetchFleetChunk}
        onClick={() => {
          closeHelp()
          // Not awaited, as the click has nothing to do afterwards. Hover and focus have asked for
          // the chunk by then.
          void openFleet()
        }}
      >
        <Radar />
      </IconButton>
      <IconButton
        aria-label="Open interaction help"
        aria-haspopup="dialog"
        aria-expanded={helpOpen}
        onClick={() => setHelpOpen(!helpOpen)}
      >
        <CircleHelp />
      </IconButton>
      {helpOpen && <HelpPopover group={group} onClose={closeHelp} />}
      <IconButton
        title="settings"
        aria-label="Open settings"
        onClick={() => {
          closeHelp()
          openSettings()
        }}
      >
        <Settings />
      </IconButton>
    </div>
  )
}
