/** The failure of every canvas operation. Its message is a fixed text that callers may match. */
export class CanvasError extends Error {
  readonly _tag = 'CanvasError'
  override readonly name = 'CanvasError'
}

export const CANVAS_NAME_MAX_LENGTH = 64
export const CANONICAL_CANVAS_NAME_PATTERN = /^[a-z0-9][a-z0-9_-]{0,63}$/
/** What people and peers may write: upper case as well. */
export const CANVAS_NAME_INPUT_PATTERN = /^[A-Za-z0-9][A-Za-z0-9_-]{0,63}$/

/** The canvas that is made when there is none at all. */
export const SEED_CANVAS_NAME = 'factory'

export const isCanonicalCanvasName = (text: string): boolean => CANONICAL_CANVAS_NAME_PATTERN.test(text)

/** The canonical name, or throws a `CanvasError`. */
export function canvasNameFrom(raw: string): string {
  const name = raw.trim()
  if (!CANVAS_NAME_INPUT_PATTERN.test(name)) {
    throw new CanvasError(
      `invalid canvas name "${raw}": use at most 64 ASCII letters, numbers, hyphens, and underscores`,
    )
  }
  return name.toLowerCase()
}
