import headless from '@xterm/headless'
import type { ILink, Terminal } from '@xterm/xterm'
import { expect, test } from 'vitest'
import { findLinks, linkProvider } from './terminal-links.ts'

test.each([
  ['see http://localhost:5173/, then go on.', ['http://localhost:5173/']],
  ['(https://a.test/x)', ['https://a.test/x']],
  ['https://a.test/run(1).', ['https://a.test/run(1)']],
  ['"https://a.test/?q=1&b=2#top" and <http://b.test>', ['https://a.test/?q=1&b=2#top', 'http://b.test']],
  ['file:///etc/passwd javascript:alert(1)', []],
])('%s', (text, urls) => {
  const links = findLinks(text)
  expect(links.map(({ url }) => url)).toEqual(urls)
  for (const { url, start } of links) expect(text.startsWith(url, start)).toBe(true)
})

test('an address that runs on over several rows is one link, also in a line without end', async () => {
  const size = { cols: 40, rows: 10, scrollback: 10_000 }
  const widget = new headless.Terminal({ ...size, allowProposedApi: true })
  const address = `https://a.test/${'x'.repeat(50)}`
  // The 300,000 characters in front fill 7500 rows of 40, so the address starts in column 1. Its
  // 65 characters take one full row and 25 cells of the next.
  const line = `${'code; '.repeat(50_000)}${address}${' code;'.repeat(300)}`
  await new Promise<void>((resolve) => widget.write(line, resolve))
  let looks = 0
  const getLine = (y: number) => {
    looks++
    return widget.buffer.active.getLine(y)
  }
  let links: ILink[] | undefined
  const provider = linkProvider({ buffer: { active: { getLine } } } as unknown as Terminal)
  provider.provideLinks(300_000 / 40 + 1, (found) => (links = found))
  expect(links).toMatchObject([{ text: address, range: { start: { x: 1 }, end: { x: 25 } } }])
  // At most 40 looks back and 81 forward, out of more than 7500 rows.
  expect(looks).toBeLessThan(200)
})
