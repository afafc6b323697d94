/*
 * Turns the save state of the page into one small sign, or into a retry button after a failed
 * save. The order of the checks matters: an error wins over everything, then a saved state without
 * a canvas shows nothing, then comes read only, and last the plain state.
 */
import { REFUSALS } from '../../shared/canvas/refusals.ts'
import { damagedCanvas } from '../app/document/admission.ts'
import { retrySave } from '../app/document/saving.ts'
import { usePageState } from '../app/state.ts'
import { StatusDot } from '../ui/captions.tsx'
import css from './save-status.module.css'

export function SaveStatus() {
  const saveState = usePageState((state) => state.saveState)
  const isOpen = usePageState((state) => state.canvasName !== '')
  const isRemote = usePageState((state) => state.settings.station.role === 'remote')
  const isDamaged = usePageState((state) => damagedCanvas(state) !== undefined)
  if (saveState === 'error') {
    return (
      <button
        type="button"
        className={css.status}
        aria-label="Retry save"
        title="Retry writing the latest canvas change"
        onClick={retrySave}
      >
        <StatusDot tone="crimson" />
        retry save
      </button>
    )
  }
  // Without a canvas nothing is saved.
  if (!isOpen && saveState === 'saved') return null
  // The title asks for remote first, so a canvas that is damaged on a remote station gives the
  // remote reason.
  if (isRemote || isDamaged) {
    return (
      <span
        role="status"
        className={css.status}
        title={isRemote ? REFUSALS.remote : `This canvas ${REFUSALS.damaged}.`}
      >
        <StatusDot tone="dim" />
        read only
      </span>
    )
  }
  return (
    <span role="status" className={css.status} data-state={saveState} title={`Canvas ${saveState}`}>
      <StatusDot tone={saveState === 'saving' ? 'amber' : 'cyan'} />
      {saveState}
    </span>
  )
}
