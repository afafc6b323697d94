import type { DesktopWindow } from '../../../platform/index.ts'
import { inPlainWords } from '../../base/plain-words.ts'

interface Options {
  /** The page has nothing to save, or saves on another road. */
  readonly mayClose: () => boolean
  /** A quit is asking the page already, and takes the window with it. */
  readonly quitPending: () => boolean
  readonly flush: () => Promise<void>
}

/**
 * Holds a close back until the page has saved. A window whose page cannot save stays open. Answers what keeps it open when
 * the operator wants it back meanwhile.
 */
export function saveBeforeClose(
  window: DesktopWindow,
  { mayClose, quitPending, flush }: Options,
): () => void {
  let saved = false
  let saving = false
  let stays = false

  const save = async () => {
    saving = true
    try {
      await flush()
      if (stays || quitPending() || window.isDestroyed()) return
      saved = true
      window.close()
    } catch (error) {
      if (!window.isDestroyed()) console.error('[canvas] window close blocked:', inPlainWords(error))
    } finally {
      saving = false
    }
  }

  window.on('close', (event) => {
    if (saved || mayClose()) return
    event.preventDefault()
    stays = false
    if (!saving && !quitPending()) void save()
  })
  return () => void (stays = true)
}
