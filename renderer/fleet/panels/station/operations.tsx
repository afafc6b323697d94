import { useEffect, useRef, useState } from 'react'
import { Button } from '../../../ui/button.tsx'
import { activateOnPointerUp } from '../../activate.ts'
import { removalQuestion } from '../../../app/fleet.ts'
import { DetailNote, DetailSection } from '../detail-parts.tsx'
import { runHostOperation, useHostWork } from './host-operations.ts'
import type { HostOperation } from './host-operations.ts'
import css from './operations.module.css'
import type { DeployAnswer } from './use-deploy-answer.ts'

/** The second press of a double click, or of a key held down, is no answer. */
const SECOND_THOUGHT_MS = 400

type Removal = 'unasked' | 'asked' | 'confirmable'

export function Operations({ hostId, deploy }: { hostId: string; deploy: DeployAnswer }) {
  const { busy, line, failed } = useHostWork(hostId)
  const [removal, setRemoval] = useState<Removal>('unasked')
  const [question, setQuestion] = useState('')
  useEffect(() => {
    if (removal !== 'asked') return undefined
    const timer = setTimeout(() => setRemoval('confirmable'), SECOND_THOUGHT_MS)
    return () => clearTimeout(timer)
  }, [removal])
  const said = useRef<HTMLParagraphElement>(null)
  // It stands at the very end of the panel.
  useEffect(() => {
    if (line) void said.current!.scrollIntoView({ block: 'nearest' })
  }, [line])
  const start = (operation: HostOperation) =>
    void runHostOperation(hostId, operation).then(() => setRemoval('unasked'))
  const remove = () => {
    if (removal === 'unasked') {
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
        <Button disabled={busy !== ''} {...activateOnPointerUp(() => start('configure'))}>
          {busy === 'configure' ? 'configuring…' : 'Configure Remote'}
        </Button>
        {/* A disabled button takes no pointer: its tooltip needs somebody else. */}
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
      {removal !== 'unasked' && <DetailNote>{question}</DetailNote>}
      {!deploy.isEnabled && deploy.refusal && <DetailNote>{deploy.refusal}</DetailNote>}
      <p ref={said} role="status" className={css.line} data-failed={failed}>
        {line}
      </p>
    </DetailSection>
  )
}
