import { expect, test } from 'vitest'
import { keyEventToPty } from './pane-keys.ts'

const press = (keys: string, isComposing = false) => {
  const held = keys.split(' ')
  const key = held.pop()!
  const has = (name: string) => held.includes(name)
  return keyEventToPty({
    key: key === 'Space' ? ' ' : key,
    ctrlKey: has('Ctrl'),
    metaKey: has('Cmd'),
    altKey: has('Alt'),
    isComposing,
  })
}

test('keys become what a terminal expects', () => {
  const sent = {
    a: 'a',
    'Shift A': 'A',
    é: 'é',
    Space: ' ',
    Enter: '\r',
    'Ctrl Enter': '\r',
    Backspace: '\x7f',
    Tab: '\t',
    'Shift Tab': '\t',
    ArrowUp: '\x1b[A',
    ArrowDown: '\x1b[B',
    ArrowRight: '\x1b[C',
    'Ctrl ArrowLeft': '\x1b[D',
    Home: '\x1b[H',
    End: '\x1b[F',
    PageUp: '\x1b[5~',
    PageDown: '\x1b[6~',
    Delete: '\x1b[3~',
    Escape: '\x1b',
    'Ctrl @': '\0',
    'Ctrl a': '\x01',
    'Ctrl c': '\x03',
    'Ctrl C': '\x03',
    'Ctrl z': '\x1a',
    'Ctrl [': '\x1b',
    'Ctrl \\': '\x1c',
    'Ctrl ]': '\x1d',
    'Ctrl ^': '\x1e',
    'Ctrl _': '\x1f',
  }
  expect(Object.fromEntries(Object.keys(sent).map((keys) => [keys, press(keys)]))).toEqual(sent)
})

test('other keys are not for the pane', () => {
  const others = ['Alt a', 'Cmd a', 'Cmd Enter', 'Alt Escape', 'Ctrl 1', 'Ctrl Space', 'Ctrl ?', 'Ctrl `']
  const named = ['F1', 'Insert', 'Dead', 'Process', 'Shift', '😀']
  expect([...others, ...named].filter((keys) => press(keys) !== undefined)).toEqual([])
  expect(press('a', true)).toBeUndefined()
  expect(press('Enter', true)).toBeUndefined()
})
