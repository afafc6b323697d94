/*
 * Shows the fleet map on a station that is itself a Remote, with only its own machine on it. The
 * page state supplies the host record and the link to the Ruvoded Center, and the link's state is
 * turned into the probe result that the map expects. Nothing can be selected here; the dither
 * level is the one setting that can be changed.
 */
import { useMemo } from 'react'
import { patchSettings } from '../app/settings.ts'
import { usePageState } from '../app/state.ts'
import type { FleetProbe } from '../app/state.ts'
import { IconButton } from '../ui/button.tsx'
import { FocusSurface } from '../ui/focus-surface.tsx'
import { OverlayHeader } from '../ui/overlay-header.tsx'
import { activateOnPointerUp } from './activate.ts'
import css from './fleet-overlay.module.css'
import { FleetMap } from './map/fleet-map.tsx'

/** The fleet as one of its Remotes knows it: itself, and the Ruvoded Center that looks after all machines. */
export function FleetOfRemote({ onClose }: { onClose: () => void }) {
  const { hostId } = usePageState((state) => state.settings.station)
  const hosts = usePageState((state) => state.fleetHosts)
  // Only the first link counts. Without any link the machine is shown as probing, not as
  // unreachable.
  const isConnected = usePageState(({ machineLinks }) => machineLinks[0]?.state === 'connected')
  const ditherLevel = usePageState((state) => state.settings.fleet.ditherLevel)
  // Kept between renders, so the map gets the same array until the hosts or the id change. It is
  // empty while the own record is not in the list.
  const own = useMemo(() => hosts.filter(({ id }) => id === hostId), [hosts, hostId])
  const probes = useMemo(
    (): { readonly [id: string]: FleetProbe } => ({
      [hostId]: isConnected ? { status: 'reachable' } : { status: 'probing' },
    }),
    [hostId, isConnected],
  )
  return (
    <FocusSurface label="Fleet manager" panelClassName={css.panel} onClose={onClose}>
      <OverlayHeader
        eyebrow="fleet"
        title="This machine is a Remote"
        status={isConnected ? 'connected with its Ruvoded Center' : 'waits for its Ruvoded Center'}
        actions={
          <IconButton aria-label="Close fleet" {...activateOnPointerUp(onClose)}>
            ×
          </IconButton>
        }
      />
      <div className={css.stage}>
        <FleetMap
          hosts={own}
          peers={NONE}
          probes={probes}
          ccHostId=""
          isRemote
          selectedId=""
          onSelect={() => undefined}
          ditherLevel={ditherLevel}
          onDitherLevelChange={(level) => void patchSettings({ fleet: { ditherLevel: level } })}
          isCovered={false}
        />
      </div>
    </FocusSurface>
  )
}

/**
 * One shared array, so that the map does not get a new list of peers with each render.
 */
const NONE = [] as const
