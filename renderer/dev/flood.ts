import { Terminal } from '@xterm/xterm'
import { ORLEND_TERMINAL_FONT_FAMILY } from '../work/terminal/index.ts'
import type { FakeTerminals } from './fake-terminals.ts'

const CHARS = 50_000_000
/** What one read of a terminal brings, and how many reads arrive together. */
const CHUNK_CHARS = 4096
const CHUNKS_AT_ONCE = 64
/** The program asks where the cursor stands: the answer comes when all before it is on the screen. */
const QUESTION = '\x1b[6n'

const chunks = (): string[] => {
  let text = ''
  for (let line = 0; text.length < CHARS / 10; line++) {
    text += `\x1b[32m${String(line).padStart(8)}\x1b[0m compiled src/cart/totals.ts ${'x'.repeat(line % 60)}\r\n`
  }
  const once = Array.from({ length: text.length / CHUNK_CHARS }, (_, index) =>
    text.slice(index * CHUNK_CHARS, (index + 1) * CHUNK_CHARS),
  )
  return Array.from({ length: 10 }, () => once).flat()
}

const pause = () => new Promise((resolve) => setTimeout(resolve))

/** Prints 50 MB; answers how long that took and the fewest frames of any second. */
async function flood(print: (text: string) => void, answers: () => number) {
  const pieces = chunks()
  const frames: number[] = []
  let request = requestAnimationFrame(function count(now) {
    frames.push(now)
    request = requestAnimationFrame(count)
  })
  await new Promise((resolve) => setTimeout(resolve, 300))
  const before = answers()
  const start = performance.now()
  for (let next = 0; next < pieces.length; next += CHUNKS_AT_ONCE) {
    for (const piece of pieces.slice(next, next + CHUNKS_AT_ONCE)) print(piece)
    await pause()
  }
  print(QUESTION)
  while (answers() === before) await pause()
  const end = performance.now()
  cancelAnimationFrame(request)
  const seconds = frames.filter((from) => from >= start && from + 1000 <= end)
  const perSecond = seconds.map((from) => frames.filter((at) => at >= from && at < from + 1000).length)
  return { ms: end - start, fewestFrames: Math.min(...perSecond) }
}

export const floodSurface = ({ print, typed }: FakeTerminals, bindingId: string) =>
  flood(
    (text) => print(bindingId, text),
    () => typed.length,
  )

/** The widget alone, in the place of the one that shows. */
export async function floodBareWidget({ cols, rows }: { cols: number; rows: number }) {
  const host = document.createElement('div')
  document.querySelector('.xterm')!.replaceWith(host)
  const widget = new Terminal({ cols, rows, scrollback: 10_000, fontFamily: ORLEND_TERMINAL_FONT_FAMILY })
  widget.open(host)
  let answers = 0
  widget.onData(() => answers++)
  const result = await flood(
    (text) => widget.write(text),
    () => answers,
  )
  widget.dispose()
  return result
}
