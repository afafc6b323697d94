/*
 * Shows one rented machine with its state, its SSH progress and the buttons that fit both. It
 * changes nothing itself: presses go to the callbacks of its parent, and what is under way comes
 * back through the boxes$ store, which locks the buttons and changes their words. The state
 * decides which buttons are there, while work on this machine only disables them.
 */
import { Play, RefreshCw, Square, Trash2 } from 'lucide-react'
import { useStore } from 'zustand'
import type { BoxResourceRow } from '../../../../shared/ipc/records/hosts.ts'
import { Button } from '../../../ui/button.tsx'
import { Chip, StatusDot } from '../../../ui/captions.tsx'
import { activateOnPointerUp } from '../../activate.ts'
import css from './box-card.module.css'
import { boxes$ } from './boxes.ts'
import type { BoxOperation } from './boxes.ts'

interface BoxCardProps {
  box: BoxResourceRow
  onOperate: (operation: BoxOperation) => void
  /**
   * Separate from onOperate because removal is not a BoxOperation.
   */
  onRemove: () => void
}

/** One rented machine. */
export function BoxCard({ box, onOperate, onRemove }: BoxCardProps) {
  const { boxId, name, ip, state } = box
  // Work is named like "stop:b1", so for the machine b1 this gives "stop". The colon in the test
  // keeps "stop:ab1" from matching b1, and "loading" and "create", which have none, never match.
  const doing = useStore(boxes$, ({ busy }) => busy.find((work) => work.endsWith(`:${boxId}`))?.split(':')[0])
  // The "create" entry in busy names no machine, so the one being made is recognised by newBoxId
  // instead.
  const isBeingMade = useStore(boxes$, ({ newBoxId }) => newBoxId === boxId)
  const isBusy = doing !== undefined || isBeingMade
  const tone = stateTone(state)
  // Gives "stop" for every state but "stopped". It is only looked at once unknown machines and
  // those in transition have been sorted out below.
  const power = state === 'stopped' ? 'resume' : 'stop'
  // An unknown machine can be removed even without a fleetId, which a stopped one needs, and it
  // gets no power button.
  const isUnknown = state === 'unknown'
  // What the plain operation buttons share, so that each of them is locked while anything runs on
  // this machine.
  const button = (operation: BoxOperation) => ({
    disabled: isBusy,
    ...activateOnPointerUp(() => onOperate(operation)),
  })
  return (
    <li className={css.card} aria-label={name}>
      <StatusDot tone={tone} pulse={isBusy} />
      <div className={css.inside}>
        <div className={css.name}>
          <strong>{name}</strong>
          <small>
            {boxId} · {ip ?? 'address unavailable'}
          </small>
        </div>
        <div className={css.chips}>
          <Chip tone={tone}>{state}</Chip>
          <SshChip box={box} />
        </div>
        <div className={css.buttons}>
          <Button size="xs" {...button('refresh')}>
            <RefreshCw aria-hidden="true" /> {doing === 'refresh' ? 'Refreshing…' : 'Refresh'}
          </Button>
          {!box.sshVerifiedAt && ip !== null && ['ready', 'idle', 'running'].includes(state) && (
            <Button size="xs" variant="primary" {...button('prepare')}>
              <Play aria-hidden="true" /> {doing === 'prepare' ? 'Preparing…' : 'Prepare SSH'}
            </Button>
          )}
          {(isUnknown || (state === 'stopped' && box.fleetId)) && (
            <Button size="xs" variant="danger" disabled={isBusy} {...activateOnPointerUp(onRemove)}>
              <Trash2 aria-hidden="true" /> {doing === 'remove' ? 'Removing…' : 'Remove'}
            </Button>
          )}
          {isUnknown ? null : ['stopping', 'resuming', 'provisioning'].includes(state) ? (
            <Button size="xs" disabled>
              Wait
            </Button>
          ) : power === 'resume' ? (
            <Button size="xs" variant="primary" {...button('resume')}>
              <Play aria-hidden="true" /> {doing === 'resume' ? 'Resuming…' : 'Resume'}
            </Button>
          ) : (
            <Button size="xs" {...button('stop')}>
              <Square aria-hidden="true" /> {doing === 'stop' ? 'Stopping…' : 'Stop'}
            </Button>
          )}
        </div>
        {isUnknown && (
          <p className={css.hint}>
            Box does not know this machine any more. Remove it if it was deleted there.
          </p>
        )}
        {state === 'provisioning' && !isBusy && (
          <p className={css.hint}>
            Nothing was heard of it since it was created. It may be running: “Refresh” asks Box how it is.
          </p>
        )}
      </div>
    </li>
  )
}

function SshChip({ box }: { box: BoxResourceRow }) {
  // Verification outranks preparation: with both times set the chip is green, with only
  // sshPreparedAt it asks for verification.
  if (box.sshVerifiedAt) return <Chip tone="green">SSH verified</Chip>
  return <Chip tone="amber">{box.sshPreparedAt ? 'SSH needs verification' : 'SSH not prepared'}</Chip>
}

/**
 * Takes any string: a state not named here, such as "resuming" or "unknown", turns amber.
 */
export function stateTone(state: string) {
  if (state === 'stopped') return 'steel'
  return ['running', 'idle', 'ready'].includes(state) ? 'green' : 'amber'
}
