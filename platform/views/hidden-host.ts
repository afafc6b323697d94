import type { ContentView, EmbeddedView, ViewHost } from './types.ts'
import { View } from './view.ts'

/** Pages are laid out and drawn whether or not anybody looks at them, so there is nothing to do for these. */
export class HiddenHost implements ViewHost {
  #destroyed = false
  readonly contentView: ContentView = {
    add: (view: EmbeddedView) => {
      if (view instanceof View) view.moveTo(this.contentView)
    },
    remove: (view: EmbeddedView) => {
      if (view instanceof View) view.leave(this.contentView)
    },
  }

  isDestroyed(): boolean {
    return this.#destroyed
  }

  destroy(): void {
    this.#destroyed = true
  }
}
