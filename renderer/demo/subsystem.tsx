/*
 * Hooks the film into the page as a subsystem. On start it asks the bridge whether this run is a
 * demo, and until the answer is yes the keys are ignored and the line in the corner stays hidden.
 * Rolling goes through startTake, whether by key or by the automatic start, so a second roll
 * during a take does nothing.
 */
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import { getOrlendApi } from '../app/bridge.ts'
import type { PageSubsystem } from '../app/subsystem.ts'
import { DemoCameraBridge } from './camera.ts'
import css from './demo.module.css'
import { demo$, demoHud$, startTake, stopTake } from './player.ts'
import { scenariosById, TRAILER_SCENARIO_ID } from './trailer.ts'

const AUTOROLL_MS = 2000

/** Whether this run is a demo: otherwise nothing of it can be seen or heard. */
const active$ = createStore<boolean>()(() => false)

/** Plays the film about the application in the application itself. */
export const demo: PageSubsystem = {
  name: 'demo',
  start,
  places: { onField: DemoCameraBridge, stage: DemoLayer },
  onKey: ({ key }) => {
    if (!active$.getState()) return false
    if (key === 'F9') roll()
    else if (key === 'Escape' && demo$.getState().running) stopTake()
    else return false
    // Reached when F9 or an Escape during a take was used here; otherwise false is returned, also
    // for Escape while nothing plays.
    return true
  },
}

const roll = () => startTake(scenariosById[TRAILER_SCENARIO_ID])

function start(): () => void {
  let isOver = false
  let timer: ReturnType<typeof setTimeout> | undefined
  getOrlendApi()
    ?.demoState?.()
    .then(({ active, autoroll }) => {
      // The answer may come after the subsystem was stopped; without this check it would still
      // switch the demo on and could set a timer that nobody clears.
      if (isOver) return
      active$.setState(active, true)
      if (active && autoroll) timer = setTimeout(roll, AUTOROLL_MS)
    })
    .catch(() => undefined)
  return () => {
    isOver = true
    clearTimeout(timer)
  }
}

function DemoLayer() {
  // Building the array calls both hooks on every render. Joined with && the second would be
  // skipped at times, which breaks React's order of hooks.
  const isShown = [useStore(active$), useStore(demoHud$)].every(Boolean)
  const { running, beat, total } = useStore(demo$)
  if (!isShown) return null
  return (
    <div className={css.hud}>
      DEMO · F9 to roll · {TRAILER_SCENARIO_ID}
      <div>{running ? `beat ${beat}/${total}` : 'Press F9: a film of a minute shows what this is for.'}</div>
    </div>
  )
}
