/*
 * Shows the interaction map for a parent that keeps the open state, and asks it through onClose to
 * close on Escape or on a press outside group.
 */
import { useEffect, useEffectEvent } from 'react'
import type { RefObject } from 'react'
import { CanvasInteractionMap } from '../canvas/index.ts'

interface HelpPopoverProps {
  /** A press inside leaves it open. */
  group: RefObject<HTMLElement | null>
  onClose: () => void
}

export function HelpPopover({ group, onClose }: HelpPopoverProps) {
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape') return
    // Escape closes the help alone: the selection and the search text stay.
    event.preventDefault()
    // In the capture phase at the window, this keeps the key from handlers on the elements below.
    event.stopPropagation()
    onClose()
  })
  const onPointerDown = useEffectEvent(({ target }: PointerEvent) => {
    if (!group.current?.contains(target as Node)) onClose()
  })
  // The effect events read the newest onClose and group, so the listeners need not be added again
  // when these change; one abort removes both.
  useEffect(() => {
    const listeners = new AbortController()
    const options = { capture: true, signal: listeners.signal }
    window.addEventListener('keydown', (event) => onKeyDown(event), options)
    window.addEventListener('pointerdown', (event) => onPointerDown(event), options)
    return () => listeners.abort()
  }, [])
  return <CanvasInteractionMap onClose={onClose} />
}
