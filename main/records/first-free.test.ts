/*
 * Checks the answer of `firstFree` and how few questions it takes.
 */
import { expect, it } from 'vitest'
import { firstFree } from './first-free.ts'

// For 100000 taken, doubling asks 18 times up to 131072, then halving the gap of 65536 asks 16
// times: 34 in all.
it.each([0, 1, 2, 3, 4, 7, 100_000])('after %i taken numbers the next one is free', (taken) => {
  let questions = 0
  const isTaken = (number: number) => {
    questions++
    return number <= taken
  }
  expect(firstFree(isTaken)).toBe(taken + 1)
  expect(questions).toBeLessThan(40)
})

// Here it answers 10, although 3 is free: doubling passes over 3.
it('finds a free number also where others are taken further on', () => {
  const taken = new Set([1, 2, 4, 8, 9])
  expect(taken).not.toContain(firstFree((number) => taken.has(number)))
})
