import { expect, it } from 'vitest'
import { artifact, installationId, sinkRef, task } from './decoders.ts'
import { decode, oneOf } from './strict-decoder.ts'
import type { Decoder } from './strict-decoder.ts'

const seat = `seat_${'a'.repeat(64)}`
const base = { id: 't', history: [] }

it.each<[what: string, decoder: (value: unknown) => unknown, value: unknown, refusal: string | undefined]>([
  [
    'a retired claimant, before the claimant rules',
    task,
    { ...base, state: 'working', metadata: { claimedBy: null } },
    'metadata.claimedBy is retired; use Task.claimedBy',
  ],
  [
    'a claimed new task',
    task,
    { ...base, state: 'submitted', claimedBy: seat },
    'submitted tasks must be unclaimed',
  ],
  ['unclaimed work', task, { ...base, state: 'working' }, 'working tasks require claimedBy'],
  ['a settled task without claimant', task, { ...base, state: 'completed' }, undefined],
  [
    'a short seat id',
    task,
    { ...base, state: 'working', claimedBy: seat.slice(0, -1) },
    'claimedBy: expected',
  ],
  [
    'an upper-case seat id',
    task,
    { ...base, state: 'working', claimedBy: seat.replace('a', 'A') },
    'claimedBy: expected',
  ],
  [
    'an empty canvas name',
    sinkRef,
    { canvasName: '', nodeId: 'n' },
    'canvasName: must have 1 to 256 characters, has 0',
  ],
  ['a long canvas name', sinkRef, { canvasName: 'x'.repeat(257), nodeId: 'n' }, 'canvasName: must have'],
  ['a long installation id', installationId, 'x'.repeat(129), 'expected an installation id'],
  ['an installation id with a colon', installationId, 'a:b', undefined],
  [
    'bytes that are no Base64',
    artifact,
    { artifactId: 'a', parts: [{ kind: 'raw', bytesBase64: '?' }] },
    undefined,
  ],
])('%s', (_, decoder, value, refusal) => {
  const result = decode(decoder, value)
  if (refusal === undefined) expect(result).toEqual({ ok: true, value })
  else expect(result).toEqual({ ok: false, message: expect.stringContaining(refusal) })
})

// @ts-expect-error The type check is the test: a decoder that lacks a word of its type does not compile.
oneOf('red') satisfies Decoder<'red' | 'green'>
