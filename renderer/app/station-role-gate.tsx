import { useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { DEFAULT_STATION_HOST_ID } from '../../shared/canvas/station-hosts.ts'
import { messageOf } from '../../shared/message-of.ts'
import { Button } from '../ui/button.tsx'
import { Eyebrow } from '../ui/captions.tsx'
import { openFirstCanvas } from './boot.ts'
import { getOrlendApi } from './bridge.ts'
import { setStationTopology } from './settings.ts'
import { EMPTY_SETTINGS, state$, usePageState } from './state.ts'
import css from './station-role-gate.module.css'

/** A fresh installation chooses its station role before anything else. */
export function StationRoleGate() {
  // The page starts with default settings, which look like a fresh installation's: wait for the real ones.
  const isFresh = usePageState(({ settings }) => settings !== EMPTY_SETTINGS && settings.station.role === '')
  return isFresh ? createPortal(<Gate />, document.body) : null
}

type Scan = { readonly status: 'idle' | 'scanning' } | { readonly status: 'done'; readonly detail: string }

function Gate() {
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  const [scan, setScan] = useState<Scan>({ status: 'idle' })
  const waiting = busy || scan.status === 'scanning'

  // The page behind stays out of reach for the keyboard and for screen readers.
  useEffect(() => {
    const page = document.getElementById('root')
    page?.toggleAttribute('inert', true)
    return () => void page?.toggleAttribute('inert', false)
  }, [])

  const chooseCenter = async () => {
    setBusy(true)
    setError('')
    try {
      const { hostId } = state$.getState().settings.station
      const saved = await setStationTopology({
        role: 'command-center',
        hostId: hostId || DEFAULT_STATION_HOST_ID,
        supervisedPreferred: false,
      })
      if (!saved) setError(state$.getState().settingsError || "Could not save this machine's role")
      // Without a role the station makes no canvas, so the page may still have none to show.
      else if (!state$.getState().canvasName) await openFirstCanvas()
    } catch (cause) {
      setError(messageOf(cause))
    }
    setBusy(false)
  }

  const look = async () => {
    setScan({ status: 'scanning' })
    setScan({ status: 'done', detail: `No Ruvoded Center found${await lookForCenter()}` })
  }

  return (
    <div role="dialog" aria-modal="true" aria-label="Set up this machine" className={css.backdrop}>
      <div className={css.card}>
        <Eyebrow tone="amber">ORLEND RUVODED</Eyebrow>
        <h1>Set up this machine</h1>
        <p className={css.lead}>
          This machine can run the Ruvoded Center, or be enrolled as a Remote by one you already run.
        </p>

        <button
          type="button"
          autoFocus
          aria-label="Set up as Ruvoded Center"
          // It has the focus from the start, so its tooltip would always cover the text above it.
          data-tooltip=""
          disabled={waiting}
          className={css.choice}
          onClick={chooseCenter}
        >
          <strong>Set up as Ruvoded Center</strong>
          <span>
            The canvas lives here, agents run here, and Remotes are enrolled from here. The right choice for
            your main machine — or your only one.
          </span>
        </button>

        <section className={css.wait}>
          <strong>Or wait to be enrolled as a Remote</strong>
          <span>
            Remotes are enrolled from the Ruvoded Center — open Ruvoded Fleet there and pick this machine.
            Nothing to do on this side.
          </span>
          <div className={css.scan}>
            <Button size="md" aria-label="Look for a Ruvoded Center" disabled={waiting} onClick={look}>
              {SCAN_LABEL[scan.status]}
            </Button>
            {scan.status === 'idle' && (
              <small>Optional — checks whether a Ruvoded Center is reachable from here.</small>
            )}
            {scan.status === 'scanning' && <small>Looking for a Ruvoded Center…</small>}
            {scan.status === 'done' && <small role="status">{scan.detail}</small>}
          </div>
        </section>

        {error && (
          <p role="alert" className={css.error}>
            {error}
          </p>
        )}
      </div>
    </div>
  )
}

const SCAN_LABEL = { idle: 'Look for a Ruvoded Center', scanning: 'Looking…', done: 'Scan again' } as const

/** How the sentence "No Ruvoded Center found" goes on: peers do not tell their role, so none is recognised. */
async function lookForCenter(): Promise<string> {
  const discover = getOrlendApi()?.hostsDiscoverPeers
  if (!discover) return ". Scanning isn't available in this build."
  try {
    const { ok } = (await discover()) as { readonly ok: boolean }
    return ok
      ? '. Set this machine up as the Ruvoded Center, or leave it open — it can be enrolled from another machine at any time.'
      : '. The scan could not complete.'
  } catch (cause) {
    return cause instanceof Error && cause.message ? ` (${cause.message}).` : '.'
  }
}
