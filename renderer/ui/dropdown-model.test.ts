/*
 * Runs the dropdown's pure functions on plain objects, without a page. The list has a disabled
 * entry in the middle and two labels starting with 's', so skipping, wrapping and prefix search
 * all have a case to meet.
 */
import { describe, expect, test } from 'vitest'
import { findByPrefix, firstHighlight, moveHighlight, placeMenu, typeAhead } from './dropdown-model.ts'

const options = [
  { value: 'a', label: 'Sonnet' },
  { value: 'b', label: 'Retired', disabled: true },
  { value: 'c', label: 'Haiku' },
  { value: 'd', label: 'Solo' },
]
const allDisabled = options.map((option) => ({ ...option, disabled: true }))

test('the highlight starts on the value, else on the first option that can be chosen', () => {
  expect(firstHighlight(options, 'c')).toBe(2)
  // 'b' is the value but disabled, so the first enabled index wins.
  expect(firstHighlight(options, 'b')).toBe(0)
  expect(firstHighlight(allDisabled, 'c')).toBe(0)
})

test('the highlight skips disabled options and wraps around', () => {
  expect(moveHighlight(options, 0, 1)).toBe(2)
  expect(moveHighlight(options, 3, 1)).toBe(0)
  expect(moveHighlight(options, 0, -1)).toBe(3)
  expect(moveHighlight(allDisabled, 0, 1)).toBe(0)
})

test('typing looks on from the highlight, then from the top, and starts afresh after a pause', () => {
  let typed = typeAhead({ text: '', at: 0 }, 'S', 1000)
  expect(findByPrefix(options, 2, typed.text)).toBe(3)
  expect(findByPrefix(options, 0, typed.text)).toBe(0)
  typed = typeAhead(typed, 's', 1700)
  expect(typed.text).toBe('ss')
  // No label starts with 'ss', so the highlight stays at 2.
  expect(findByPrefix(options, 2, typed.text)).toBe(2)
  // 2401 - 1700 is 701 ms, just over the pause of 700.
  expect(typeAhead(typed, 'h', 2401).text).toBe('h')
})

describe('the menu box', () => {
  const window = { innerWidth: 1000, innerHeight: 600 }
  const trigger = (left: number, top: number, width = 200) => ({
    left,
    right: left + width,
    top,
    bottom: top + 32,
  })

  test('opens below while 120 px are left there', () => {
    // The trigger ends at 462, and 600 - 462 - 6 - 12 leaves exactly 120.
    expect(placeMenu(trigger(20, 430), window, 'start')).toMatchObject({
      above: false,
      edge: 468,
      maxHeight: 120,
    })
    // One pixel lower leaves 119, so it flips; the 413 px above are capped at 280.
    expect(placeMenu(trigger(20, 431), window, 'start')).toMatchObject({
      above: true,
      edge: 425,
      maxHeight: 280,
    })
  })

  test('is at least 148 px wide and stays 8 px inside the window', () => {
    expect(placeMenu(trigger(950, 20, 40), window, 'start')).toMatchObject({ minWidth: 148, left: 844 })
    // The right edge 140 less 148 gives -8, which is raised to 8.
    expect(placeMenu(trigger(100, 20, 40), window, 'end').left).toBe(8)
    expect(placeMenu(trigger(600, 20, 40), window, 'end').left).toBe(492)
  })
})
