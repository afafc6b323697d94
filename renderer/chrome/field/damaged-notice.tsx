/*
 * Tells that the open canvas is damaged or was changed by a newer version, and offers to restore
 * it. The state decides whether there is anything to say; the button hands the canvas name to
 * restoreCanvas.
 */
import { useState } from 'react'
import { damagedCanvas } from '../../app/document/admission.ts'
import { restoreCanvas } from '../../app/navigation.ts'
import { usePageState } from '../../app/state.ts'
import { Button } from '../../ui/button.tsx'
import { timeOf } from '../../ui/time.ts'
import css from './damaged-notice.module.css'

/** What the operator sees instead of a damaged canvas, and the way back to one that he can work on. */
export function DamagedNotice() {
  const canvas = usePageState(damagedCanvas)
  // The same condition under which FilterTray draws its strip, passed to the stylesheet as
  // data-below. A search alone does not count, as the tray doesn't show it.
  const isFiltered = usePageState(({ edgeFilter, flagFilter }) => edgeFilter !== '' || flagFilter !== '')
  const [restoring, setRestoring] = useState(false)
  if (!canvas) return null
  const { name, modifiedAt, damaged, isOfNewerVersion } = canvas
  const restore = async () => {
    // Disables the button while the restore runs, so that a second click can't start another one.
    setRestoring(true)
    await restoreCanvas(name)
    setRestoring(false)
  }
  return (
    <div role="status" data-field-notice="" className={css.notice} data-below={isFiltered}>
      <p>
        <strong>
          {isOfNewerVersion
            ? 'A newer version has changed this canvas: install that one again.'
            : 'This canvas was damaged on the disk.'}
        </strong>{' '}
        {damaged === 'whole before'
          ? `You see it as of ${timeOf(modifiedAt)}.`
          : 'No whole copy is left. You see what can still be read.'}{' '}
        {isOfNewerVersion
          ? 'Restore it only to go on without what is new.'
          : 'Restore it to go on from here.'}
      </p>
      <Button
        variant={isOfNewerVersion ? undefined : 'primary'}
        disabled={restoring}
        onClick={() => void restore()}
      >
        Restore
      </Button>
    </div>
  )
}
