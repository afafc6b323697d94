/*
 * Pins down how typed addresses, titles, quoted names and searches come out, with small documents
 * built from the shared fixtures.
 */
import { expect, test } from 'vitest'
import { canvas, note, queue, region } from '../../../shared/canvas/fixtures.ts'
import { completeAddress, firstFound, listed, titlesToPick } from './node-text.ts'

// A colon before a digit is a port, not a scheme. An @ or a space leaves the text alone, as does a
// single word without a dot, except localhost.
test.each([
  ['shop.example.com/cart?day=1', 'https://shop.example.com/cart?day=1'],
  ['shop.example.com:8443', 'https://shop.example.com:8443'],
  ['bücher.example', 'https://bücher.example'],
  ['localhost:3000/app', 'http://localhost:3000/app'],
  ['192.168.1.7', 'http://192.168.1.7'],
  ['http://shop.example.com', 'http://shop.example.com'],
  ['mailto:ada@example.com', 'mailto:ada@example.com'],
  ['ada@example.com', 'ada@example.com'],
  ['the orders of today', 'the orders of today'],
  ['orders', 'orders'],
])('the address "%s" is stored as "%s"', (typed, stored) => expect(completeAddress(typed)).toBe(stored))

test('cards of one name are picked by the region around them', () => {
  // The far apart x values put b inside Shop and c inside no region, so c keeps its bare title.
  const shown = [queue('a'), queue('b', [], { x: 2000 }), queue('c', [], { x: 5000 }), note('plan')]
  const yard = region('r', { label: 'Yard' })
  const inner = region('s', { label: 'Shop', x: 1990 })
  const titles = titlesToPick(shown, canvas([yard, inner, ...shown]))
  expect(titles).toEqual(['tasks · Yard', 'tasks · Shop', 'tasks', 'plan'])

  const alike = [region('t', { label: 'Yard', x: 5000 }), region('u', { label: '', x: -5000 }), yard]
  expect(titlesToPick(alike, canvas(alike))).toEqual(['Yard', 'unnamed region', 'Yard'])
})

// The 60 emojis exceed the limit of 50 signs, so the first 28 and last 20 remain, none cut in
// half.
test('a question names what it is about as it is', () => {
  expect(listed(['cod\u202eexe', '🧨'.repeat(60)], 2)).toBe(
    `“cod‹U+202E›exe”, “${'🧨'.repeat(28)}…${'🧨'.repeat(20)}”`,
  )
})

test('a search leads to a card of that name before one that only holds the words', () => {
  const doc = canvas([
    note('todo', undefined, { text: 'Today\nanswer the mail' }),
    note('mail', undefined, { text: 'Look at the mail' }),
  ])
  // The last query is empty once trimmed, so it finds nothing rather than the first card.
  const found = ['mail', ' The MAIL ', 'answer', 'nobody', ' '].map((query) => firstFound(doc, query, '')?.id)
  expect(found).toEqual(['mail', 'mail', 'todo', undefined, undefined])
})
