import { expect, test } from 'vitest'
import { makeAgentMessage, makeUserMessage, signedMail } from './messages.ts'
import { questionId, questionOf, textOfMessage } from './questions.ts'
import type { Message } from './types.ts'

let count = 0
const facts = () => ({ messageId: `m${++count}`, contextId: 'factory' })
const worker = (text: string) => makeAgentMessage({ ...facts(), text })
const operator = (text: string) => makeUserMessage({ ...facts(), text })
const mail = (from: string, text: string) => signedMail(makeUserMessage({ ...facts(), text }), from)

test.each<[string, Message[], string[]]>([
  ['the last word of the worker', [worker('begun'), worker('Which cents?')], ['Which cents?']],
  [
    'with what it added, whatever others write',
    [worker('Which cents?'), mail('reviewer', 'Hurry!'), mail('me', 'Or dollars?'), mail('reviewer', 'Now!')],
    ['Which cents?', 'Or dollars?'],
  ],
  ['nothing when the operator spoke last', [worker('Which cents?'), operator('Euro cents.')], []],
  ['nothing at first', [mail('reviewer', 'Hello')], []],
])('a task waits with %s', (_, said, question) => {
  const task = { id: 't1', state: 'input-required' as const, history: [operator('Port the totals'), ...said] }
  expect(questionOf(task, 'me').map(textOfMessage)).toEqual(question)
  const first = said.find((message) => textOfMessage(message) === question[0])
  expect(questionId(task)).toBe(first?.messageId ?? '')
})
