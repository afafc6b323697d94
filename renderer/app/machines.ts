import { useShallow } from 'zustand/shallow'
import {
  DEFAULT_STATION_HOST_ID,
  resolveNodeHostId,
  runsElsewhere,
} from '../../shared/canvas/station-hosts.ts'
import type { CanvasNode } from '../../shared/canvas/types.ts'
import type { MachineLink } from '../../shared/ipc/records/hosts.ts'
import { timeOf } from '../ui/time.ts'
import { getOrlendApi } from './bridge.ts'
import { state$, usePageState } from './state.ts'
import type { PageState } from './state.ts'

/** Follows what is known of the other machines. */
export function startMachineLinks(): () => void {
  const take = (machineLinks: readonly MachineLink[]) => state$.setState({ machineLinks })
  const api = getOrlendApi()
  const stop = api?.onMachineLinksChanged?.(take)
  api?.machineLinks?.().then(take, () => undefined)
  return () => stop?.()
}

/** Where a node is at work. */
export interface Place {
  readonly machine: string
  readonly isHere: boolean
  /** In short and in full, why nothing that is sent there arrives for now. */
  readonly trouble?: string
  readonly why?: string
  /** Nothing is kept for it until it comes back: it has no place in the fleet. */
  readonly isOutside?: true
}

type Known = Pick<PageState, 'machineLinks' | 'settings'>

/** `undefined` as long as this machine is the only one: then no card names it. */
export function placeOf({ machineLinks, settings }: Known, node: CanvasNode): Place | undefined {
  const { role, hostId: ownId } = settings.station
  const isRemote = role === 'remote'
  const hostId = resolveNodeHostId(node)
  const link = machineLinks.find((machine) => machine.hostId === hostId)
  if (link) return { machine: link.label, isHere: false, ...troubleWith(link) }
  if (hostId === ownId || (!isRemote && hostId === DEFAULT_STATION_HOST_ID)) {
    return machineLinks.length > 0 ? { machine: 'this machine', isHere: true } : undefined
  }
  // A Remote hears nothing of the others.
  const trouble = isRemote ? {} : ({ trouble: 'not in your fleet', isOutside: true } as const)
  return { machine: hostId, isHere: false, ...trouble }
}

export const usePlace = (node: CanvasNode): Place | undefined =>
  usePageState(useShallow((state) => placeOf(state, node)))

/** Whoever is waiting for a machine asks it again as soon as its line has changed. */
export const useIsConnected = (hostId: string): boolean =>
  usePageState(({ machineLinks }) =>
    machineLinks.some((link) => link.hostId === hostId && link.state === 'connected'),
  )

/** Whether this station does work for a Ruvoded Center, where the operator decides about all of it. */
export const useIsRemote = (): boolean => usePageState(({ settings }) => settings.station.role === 'remote')

/** For a queue, inbox or library that is kept elsewhere: a Remote hears of it only what its own agents do there. */
export const useSeenElsewhere = (node: CanvasNode): string | undefined =>
  usePageState(({ settings }) =>
    runsElsewhere(resolveNodeHostId(node), settings.station)
      ? 'all of it is seen on the Ruvoded Center'
      : undefined,
  )

function troubleWith({ state, away }: MachineLink): Pick<Place, 'trouble' | 'why' | 'isOutside'> {
  if (state === 'not-set-up') {
    return { trouble: 'not set up', why: 'Ruvoded Fleet sets this machine up.', isOutside: true }
  }
  if (state === 'stopped')
    return { trouble: 'stopped', why: 'Ruvoded Fleet resumes this machine under “Box”.' }
  if (!away) return {}
  if (away.isUnusable) {
    return { trouble: 'cannot be used', why: `It answers, but cannot be used as it is. ${away.reason}` }
  }
  return { trouble: 'out of reach', why: `Out of reach since ${timeOf(away.since)}. ${away.reason}` }
}
