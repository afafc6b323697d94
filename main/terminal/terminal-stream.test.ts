import { setTimeout as sleep } from 'node:timers/promises'
import { expect, it } from 'vitest'
import type { TermHostEvent } from '../../shared/ipc/records/terminal.ts'
import { TerminalStream } from './terminal-stream.ts'

const RUN = { bindingId: 'b', epoch: 'e' }
const MB = 1024 * 1024
const output = (seq: number, size = 1): TermHostEvent => ({
  ...RUN,
  type: 'output',
  seq,
  data: 'x'.repeat(size),
})
const lease = { ...RUN, leaseId: 'l', mode: 'observe' } as const

function openStream(maxWaiting?: number, attaching: () => Promise<void> = async () => {}) {
  const sent: TermHostEvent[] = []
  const stream = new TerminalStream({
    send: (event) => sent.push(event),
    attachAnew: async () => {
      await attaching()
      return {
        ok: true,
        lease,
        cols: 80,
        rows: 24,
        screen: { ...RUN, cols: 80, rows: 24, seq: 100, lines: ['the', 'screen'] },
        journal: [],
        status: 'running',
      }
    },
    maxWaiting,
  })
  return { sent, stream, seqs: () => sent.map((event) => 'seq' in event && event.seq) }
}

it('sends at once what the page can take, and the rest in order as the page takes it', () => {
  const { sent, stream, seqs } = openStream()
  for (let seq = 1; seq <= 100; seq++) stream.add(output(seq, MB / 32))
  expect(sent.length).toBeLessThan(32)
  for (let taken = 1; taken <= 100; taken++) {
    expect(sent.length).toBeGreaterThanOrEqual(taken)
    stream.taken(taken)
  }
  stream.add(output(101))
  expect(seqs()).toEqual(Array.from({ length: 101 }, (_, index) => index + 1))
})

it('goes on with the present screen when somebody interrupts a flood, and only then', async () => {
  const { stream, seqs } = openStream()
  for (const seq of [1, 2]) stream.add(output(seq))
  stream.typed('\x03')
  for (let seq = 3; seq <= 50; seq++) stream.add(output(seq, MB))
  expect(seqs()).toEqual([1, 2, 3])
  stream.typed('\x03')
  stream.taken(3)
  await sleep(0)
  stream.taken(100)
  stream.add(output(101))
  expect(seqs()).toEqual([1, 2, 3, 100, 101])
})

it('gives a page that is too far behind the screen in place of all that waits', async () => {
  const { sent, stream, seqs } = openStream(4 * MB)
  for (let seq = 1; seq <= 100; seq++) stream.add(output(seq, MB))
  stream.add({ ...RUN, type: 'exit', seq: 101, code: 0 })
  expect(seqs()).toEqual([1])
  stream.taken(1)
  await sleep(0)
  expect(sent.slice(1)).toEqual([
    { ...RUN, type: 'output', seq: 100, data: '\x1bcthe\r\nscreen' },
    { ...RUN, type: 'exit', seq: 101, code: 0 },
  ])
  stream.taken(100)
  stream.add(output(102))
  expect(seqs().at(-1)).toBe(102)
})

it('catches up also with a flood that goes on while a far machine answers', async () => {
  let rounds = 0
  const { stream, seqs } = openStream(4 * MB, async () => {
    if (rounds++ > 0) return
    for (let seq = 11; seq <= 20; seq++) stream.add(output(seq, MB))
    // What the page had got before.
    stream.taken(1)
  })
  for (let seq = 1; seq <= 10; seq++) stream.add(output(seq, MB))
  stream.taken(1)
  await sleep(0)
  expect(seqs()).toEqual([1, 100])
})
