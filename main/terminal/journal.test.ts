/*
 * Feeds a Journal with output cut inside escape sequences, and checks what entries() joins and
 * leaves out.
 */
import { expect, it } from 'vitest'
import { Journal } from './journal.ts'

it('leaves out what the program asked its terminal, however it arrived', () => {
  const journal = new Journal()
  const output = (seq: number, data: string) => journal.push({ seq, type: 'output', data })
  // The cut colour sequence \x1b[31m must survive, while the cursor question before it goes.
  output(1, 'a\x1b[6nb\x1b[3')
  output(2, '1mc\x1b]11;?')
  output(3, '\x07d\x1b')
  output(4, '[c')
  journal.push({ seq: 5, type: 'resize', cols: 80, rows: 24 })
  output(6, 'e')
  expect(journal.entries()).toEqual([
    { seq: 4, type: 'output', data: 'ab\x1b[31mcd' },
    { seq: 5, type: 'resize', cols: 80, rows: 24 },
    { seq: 6, type: 'output', data: 'e' },
  ])
})
