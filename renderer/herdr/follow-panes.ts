import { state$ } from '../app/state.ts'
import { scheduleRefreshHerdrMeta } from './meta-refresh.ts'
import { onHerdrMirrorChange } from './mirror.ts'

/**
 * Keeps what is known of the canvas's panes fresh, also where their cards are out of sight or too far away to be read:
 * one that is held up shows from any distance. Answers how to stop.
 */
export function followPanes(): () => void {
  return onHerdrMirrorChange(({ kind, hostId }) => {
    if (kind !== 'change') return
    for (const { id, devev } of state$.getState().doc.nodes) {
      const herdr = devev?.herdr
      // Only the default session of a host is followed.
      if (herdr?.host === hostId && herdr.paneId && !herdr.session) scheduleRefreshHerdrMeta(id, herdr)
    }
  })
}
