/*
 * Checks standsOnScreen against one letter with Markdown signs, on screens that show it whole,
 * broken up, in part or not at all.
 */
import { expect, it } from 'vitest'
import { standsOnScreen } from './stands-on-screen.ts'

const LETTER = '[message · user] [factory mail from scout] The **parser** is ready, see `src/parser_2.ts`.'

it.each([
  ['as it was typed', `❯ ${LETTER}`, true],
  [
    'broken into lines, with the time behind the first',
    `  ❯ [message · user] [factory mail from scout] The      11:38 AM\n    parser is ready, see src/par\n    ser_2.ts.\n  ◆ Read`,
    true,
  ],
  [
    'only its beginning, in an earlier letter',
    '❯ [message · user] [factory mail from scout] Hello.\n\n● Hi.',
    false,
  ],
  ['nothing of it', '● Done\n\n❯', false],
])('a screen shows a prompt: %s', (_, screen, isShown) => {
  // In the broken case "1138AM" lies between "The" and "parser"; the ordered search skips it.
  expect(standsOnScreen(screen, LETTER)).toBe(isShown)
})
