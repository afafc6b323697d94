/*
 * Checks an untrusted rectangle for a web page surface and answers either a typed value or an
 * `invalid` failure. The checks go from shape to number type to limits, and each relies on the one
 * before.
 */
import type { BrowserBounds } from '../../shared/ipc/records/browser.ts'
import { exactRecord } from '../../shared/ipc/exact-record.ts'
import {
  BROWSER_MAX_ABS_COORDINATE,
  BROWSER_MAX_SURFACE_HEIGHT,
  BROWSER_MAX_SURFACE_PIXELS,
  BROWSER_MAX_SURFACE_WIDTH,
} from './limits.ts'
import type { BrowserFailure } from './types.ts'

/** Reads the place in the window where the page asks to see a web page. */
export function parseBrowserSurfaceBounds(
  input: unknown,
): { readonly ok: true; readonly value: BrowserBounds } | BrowserFailure {
  const refuse = (message: string): BrowserFailure => ({ ok: false, code: 'invalid', message })
  const bounds = exactRecord(input, 'x', 'y', 'width', 'height')
  if (!bounds) return refuse('browser bounds must contain exactly x, y, width, height')
  // `Number.isInteger` converts nothing, so a string such as "10", NaN and the infinities are
  // refused, and the arithmetic below sees real numbers.
  if (!hasWholeNumbers(bounds)) return refuse('browser bounds must be finite integers')
  const { x, y, width, height } = bounds
  // Negative places are allowed: x = -5 and y = 3 compare 5 with the limit, and a value equal to
  // the limit passes.
  if (Math.max(Math.abs(x), Math.abs(y)) > BROWSER_MAX_ABS_COORDINATE) {
    return refuse('browser bounds coordinates exceed the hard limit')
  }
  // The area has a limit of its own, so a surface within both side limits can still be refused.
  // Zero sizes are refused too.
  const fits =
    width > 0 &&
    height > 0 &&
    width <= BROWSER_MAX_SURFACE_WIDTH &&
    height <= BROWSER_MAX_SURFACE_HEIGHT &&
    width * height <= BROWSER_MAX_SURFACE_PIXELS
  return fits
    ? { ok: true, value: { x, y, width, height } }
    : refuse('browser bounds dimensions exceed the hard limit')
}

const hasWholeNumbers = (bounds: Readonly<Record<keyof BrowserBounds, unknown>>): bounds is BrowserBounds =>
  Object.values(bounds).every(Number.isInteger)
