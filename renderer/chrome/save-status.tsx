import { retrySave } from '../app/canvas/saving.ts'
import { usePageState } from '../app/state.ts'
import { StatusDot } from '../ui/captions.tsx'
import css from './save-status.module.css'

export function SaveStatus() {
  const saveState = usePageState((state) => state.saveState)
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
  return (
    <span role="status" className={css.status} data-state={saveState} title={`Canvas ${saveState}`}>
      <StatusDot tone={saveState === 'saving' ? 'amber' : 'cyan'} />
      {saveState}
    </span>
  )
}
