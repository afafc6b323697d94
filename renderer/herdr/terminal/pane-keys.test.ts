/*
 * Writes key presses as short texts such as “Ctrl a”, turns each into the fields of a keyboard
 * event and checks what `keyEventToPty` answers. The tests cover keys that are sent, keys that
 * must give undefined, and the Option key of a Mac. Mac is off unless a test sets it, so the
 * results do not depend on the machine that runs them.
 */
import { expect, test } from 'vitest'
import { keyEventToPty } from './pane-keys.ts'

const press = (keys: string, { isComposing = false, mac = false } = {}) => {
  const held = keys.split(' ')
  // `pop` takes the last word, which leaves just the held keys in the list. “Shift” alone is thus
  // the key itself, with `shiftKey` false.
  const key = held.pop()!
  const has = (name: string) => held.includes(name)
  const pressed = {
    key: key === 'Space' ? ' ' : key,
    ctrlKey: has('Ctrl'),
    metaKey: has('Cmd'),
    altKey: has('Alt'),
    shiftKey: has('Shift'),
    isComposing,
  }
  return keyEventToPty(pressed, mac)
}

test('keys become what a terminal expects', () => {
  // “Alt Ctrl a” goes through both steps: A is 65, less 64 gives \x01, and Alt puts an escape
  // before it. “Alt Delete” keeps its code 3 and becomes 3;3~, while an arrow without a code gets
  // 1.
  const sent = {
    a: 'a',
    'Shift A': 'A',
    é: 'é',
    Space: ' ',
    Enter: '\r',
    'Ctrl Enter': '\r',
    Backspace: '\x7f',
    Tab: '\t',
    'Shift Tab': '\x1b[Z',
    'Alt b': '\x1bb',
    'Alt Enter': '\x1b\r',
    'Alt Ctrl a': '\x1b\x01',
    'Alt ArrowLeft': '\x1b[1;3D',
    'Alt Delete': '\x1b[3;3~',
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
  // The control characters belong to the codes 64 to 95, so “?” (63) and “`” (96) lie just outside
  // on either side.
  const others = ['Cmd a', 'Cmd Enter', 'Alt Cmd a', 'Ctrl 1', 'Ctrl Space', 'Ctrl ?', 'Ctrl `']
  // The emoji is two UTF-16 units long, so it is looked up as a named key and not found.
  const named = ['F1', 'Insert', 'Dead', 'Process', 'Shift', '😀']
  expect([...others, ...named].filter((keys) => press(keys) !== undefined)).toEqual([])
  expect(press('a', { isComposing: true })).toBeUndefined()
  expect(press('Enter', { isComposing: true })).toBeUndefined()
})

test('Option writes characters on a Mac, and is Alt with all other keys', () => {
  const characters = ['@', '[', ']', '{', '}', '|', '\\']
  expect(characters.map((key) => press(`Alt ${key}`, { mac: true }))).toEqual(characters)
  // Option counts as text for keys of one character; “Enter” and “ArrowLeft” are longer and keep
  // their escape.
  const others = ['Alt Dead', 'Alt Cmd @', 'Alt Enter', 'Alt ArrowLeft']
  const sent = [undefined, undefined, '\x1b\r', '\x1b[1;3D']
  expect(others.map((keys) => press(keys, { mac: true }))).toEqual(sent)
})
