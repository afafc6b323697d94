import type { HarnessId } from '../../../shared/canvas/types.ts'
import type { ScreenRegion } from '../../terminal/index.ts'

export type ScreenState = 'idle' | 'working' | 'attention' | 'unknown'

/** How the screen of one agent tool is read. */
export interface ScreenRulePack {
  readonly harness: HarnessId
  readonly version: string
  /** Of two rules with the same priority the earlier one counts. */
  readonly rules: readonly ScreenRule[]
}

export interface ScreenRule {
  /** Unique within its pack. */
  readonly id: string
  readonly state: ScreenState
  /** The highest is tried first. */
  readonly priority: number
  readonly region: ScreenRegion
  /** How many lines of text `bottom_non_empty_lines` reaches up. */
  readonly regionN?: number
  /** The screen shows the state plainly: a flag counts only when it names the state of the rule. */
  readonly visibleIdle?: boolean
  readonly visibleWorking?: boolean
  readonly visibleAttention?: boolean
  /** Something covers the screen that says nothing about the agent: what was known before stays. */
  readonly skipStateUpdate?: boolean
  readonly matchers: ScreenMatcher
}

/** Holds when all its clauses hold; an absent or empty clause does. */
export interface ScreenMatcher {
  /** All of these texts, in any case. */
  readonly contains?: readonly string[]
  /** All of these patterns match somewhere in the region. */
  readonly regex?: readonly string[]
  /** Each of these patterns matches at least one line of the region. */
  readonly lineRegex?: readonly string[]
  readonly all?: readonly ScreenMatcher[]
  readonly any?: readonly ScreenMatcher[]
  readonly not?: readonly ScreenMatcher[]
}

export const RULES_VERSION = '2026.07.26.1'

/** One matcher for each text. */
export const texts = (...wanted: readonly string[]): readonly ScreenMatcher[] =>
  wanted.map((text) => ({ contains: [text] }))

/** One matcher for each line pattern. */
export const linePatterns = (...patterns: readonly string[]): readonly ScreenMatcher[] =>
  patterns.map((pattern) => ({ lineRegex: [pattern] }))
