/*
 * Renders the buttons that configure, deploy to and remove an enrolled machine. The work itself
 * runs in the shared host operations, whose busy state disables the buttons and whose last line is
 * shown at the bottom. Removal takes two presses: the first fetches a question, and a later one
 * confirms it after a short pause.
 */
import { useEffect, useRef, useState } from 'react'
import { Button } from '../../../ui/button.tsx'
import { activateOnPointerUp } from '../../activate.ts'
import { removalQuestion } from '../../../app/fleet.ts'
import { DetailNote, DetailSection } from '../detail-parts.tsx'
import { runHostOperation, useHostWork } from './host-operations.ts'
import type { HostOperation } from './host-operations.ts'
import { ConfigureButton, OperationLine } from './operation-parts.tsx'
import css from './operations.module.css'
import type { DeployAnswer } from './use-deploy-answer.ts'

/** The second press of a double click, or of a key held down, is no answer. */
const SECOND_THOUGHT_MS = 400

/**
 * Goes from left to right. In "asked" the question is visible but a press does nothing; after 400
 * ms it becomes "confirmable".
 */
type Removal = 'unasked' | 'asked' | 'confirmable'

interface OperationsProps {
  hostId: string
  deploy: DeployAnswer
  /** A new machine has its own button for this, above. */
  isNew: boolean
}

export function Operations({ hostId, deploy, isNew }: OperationsProps) {
  const { busy } = useHostWork(hostId)
  const [removal, setRemoval] = useState<Removal>('unasked')
  const [question, setQuestion] = useState('')
  const asked = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (removal !== 'asked') return undefined
    // The question may be below the visible part of the panel.
    asked.current!.scrollIntoView({ block: 'nearest' })
    const timer = setTimeout(() => setRemoval('confirmable'), SECOND_THOUGHT_MS)
    // Stops the timer when the panel goes away or the state changes, so a late tick cannot make an
    // already reset removal confirmable.
    return () => clearTimeout(timer)
  }, [removal])
  // A failed operation is caught inside runHostOperation, so the reset follows failure as well as
  // success. After a failed removal the operator is asked anew, and a deploy also withdraws an
  // open question.
  const start = (operation: HostOperation) =>
    void runHostOperation(hostId, operation).then(() => setRemoval('unasked'))
  const remove = () => {
    if (removal === 'unasked') {
      // The state changes only once the text is there, so the confirm label does not appear before
      // its question.
      void removalQuestion(hostId).then((text) => {
        setQuestion(text)
        setRemoval('asked')
      })
    }
    if (removal === 'confirmable') start('remove')
  }
  const removeLabel = removal === 'unasked' ? 'Remove host' : `Confirm remove ${hostId}`
  return (
    <DetailSection title="Operations">
      <div className={css.buttons}>
        {!isNew && <ConfigureButton hostId={hostId} />}
        {/* A disabled button hears of no pointer, so an element around it has the tooltip. */}
        <span title={deploy.refusal}>
          <Button
            variant="primary"
            disabled={busy !== '' || !deploy.isEnabled}
            {...activateOnPointerUp(() => start('deploy'))}
          >
            {busy === 'deploy' ? 'deploying…' : 'Deploy Orlend Remote'}
          </Button>
        </span>
        <Button variant="danger" disabled={busy !== ''} {...activateOnPointerUp(remove)}>
          {busy === 'remove' ? 'removing…' : removeLabel}
        </Button>
      </div>
      <div ref={asked} role="status">
        {removal !== 'unasked' && <DetailNote>{question}</DetailNote>}
      </div>
      {!deploy.isEnabled && deploy.refusal && <DetailNote>{deploy.refusal}</DetailNote>}
      <OperationLine hostId={hostId} of={['deploy', 'remove', 'appearance']} />
    </DetailSection>
  )
}
