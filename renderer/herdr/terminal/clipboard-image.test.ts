import { randomBytes } from 'node:crypto'
import { expect, test } from 'vitest'
import { base64ToUtf8, utf8ToBase64 } from './base64.ts'
import { extractHerdrClipboardImage } from './clipboard-image.ts'

const LIMIT = 16 * 1024 * 1024

const file = (type: string, name: string, content: string | Uint8Array<ArrayBuffer> = name) =>
  new File([content], name, { type })

/** What a paste brings: pictures as items, and everything as files. */
function transfer(items: readonly File[], files: readonly File[] = []) {
  // Only the three members that the extraction reads are there, hence the cast below.
  const list = items.map((item) => ({ kind: 'file', type: item.type, getAsFile: () => item }))
  return { items: list, files } as unknown as DataTransfer
}

/**
 * Holds for files made without content of their own, since those contain their name.
 */
const taken = (name: string, extension: string) => ({
  extension,
  dataBase64: btoa(name),
  byteLength: name.length,
})

const tiff = file('image/tiff', 'scan.tiff')
const png = file('image/png', 'image.png')

test.each<[string, DataTransfer | null, unknown]>([
  ['a pasted picture', transfer([png]), taken('image.png', 'png')],
  ['the first of those that a pane can take', transfer([tiff, png]), taken('image.png', 'png')],
  ['a type with a parameter', transfer([file('image/jpeg; q=1', 'a')]), taken('a', 'jpg')],
  ['a dropped file without a type', transfer([], [file('', 'photo.JPEG')]), taken('photo.JPEG', 'jpg')],
  ['no text file', transfer([], [file('text/plain', 'notes.txt')]), undefined],
  ['nothing of nothing', null, undefined],
  [
    'no type that it does not know',
    transfer([tiff]),
    { error: 'clipboard image type not allowed: image/tiff' },
  ],
  ['no empty picture', transfer([file('image/png', 'a.png', '')]), { error: 'empty image' }],
])('takes %s', async (_, data, expected) => expect(await extractHerdrClipboardImage(data)).toEqual(expected))

test('takes pictures up to the limit, whole', async () => {
  // Random bytes in this number cross the encoder's slices: twelve of 8192 and a rest of 1697. The
  // length is not a multiple of 3 either, so padding within the text would show as a difference.
  const bytes = randomBytes(100_001)
  // Only the declared size is replaced; arrayBuffer still gives the real bytes. That tests the
  // limit without making 16 MiB, and is why byteLength below is the real length.
  const ofSize = (size: number) =>
    transfer([Object.defineProperty(file('image/png', 'a', bytes), 'size', { value: size })])
  expect(await extractHerdrClipboardImage(ofSize(LIMIT))).toEqual({
    extension: 'png',
    dataBase64: bytes.toString('base64'),
    byteLength: bytes.length,
  })
  expect(await extractHerdrClipboardImage(ofSize(LIMIT + 1))).toEqual({
    error: 'image too large (16777217 bytes; max 16777216)',
  })
})

test('text keeps its characters on the way, and a broken message is empty', () => {
  // Most of these characters lie beyond Latin-1, which btoa alone would refuse.
  const text = '● 漢字 🚀 \x1b[0m\ufeff'
  expect(utf8ToBase64(text)).toBe(Buffer.from(text).toString('base64'))
  expect(base64ToUtf8(utf8ToBase64(text))).toBe(text)
  // The exclamation mark is outside the alphabet, so decoding throws and the catch answers with no
  // bytes.
  expect(base64ToUtf8('no base64!')).toBe('')
})
