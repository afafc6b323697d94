import { expect, test } from 'vitest'
import { findLinks } from './terminal-links.ts'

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
