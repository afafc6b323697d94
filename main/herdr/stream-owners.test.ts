/*
 * Joins stream owners, sessions and a stream manager over fake clients, and follows one terminal
 * from its opening to the reload of its page. The test plays the page itself: `hear` is the
 * listener that takes receipts, and an event emitted on the page makes it leave.
 */
import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import type { ChannelListener, PageContents } from '../../platform/index.ts'
import { HerdrObservePool } from './observe-pool.ts'
import { HerdrStreamManager } from './stream-manager.ts'
import { StreamOwners } from './stream-owners.ts'
import { makeTerminalSessions } from './terminal-sessions.ts'
import { fakeClients } from './testing/fake-clients.ts'

const openPage = () =>
  Object.assign(new EventEmitter(), {
    // Both the owner check and every push ask this first; a destroyed page would be refused.
    isDestroyed: () => false,
    send: vi.fn(),
  }) as unknown as PageContents & Pick<EventEmitter, 'emit'>

test('a terminal belongs to the page that took it over, and waits for it', () => {
  const { clients, spawn } = fakeClients()
  let hear: ChannelListener | undefined
  const pool = new HerdrObservePool(fakeClients().spawn)
  const streams = new HerdrStreamManager({ pool, spawn, stageRemote: async () => '' })
  const owners = new StreamOwners({ on: (_, listener) => (hear = listener) }, makeTerminalSessions(streams))
  const [page, other] = [openPage(), openPage()] as const
  const opened = owners.open(page, { hostId: 'local', terminalId: 't' })
  if (!opened.ok) throw new Error(opened.message)
  const { streamId } = opened
  const type = (from: PageContents) => owners.use(from, streamId, () => streams.input(streamId, 'eA=='))
  const refused = { ok: false, error: 'unauthorized stream owner' }
  expect([type(page), type(other)]).toEqual([{ ok: true }, refused])

  const [client] = clients
  const { stdout } = client!.child
  // Above the limit of 256 KiB, so a single frame pauses the output. The page's receipt of the
  // same size brings the count back to 0.
  const size = 300 * 1024
  client!.say(client!.frame('x'.repeat(size)))
  expect(stdout.isPaused()).toBe(true)
  // A receipt from a page that does not own the stream must not lower the count.
  hear!({ sender: other }, { streamId, size })
  expect(stdout.isPaused()).toBe(true)
  hear!({ sender: page }, { streamId, size })
  expect(stdout.isPaused()).toBe(false)

  page.emit('did-start-loading')
  expect(page.send).toHaveBeenLastCalledWith(
    expect.any(String),
    expect.objectContaining({ type: 'closed', reason: 'renderer_reloaded' }),
  )
  // The closed event removed the owner, so even the page that opened the stream is refused.
  expect(type(page)).toEqual(refused)
})
