/*
 * A toggle key that pauses or resumes one node or one region. Whether it shows as paused comes
 * from the shared pause store, not from the click; the component keeps only whether a call is
 * running and the text of the last refusal.
 */
import { Pause, Play } from 'lucide-react'
import { useEffect, useState } from 'react'
import { useStore } from 'zustand'
import { usePageState } from '../../app/state.ts'
import { nodePausedIn, pause$, refreshPauseState, regionPausedIn, setScopePaused } from '../../cards/pause.ts'
import { KindKey } from '../kind-key.tsx'

interface PauseScopeKeyProps {
  /** Give the id as its key, too. */
  scope: { readonly kind: 'node' | 'region'; readonly id: string }
}

/** Lets one node, or all that is in a region, rest. */
export function PauseScopeKey({ scope }: PauseScopeKeyProps) {
  const { kind, id } = scope
  const canvasName = usePageState((state) => state.canvasName)
  const paused = useStore(pause$, ({ state }) =>
    kind === 'node' ? nodePausedIn(state, id) : regionPausedIn(state, id),
  )
  const [busy, setBusy] = useState(false)
  const [refusal, setRefusal] = useState('')
  // Runs on mount and again when the canvas or the scope changes. The void keeps the call's result
  // from being taken for a cleanup function.
  useEffect(() => void refreshPauseState(canvasName), [canvasName, id])

  const flip = async () => {
    setBusy(true)
    // Set after every call, so a success also wipes the refusal of an earlier try.
    setRefusal(await setScopePaused(scope, !paused))
    setBusy(false)
  }
  const explanation = paused ? `${kind} paused — click to resume` : `pause ${kind} — its seats stop acting`
  return (
    <KindKey
      label={paused ? `Resume ${kind}` : `Pause ${kind}`}
      tooltip={refusal ? `pause switch: ${refusal}` : explanation}
      active={paused}
      tone={paused ? 'amber' : refusal ? 'crimson' : undefined}
      disabled={busy}
      onClick={flip}
    >
      {paused ? <Play /> : <Pause />}
    </KindKey>
  )
}
