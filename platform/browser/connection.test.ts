import { EventEmitter } from 'node:events'
import { PassThrough, type Readable } from 'node:stream'
import { expect, test, vi } from 'vitest'
import { Connection } from './connection.ts'

const MIB = 2 ** 20

function connect() {
  const output = new EventEmitter()
  const connection = new Connection(new PassThrough(), output as Readable)
  /** As the browser sends it: in pieces that end anywhere. */
  const say = (message: string, pieces = 64 * 1024) => {
    const bytes = Buffer.from(`${message}\0`)
    for (let at = 0; at < bytes.length; at += pieces) output.emit('data', bytes.subarray(at, at + pieces))
  }
  /** Says `begin`, then a sign so often that no text could hold them all, then `end`. */
  const sayWithoutEnd = (begin: string, end: string) => {
    const piece = Buffer.from('\\u00e9'.repeat(10_000))
    output.emit('data', Buffer.from(begin))
    for (let length = 0; length < 600 * MIB; length += piece.length) output.emit('data', piece)
    say(end)
  }
  return { page: connection.session('P'), browser: connection.browser, say, sayWithoutEnd }
}

test('what a page says without end is left out while it comes, and the rest of its words arrive', async () => {
  const { page, browser, say, sayWithoutEnd } = connect()
  const paused = vi.fn()
  browser.on('Fetch.requestPaused', paused)
  const loaded = vi.fn()
  page.on('Page.loadEventFired', loaded)

  sayWithoutEnd('{"method":"Runtime.consoleAPICalled","params":{"args":[{"value":"', '"}]},"sessionId":"P"}')
  sayWithoutEnd(
    '{"method":"Fetch.requestPaused","params":{"requestId":"1","request":{"postData":"',
    '","method":"POST"},"frameId":"F"}}',
  )
  expect(paused).toHaveBeenCalledWith({
    requestId: '1',
    request: { postData: '', method: 'POST' },
    frameId: 'F',
  })

  const answers = [page.send('Runtime.evaluate', { expression: '1' }), page.send('Page.enable')]
  sayWithoutEnd('{"id":1,"result":{"result":{"value":"', '"}},"sessionId":"P"}')
  await expect(answers[0]).rejects.toThrow('Runtime.evaluate: The answer is too long.')
  say('{"id":2,"result":{},"sessionId":"P"}')
  await answers[1]
  say('{"method":"Page.loadEventFired","params":{"timestamp":1},"sessionId":"P"}')
  expect(loaded).toHaveBeenCalledOnce()
})

test('pictures, long forms and every kind of text come whole, wherever they are cut', async () => {
  const { page, browser, say } = connect()
  const received: unknown[] = []
  page.on('Page.screencastFrame', (event) => received.push(event))
  browser.on('Fetch.requestPaused', (event) => received.push(event))
  const picture = { data: 'A'.repeat(6 * MIB), sessionId: 1 }
  const form = { request: { postData: '\\"é\n'.repeat(MIB / 8) }, frameId: 'F' }
  say(JSON.stringify({ method: 'Page.screencastFrame', params: picture, sessionId: 'P' }))
  say(JSON.stringify({ method: 'Fetch.requestPaused', params: form }))
  expect(received.splice(0)).toEqual([picture, form])

  const words = { request: { '\\': '"', '"\\"': ['\\\\', '', 'é😀\0"', ',"'] }, frameId: '\\"\\' }
  for (let pieces = 1; pieces < 200; pieces++) {
    say(JSON.stringify({ method: 'Fetch.requestPaused', params: words }), pieces)
  }
  expect(received).toEqual(Array(199).fill(words))

  const shot = page.send('Page.captureScreenshot')
  say(JSON.stringify({ id: 1, result: picture }))
  expect(await shot).toEqual(picture)
})
