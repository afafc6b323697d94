/*
 * Checks the short texts for a folder and a launch, with empty input included.
 */
import { expect, test } from 'vitest'
import { cwdBaseOf, launchSummary } from './card-helpers.ts'

test('a folder is shown by its last component', () => {
  // '/' loses its slash and leaves '', while '' itself counts as no folder.
  expect(['/home/me/work//', 'work', '/', '', undefined].map(cwdBaseOf)).toEqual([
    'work',
    'work',
    '',
    undefined,
    undefined,
  ])
})

test('a launch is shown by its command', () => {
  expect(launchSummary()).toBe('shell')
  expect(launchSummary({ kind: 'command', argv: ['npm', 'test'] })).toBe('npm test')
  // Joining no words gives '', so the kind stands in.
  expect(launchSummary({ kind: 'command', argv: [] })).toBe('command')
  expect(launchSummary({ kind: 'harness', argv: ['claude'] })).toBe('harness')
})
