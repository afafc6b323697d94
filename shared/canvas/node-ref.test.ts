/*
 * Checks the text form of a reference from both sides: good values must format and parse back to
 * themselves, bad values must throw with a code, and bad texts must come back as a refusal.
 * Several refused texts break more than one rule, so their expected codes also pin the order of
 * the parser's checks.
 */
import { describe, expect, it } from 'vitest'
import { formatNodeRef, parseNodeRef } from './node-ref.ts'

const ref = (nodeId: string, canvasName = 'factory') => ({ canvasName, nodeId })

// The last row sits on both upper limits at once, 64 characters of name and 512 bytes of id.
// U+0085 passes because only the ASCII control characters are refused.
it.each([
  [ref('a b/c'), 'orlend://canvas/factory?node=a%20b%2Fc'],
  [ref("!'()*-._~"), 'orlend://canvas/factory?node=%21%27%28%29%2A-._~'],
  [ref('é\u0085', 'a_b'), 'orlend://canvas/a_b?node=%C3%A9%C2%85'],
  [ref('x'.repeat(512), 'c'.repeat(64)), `orlend://canvas/${'c'.repeat(64)}?node=${'x'.repeat(512)}`],
])('%j and %s are the same', (value, uri) => {
  expect(formatNodeRef(value)).toBe(uri)
  expect(parseNodeRef(uri)).toEqual({ ok: true, value })
})

// The id limit counts bytes: "é" takes two in UTF-8, so 257 of them make 514 and exceed 512.
it.each([
  [ref('n', 'Factory'), 'canvas_name'],
  [ref('n', 'c'.repeat(65)), 'canvas_name'],
  [ref(''), 'node_id'],
  [ref('a\x7f'), 'node_id'],
  [ref('é'.repeat(257)), 'node_id'],
  [ref('\ud800'), 'encoding'],
])('has no text for %j', (value, code) => {
  expect(() => formatNodeRef(value)).toThrow(expect.objectContaining({ name: 'NodeRefFormatError', code }))
})

describe('refuses', () => {
  // The second text is 6 + 4091 = 4097 bytes long, one over the limit, and is refused for that
  // before its scheme is looked at. The bytes ED A0 80 would spell a surrogate, which
  // decodeURIComponent rejects.
  it.each([
    ['', 'shape', 'empty, oversized'],
    [`ORLEND${'x'.repeat(4091)}`, 'shape', 'empty, oversized'],
    ['ORLEND://canvas/x?node=y', 'scheme', 'lowercase orlend'],
    ['orlend:/canvas/x?node=y#z', 'scheme', 'lowercase orlend'],
    ['orlend://Canvas/x?node=y', 'authority', 'exactly canvas'],
    ['orlend://canvas', 'authority', 'exactly canvas'],
    ['orlend://canvas/x?node=y#z', 'shape', 'fragments'],
    ['orlend://canvas/x?node=a?b', 'shape', 'exactly one node query'],
    ['orlend://canvas/x?node=y&z=1', 'shape', '/<canvas-name>?node=<node-id>'],
    ['orlend://canvas/x/y?node=z', 'shape', '/<canvas-name>?node=<node-id>'],
    ['orlend://canvas/x?id=y', 'shape', '/<canvas-name>?node=<node-id>'],
    ['orlend://canvas/X?node=', 'node_id', 'must not be empty'],
    ['orlend://canvas/X?node=y', 'canvas_name', 'lowercase letters, numbers, and hyphens'],
    ['orlend://canvas/x?node=%zz', 'encoding', 'malformed percent encoding'],
    ['orlend://canvas/x?node=%ED%A0%80', 'encoding', 'malformed percent encoding'],
    ['orlend://canvas/x?node=%00', 'node_id', 'forbidden character'],
    [`orlend://canvas/x?node=${'x'.repeat(513)}`, 'node_id', 'oversized'],
    ['orlend://canvas/x?node=%2f', 'canonical', 'not in canonical form'],
    ['orlend://canvas/x?node=%41', 'canonical', 'not in canonical form'],
  ])('%s as %s', (input, code, message) => {
    expect(parseNodeRef(input)).toMatchObject({
      ok: false,
      error: { code, message: expect.stringContaining(message) },
    })
  })

  it('another form of a good reference, and gives the right one', () => {
    // A plus is not read as a space: the id is "a+b", and its accepted form escapes the plus.
    expect(parseNodeRef('orlend://canvas/factory?node=a+b')).toMatchObject({
      error: { code: 'canonical', canonical: 'orlend://canvas/factory?node=a%2Bb' },
    })
  })
})
