import { useStore } from 'zustand'
import { herdr$ } from './herdr-store.ts'
import css from './herdr-toast.module.css'

/** What just happened to a pane, over everything else. */
export function HerdrToast() {
  const toast = useStore(herdr$, (state) => state.toast)
  return (
    <div className={css.place} role="status">
      {toast && <p className={css.toast}>{toast}</p>}
    </div>
  )
}
