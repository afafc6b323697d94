/*
 * Renders a dialog that asks for consent before a canvas is played. It holds no state and starts
 * nothing itself: both ways out end in onConfirm or onCancel, and the parent has to take it off
 * the page. Closing the surface counts as cancelling.
 */
import { Play } from 'lucide-react'
import { Button } from '../ui/button.tsx'
import { Eyebrow } from '../ui/captions.tsx'
import { FocusSurface } from '../ui/focus-surface.tsx'
import css from './first-play-confirm.module.css'

/**
 * Each sentence is also the React key of its list item, so no two may be alike.
 */
const CONSEQUENCES = [
  'Timers and watchers start firing and may spend real agent turns in armed regions.',
  'Agents bound to seats may act through the orlend CLI.',
  'Queued messages will deliver to their live targets.',
  'The claim tick starts assigning submitted tasks to free connected workers.',
]

interface FirstPlayConfirmProps {
  canvasName: string
  /**
   * Only the play button calls this. The cancel button has the initial focus, so a stray Enter
   * does not play.
   */
  onConfirm: () => void
  onCancel: () => void
}

/** Before the first play of a canvas: says what will begin to act on its own. */
export function FirstPlayConfirm({ canvasName, onConfirm, onCancel }: FirstPlayConfirmProps) {
  const question = `Play the factory on “${canvasName}”?`
  return (
    <FocusSurface
      label={question}
      measure="form"
      height="fit"
      layer="detail"
      panelClassName={css.dialog}
      onClose={onCancel}
    >
      <Eyebrow tone="amber">first play</Eyebrow>
      <h2>{question}</h2>
      <p>
        This canvas has never played. Playing flips the live switch and the factory starts acting on its own:
      </p>
      <ul>
        {CONSEQUENCES.map((consequence) => (
          <li key={consequence}>{consequence}</li>
        ))}
      </ul>
      <small>Pausing is always instant and needs no confirmation.</small>
      <footer>
        <Button autoFocus onClick={onCancel}>
          cancel
        </Button>
        <Button variant="primary" onClick={onConfirm}>
          <Play aria-hidden="true" className={css.mark} />
          play
        </Button>
      </footer>
    </FocusSurface>
  )
}
