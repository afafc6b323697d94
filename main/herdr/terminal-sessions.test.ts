/*
 * Drives the session operations through a real stream manager with fake clients under it, so the
 * assertions look at the commands that reach a client's stdin and the events that reach the frame
 * sink. One test follows a terminal from open to close and then looks at two typed failures. The
 * other closes one scope after success and one after failure.
 */
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import type { HerdrStreamEvent } from '../../shared/ipc/records/herdr.ts'
import { HerdrObservePool } from './observe-pool.ts'
import { HerdrStreamManager } from './stream-manager.ts'
import { makeTerminalSessions } from './terminal-sessions.ts'
import { fakeClients } from './testing/fake-clients.ts'

const input = { hostId: 'local', terminalId: 't' }

function openSessions() {
  const { clients, spawn } = fakeClients()
  // The pool gets a spawner of its own, so a client that it starts lands in another list and
  // `clients[0]` stays the one that writes go to.
  const pool = new HerdrObservePool(fakeClients().spawn)
  const sessions = makeTerminalSessions(new HerdrStreamManager({ pool, spawn, stageRemote: async () => '' }))
  const ends: HerdrStreamEvent[] = []
  sessions.setFrameSink((event) => ends.push(event))
  return { clients, sessions, ends }
}

test('whoever waits for a terminal can write to it as soon as it is taken over', async () => {
  const { clients, sessions } = openSessions()
  sessions.setOpenHook((terminalId) => {
    const streamId = sessions.streamIdForTerminal(terminalId)!
    expect(sessions.inputTextProduct(streamId, 'at last')).toEqual({ ok: true })
    // A hook that throws must not undo the open: if it did, `runPromise` below would reject and no
    // stream id would come back.
    throw new Error('and the terminal is open all the same')
  })
  const { streamId } = await Effect.runPromise(sessions.open(input))
  await Effect.runPromise(sessions.inputText(streamId, ', and again'))
  expect(clients[0]!.commands()).toEqual([
    { type: 'terminal.input', text: 'at last' },
    { type: 'terminal.input', text: ', and again' },
  ])
  await Effect.runPromise(sessions.close(streamId))
  expect(sessions.streamIdForTerminal('t')).toBeUndefined()
  // `Effect.flip` turns the expected failure into the value. An operation that succeeded would
  // reject here.
  const [late, far] = await Promise.all([
    Effect.runPromise(Effect.flip(sessions.resize(streamId, 80, 24))),
    Effect.runPromise(Effect.flip(sessions.open({ ...input, hostId: 'nowhere' }))),
  ])
  expect(late).toMatchObject({ _tag: 'HerdrControlInactiveError', message: 'stream not active' })
  expect(far).toMatchObject({
    _tag: 'TerminalSpawnError',
    surface: 'herdr-control',
    message: 'unknown herdr host: nowhere',
  })
})

test.each([
  ['scope_release', Effect.void],
  ['scope_release_failed', Effect.fail('no')],
])('a terminal is given back with its scope: %s', async (reason, use) => {
  const { sessions, ends } = openSessions()
  const { streamId } = await Effect.runPromise(
    Effect.scoped(
      Effect.gen(function* () {
        const session = yield* sessions.openScoped(input)
        expect(sessions.activeControlCount()).toBe(1)
        // The failing case loses `session`, so the catch below puts a matcher in place of the
        // stream id. `reason` tells the two cases apart, while `code` is the same for both.
        yield* use
        return session
      }),
    ).pipe(Effect.catch(() => Effect.succeed({ streamId: expect.any(String) }))),
  )
  expect(ends).toEqual([{ type: 'closed', streamId, reason, code: 'scope_release' }])
  expect(sessions.activeControlCount()).toBe(0)
})
