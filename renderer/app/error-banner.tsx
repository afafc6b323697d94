/*
 * Shows the page's current error as an alert with a button to dismiss it, and one to save again
 * when the error is about saving. Without an error nothing is drawn, even if `saveHelp` is set.
 */
import { Button, IconButton } from '../ui/button.tsx'
import { retrySave } from './document/saving.ts'
import { plainReason } from './document/values.ts'
import css from './error-banner.module.css'
import { state$, usePageState } from './state.ts'

export function ErrorBanner() {
  const error = usePageState((state) => state.error)
  const saveHelp = usePageState((state) => state.saveHelp)
  if (!error) return null
  // The raw message is tested, because plainReason cuts off a channel such as
  // "orlend:write-canvas: " and may replace the rest.
  const canRetry = saveHelp !== '' || /write-canvas|cannot write/.test(error)
  return (
    <div role="alert" className={css.banner}>
      <div className={css.text}>
        <span className={css.label}>renderer / data warning</span>
        {saveHelp && <p>{saveHelp}</p>}
        <p className={saveHelp && css.cause}>{plainReason(error)}</p>
      </div>
      {canRetry && <Button onClick={retrySave}>retry save</Button>}
      <IconButton
        size="sm"
        aria-label="Dismiss warning"
        onClick={() => state$.setState({ error: '', saveHelp: '' })}
      >
        ×
      </IconButton>
    </div>
  )
}
