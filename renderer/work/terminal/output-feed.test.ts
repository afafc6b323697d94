import { expect, test } from 'vitest'
import { OutputFeed } from './output-feed.ts'

/** Takes a while for everything, like the real one. */
function slowWidget() {
  let shown = ''
  let waiting = 0
  let mostWaiting = 0
  const decoder = new TextDecoder()
  const write = (text: string | Uint8Array, done?: () => void) => {
    waiting += text.length
    mostWaiting = Math.max(mostWaiting, waiting)
    setTimeout(() => {
      // A piece may end inside the four bytes of a rocket; the streaming decoder keeps the rest
      // for the next piece.
      shown += typeof text === 'string' ? text : decoder.decode(text, { stream: true })
      waiting -= text.length
      done?.()
    })
  }
  return { write, shown: () => shown, mostWaiting: () => mostWaiting }
}

test('brings everything in order and never more than the widget can hold', async () => {
  const widget = slowWidget()
  const feed = new OutputFeed(widget)
  // Every 97th text is far longer than one piece of 4096 characters, so both joining and splitting
  // take place.
  const texts = Array.from({ length: 3000 }, (_, index) => `${index}🚀`.repeat(index % 97 === 0 ? 9000 : 3))
  const outputs = texts.map((text, index) => (index % 7 < 2 ? new TextEncoder().encode(text) : text))
  let shownWhenDone = ''
  for (const output of outputs.slice(0, 2000)) feed.write(output)
  const { room } = feed
  expect(room).toBeDefined()
  feed.write('half way', () => (shownWhenDone = widget.shown()))
  await new Promise<void>((resolve) => {
    for (const output of outputs.slice(2000)) feed.write(output)
    feed.write('', resolve)
  })
  const firstHalf = `${texts.slice(0, 2000).join('')}half way`
  // Comparing first keeps a failure from printing huge strings.
  expect(shownWhenDone === firstHalf).toBe(true)
  expect(widget.shown() === firstHalf + texts.slice(2000).join('')).toBe(true)
  expect(widget.mostWaiting()).toBeLessThan(1024 * 1024)
  await room
  expect(feed.room).toBeUndefined()
  feed.stop()
})

test('forgets what still waits and goes on with what comes next', async () => {
  const widget = slowWidget()
  const feed = new OutputFeed(widget)
  feed.write('old '.repeat(1_000_000))
  const { room } = feed
  feed.clear()
  await room
  await new Promise<void>((resolve) => feed.write('new', resolve))
  // The first 32 pieces of 4096 characters are already with the widget. Each is a multiple of four
  // long, so no "old " is cut.
  expect(widget.shown()).toMatch(/^(old )*new$/)
  expect(widget.shown().length).toBeLessThan(1_000_000)
  feed.stop()
})
