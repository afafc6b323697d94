import type { HarnessId } from '../../../shared/canvas/types.ts'
import { HARNESS_IDS, isHarnessId } from '../../../shared/harness/templates.ts'
import { regionLines, regionText } from '../../terminal/index.ts'
import type { ScreenSnapshot } from '../../terminal/index.ts'
import { claudeRules } from './claude.ts'
import { codexRules } from './codex.ts'
import { grokRules } from './grok.ts'
import { hermesRules } from './hermes.ts'
import { compileRegex, matcherMatches } from './matcher.ts'
import type { ScreenRule, ScreenRulePack, ScreenState } from './screen-rule.ts'

/** What one look at the screen of a seat says about its agent. */
export interface SeatEvaluation {
  /** `unknown`: it says nothing. */
  readonly state: ScreenState
  readonly reason: string
  /** What stands in the field for the next prompt, mostly nothing. Only while the agent may wait there. */
  readonly field?: string
}

const UNREAD_SCREEN = 'unread_screen'
export const UNKNOWN_HARNESS_REASON = 'unknown_harness'

export const PACKS: { readonly [Id in HarnessId]: ScreenRulePack } = {
  claude: claudeRules,
  codex: codexRules,
  grok: grokRules,
  hermes: hermesRules,
}

/** Rules that find a question to the operator come first, then those of the highest priority. */
const inOrder = (rules: readonly ScreenRule[]) =>
  rules.toSorted(
    (a, b) => Number(b.state === 'attention') - Number(a.state === 'attention') || b.priority - a.priority,
  )
const ORDERED = Object.fromEntries(HARNESS_IDS.map((id) => [id, inOrder(PACKS[id].rules)]))

/** A menu marks its row as the tools mark their field. What is typed here never begins so. */
const MENU_ROW = /^[❯›>]\s+\d+\.\s/

/** An agent counts as idle only while its input line shows. */
export function evaluate(snapshot: ScreenSnapshot, harness: string): SeatEvaluation {
  if (!isHarnessId(harness)) return { state: 'unknown', reason: UNKNOWN_HARNESS_REASON }
  const pack = PACKS[harness]
  const field = fieldOn(snapshot, pack)
  const showsField = field !== undefined && !MENU_ROW.test(field)
  const rule = ORDERED[harness]!.find(
    (candidate) => !(candidate.inPlaceOfField && showsField) && ruleMatches(candidate, snapshot),
  )
  if (!rule && showsField && !pack.field.isGuess) return { state: 'unknown', reason: UNREAD_SCREEN, field }
  if (!rule || rule.state === 'unknown' || (rule.state === 'idle' && field === undefined)) {
    return { state: 'unknown', reason: UNREAD_SCREEN }
  }
  const { state, id, means = 'done' } = rule
  return { state, reason: means === 'done' ? `rule:${id}` : means, ...(state === 'idle' && { field }) }
}

export const isFieldGuessed = (harness: string | undefined): boolean =>
  isHarnessId(harness) && PACKS[harness].field.isGuess === true

/** The tool's field for prompts is where its cursor is, or begins some lines above. */
function fieldOn({ cursorRow, cursorLine, lines }: ScreenSnapshot, { field }: ScreenRulePack) {
  const [empty, filled, further] = [field.empty, field.filled, field.further].map((one) => compileRegex(one)!)
  if (empty!.test(cursorLine)) return ''
  const above = lines.slice(0, cursorRow).concat(cursorLine.split('\n'))
  const first = above.findLastIndex((line) => !further!.test(line))
  const text = above.slice(first).join('\n')
  return first >= 0 && filled!.test(text) ? text.trim() : undefined
}

export function ruleMatches({ region, regionN, matchers }: ScreenRule, snapshot: ScreenSnapshot): boolean {
  const lines = regionLines(snapshot, region, regionN)
  const isSilent = lines.length === 0 && (region === 'osc_title' || region === 'osc9')
  return !isSilent && matcherMatches(matchers, regionText(lines), lines)
}
