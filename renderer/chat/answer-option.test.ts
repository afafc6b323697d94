import { expect, test } from 'vitest'
import { answerOption } from './answer-option.ts'

test.each([
  ['allow', 'Go', undefined, 'Allow', undefined],
  ['1', 'Yes, and auto-accept edits', 'allow_always', 'Yes, and auto-accept edits', undefined],
  ['2', 'No, keep planning', 'reject_once', 'No, keep planning', true],
  ['3', undefined, 'from_the_future', '3', undefined],
  // The name says another thing than what happens.
  ['4', 'Reject', 'allow_always', 'Always allow: Reject', undefined],
  ['deny', 'Deny', 'allow_once', 'Allow once: Deny', undefined],
  ['5', 'Yes', 'reject_once', 'Deny: Yes', true],
])('answer %s, “%s” of the kind %s, is offered as “%s”', (optionId, name, kind, label, refuses) => {
  expect(answerOption(optionId, name, kind)).toEqual({ optionId, label, refuses })
})
