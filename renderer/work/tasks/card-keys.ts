/*
 * Turns an arrow key pressed on a card into a move of the focus. The lanes and their cards are
 * read from the DOM at each key press, so no list of them has to be kept in step with the board.
 * If no card lies in that direction, the key keeps its default effect.
 */
import type { KeyboardEvent } from 'react'

const CARD = '[role="listitem"]'

/** The arrow keys go from card to card: up and down in a lane, left and right to the card beside it. */
export function moveBetweenCards(event: KeyboardEvent<HTMLElement>): void {
  const card = event.target as HTMLElement
  // A key pressed in a button or field inside a card bubbles up to the board as well, and is left
  // to that element.
  if (!card.matches(CARD)) return
  const goal = neighbour(event.currentTarget, card, event.key)
  if (!goal) return
  event.preventDefault()
  goal.focus()
}

function neighbour(board: HTMLElement, card: HTMLElement, key: string): HTMLElement | undefined {
  const lanes = [...board.querySelectorAll('[role="list"]')].map((lane) => [
    ...lane.querySelectorAll<HTMLElement>(CARD),
  ])
  const own = lanes.findIndex((cards) => cards.includes(card))
  const at = lanes[own]!.indexOf(card)
  const { top } = card.getBoundingClientRect()
  // The closest top edge wins: for a card at 300, one at 280 (20 away) comes before one at 350 (50
  // away).
  const nearest = (cards: readonly HTMLElement[] | undefined) =>
    cards?.toSorted((a, b) => distance(a, top) - distance(b, top))[0]
  switch (key) {
    case 'ArrowUp':
      // On the first card this reads index -1, which is undefined, so the focus stays.
      return lanes[own]![at - 1]
    case 'ArrowDown':
      return lanes[own]![at + 1]
    case 'ArrowLeft':
      // Empty lanes are passed over, so the focus can cross several of them at once.
      return nearest(lanes.slice(0, own).findLast(({ length }) => length > 0))
    case 'ArrowRight':
      return nearest(lanes.slice(own + 1).find(({ length }) => length > 0))
    default:
      return undefined
  }
}

const distance = (card: HTMLElement, top: number): number => Math.abs(card.getBoundingClientRect().top - top)
