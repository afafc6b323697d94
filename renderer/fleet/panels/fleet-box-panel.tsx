/*
 * Shows the rented machines and the tool that manages them, and starts the work on them. The panel
 * holds no state of its own: it reads everything from the boxes$ store, and its buttons call
 * functions that write their progress and outcome back there. Because that store outlives the
 * panel, a creation that was begun goes on after closing and is shown again on reopening. While
 * one is running, the progress text is worked out from the row of the new machine in the list.
 */
import { ExternalLink, Plus, RefreshCw } from 'lucide-react'
import { useEffect } from 'react'
import { useStore } from 'zustand'
import type { BoxAvailability, BoxResourceRow } from '../../../shared/ipc/records/hosts.ts'
import { openOutside } from '../../app/open-address.ts'
import { Button } from '../../ui/button.tsx'
import { StatusDot } from '../../ui/captions.tsx'
import { FocusSurface } from '../../ui/focus-surface.tsx'
import { OverlayHeader } from '../../ui/overlay-header.tsx'
import { activateOnPointerUp } from '../activate.ts'
import { BoxCard } from './box/box-card.tsx'
import { boxes$, createBox, loadBoxes, operateBox, removeBox, showBoxes } from './box/boxes.ts'
import css from './fleet-box-panel.module.css'

/** The provider's page for machines and bills. None is known yet. */
const DASHBOARD_URL: string = ''

interface FleetBoxPanelProps {
  /**
   * Handed on to the functions that create, operate and remove, which call it when the attempt is
   * over, also after a failure.
   */
  onClose: () => void
  /** The list of hosts may have changed. */
  onFleetChanged: () => Promise<void>
}

/** The machines that this station has rented, and their provider's tool. */
export function FleetBoxPanel({ onClose, onFleetChanged }: FleetBoxPanelProps) {
  const { availability, list, busy, newBoxId, message, failed } = useStore(boxes$)
  // Runs once for each opening: it loads the tool's state and the list, and the function it
  // returns is the cleanup. Closing clears the message, and from then on a failed creation,
  // operation or removal is also reported through setError.
  useEffect(showBoxes, [])
  // False until the first answer, and then true only if the tool is there, logged in and healthy.
  // A new machine can be asked for only then.
  const isReady =
    !!availability && availability.available && availability.authenticated && availability.healthy
  // Read from the store and not remembered here, so it is right at once when the panel opens in
  // the middle of a creation.
  const isCreating = busy.includes('create')
  // A list that could not be read is undefined and an empty one has length 0. Both count as "0
  // locally owned", but the text about having no machines appears only for a list that was read
  // and is empty.
  return (
    <FocusSurface
      label="Box CLI"
      measure="document"
      height="fit"
      layer="detail"
      panelClassName={css.panel}
      onClose={onClose}
    >
      <OverlayHeader
        eyebrow="optional provider"
        title="Box CLI"
        status="Your Box account, credentials, and billing stay with Box. Orlend controls only machines it creates and records locally."
        actions={
          <Button variant="subtle" {...activateOnPointerUp(onClose)}>
            close
          </Button>
        }
      />
      <div className={css.body}>
        <Provider availability={availability} isReady={isReady} isBusy={busy.length > 0} />
        <div className={css.toolbar}>
          <div>
            <h3>Orlend-created Boxes</h3>
            <small>{list?.length ?? 0} locally owned</small>
          </div>
          <Button
            variant="primary"
            disabled={!isReady || busy.length > 0}
            {...activateOnPointerUp(() => void createBox(onFleetChanged))}
          >
            <Plus aria-hidden="true" /> {isCreating ? 'Creating…' : 'New Box'}
          </Button>
        </div>
        {isCreating && <Progress box={list?.find(({ boxId }) => boxId === newBoxId)} />}
        {list && list.length > 0 && (
          <ul className={css.list} aria-label="Orlend-created Boxes">
            {list.map((box) => (
              <BoxCard
                key={box.boxId}
                box={box}
                onOperate={(operation) => void operateBox(operation, box.boxId, onFleetChanged)}
                onRemove={() => void removeBox(box.boxId, onFleetChanged)}
              />
            ))}
          </ul>
        )}
        {list?.length === 0 && !isCreating && (
          <p className={css.empty}>
            No Orlend-created Boxes. Existing machines in your Box account are intentionally invisible here.
          </p>
        )}
        <footer className={css.footer}>
          <p>
            New Boxes use your Box account defaults and secrets. Orlend disables automatic stop so a Station
            can remain available.
          </p>
          <p>Delete machines and manage billing in the Box dashboard.</p>
        </footer>
      </div>
      <p role="status" className={css.message} data-failed={failed}>
        {message}
      </p>
    </FocusSurface>
  )
}

