/*
 * Toggles the map of canvas interactions and, while the map is open, listens on the window for
 * Escape or a press elsewhere to close it.
 */
import { CircleHelp } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { CanvasInteractionMap } from '../canvas/field/interaction-map.tsx'
import { IconButton } from '../ui/button.tsx'
import css from './help-button.module.css'

export function HelpButton() {
  const group = useRef<HTMLDivElement>(null)
  const [open, setOpen] = useState(false)

  useEffect(() => {
    if (!open) return
    const closeOnEscape = (event: KeyboardEvent) => {
      if (event.key === 'Escape') setOpen(false)
    }
    const closeOutside = ({ target }: PointerEvent) => {
      // The group holds the button too, so a press on it is no outside press. Otherwise the press
      // would close the map and the click after it would open it again.
      if (!group.current?.contains(target as Node)) setOpen(false)
    }
    // Capturing lets these run before an element can stop the event.
    window.addEventListener('keydown', closeOnEscape, true)
    window.addEventListener('pointerdown', closeOutside, true)
    return () => {
      window.removeEventListener('keydown', closeOnEscape, true)
      window.removeEventListener('pointerdown', closeOutside, true)
    }
  }, [open])

  return (
    <div ref={group} className={css.help}>
      <IconButton
        aria-label="Open interaction help"
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        <CircleHelp />
      </IconButton>
      {open && <CanvasInteractionMap onClose={() => setOpen(false)} />}
    </div>
  )
}
