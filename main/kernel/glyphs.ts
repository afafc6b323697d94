/*
 * Judges watches on the glyphs of an outside project and gives a status with a detail to show.
 * Both evaluators first narrow the index to the scope of the watch, and answer `unknown` when the
 * project has no entry. One counts finished glyphs and keeps nothing; the other compares with the
 * states that its caller keeps in `seen` between calls.
 */
import type { DevevWatch } from '../../shared/canvas/types.ts'
import type { WatcherEvaluation } from '../../shared/ipc/records/factory.ts'

/** A piece of work in an outside project, grouped there by orbits. */
export interface Glyph {
  readonly glyphId: string
  readonly orbit: string
  readonly state: string
}

/** The glyphs of the projects that answered, by project. */
export type GlyphIndex = ReadonlyMap<string, readonly Glyph[]>

const DEFAULT_ENTERED_STATE = 'committed'

const unknown = (detail: string): WatcherEvaluation => ({ status: 'unknown', detail })
const scopeProblem = ({ project }: DevevWatch) =>
  unknown(project ? 'glyph data unavailable' : 'no project bound')

/**
 * Gives undefined when the index has no entry for the project, and an empty list when it has one
 * but nothing fits. No orbit and no ids mean no limit.
 */
function scopeGlyphs({ project, orbit, glyphIds = [] }: DevevWatch, index: GlyphIndex) {
  return index
    .get(project ?? '')
    ?.filter(
      (glyph) =>
        (!orbit || glyph.orbit === orbit) && (glyphIds.length === 0 || glyphIds.includes(glyph.glyphId)),
    )
}

/** Abandoned work is never done. */
export function evaluateGlyphsDone(watch: DevevWatch, index: GlyphIndex): WatcherEvaluation {
  const glyphs = scopeGlyphs(watch, index)
  if (!glyphs) return scopeProblem(watch)
  // Without this, 0 of 0 would count as satisfied.
  if (glyphs.length === 0) return unknown('no glyphs in scope')
  const count = (state: string) => glyphs.filter((glyph) => glyph.state === state).length
  const [done, abandoned] = [count('done'), count('abandoned')]
  return {
    status: done === glyphs.length ? 'satisfied' : 'pending',
    detail: `${done}/${glyphs.length} done${abandoned > 0 ? ` (${abandoned} abandoned)` : ''}`,
  }
}

/** `seen` remembers in which state each glyph was: one that is seen for the first time has entered nothing. */
export function evaluateGlyphsEnteredState(
  watch: DevevWatch,
  index: GlyphIndex,
  seen: Map<string, string>,
): WatcherEvaluation & { readonly entered: readonly string[] } {
  const glyphs = scopeGlyphs(watch, index)
  if (!glyphs) return { ...scopeProblem(watch), entered: [] }
  const target = watch.state ?? DEFAULT_ENTERED_STATE
  const entered = glyphs
    .filter(({ glyphId, orbit, state }) => {
      // The same id may occur in two orbits, so both make the key.
      const key = `${orbit}::${glyphId}`
      const before = seen.get(key)
      // Written for every glyph in scope, also for one that has not entered, or the next look
      // would compare with an old state.
      seen.set(key, state)
      return before !== undefined && before !== target && state === target
    })
    .map(({ glyphId }) => glyphId)
  return {
    status: entered.length > 0 ? 'satisfied' : 'pending',
    detail: `watching · ${target}${entered.length > 0 ? ` (entered: ${entered.join(', ')})` : ''}`,
    entered,
  }
}
