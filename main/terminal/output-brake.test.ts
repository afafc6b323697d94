import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, expect, it } from 'vitest'
import { createAppProcessPlane } from '../process/app-process-plane.ts'
import { until } from '../process/testing/running.ts'
import { OutputBrake } from './output-brake.ts'

const processes = createAppProcessPlane({ termGraceMs: 300 })
afterAll(() => processes.drainOnQuit())

/**
 * Above FAIR_CHARS, so a terminal that reaches it alone can be held.
 */
const LIMIT = 2_000_000

function print(script: string) {
  const { io } = processes.spawnTerminal({
    source: 'test',
    purpose: 'flood',
    command: '/bin/sh',
    args: ['-c', script],
    cwd: '/',
    cols: 80,
    rows: 24,
  })
  const brake = new OutputBrake(io, LIMIT)
  const printed = { chars: 0, seq: 0 }
  io.onData((text) => {
    printed.chars += text.length
    brake.printed(++printed.seq, text.length)
  })
  return { io, brake, printed }
}

it('makes a flood wait for its screen, and loses nothing of it', async () => {
  const { io, brake, printed } = print('yes 12345678 | head -n 500000')
  await until(() => printed.chars > LIMIT)
  // Output already on its way may still arrive; after that the count must stand still.
  await sleep(100)
  const held = printed.chars
  await sleep(100)
  expect(printed.chars).toBe(held)
  expect(held).toBeLessThan(2 * LIMIT)
  const screen = setInterval(() => brake.shown(printed.seq), 10)
  await io.exited
  clearInterval(screen)
  // Eight digits and \r\n make 10 characters, times 500,000 lines.
  expect(printed.chars).toBe(5_000_000)
})

it('lets a program go on whose screen is complete, however far behind the others are', () => {
  const held: boolean[] = []
  const io = { pidForDiagnostics: process.pid, holdOutput: (isHeld: boolean) => void held.push(isHeld) }
  const [flood, other] = [new OutputBrake(io, LIMIT), new OutputBrake(io, LIMIT)]
  other.printed(1, LIMIT)
  flood.printed(1, LIMIT)
  other.printed(2, LIMIT)
  // All together 6,000,000 wait, and 4,000,000 after this. That is still over the limit, but flood
  // has nothing of its own left and goes on.
  flood.shown(1)
  expect(held).toEqual([true, true, false])
  // The count belongs to the module, so what is left must be given back.
  other.forget()
})
