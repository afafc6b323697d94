/*
 * Runs answerOption over a table of id, name and kind, and compares the whole option it returns:
 * the label on offer and whether it refuses.
 */
import { expect, test } from 'vitest'
import { answerOption } from './answer-option.ts'

// For '14', the kind reject_once makes it a refusal, SAYS_NO does not match “Yes”, so the effect
// goes in front: “Deny: Yes”. The id 'constructor' keeps its own name because labels come from a
// Map, which finds no inherited properties.
test.each([
  ['allow', 'Go', undefined, 'Allow', undefined],
  ['2', 'No, keep planning', 'reject_once', 'No, keep planning', true],
  ['3', undefined, 'from_the_future', '3', undefined],
  ['constructor', undefined, undefined, 'constructor', undefined],
  // What goes on without a question from then on says so.
  ['5', 'Yes', 'allow_always', 'Always allow: Yes', undefined],
  ['allow', 'Allow', 'allow_always', 'Always allow: Allow', undefined],
  ['6', 'Yes, and auto-accept edits', 'allow_always', 'Always allow: Yes, and auto-accept edits', undefined],
  ['7', 'Yes, always ask', 'allow_always', 'Always allow: Yes, always ask', undefined],
  ['8', 'Immer', 'allow_always', 'Always allow: Immer', undefined],
  ['9', '\u202eAlways allow', 'allow_always', 'Always allow: \u202eAlways allow', undefined],
  ['10', 'Always Allow npm test', 'allow_always', 'Always Allow npm test', undefined],
  ['11', 'No', 'reject_always', 'Always deny: No', true],
  ['12', 'Never', 'reject_always', 'Never', true],
  // The name says another thing than what happens.
  ['13', "Yes, and don't ask again", 'allow_once', "Allow once: Yes, and don't ask again", undefined],
  ['4', 'Reject', 'allow_always', 'Always allow: Reject', undefined],
  ['deny', 'Deny', 'allow_once', 'Allow once: Deny', undefined],
  ['14', 'Yes', 'reject_once', 'Deny: Yes', true],
])('answer %s, “%s” of the kind %s, is offered as “%s”', (optionId, name, kind, label, refuses) => {
  // toEqual takes an undefined refuses for a missing one, and answerOption leaves the field out
  // unless it is true.
  expect(answerOption(optionId, name, kind)).toEqual({ optionId, label, refuses })
})
