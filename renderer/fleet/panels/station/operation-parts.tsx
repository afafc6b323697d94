import { useEffect, useRef } from 'react'
import { Button } from '../../../ui/button.tsx'
import { activateOnPointerUp } from '../../activate.ts'
import { runHostOperation, useHostWork } from './host-operations.ts'
import type { HostWork } from './host-operations.ts'
import css from './operation-parts.module.css'

/** Makes a machine a Remote, or tells one anew what it is. */
export function ConfigureButton({ hostId, isFirstTime = false }: { hostId: string; isFirstTime?: boolean }) {
  const { busy } = useHostWork(hostId)
  return (
    <Button
      variant={isFirstTime ? 'primary' : 'chrome'}
      disabled={busy !== ''}
      {...activateOnPointerUp(() => void runHostOperation(hostId, 'configure'))}
    >
      {busy === 'configure' ? 'configuring…' : isFirstTime ? 'Enroll fresh Remote' : 'Configure Remote'}
    </Button>
  )
}

/** What the last of these operations had to say. */
export function OperationLine({ hostId, of }: { hostId: string; of: readonly HostWork['about'][] }) {
  const { line, failed, about } = useHostWork(hostId)
  const shown = of.includes(about) ? line : ''
  const said = useRef<HTMLParagraphElement>(null)
  // The answer may be below the visible part of the panel.
  useEffect(() => {
    if (shown) void said.current!.scrollIntoView({ block: 'nearest' })
  }, [shown])
  return (
    <p ref={said} role="status" className={css.line} data-failed={failed}>
      {shown}
    </p>
  )
}
