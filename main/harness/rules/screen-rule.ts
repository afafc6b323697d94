import type { HarnessId } from '../../../shared/canvas/types.ts'
import type {
  ASKS_ABOUT_HOME,
  AWAITS_COMMAND,
  FAILED_FOR_GOOD,
  FLAGGED,
  NO_MODEL,
  NO_PLAN,
  SERVICE_FAILED,
  SIGNED_OUT,
} from '../../../shared/harness/seat-reasons.ts'
import type { ScreenRegion } from '../../terminal/index.ts'

export type ScreenState = 'idle' | 'working' | 'attention' | 'unknown'

/** How the screen of one agent tool is read. */
export interface ScreenRulePack {
  readonly harness: HarnessId
  readonly version: string
  /** The cursor's line while the tool waits for a prompt. No other screen says that it does. */
  readonly field: {
    readonly empty: string
    /** With text in it that was not sent. */
    readonly filled: string
    /** Where that text goes on below. */
    readonly further: string
    /** What is typed may not show there. */
    readonly isGuess?: true
  }
  /** Of two rules with the same priority the earlier one counts. */
  readonly rules: readonly ScreenRule[]
}

export type ScreenRule = ScreenSign & (StateRule | IdleRule | AttentionRule)

interface StateRule {
  readonly state: 'working' | 'unknown'
  readonly means?: undefined
}

interface IdleRule {
  readonly state: 'idle'
  /** Whether the agent has done what it was told; if not, whether it is told again. */
  readonly means: 'done' | typeof SERVICE_FAILED | typeof AWAITS_COMMAND
}

interface AttentionRule {
  readonly state: 'attention'
  /** What the operator is told, where the tool does not just ask him something. */
  readonly means?:
    | typeof SIGNED_OUT
    | typeof FAILED_FOR_GOOD
    | typeof NO_PLAN
    | typeof NO_MODEL
    | typeof FLAGGED
    | typeof ASKS_ABOUT_HOME
}

interface ScreenSign {
  /** Unique within its pack, and only a name. */
  readonly id: string
  /** What the tool shows there: the lines, or the title or progress report, for which the rule was made. */
  readonly seen: readonly string[]
  /** The highest is tried first. */
  readonly priority: number
  readonly region: ScreenRegion
  /** How many lines of text `bottom_non_empty_lines` reaches up. */
  readonly regionN?: number
  /** The tool draws it in place of its input field. Beside that field it is only something that an agent wrote. */
  readonly inPlaceOfField?: boolean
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

export const RULES_VERSION = '2027.01.01.1'

/** One matcher for each text. */
export const texts = (...wanted: readonly string[]): readonly ScreenMatcher[] =>
  wanted.map((text) => ({ contains: [text] }))
