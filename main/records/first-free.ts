/**
 * A number from 1 that is not taken, found in a few steps however many are. Where all numbers before it are taken, it is
 * the first that is free.
 */
export function firstFree(isTaken: (number: number) => boolean): number {
  let free = 1
  while (isTaken(free)) free *= 2
  let taken = Math.floor(free / 2)
  while (free - taken > 1) {
    const middle = Math.floor((taken + free) / 2)
    if (isTaken(middle)) taken = middle
    else free = middle
  }
  return free
}
