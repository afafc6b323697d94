import { state$ } from './state.ts'

const NAME = 'last canvas'

/** What the page opens with. The window keeps it for a page that takes the place of a dead one. */
export const lastCanvas = (): string | null => sessionStorage.getItem(NAME) ?? localStorage.getItem(NAME)

/** For the next launch, too, as long as the operator wants that. */
export const followLastCanvas = (): (() => void) =>
  state$.subscribe(({ canvasName, settings: { advanced } }, before) => {
    if (canvasName === before.canvasName && advanced === before.settings.advanced) return
    if (canvasName) sessionStorage.setItem(NAME, canvasName)
    if (!advanced.openLastCanvas) localStorage.removeItem(NAME)
    else if (canvasName) localStorage.setItem(NAME, canvasName)
  })
