import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { spawn } from '@lydell/node-pty'

declare const document: { querySelectorAll(selector: string): Iterable<{ readonly textContent: string }> }
declare function requestAnimationFrame(callback: (now: number) => void): void

const BYTES = 50_000_000
const END = 'that was all of'

/** A program that prints 50 MB whenever it is told to, and says when it is done. */
export class Flood implements Disposable {
  readonly folder = mkdtempSync('/tmp/or-')
  /** What it prints in a round, before its last line. */
  readonly text = whatABuildPrints()
  readonly #file = join(this.folder, 'text')

  constructor() {
    writeFileSync(this.#file, this.text)
  }

  /** Waits for `start` with the same name before each round. */
  command(name: string): string[] {
    const signal = join(this.folder, name)
    return [
      '/bin/sh',
      '-c',
      `round=1
      while [ -d ${this.folder} ]; do
        if [ -e ${signal}$round ]; then cat ${this.#file}; echo ${END} ${name} $round; round=$((round + 1)); fi
        sleep 0.01
      done`,
    ]
  }

  /** Answers the last line of the round. */
  start(name: string, round: number): string {
    writeFileSync(join(this.folder, `${name}${round}`), '')
    return `${END} ${name} ${round}`
  }

  [Symbol.dispose](): void {
    rmSync(this.folder, { recursive: true })
  }
}

/** Numbered, coloured, and not in ASCII alone. */
function whatABuildPrints(): string {
  const lines: string[] = []
  for (let n = 0, bytes = 0; bytes < BYTES; n++) {
    const line = `\x1b[32m${n}\x1b[0m ● reading the parser and its tests, then rewriting a part of it ${n * 7919}\n`
    lines.push(line)
    bytes += Buffer.byteLength(line)
  }
  return lines.join('')
}

/** How long one client of tmux waits for a round. */
export async function floodTmux(flood: Flood): Promise<number> {
  const socket = join(flood.folder, 'tmux.sock')
  const { TMUX: _, ...env } = process.env
  const args = ['-S', socket, '-f', '/dev/null', 'new-session', ...flood.command('tmux')]
  const client = spawn('tmux', args, {
    cols: 120,
    rows: 32,
    env: { ...env, TERM: 'xterm-256color', LC_ALL: 'C.UTF-8' },
  })
  const exited = new Promise((resolve) => client.onExit(resolve))
  try {
    await sleep(700)
    const start = performance.now()
    const end = flood.start('tmux', 1)
    let tail = ''
    await new Promise<void>((resolve) =>
      client.onData((text) => {
        tail = tail.slice(-end.length) + text
        if (tail.includes(end)) resolve()
      }),
    )
    return performance.now() - start
  } finally {
    spawnSync('tmux', ['-S', socket, 'kill-server'])
    await exited
    rmSync(join(flood.folder, 'tmux1'))
  }
}

/** In the page: when the line stands on the screen, and how the page drew until then. */
export async function untilShown(line: string) {
  const frames: number[] = []
  const screens = [...document.querySelectorAll('.xterm-rows')]
  while (!screens.some(({ textContent }) => textContent.includes(line))) {
    frames.push(await new Promise<number>((resolve) => requestAnimationFrame(resolve)))
  }
  const at = Date.now()
  const fullSeconds = frames.filter((from) => from + 1000 <= frames.at(-1)!)
  const perSecond = fullSeconds.map((from) => frames.filter((now) => now >= from && now < from + 1000).length)
  return { at, fewestFrames: Math.min(...perSecond) }
}
