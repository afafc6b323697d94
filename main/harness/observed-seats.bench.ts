/*
 * Measures what twenty watched terminals cost: processor time, memory of the process, and how long
 * one more idle agent takes to repeat a prompt beside them. The twenty seats have no process
 * behind them; made-up output goes straight to the observer plane. The measurements share these
 * seats, so each first awaits the one promise that fills their histories, and whichever runs first
 * bears that wait outside its timings. Only the prompt measurement starts a process, in a
 * throwaway home folder, and types into it through ManagedTerminalDrive.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { HARNESS_IDS } from '../../shared/harness/templates.ts'
import type { Benchmark, Measurement } from '../../test/benchmark.ts'
import { createAppProcessPlane } from '../process/app-process-plane.ts'
import { ManagedTerminalDrive } from './managed-terminal-drive.ts'
import { seatStateRuntime } from './seat-state-runtime.ts'
import { terminalObserverPlane } from '../terminal/index.ts'

const SEATS = 20
const COLS = 120
const ROWS = 32
/** More than a screen holds: the memory of a long day. */
const LINES_OF_A_DAY = 60_000
/**
 * One frame each 50 ms; with twenty seats that makes 400 feeds a second.
 */
const FRAMES_PER_SECOND = 20

const WORDS = 'reading the parser and its tests, then rewriting the part that drops the last token of a line'
const logLine = (n: number) => `\x1b[2m${n}\x1b[0m ● ${WORDS.slice(n % 40)} (${n * 7919})\r\n`

/** What an agent tool draws while it works: a new line now and then, the status and the prompt box always. */
function frame(n: number): string {
  const log = n % 4 === 0 ? logLine(n) : ''
  // Exactly as wide as the screen. A longer rule would wrap, and the frame would take more rows
  // than the next one goes up.
  const rule = '─'.repeat(COLS)
  const spinner = String.fromCodePoint(0x2801 + (n % 200))
  // The five rows from the status to the last line leave the cursor five rows below the status.
  // The next frame goes up those five, clears downwards and draws again, so only the log lines
  // move into the history.
  return [
    `\x1b]0;${spinner} mending the parser\x07\x1b[?2026h\x1b[5A\r\x1b[J${log}`,
    `\x1b[38;5;${n % 255}m${spinner} Thinking… (${n}s · ↑ ${n * 31} tokens · esc to interrupt)\x1b[0m\r\n`,
    `${rule}\r\n❯ \r\n${rule}\r\n  ${WORDS.slice(0, 60)}\r\n\x1b[?2026l`,
  ].join('')
}

const seats = Array.from({ length: SEATS }, (_, index) => `seat-${index}`)
let aDay: Promise<void> | undefined

/** Fills every seat's history, once for all measurements. */
function workForADay(): Promise<void> {
  // The promise is kept, not a flag: a second caller waits for the same fill instead of feeding
  // the lines twice. If it fails, later callers get the same failure.
  return (aDay ??= (async () => {
    seatStateRuntime.start()
    for (const [index, bindingId] of seats.entries()) {
      const observer = terminalObserverPlane.attach({ bindingId, epoch: 'ep', cols: COLS, rows: ROWS })
      seatStateRuntime.bindHarness(bindingId, HARNESS_IDS[index % HARNESS_IDS.length]!, 'ep')
      for (let line = 0; line < LINES_OF_A_DAY; line += 500) {
        observer.feed(Array.from({ length: 500 }, (_, n) => logLine(line + n)).join(''), line)
      }
      await observer.snapshot()
    }
  })())
}

async function workFor(seconds: number): Promise<void> {
  const start = performance.now()
  for (let n = 0; n < FRAMES_PER_SECOND * seconds; n++) {
    for (const bindingId of seats) terminalObserverPlane.feed(bindingId, frame(n), LINES_OF_A_DAY + n)
    // Each frame is due at a time counted from the start, so delays do not add up: frame 19 ends
    // at 1000 ms however late frame 18 was. A loop that is behind barely sleeps until it has
    // caught up.
    await sleep(start + ((n + 1) * 1000) / FRAMES_PER_SECOND - performance.now())
  }
}

