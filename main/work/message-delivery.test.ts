/*
 * Checks when letters are typed into a seat, in what order, and that none is typed twice. Letters
 * go through a real factory, but the seat is a plain object that takes one prompt while it is free
 * and is then busy until `becomeFree`. Every test begins with a new home and a new seat. `open`
 * stands apart from that setup, so that a test can close the factory and open the same home again,
 * as a restart would.
 */
import { Effect } from 'effect'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { findNode } from '../../shared/canvas/work-target.ts'
import type { Message } from '../../shared/work/types.ts'
import { mainAuthoringGate } from '../canvas/authoring-gate.ts'
import { temporaryHome } from '../state/home.fixture.ts'
import { done, letter, openFactory } from './factory.fixture.ts'
import type { OpenFactory } from './factory.fixture.ts'
import { createMessageDelivery } from './message-delivery.ts'
import { composeMessageDeliveryPayload } from './typed-mail.ts'

let home: string
let factory: OpenFactory
let mail: ReturnType<typeof createMessageDelivery>
/** The seat of agent "w2": it takes a prompt when it is free, and then works. */
let seat: { free: boolean; paused: boolean; typed: string[] }

async function open(): Promise<void> {
  factory = await openFactory(home)
  const { canvases, repository: work } = factory
  mail = createMessageDelivery({
    canvases,
    work,
    seatPaused: () => seat.paused,
    // False says that the seat took nothing, so the letter has to be offered again later.
    type: async (bindingId, text) => {
      expect(bindingId).toBe('b-w2')
      if (!seat.free) return false
      seat.free = false
      seat.typed.push(text)
      return true
    },
  })
  work.subscribeChanges(mail.onInboxChanged)
}

beforeEach(async () => {
  home = temporaryHome()
  seat = { free: true, paused: false, typed: [] }
  await open()
})
// Closes whichever factory is open by then, which after a restart is the second one.
afterEach(() => factory.close())

const send = (text: string) =>
  done(factory.work.workMessageAppend('factory', 'w2', null, letter(text), factory.actor('w1')))
const becomeFree = () => {
  // Set before the notice, because the delivery may try to type as soon as it hears of it.
  seat.free = true
  mail.onManagedTerminalIdle('b-w2')
}
/**
 * Compares the whole list, so a letter too many or out of order does not pass. It returns at the
 * first match, though, and what must not follow needs `settled`.
 */
const gets = (...texts: string[]) =>
  vi.waitFor(() => expect(seat.typed).toEqual(texts.map((text) => `[message · user] ${text}`)))
/**
 * Read from the canvas, as a reader of the inbox would see it; undefined stands for a letter not
 * noted yet.
 */
const delivered = async () => {
  const { doc } = await factory.run(factory.canvases.read('factory'))
  return findNode(doc, 'w2')!.devev!.messages!.items.map(({ metadata }) => metadata?.['deliveredAt'])
}
/** Long enough for whatever should not happen. */
const settled = () => new Promise((resolve) => setTimeout(resolve, 50))

it('gives an agent its mail in order, one message for each turn, and notes the time', async () => {
  const before = Date.now()
  await Promise.all(['one', 'two', 'three'].map(send))
  await gets('one')
  becomeFree()
  await gets('one', 'two')
  // Neither notice may bring the third letter: one is for another terminal, and at the other "w2"
  // is still busy with the second.
  mail.onManagedTerminalIdle('b-other')
  mail.onManagedTerminalIdle('b-w2')
  becomeFree()
  await gets('one', 'two', 'three')
  // Free again with nothing left to deliver, so the count must stay at three.
  becomeFree()
  await settled()
  expect(seat.typed).toHaveLength(3)
  for (const time of await delivered()) expect(time).toBeGreaterThanOrEqual(before)
})

it('looks for the next letter once, however many come after it', async () => {
  seat.free = false
  const nextMail = vi.spyOn(factory.repository, 'nextMail')
  for (const text of ['one', 'two', 'three']) await send(text)
  await settled()
  // The first letter is known to be waiting, so the two after it need no search of their own.
  expect(nextMail).toHaveBeenCalledOnce()
  becomeFree()
  await gets('one')
  becomeFree()
  await gets('one', 'two')
})

