/*
 * A failed opening must reach the caller that asked for it, stay hidden from a mere look at the
 * activity, and leave the way free for a second try.
 */
import { expect, test, vi } from 'vitest'
import type { PageContents } from '../../platform/index.ts'
import { chats } from './subsystem.ts'

test('chats that could not begin are tried again, and nobody else suffers', async () => {
  // Answers go out in order: the identity fails, then it is found, and the services asked for
  // after it need only accept subscriptions.
  const run = vi
    .fn()
    .mockRejectedValueOnce(new Error('database is busy'))
    .mockResolvedValueOnce({ hostId: 'local', agentHostId: 'local' })
    .mockResolvedValue({ subscribe: () => {}, subscribeChanges: () => {} })
  const platform = { app: { userDataPath: '/nowhere' } }
  const shell = { run, platform, messages: { on: () => {} } } as unknown as Parameters<typeof chats.open>[0]
  const { calls, memberActivity } = chats.open(shell)
  const close = async () => calls!.chatClose!({} as PageContents, 'local:default')
  const closing = close()
  // Asked while the first opening is still pending, so it waits for the same promise.
  const activity = memberActivity!({ nodes: [], edges: [] })
  await expect(closing).rejects.toThrow('database is busy')
  expect(await activity).toEqual({ agentActivity: undefined })
  expect(await close()).toEqual({ ok: true, clean: true })
})
