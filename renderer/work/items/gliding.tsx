/*
 * Animates list items from their old place to their new one after React has changed the list.
 * React calls getSnapshotBeforeUpdate before it touches the DOM and hands the result to
 * componentDidUpdate, which compares both places. It is a class because hooks offer no such
 * snapshot.
 */
import { Component, createRef } from 'react'
import type { ReactNode } from 'react'

export const GLIDE = { duration: 180, easing: 'cubic-bezier(0.22, 1, 0.36, 1)' } as const
const ID = 'glide'

interface GlidingProps {
  /** The accessible role of the list. */
  role?: string
  children?: ReactNode
}

type Places = ReadonlyMap<string, number>

/**
 * Where something joins or leaves a list, the rest glides to its new place instead of jumping there. The items are told
 * by their `data-glides`.
 */
export class Gliding extends Component<GlidingProps> {
  readonly #list = createRef<HTMLDivElement>()

  override getSnapshotBeforeUpdate(): Places {
    // Measured on screen, so an item that is still gliding starts its next glide from where it is
    // seen.
    return new Map(this.#items().map((item) => [item.dataset['glides']!, item.getBoundingClientRect().top]))
  }

  override componentDidUpdate(_props: unknown, _state: unknown, before: Places): void {
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) return
    const items = this.#items()
    // Running glides must end before the measuring below, or their offset would count as part of
    // the new place.
    for (const item of items) for (const glide of item.getAnimations()) if (glide.id === ID) glide.cancel()
    const moves = items.map((item) => {
      const from = before.get(item.dataset['glides']!)
      // An item that moved from 100 to 60 gets 40: it starts 40px lower, where it was, and glides
      // to 0.
      return { item, from, by: (from ?? 0) - item.getBoundingClientRect().top }
    })
    for (const { item, from, by } of moves) {
      // No old place means that the item has just joined, so it fades in.
      if (from === undefined) item.animate({ opacity: [0, 1] }, { ...GLIDE, id: ID })
      else if (by !== 0) item.animate({ translate: [`0 ${by}px`, '0 0'] }, { ...GLIDE, id: ID })
    }
  }

  #items(): HTMLElement[] {
    return [...this.#list.current!.querySelectorAll<HTMLElement>('[data-glides]')]
  }

  override render() {
    const { children, ...box } = this.props
    return (
      <div ref={this.#list} {...box}>
        {children}
      </div>
    )
  }
}