it('does not tell an agent what it has said itself', async () => {
  seat.free = false
  // The role decides, not the sender: the next letter comes from "w1" as well and is typed.
  const own: Message = { ...letter('I said so'), role: 'agent' }
  await done(factory.work.workMessageAppend('factory', 'w2', null, own, factory.actor('w1')))
  await send('Go on')
  becomeFree()
  await gets('Go on')
})

it('waits for a paused agent until its canvas plays again', async () => {
  seat.paused = true
  await send('hello')
  // The canvas plays again, but the seat still says that it is paused, so the letter stays where
  // it is and gets no time.
  mail.onResumed('factory')
  await settled()
  expect([seat.typed, await delivered()]).toEqual([[], [undefined]])
  seat.paused = false
  mail.onResumed('factory')
  await gets('hello')
})

it('types nothing again that could not be noted, whatever comes in between', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => log.mockRestore())
  // Makes the note of a delivery fail after the text has been typed. A temporary trigger belongs
  // to its connection, so it is created through the factory's own state engine.
  const refuse = `CREATE TEMP TRIGGER full BEFORE INSERT ON work_delivery_receipts
    BEGIN SELECT RAISE(ABORT, 'disk full'); END`
  const sql = (text: string) =>
    Effect.runPromise(factory.state.transaction('test', (db) => void db.run(text)))
  await sql(refuse)
  await send('hello')
  // The error is logged once "hello" was typed but could not be noted, and the rest of the test
  // starts from there.
  await vi.waitFor(() => expect(log).toHaveBeenCalled())
  // The seat would now take "hello" a second time, as the database still has it as not delivered.
  becomeFree()
  await settled()
  await send('next')
  await gets('hello', 'next')
  await sql('DROP TRIGGER full')
  // Both were typed, and neither has a time.
  expect(await delivered()).toEqual([undefined, undefined])
  // A paused seat gets no mail, so whatever changes from here on is the late noting of what was
  // typed before.
  seat.paused = true
  becomeFree()
  await vi.waitFor(async () => expect(await delivered()).toEqual([expect.any(Number), expect.any(Number)]))
  expect(seat.typed).toHaveLength(2)
})

it('neither types during a quit nor again after the restart', async () => {
  await send('before')
  await gets('before')
  // The quit begins in the gate that the whole process shares, not in one of this factory.
  const { epoch } = mainAuthoringGate.beginPrecommit()
  // The seat would take the letter, so it is the quit that holds "during" back.
  seat.free = true
  await send('during')
  await settled()
  expect(await mainAuthoringGate.drain(epoch)).toMatchObject({ clean: true })
  // Opens the shared gate again; otherwise the tests after this one would find it still quitting.
  mainAuthoringGate.recover(epoch)
  expect(seat.typed).toHaveLength(1)
  await factory.close()

  // The same home and the same seat, so `typed` goes on from before the restart and would show
  // "before" a second time.
  await open()
  becomeFree()
  await gets('before', 'during')
  // One more turn, in which neither of the two may come back.
  becomeFree()
  await settled()
  expect(seat.typed).toHaveLength(2)
})

// Runs of white space and control characters become one space and the ends are trimmed, in the
// text and in the task: " t\n1 " gives "t 1". In the second row the blank task adds no ending, and
// the link does not count as text.
it.each<[string, Partial<Message>]>([
  ['[message · user] a b c · task t 1', { taskId: ' t\n1 ', parts: text(' a\t\r\nb\x00', '\x85 ', 'c\x1b') }],
  ['[message · user] (empty)', { taskId: ' ', parts: [...text(' '), { kind: 'url', url: 'x' }] }],
])('types %s', (line, message) => {
  expect(composeMessageDeliveryPayload({ ...letter(''), ...message })).toBe(line)
})

/**
 * A function declaration, because the table above calls it while the module is still being
 * evaluated.
 */
function text(...texts: string[]) {
  return texts.map((text) => ({ kind: 'text', text }) as const)
}
