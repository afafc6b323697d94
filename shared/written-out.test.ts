/*
 * Pairs each text with how it should read: signs out of place become their code, such as ‹U+202E›,
 * while line ends, emoji parts and letter joiners stay where they belong.
 */
import { expect, test } from 'vitest'
import { writtenOut } from './written-out.ts'

test.each([
  ['touch a #\u202e', 'touch a #‹U+202E›'],
  ['rm\u200b -rf \u2066x\u2069', 'rm‹U+200B› -rf ‹U+2066›x‹U+2069›'],
  ['a\u{e0041}b\rc\x1b[1m\ufffa', 'a‹U+E0041›b‹U+000D›c‹U+001B›[1m‹U+FFFA›'],
  ['two\r\nlines\tand a tab', 'two\r\nlines\tand a tab'],
  ['שלום ❤️ 👩‍💻 👩🏽‍💻 مرحبا', 'שלום ❤️ 👩‍💻 👩🏽‍💻 مرحبا'],
  ['می\u200cخواهم क्\u200dष 1\ufe0f\u20e3', 'می\u200cخواهم क्\u200dष 1\ufe0f\u20e3'],
  ['ls\u200dx rm\ufe0f 1\ufe0f', 'ls‹U+200D›x rm‹U+FE0F› 1‹U+FE0F›'],
])('%j is read as %j', (text, read) => {
  expect(writtenOut(text)).toBe(read)
})
