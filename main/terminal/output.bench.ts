/*
 * Times how long fifty million bytes of coloured text take from a shell to a listener, once
 * through LocalSessionHost and once through a tmux client, and reports the median of each in
 * milliseconds. Both sides run the same shell script, which waits for a signal file before it
 * prints, and both are timed by timeUntilTheEnd, which creates that file and waits for the closing
 * words. The rounds alternate between the two and share one process plane and one text file. That
 * file must exist before the first round, and its folder goes only after the plane has drained.
 */
import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Benchmark } from '../../test/benchmark.ts'
import { median } from '../../test/benchmark.ts'
import { seatStateRuntime } from '../harness/seat-state-runtime.ts'
import { createAppProcessPlane } from '../process/app-process-plane.ts'
import type { AppProcessPlane } from '../process/leases.ts'
import { LocalSessionHost } from './session-host.ts'

const BYTES = 50_000_000
const ROUNDS = 3
const SIZE = { cols: 120, rows: 32 }
const THE_END = 'that was all of it'

/** What a build prints: numbered, coloured, and not in ASCII alone. */
function writeText(path: string): string {
  const lines: string[] = []
  // Stops with the first line that reaches BYTES, so the text is at most one line longer. Bytes
  // are counted instead of characters, since ● alone takes three in UTF-8.
  for (let n = 0, bytes = 0; bytes < BYTES; n++) {
    const line = `\x1b[32m${n}\x1b[0m ● reading the parser and its tests, then rewriting a part of it ${n * 7919}\n`
    lines.push(line)
    bytes += Buffer.byteLength(line)
  }
  const text = lines.join('')
  writeFileSync(path, text)
  return text
}

/** Prints the file when the other file appears, so that the start of shells and servers does not count. */
const printer = (text: string, signal: string) =>
  `while [ ! -e ${signal} ]; do sleep 0.01; done; cat ${text}; echo ${THE_END}; sleep 60`

async function timeUntilTheEnd(
  signal: string,
  listen: (take: (text: string) => void) => void,
): Promise<number> {
  let tail = ''
  const arrived = new Promise<void>((resolve) =>
    listen((text) => {
      // The closing words may be split over two chunks. Their 18 characters are kept from what
      // came before, so the search finds them without going through the whole output again.
      tail = tail.slice(-THE_END.length) + text
      if (tail.includes(THE_END)) resolve()
    }),
  )
  // The shell or the tmux server has this long to reach its waiting loop, and the clock starts
  // only afterwards.
  await sleep(700)
  const start = performance.now()
  writeFileSync(signal, '')
  await arrived
  return performance.now() - start
}

async function ours(plane: AppProcessPlane, folder: string, text: string): Promise<number> {
  const host = new LocalSessionHost({ processes: plane })
  const signal = join(folder, 'ours')
  // The file of the round before would let the script print at once, ahead of the clock.
  rmSync(signal, { force: true })
  const script = printer(join(folder, 'text'), signal)
  host.create({ bindingId: 'b', launch: { kind: 'command', argv: ['/bin/sh', '-c', script] }, ...SIZE })
  const attached = host.attach({ bindingId: 'b', mode: 'control' })
  const received: string[] = []
  const duration = await timeUntilTheEnd(signal, (take) =>
    host.subscribe((event) => {
      if (!attached.ok || event.epoch !== attached.lease.epoch || event.type !== 'output') return
      received.push(event.data)
      take(event.data)
    }),
  )
  // A terminal puts a carriage return before each line feed that a program prints. The comparison
  // comes after the duration is taken, so it costs the result nothing.
  const complete = `${text}${THE_END}\n`.replaceAll('\n', '\r\n')
  if (received.join('') !== complete) throw new Error('characters went missing')
  await host.shutdownAll()
  return duration
}

async function tmux(plane: AppProcessPlane, folder: string): Promise<number> {
  const socket = join(folder, 'tmux.sock')
  const signal = join(folder, 'tmux')
  rmSync(signal, { force: true })
  // With TMUX set, tmux refuses to start a session inside another one, which would stop a run from
  // within tmux.
  const { TMUX: _, ...env } = process.env
  const { io } = plane.spawnTerminal({
    source: 'bench',
    purpose: 'tmux with one client',
    command: 'tmux',
    args: ['-S', socket, '-f', '/dev/null', 'new-session', printer(join(folder, 'text'), signal)],
    cwd: folder,
    env: { ...env, TERM: 'xterm-256color', LC_ALL: 'C.UTF-8' },
    ...SIZE,
  })
  const duration = await timeUntilTheEnd(signal, (take) => io.onData(take))
  // The script still sleeps for a minute after its last words. Ending the server ends the client
  // too, and its exit is awaited so that it does not run into the next round.
  spawnSync('tmux', ['-S', socket, 'kill-server'])
  await io.exited
  return duration
}

const attached: Benchmark = {
  name: 'fifty megabytes from a terminal to a viewer, against tmux',
  limit: 2,
  measure: async () => {
    seatStateRuntime.start()
    const folder = mkdtempSync(join(tmpdir(), 'output-'))
    const text = writeText(join(folder, 'text'))
    const plane = createAppProcessPlane()
    const [own, others]: [number[], number[]] = [[], []]
    for (let round = 0; round < ROUNDS; round++) {
      own.push(await ours(plane, folder, text))
      others.push(await tmux(plane, folder))
    }
    await plane.drainOnQuit()
    rmSync(folder, { recursive: true })
    return { ours: median(own), yardstick: median(others), unit: 'ms' }
  },
}

export default [attached]
