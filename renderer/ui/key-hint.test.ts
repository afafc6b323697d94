/*
 * Checks the wording of key hints and the tests for the leave and menu keys, as tables of cases.
 * Each case passes `mac` explicitly, so the result does not depend on the system that runs it.
 */
import { expect, test } from 'vitest'
import { isLeaveKey, isOwnMenuKey, keyHint } from './key-hint.ts'

test.each([
  ['⌘Z · ⌘⇧Z', 'Ctrl+Z · Ctrl+Shift+Z'],
  ['⌘↵ save · esc discard', 'Ctrl+Enter save · esc discard'],
  ['⇧ RMB target', 'Shift RMB target'],
  ['⌫ · Del', 'Backspace · Del'],
])('%s is %s where there is no Mac', (hint, elsewhere) => {
  expect(keyHint(hint, false)).toBe(elsewhere)
  // On a Mac the hint comes back unchanged.
  expect(keyHint(hint, true)).toBe(hint)
})

test.each([
  // key, leaves where there is no Mac, leaves on a Mac, opens a menu there
  [{ key: 'F6', ctrlKey: true }, true, false, false],
  [{ key: 'F6', altKey: true }, false, true, false],
  [{ key: 'F10', altKey: true }, false, false, true],
  [{ key: 'F10', shiftKey: true }, false, false, false],
])('%j', (pressed, leaves, leavesOnMac, opensMenu) => {
  // Modifiers that a row leaves out count as not pressed.
  const key = { ctrlKey: false, altKey: false, shiftKey: false, ...pressed }
  expect([isLeaveKey(key, false), isLeaveKey(key, true)]).toEqual([leaves, leavesOnMac])
  expect([isOwnMenuKey(key, false), isOwnMenuKey(key, true)]).toEqual([false, opensMenu])
})
