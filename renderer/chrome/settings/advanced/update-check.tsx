/*
 * Lets the user ask for an update check and shows where it stands. What the store knows comes
 * through updateState$ into the row's hint, while an error thrown by the call itself is kept here
 * and shown below the row.
 */
import { useState } from 'react'
import { useStore } from 'zustand'
import { messageOf } from '../../../../shared/message-of.ts'
import { checkForUpdates, updateState$ } from '../../../app/update.ts'
import { Button } from '../../../ui/button.tsx'
import { FieldRow } from '../field-row.tsx'
import { Note, Notice } from '../notes.tsx'
import { updateSummary } from './update-summary.ts'

export function UpdateCheckControls() {
  const { status, busy } = useStore(updateState$)
  const [failure, setFailure] = useState('')
  const check = async () => {
    // Takes away the message of the last try before the new one starts.
    setFailure('')
    try {
      await checkForUpdates()
    } catch (cause) {
      setFailure(messageOf(cause))
    }
  }
  return (
    <>
      <FieldRow label="Updates" hint={updateSummary(status)}>
        <Button
          aria-label="Check for updates"
          disabled={busy || status.phase === 'installing'}
          onClick={() => void check()}
        >
          Check for updates
        </Button>
      </FieldRow>
      {failure && <Notice notice={{ kind: 'error', message: failure }} />}
      <Note>
        Orlend contacts its release server to check for application updates. No persistent updater identity or
        update telemetry is sent.
      </Note>
    </>
  )
}
