/*
 * Tests the flush and quiesce exchanges between the main process and a page, with fake timers and
 * a fake desktop but the real authoring gate. Each test builds its own application, starts a
 * request, reads the request id from what the page was sent, and answers in the page's place. The
 * promise then has to settle with the right outcome, leaving no timer or write permit behind where
 * that is checked.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { IPC_CHANNELS } from '../../../shared/ipc/channels.ts'
import { createMainAuthoringGate } from '../../canvas/authoring-gate.ts'
import { setTrustedMainWebContents } from '../../ipc/trusted-sender.ts'
import { createCanvasFlushes } from './canvas-flush.ts'
import { FakeDesktop } from './desktop.fixture.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  // The trusted page is held outside the objects of a test, so it is reset here and cannot leak
  // into the next one.
  vi.useRealTimers()
  setTrustedMainWebContents()
})

function application() {
  const desktop = new FakeDesktop()
  const window = desktop.openWindow()
  const { contents } = window
  setTrustedMainWebContents(contents, { allows: () => true })
  const gate = createMainAuthoringGate()
  const onPageQuiesced = vi.fn()
  const flushes = createCanvasFlushes({ channels: desktop.channels, gate, onPageQuiesced })
  // Gives every payload sent so far, so its length also tells how often the page was asked.
  const request = (key: 'canvasFlushRequested' | 'canvasQuiesceAndFlushRequested') =>
    contents.sentOn(IPC_CHANNELS[key]) as { requestId: string }[]
  return {
    desktop,
    window,
    contents,
    gate,
    flushes,
    onPageQuiesced,
    request,
    // The sender can be replaced, to let another page speak.
    answer: (
      key: 'canvasFlushComplete' | 'canvasQuiesceAndFlushStarted' | 'canvasQuiesceAndFlushComplete',
      payload: unknown,
      sender = contents,
    ) => desktop.receive(sender, IPC_CHANNELS[key], payload),
  }
}

describe('a canvas flush', () => {
  test('is asked for once, and both who wait see its end', async () => {
    const { window, flushes, request, answer } = application()
    // The second call finds the first exchange still pending and gets the same outcome, without a
    // second message.
    const both = [flushes.requestCanvasFlush(window), flushes.requestCanvasFlush(window)]
    expect(request('canvasFlushRequested')).toHaveLength(1)
    answer('canvasFlushComplete', { ...request('canvasFlushRequested')[0], ok: true })
    await Promise.all(both)
    // Ending an exchange also clears its timeout.
    expect(vi.getTimerCount()).toBe(0)
  })

  test('fails when the page could not save', async () => {
    const { window, flushes, request, answer } = application()
    const flush = flushes.requestCanvasFlush(window)
    answer('canvasFlushComplete', { ...request('canvasFlushRequested')[0], ok: false })
    await expect(flush).rejects.toThrow('renderer rejected close because canvas save failed')
  })

  test('heeds no answer but the right one, and ends by itself', async () => {
    const { desktop, window, flushes, request, answer } = application()
    const flush = flushes.requestCanvasFlush(window)
    // The expectation is attached before the clock moves. Otherwise the rejection would come while
    // nobody handles it.
    const outcome = expect(flush).rejects.toThrow('renderer canvas flush timed out')
    const reply = { ...request('canvasFlushRequested')[0], ok: true }
    // In turn: a key too many, `ok` as a string, a foreign request id, and no record at all. Had
    // one been heeded, the flush would have ended before its timeout.
    for (const wrong of [
      { ...reply, extra: 1 },
      { ...reply, ok: 'true' },
      { requestId: 'x', ok: true },
      null,
    ]) {
      answer('canvasFlushComplete', wrong)
    }
    // The payload is right, but it comes from the second window, whose page is not the trusted
    // one.
    answer('canvasFlushComplete', reply, desktop.openWindow().contents)
    await vi.advanceTimersByTimeAsync(45_000)
    await outcome
  })

  test('ends with its window, which then has nothing to save', async () => {
    const { window, flushes } = application()
    const flush = flushes.requestCanvasFlush(window)
    window.destroy()
    // Destroying the fake window does not end the flush; this report does. The later request then
    // resolves at once, because the window is gone.
    flushes.pageClosed(window.contents.id)
    await expect(flush).rejects.toThrow('renderer closed before canvas flush completed')
    await expect(flushes.requestCanvasFlush(window)).resolves.toBeUndefined()
  })
})

describe('a quiesce and flush', () => {
  test('lets the last writes of exactly this page and request through, and no longer than it lasts', async () => {
    const { window, contents, gate, flushes, request, answer, onPageQuiesced } = application()
    const { epoch } = gate.beginPrecommit()
    const quiesce = flushes.requestCanvasQuiesceAndFlush(window, epoch)
    const [{ requestId }] = request('canvasQuiesceAndFlushRequested') as [{ requestId: string }]
    const write = (senderId: number, id: string) =>
      gate.runFinalWrite({ senderId, requestId: id }, 'canvas.write', 'ipc.canvas.write', async () => 'saved')
    // The permit is minted before the request is sent, so a write passes even before the page
    // reports that it has started.
    await expect(write(contents.id, requestId)).resolves.toBe('saved')
    await expect(write(contents.id + 1, requestId)).rejects.toThrow('active main-minted permit')
    await expect(write(contents.id, 'other')).rejects.toThrow('active main-minted permit')

    answer('canvasQuiesceAndFlushStarted', { requestId })
    expect(onPageQuiesced).toHaveBeenCalledOnce()
    // The page said before that it takes no more edits, and that report stands: `true || false`
    // counts as quiesced, so this answer succeeds.
    answer('canvasQuiesceAndFlushComplete', { requestId, ok: true, quiesced: false })
    // The quit drains the gate as soon as it hears of the end.
    await quiesce.then(() => expect(gate.snapshot().finalPermitsActive).toBe(0))
    // The acknowledgement outlasts the exchange, until the page closes or is asked for a plain
    // flush.
    expect(flushes.hasAcknowledgedQuiesce(contents.id)).toBe(true)
    flushes.pageClosed(contents.id)
    expect(flushes.hasAcknowledgedQuiesce(contents.id)).toBe(false)
  })

  const failed = 'renderer rejected quit because canvas save failed'
  // The columns are the name, whether the page reports the start, its final answer if there is
  // one, the error message, and the `quiesced` that the error carries. In the second row the save
  // worked, but `false || false` leaves the page open for edits, so it fails too.
  test.each([
    ['could not save after it closed itself', true, { ok: false, quiesced: false }, failed, true],
    ['saved and stayed open', false, { ok: true, quiesced: false }, failed, false],
    ['closed itself and never answered', true, undefined, 'renderer canvas quiesce timed out', true],
    ['never answered at all', false, undefined, 'renderer canvas quiesce timed out', false],
  ])('tells when a page %s', async (_name, started, reply, message, quiesced) => {
    const { window, flushes, request, answer } = application()
    const quiesce = flushes.requestCanvasQuiesceAndFlush(window)
    const outcome = expect(quiesce).rejects.toMatchObject({ message, quiesced })
    const [{ requestId }] = request('canvasQuiesceAndFlushRequested') as [{ requestId: string }]
    if (started) answer('canvasQuiesceAndFlushStarted', { requestId })
    if (reply) answer('canvasQuiesceAndFlushComplete', { requestId, ...reply })
    // Only the rows without an answer need this; in the others the exchange has ended and its
    // timer is cleared.
    await vi.advanceTimersByTimeAsync(45_000)
    await outcome
  })

  test('goes on without a page that hangs', async () => {
    const { window, contents, gate, flushes } = application()
    const quiesce = flushes.requestCanvasQuiesceAndFlush(window, gate.beginPrecommit().epoch)
    // A hung page ends the exchange without an error, and the permit is still revoked on the way.
    flushes.pageHung(contents.id)
    await expect(quiesce).resolves.toBeUndefined()
    expect(gate.snapshot().finalPermitsActive).toBe(0)
  })

  test('asks nothing of the page when its writes could not pass', async () => {
    const { window, flushes, request } = application()
    // No epoch was begun, so minting a permit for 7 throws. Minting stands before sending, hence
    // the page hears nothing.
    await expect(flushes.requestCanvasQuiesceAndFlush(window, 7)).rejects.toMatchObject({
      message: expect.stringContaining('epoch 7'),
      quiesced: false,
    })
    expect(request('canvasQuiesceAndFlushRequested')).toEqual([])
    // The timer was already running when minting failed, and ending the exchange cleared it.
    expect(vi.getTimerCount()).toBe(0)
  })

  test('fails at once without a window', async () => {
    const { window, flushes } = application()
    window.destroy()
    // A plain flush resolves for a window that is gone, while a quiesce rejects, since nobody
    // confirmed that the edits were saved.
    await expect(flushes.requestCanvasQuiesceAndFlush(window)).rejects.toMatchObject({
      message: 'renderer unavailable before canvas quiesce request',
      quiesced: false,
    })
  })
})
