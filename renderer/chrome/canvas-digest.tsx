/*
 * Offers a button that exports the digest of a canvas and then shows where it went and what it
 * says. Pending edits are stored first, then the export is asked for over the bridge, and its
 * result opens the dialog. A failure goes to the application's error message instead.
 */
import { FileText } from 'lucide-react'
import { useState } from 'react'
import type { CanvasDigest } from '../../shared/ipc/records/canvas.ts'
import { messageOf } from '../../shared/message-of.ts'
import { getOrlendApi } from '../app/bridge.ts'
import { flushCanvasEdits } from '../app/document/flush-edits.ts'
import { plainReason } from '../app/document/values.ts'
import { setError } from '../app/navigation.ts'
import { Button, IconButton } from '../ui/button.tsx'
import dialog from '../ui/dialog.module.css'
import { FocusSurface } from '../ui/focus-surface.tsx'
import css from './canvas-digest.module.css'

/** Writes the summary of a canvas to a file, for whoever reads it without this application. */
export function DigestExport({ canvasName, disabled }: { canvasName: string; disabled: boolean }) {
  // The result doubles as the switch of the dialog: it is open while there is one, and closing it
  // sets undefined.
  const [exported, setExported] = useState<CanvasDigest>()
  const [busy, setBusy] = useState(false)
  const exportDigest = async () => {
    // A click during a running export is dropped, so two do not overlap.
    if (busy) return
    setBusy(true)
    try {
      // The digest is made from the stored canvas.
      await flushCanvasEdits()
      // Without a bridge, or with one that lacks this method, the result is undefined and no
      // dialog opens.
      setExported(await getOrlendApi()?.exportDigest?.(canvasName))
    } catch (error) {
      setError(`The digest was not exported. ${plainReason(messageOf(error))}`)
    }
    // Reached after a failure too, since the catch does not throw again. Otherwise one failed
    // export would block all later ones.
    setBusy(false)
  }
  return (
    <>
      <IconButton
        title="Export digest"
        aria-label="Export digest"
        disabled={disabled}
        onClick={() => void exportDigest()}
      >
        <FileText />
      </IconButton>
      {exported && (
        <FocusSurface
          label="Canvas digest"
          measure="form"
          height="fit"
          layer="detail"
          onClose={() => setExported(undefined)}
        >
          <div className={dialog.dialog}>
            <h2>Digest exported</h2>
            <p className={css.path}>{exported.path}</p>
            <pre tabIndex={0} aria-label="Digest" className={css.digest}>
              {exported.digest}
            </pre>
            <footer>
              <Button autoFocus onClick={() => setExported(undefined)}>
                close
              </Button>
            </footer>
          </div>
        </FocusSurface>
      )}
    </>
  )
}
