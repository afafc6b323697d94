/*
 * Checks the helpers that the work items share: which name a task shows, when its claimant counts
 * as gone, which parts are pictures, and how addresses are told apart and written. The small
 * builders at the top make tasks and messages with just the fields these helpers need.
 */
import { expect, test } from 'vitest'
import type { Message, Part, Task, TaskState } from '../../../shared/work/types.ts'
import { currentTitle, taskTitle } from './item-text.ts'
import { isTaskClaimantRetired } from './lanes.ts'
import { imageSrc, isImagePart, isWebAddress, plainAddress } from './parts.ts'

const text = (...texts: string[]): Part[] => texts.map((text) => ({ kind: 'text', text }))
const said = (parts: readonly Part[]): Message => ({ messageId: 'm', role: 'agent', parts })
const task = (metadata: Task['metadata'], ...history: Message[]): Task => ({
  id: 't1',
  state: 'submitted',
  history,
  metadata,
})

test('a task shows its newest name', () => {
  // Each task gives a pair of original and current title. A title that is no string is passed over
  // for the message, where a first part that begins with a blank line gives way to the next; of a
  // text with several lines the first counts.
  const titles = [
    task(undefined),
    task({ title: ' Port totals ' }),
    task({ title: 7 }, said(text('  \nmore', 'Second part'))),
    task({ title: 'Port totals' }, said(text('Port the totals\r\nof carts'))),
  ].map((one) => [taskTitle(one), currentTitle(one)])
  expect(titles).toEqual([
    ['t1', 't1'],
    ['Port totals', 'Port totals'],
    ['Second part', 'Second part'],
    ['Port totals', 'Port the totals'],
  ])
})

test('a task is stalled only while somebody who is gone holds it', () => {
  // The one active seat is 'here'. A task without a seat is not stalled, and neither is a failed
  // one, as it has ended.
  const stalls = (state: TaskState, seat?: string) => isTaskClaimantRetired(state, seat, new Set(['here']))
  expect([stalls('submitted'), stalls('working', 'here'), stalls('failed', 'gone')]).toEqual([
    false,
    false,
    false,
  ])
  expect([stalls('working', 'gone'), stalls('auth-required', 'gone')]).toEqual([true, true])
})

test('pictures are told by their type or the end of their address', () => {
  const url = (address: string, mediaType?: string): Part => ({ kind: 'url', url: address, mediaType })
  const pictures = [url('https://a.test/b.PNG?size=2'), url('https://a.test/b', 'image/webp')]
  // The ending counts only at the end of the path or before a query, not before a fragment; bytes
  // without a media type and plain text are no pictures either.
  const others = [
    url('https://a.test/b.png#part'),
    url('https://a.test/b.pngx'),
    url('https://a.test/b.png/list'),
    { kind: 'raw', bytesBase64: 'AAEC' } as const,
    ...text('b.png'),
  ]
  expect(pictures.map(isImagePart)).toEqual([true, true])
  expect(others.map(imageSrc)).toEqual(others.map(() => undefined))
  const bytes: Part = { kind: 'raw', bytesBase64: 'AAEC', mediaType: 'image/png' }
  expect(imageSrc(bytes)).toBe('data:image/png;base64,AAEC')
})

test('only addresses of the web become links', () => {
  // The scheme may be in capitals, but a leading space or a missing host rules an address out.
  const addresses = [
    'https://a.test',
    'HTTP://a.test/b',
    'javascript:alert(1)',
    'file:///etc',
    ' https://a.test',
    'https://',
  ]
  expect(addresses.map(isWebAddress)).toEqual([true, true, false, false, false, false])
  // U+202E reverses the direction of the text after it, and U+0430 is a Cyrillic letter that looks
  // like a Latin a. Either makes a web address appear in its encoded form, ü included, while an
  // address with ü alone stays readable.
  const plain = [
    'https://a.test/\u202emoc.b',
    'https://\u0430pple.com/ü',
    'https://a.test/ü',
    'file:///a\u202eb',
  ]
  expect(plain.map(plainAddress)).toEqual([
    'https://a.test/%E2%80%AEmoc.b',
    'https://xn--pple-43d.com/%C3%BC',
    'https://a.test/ü',
    'file:///a‹U+202E›b',
  ])
})
