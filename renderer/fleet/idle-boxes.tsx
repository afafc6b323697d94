/*
 * Asks once, when mounted, for the operator's rented machines, and shows a banner for those
 * outside the fleet that were not dismissed earlier. The ids in state decide everything: while
 * there are none, nothing is drawn.
 */
import { useEffect, useState } from 'react'
import type { BoxResourceRow } from '../../shared/ipc/records/hosts.ts'
import { getOrlendApi } from '../app/bridge.ts'
import { Button, IconButton } from '../ui/button.tsx'
import { openFleet } from './open-fleet.tsx'
import css from './idle-boxes.module.css'

const DISMISSED = 'dismissed boxes'

/** Rented machines that never came into the fleet. The application may have ended while it made them. */
export function IdleBoxes() {
  const [ids, setIds] = useState<readonly string[]>([])
  useEffect(() => {
    const dismissed = readDismissed()
    getOrlendApi()
      ?.boxListOwned?.()
      .then(
        (answer) => {
          // A refused answer counts as an empty list, so no banner appears.
          const idle = answer.ok ? answer.boxes.filter(isIdle).map(({ boxId }) => boxId) : []
          setIds(idle.filter((id) => !dismissed.includes(id)))
        },
        () => undefined,
      )
  }, [])
  if (ids.length === 0) return null
  return (
    <div role="alert" className={css.banner}>
      <p>
        Rented, but not in your fleet: <b>{ids.join(', ')}</b>. Such a machine may be running and cost money.
        Ruvoded Fleet shows it under “Box”.
      </p>
      <Button
        onClick={() => {
          // Hides the banner only for now; nothing is stored, and the next mount may show it
          // again.
          setIds([])
          void openFleet()
        }}
      >
        Open Ruvoded Fleet
      </Button>
      <IconButton
        size="sm"
        aria-label="Do not remind me again"
        onClick={() => {
          // Storage is read again here, so ids stored since the mount are kept. A machine rented
          // later has another id and is still announced.
          localStorage.setItem(DISMISSED, JSON.stringify([...readDismissed(), ...ids]))
          setIds([])
        }}
      >
        ×
      </IconButton>
    </div>
  )
}

const isIdle = ({ hostId, state }: BoxResourceRow) => hostId === undefined && state !== 'stopped'

const readDismissed = (): readonly string[] => JSON.parse(localStorage.getItem(DISMISSED) ?? '[]')