/** The share of one core that the seats take while all of them work. */
async function busyCore(): Promise<Measurement> {
  await workForADay()
  const before = process.cpuUsage()
  const start = performance.now()
  await workFor(5)
  const { user, system } = process.cpuUsage(before)
  // Processor time comes in microseconds, elapsed time in milliseconds: 1,250,000 µs over 5000 ms
  // is 0.25 cores. Making the frames counts too.
  return { ours: (user + system) / 1000 / (performance.now() - start), yardstick: 0.5, unit: 'cores' }
}

/** The longest time until an idle agent repeats the prompt that it was given, while the others work. */
async function promptTime(): Promise<Measurement> {
  await workForADay()
  const plane = createAppProcessPlane()
  const home = mkdtempSync(join(tmpdir(), 'seat-bench-'))
  const { io } = plane.spawnTerminal({
    source: 'bench',
    purpose: 'seat',
    command: join(import.meta.dirname, '../../test/stand-ins/claude'),
    cwd: home,
    env: { ...process.env, HOME: home, STAND_IN_WORK_MS: '10' },
    cols: COLS,
    rows: ROWS,
  })
  const bindingId = 'idle-seat'
  let seq = 0
  let hear: (text: string) => void = () => {}
  terminalObserverPlane.attach({ bindingId, epoch: 'ep', cols: COLS, rows: ROWS })
  seatStateRuntime.bindHarness(bindingId, 'claude', 'ep')
  io.onData((text) => {
    terminalObserverPlane.feed(bindingId, text, ++seq)
    hear(text)
  })
  const drive = new ManagedTerminalDrive({
    write: (_, data) => {
      io.write(data)
      return true
    },
    // An undefined field, where something covers it, counts as busy; only an empty one is idle.
    isSeatIdle: (id) => seatStateRuntime.fieldOf(id) === '',
    fieldOf: (id) => seatStateRuntime.fieldOf(id),
    drawnBy: () => seq,
    // Turns of a few milliseconds do not show.
    stallWatch: false,
  })
  // Not awaited, as the rounds must run beside it. It lasts eight seconds, of which the first two
  // pass before the first prompt.
  const working = workFor(8)
  await sleep(2000)
  const times: number[] = []
  for (let round = 0; round < 20; round++) {
    // The drive would queue a prompt for a busy seat, and nothing here calls onSeatIdle to let it
    // out again: it would time out and end the benchmark.
    while (seatStateRuntime.fieldOf(bindingId) !== '') await sleep(5)
    const start = performance.now()
    // Listens before the prompt is typed, since the answer may arrive before writePrompt returns.
    const heard = new Promise<void>((resolve) => {
      hear = (text) => text.includes(`> prompt ${round}`) && resolve()
    })
    if (!(await drive.writePrompt(bindingId, `prompt ${round}`))) throw new Error('the prompt was refused')
    await heard
    times.push(performance.now() - start)
    await sleep(100)
  }
  drive.suspend()
  await Promise.all([working, plane.drainOnQuit()])
  rmSync(home, { recursive: true })
  // The slowest of the twenty rounds counts, so a single hitch decides the result.
  return { ours: Math.max(...times), yardstick: 200, unit: 'ms' }
}

async function memory(): Promise<Measurement> {
  await workForADay()
  return { ours: process.memoryUsage().rss / 1e6, yardstick: 500, unit: 'MB' }
}

export default [
  { name: 'the screens of twenty busy seats, processor', limit: 1, measure: busyCore },
  { name: 'the screens of twenty busy seats, whole process', limit: 1, measure: memory },
  { name: 'a prompt for an idle seat beside twenty busy ones', limit: 1, measure: promptTime },
] satisfies readonly Benchmark[]
