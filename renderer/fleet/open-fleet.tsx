import { useEffect, useState } from 'react'
import type { ComponentType } from 'react'
import { setError } from '../app/navigation.ts'
import { probeHost, probeHostsAgain, refreshFleet, remotesOf } from '../app/fleet.ts'
import { state$, usePageState } from '../app/state.ts'
import css from './open-fleet.module.css'

type Surface = ComponentType<{ onClose: () => void }>

/** A machine that is out of reach shows within two minutes, with the time of the test. */
const LOOK_AGAIN_MS = 60_000

let surface: Surface | undefined
let loading: Promise<unknown> | undefined

function load(): Promise<unknown> {
  return (loading ??= import('./map-with-machines.ts').then(
    ({ FleetOverlay }) => (surface = FleetOverlay),
    (cause) => {
      // The next opening tries again.
      loading = undefined
      throw cause
    },
  ))
}

/** Loads the map while the pointer is still on its way to the button. */
export function prefetchFleetChunk(): void {
  load().catch(() => undefined)
}

export async function openFleet(): Promise<void> {
  prefetchFleetChunk()
  state$.setState({ fleetOpen: true })
  await refreshFleet()
  for (const { id } of remotesOf(state$.getState())) void probeHost(id, true)
}

export function closeFleet(): void {
  state$.setState({ fleetOpen: false })
}

export function Fleet() {
  const isOpen = usePageState((state) => state.fleetOpen)
  return isOpen && <OpenFleet />
}

function OpenFleet() {
  const [Inside, setInside] = useState(() => surface)
  useEffect(() => {
    load().then(
      () => setInside(() => surface),
      (cause) => {
        closeFleet()
        setError(cause)
      },
    )
  }, [])
  useEffect(() => {
    const timer = setInterval(() => void probeHostsAgain(), LOOK_AGAIN_MS)
    return () => clearInterval(timer)
  }, [])
  if (Inside) return <Inside onClose={closeFleet} />
  return (
    <div role="status" className={css.opening}>
      Opening Ruvoded Fleet…
    </div>
  )
}
