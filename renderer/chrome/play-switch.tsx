/*
 * Reads the play state of the open canvas from pause$ and writes changes through setScopePaused. A
 * click writes at once if the canvas plays or has ever played; otherwise FirstPlayConfirm opens
 * and its consent does the write. The label follows the store, not the click, so a refusal can be
 * shown beside the state that still holds.
 */
import { Pause, Play } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { plainReason } from '../app/document/values.ts'
import { ensurePauseState, pause$, setScopePaused } from '../cards/pause.ts'
import { FirstPlayConfirm } from './first-play-confirm.tsx'
import css from './play-switch.module.css'

/** Shows whether the open canvas plays, and flips it. Give it the canvas's name as its key, too. */
export function FactoryPauseControl({ canvasName }: { canvasName: string }) {
  // The store names one canvas at a time. A state for another name, or one not yet hydrated, must
  // not pass for this canvas's.
  const known = useStore(pause$, (pause) => pause.hydrated && pause.canvasName === canvasName)
  const playing = useStore(pause$, ({ state }) => state.playing)
  const everPlayed = useStore(pause$, ({ state }) => state.everPlayed)
  const [asking, setAsking] = useState(false)
  const [busy, setBusy] = useState(false)
  const [refused, setRefused] = useState({ why: '', playing })
  // The refusal counts only until somebody else has changed the state.
  const refusal = refused.playing === playing ? refused.why : ''

  useEffect(() => ensurePauseState(canvasName), [canvasName])
  // Stays below the hooks, which React needs in the same order on each render.
  if (!canvasName || !known) return null

  const write = async (paused: boolean) => {
    setBusy(true)
    // The reason is kept together with the play state seen at the click; an empty reason shows
    // nothing.
    setRefused({ why: await setScopePaused({ kind: 'canvas' }, paused), playing })
    setBusy(false)
  }
  const flip = () => {
    // The argument is the wanted pause: playing true writes paused true, and playing false writes
    // paused false.
    if (playing || everPlayed) void write(playing)
    else setAsking(true)
  }
  const explanation = playing ? 'factory playing — click to pause' : 'factory paused — click to play'
  return (
    <>
      {refusal && (
        <span role="alert" className={css.refusal}>
          {plainReason(refusal)}
        </span>
      )}
      <button
        type="button"
        className={css.switch}
        data-playing={playing}
        aria-label={playing ? 'Pause factory' : 'Play factory'}
        title={refusal ? `pause switch: ${refusal}` : explanation}
        disabled={busy}
        onClick={flip}
      >
        {playing ? <Play aria-hidden="true" /> : <Pause aria-hidden="true" />}
        {playing ? 'playing' : 'paused'}
      </button>
      {asking && (
        <FirstPlayConfirm
          canvasName={canvasName}
          onConfirm={() => {
            setAsking(false)
            void write(false)
          }}
          onCancel={() => setAsking(false)}
        />
      )}
    </>
  )
}
