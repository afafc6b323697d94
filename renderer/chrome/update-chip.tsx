/*
 * Turns the state of the updater into one of three things: a progress note while an update is
 * available or downloading, a restart button once it is ready or installing, and nothing in any
 * other phase. It keeps no state of its own, and a restart that fails is reported through
 * `setError`.
 */
import { Download, RotateCw } from 'lucide-react'
import { useStore } from 'zustand'
import { setError } from '../app/navigation.ts'
import { restartAndInstallUpdate, updateState$ } from '../app/update.ts'
import { Button } from '../ui/button.tsx'
import css from './update-chip.module.css'

/** Says that a new version is on its way, and starts it. */
export function UpdateChip() {
  const { phase, available, progress } = useStore(updateState$, ({ status }) => status)
  const busy = useStore(updateState$, (state) => state.busy)
  const version = available?.version
  // Until there is progress to tell, the note reads 'update…'. After that a percent of 41.6 shows
  // as 42%.
  if (phase === 'available' || phase === 'downloading') {
    return (
      <span role="status" className={css.progress} title={`Downloading ${version ?? 'update'}`}>
        <Download aria-hidden="true" />
        {progress ? `${Math.round(progress.percent)}%` : 'update…'}
      </span>
    )
  }
  // Past this line the phase is either 'ready' or 'installing', which the button below relies on.
  if (phase !== 'ready' && phase !== 'installing') return null
  const isInstalling = phase === 'installing'
  const ready = version ? `Restart to update · ${version}` : 'Restart to update'
  return (
    <Button
      variant="primary"
      className={css.restart}
      title={
        version ? `Restart to install Orlend Ruvoded ${version}` : 'Restart to install the downloaded update'
      }
      aria-label={version ? `Restart to update to version ${version}` : 'Restart to update'}
      disabled={busy || isInstalling}
      onClick={() => void restartAndInstallUpdate().catch(setError)}
    >
      <RotateCw aria-hidden="true" data-spinning={isInstalling || undefined} />
      <span>{isInstalling ? 'installing…' : ready}</span>
    </Button>
  )
}
