/*
 * Small rules for reading values of unknown shape, shared by the decoders and validators of the
 * release. Each require function returns the value with a narrower type or throws through must, so
 * callers can go on without testing again. The rules build on one another: member checks start
 * from requireRecord, and the text formats start from requiredString. In contrast, holds and
 * sameJsonText only answer true or false and leave the refusal to the caller.
 */
import { createHash } from 'node:crypto'
import { SHA256_PATTERN } from '../../shared/work/strict-decoder.ts'

/** These messages are read by whoever makes a release, so each names its field. */
export function must(holds: boolean, message: string): asserts holds {
  // Throwing is what makes the assertion in the signature true, so code after a call may rely on
  // the condition.
  if (!holds) throw new Error(message)
}

export type Fields = Readonly<Record<string, unknown>>

export function requireRecord(value: unknown, label: string): Fields {
  must(typeof value === 'object' && value !== null && !Array.isArray(value), `malformed ${label}`)
  return value as Fields
}

export function requireMembers<const Name extends string>(
  value: unknown,
  label: string,
  names: readonly Name[],
): Readonly<Record<Name, unknown>> {
  const fields = requireRecord(value, label)
  // The same number of keys, with every name present, leaves no room for another key. Of three
  // names, a fourth key fails on the count and a misspelled one on the lookup. The names must be
  // distinct for this to hold.
  const exact =
    Object.keys(fields).length === names.length && names.every((name) => Object.hasOwn(fields, name))
  must(exact, `unexpected fields in ${label}`)
  return fields as Readonly<Record<Name, unknown>>
}

export function requiredString(value: unknown, label: string, longest = 512): string {
  // The limit counts UTF-8 bytes, not characters: "é" takes two. The empty string never fits.
  const fits = typeof value === 'string' && value !== '' && Buffer.byteLength(value) <= longest
  must(fits && !/[\0\r\n]/.test(value), `invalid ${label}`)
  return value
}

function requireMatch(value: unknown, label: string, longest: number, pattern: RegExp): string {
  const text = requiredString(value, label, longest)
  must(pattern.test(text), `invalid ${label}`)
  return text
}

export const requireSha256 = (value: unknown, label: string): string =>
  requireMatch(value, label, 64, SHA256_PATTERN)

/**
 * 8 to 64 characters, of which the first is a lowercase letter or a digit.
 */
export const requireKeyId = (value: unknown): string =>
  requireMatch(value, 'release key id', 64, /^[a-z0-9][a-z0-9._-]{7,63}$/)

/**
 * Three numbers without leading zeros and nothing after them: 1.20.3 passes, while 1.02.3 and
 * 1.2.3-beta do not.
 */
export const requireSemver = (value: unknown, label: string): string =>
  requireMatch(value, label, 64, /^(?:0|[1-9]\d*)(?:\.(?:0|[1-9]\d*)){2}$/)

export function requireSourceRevision(value: unknown): string {
  const text = requiredString(value, 'source revision', 40)
  must(/^[0-9a-f]{40}$/.test(text), 'source revision must be a full lowercase Git SHA')
  return text
}

export function requireSafeFileName(value: unknown, label: string): string {
  const name = requiredString(value, label, 180)
  // The name must stay a single path component, so separators and the two directory names are
  // refused.
  must(name !== '.' && name !== '..' && !/[/\\\u0000-\u001f\u007f]/.test(name), `unsafe ${label}`)
  return name
}

/**
 * The lower bound is 1 unless the caller gives another, so zero is refused by default.
 */
export function requireInteger(
  value: unknown,
  label: string,
  min = 1,
  max = Number.MAX_SAFE_INTEGER,
): number {
  must(
    Number.isSafeInteger(value) && (value as number) >= min && (value as number) <= max,
    `invalid ${label}`,
  )
  return value as number
}

/** Only the one form that the instant itself is written in. */
export function requireIsoTimestamp(value: unknown, label: string): string {
  const text = requiredString(value, label, 64)
  const instant = new Date(text)
  // The validity test must come first, because toISOString throws its own error for an invalid
  // date. A time without milliseconds, or with an offset in place of Z, is refused, since
  // toISOString writes it differently.
  must(!Number.isNaN(instant.getTime()) && instant.toISOString() === text, `invalid ${label}`)
  return text
}

/** Also tells members in another order apart. */
export const sameJsonText = (left: unknown, right: unknown): boolean =>
  JSON.stringify(left) === JSON.stringify(right)

/** Whether the members that `expected` names have its values. Further members are nobody's concern. */
export const holds = (fields: object, expected: object): boolean =>
  Object.entries(expected).every(([name, value]) => (fields as Fields)[name] === value)

/**
 * A string is hashed as its UTF-8 bytes, and the result is lowercase hex.
 */
export const sha256Of = (bytes: string | Uint8Array): string =>
  createHash('sha256').update(bytes).digest('hex')
