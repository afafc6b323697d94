/*
 * Decides whether the nested conditions of a screen rule hold for one region, given both as a
 * whole text and as lines; evaluate.ts also compiles its field patterns here and shares the cache.
 */
import type { ScreenMatcher } from './screen-rule.ts'

export const MAX_GATE_DEPTH = 8

const compiled = new Map<string, RegExp>()

/** A leading `(?i)` ignores case, a leading `(?m)` lets `^` and `$` match at every line. */
export function compileRegex(pattern: string): RegExp | undefined {
  const known = compiled.get(pattern)
  if (known) return known
  const flag = /^\(\?([im])\)/.exec(pattern)
  try {
    const regex = new RegExp(pattern.slice(flag?.[0].length ?? 0), `u${flag?.[1] ?? ''}`)
    // One object can serve every caller, since without the `g` flag `test` remembers no position.
    compiled.set(pattern, regex)
    return regex
  } catch {
    return undefined
  }
}

export function matcherMatches(
  matcher: ScreenMatcher,
  text: string,
  lines: readonly string[],
  depth = 0,
): boolean {
  // Too deep counts as no match, so under a `not` it turns into a match.
  if (depth > MAX_GATE_DEPTH) return false
  const { contains = [], regex = [], lineRegex = [], all = [], any = [], not = [] } = matcher
  const matches = (child: ScreenMatcher) => matcherMatches(child, text, lines, depth + 1)
  return (
    containsAll(text, contains) &&
    regex.every((pattern) => compileRegex(pattern)?.test(text)) &&
    lineRegex.every((pattern) => {
      const compiledPattern = compileRegex(pattern)
      // A pattern that does not compile gives undefined here and fails the matcher.
      return compiledPattern && lines.some((line) => compiledPattern.test(line))
    }) &&
    all.every(matches) &&
    (any.length === 0 || any.some(matches)) &&
    !not.some(matches)
  )
}

function containsAll(text: string, wanted: readonly string[]): boolean {
  if (wanted.length === 0) return true
  const lowerCase = text.toLowerCase()
  return wanted.every((one) => lowerCase.includes(one.toLowerCase()))
}
