import { useEffect, useEffectEvent } from 'react'
import type { ReactNode } from 'react'
import { useFocusReturn } from '../ui/focus-return.ts'
import css from './pop-over.module.css'

interface PopOverProps {
  label: string
  onClose: () => void
  children: ReactNode
}

/** A small form over the compartment of the bar that it belongs to. */
export function PopOver({ label, onClose, children }: PopOverProps) {
  const close = useEffectEvent(onClose)
  useFocusReturn()
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented) return
      event.preventDefault()
      close()
    }
    // Before the page's own keys, which would take the selection away.
    document.addEventListener('keydown', onKeyDown)
    return () => document.removeEventListener('keydown', onKeyDown)
  }, [])
  return (
    <div role="dialog" aria-label={label} className={`${css.panel} nowheel nokey`}>
      {children}
    </div>
  )
}
