import { expect, test } from 'vitest'
import type { Message } from '../../../shared/work/types.ts'
import { deliveryOf } from './agent-messages-pane.tsx'

test('a message is delivered once a time of it is known', () => {
  const delivery = (role: Message['role'], deliveredAt?: unknown) =>
    deliveryOf({ messageId: 'm', role, parts: [], metadata: { deliveredAt } })
  expect([delivery('agent', 1), delivery('user'), delivery('user', '1'), delivery('user', Infinity)]).toEqual(
    ['own', 'pending', 'pending', 'pending'],
  )
  expect(delivery('user', 0)).toBe(`delivered · ${new Date(0).toLocaleTimeString()}`)
})