interface ProviderProps {
  availability: BoxAvailability | undefined
  isReady: boolean
  /**
   * True for work of any kind on any machine, also for the loading that opening starts, so
   * "Detect" cannot begin a second one meanwhile.
   */
  isBusy: boolean
}

function Provider({ availability, isReady, isBusy }: ProviderProps) {
  // Before the first answer both count as false, and the dot is dim and pulses. Later a missing
  // tool leaves it dim, and one that is there but logged out or unhealthy turns it amber. Only the
  // logged-out one brings the hint to log in.
  const { available = false, authenticated = false } = availability ?? {}
  return (
    <>
      <div className={css.provider}>
        <StatusDot tone={isReady ? 'green' : available ? 'amber' : 'dim'} pulse={!availability} />
        <div>
          <p>{availability ? availability.detail : 'Detecting Box CLI…'}</p>
          <small>{availability?.executable ?? 'Expected at ~/.ascii/bin/box or on PATH'}</small>
        </div>
        <Button disabled={isBusy} {...activateOnPointerUp(() => void loadBoxes())}>
          <RefreshCw aria-hidden="true" /> Detect
        </Button>
        <Button disabled={DASHBOARD_URL === ''} {...activateOnPointerUp(() => openOutside(DASHBOARD_URL))}>
          <ExternalLink aria-hidden="true" /> Dashboard
        </Button>
      </div>
      {!available && (
        <p className={css.notice}>
          Install Box using its official installer, then reopen this panel. Orlend also checks the official{' '}
          <code>~/.ascii/bin/box</code> path.
        </p>
      )}
      {available && !authenticated && (
        <p className={css.notice}>
          Authenticate in your terminal with <code>box login</code>. Orlend does not receive or store the
          credential.
        </p>
      )}
    </>
  )
}

/** How far the new machine has come, as the list of machines tells. */
function Progress({ box }: { box: BoxResourceRow | undefined }) {
  // A status region, so that assistive technology can announce each new step as the text changes.
  return (
    <div role="status" className={css.progress}>
      <StatusDot tone="cyan" pulse />
      <p>{stepOf(box)}</p>
      <small>This takes a few minutes and goes on when you close this panel.</small>
    </div>
  )
}

/**
 * Derives the step from what the row already holds, so it moves on only when the list is read
 * again, which createBox does every 1.5 seconds. For a machine b1 the text goes from asking, to
 * "b1 is created", to "b1 runs", to trying the connection.
 */
function stepOf(box: BoxResourceRow | undefined): string {
  // There is no row as long as newBoxId is unset or the list does not hold that machine.
  if (!box) return 'Asking Box for a machine…'
  const { boxId, state, sshPreparedAt } = box
  if (state === 'provisioning') return `${boxId} is created. Waiting until it runs…`
  // Reached in every state but "provisioning", so from here on only sshPreparedAt tells the last
  // two steps apart.
  return sshPreparedAt ? `Trying the SSH connection to ${boxId}…` : `${boxId} runs. Setting up its SSH key…`
}
