import { expect, test } from 'vitest'
import { keyHint } from './key-hint.ts'

test.each([
  ['⌘Z · ⌘⇧Z', 'Ctrl+Z · Ctrl+Shift+Z'],
  ['⌘↵ save · esc discard', 'Ctrl+Enter save · esc discard'],
  ['⇧ RMB target', 'Shift RMB target'],
  ['⌫ · Del', 'Backspace · Del'],
])('%s is %s where there is no Mac', (hint, elsewhere) => {
  expect(keyHint(hint, false)).toBe(elsewhere)
  expect(keyHint(hint, true)).toBe(hint)
})
