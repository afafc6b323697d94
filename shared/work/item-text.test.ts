import { expect, it } from 'vitest'
import { mirrorArtifactsText, mirrorRequestsText, taskBrief } from './item-text.ts'
import type { Message, Part, Task } from './types.ts'

const message = (...parts: Part[]): Message => ({ messageId: 'm', role: 'user', parts })
const text = (value: string): Part => ({ kind: 'text', text: value })
const task = (...history: Message[]): Task => ({ id: 'T1', state: 'submitted', history })

it.each([
  [
    'the first line that is not blank',
    task(message(text('\nlater'), text('  Fix login \r\nsoon'))),
    'Fix login',
  ],
  ['the id without a history', task(), 'T1'],
  [
    'the id when the first message has no text',
    task(message({ kind: 'data', data: 1 }), message(text('x'))),
    'T1',
  ],
])('the brief is %s', (_, item, brief) => expect(taskBrief(item)).toBe(brief))

it('counts only requests that need input as pending', () => {
  expect(mirrorRequestsText([{ ...task(message(text('Log in'))), state: 'auth-required' }])).toBe(
    '0 pending\nLog in',
  )
})

it('names an artifact by its id when its name is blank', () => {
  expect(mirrorArtifactsText([{ artifactId: 'a1', name: '  ', parts: [] }])).toBe('a1')
})
