import type { HarnessId } from '../../../shared/canvas/types.ts'
import { isHarnessId } from '../../../shared/harness/templates.ts'
import { regionLines, regionText } from '../../terminal/index.ts'
import type { ScreenSnapshot } from '../../terminal/index.ts'
import { claudeRules } from './claude.ts'
import { codexRules } from './codex.ts'
import { grokRules } from './grok.ts'
import { hermesRules } from './hermes.ts'
import { matcherMatches } from './matcher.ts'
import type { ScreenRule, ScreenRulePack, ScreenState } from './screen-rule.ts'

/** What one look at the screen of a seat says about its agent. */
export interface SeatEvaluation extends VisibleFlags {
  readonly state: ScreenState
  readonly reason: string
  readonly priority: number
  readonly confidence: 'high' | 'low'
  /** Nothing can be said: the seat keeps its state. */
  readonly skipStateUpdate: boolean
  readonly ruleId?: string
  readonly harness: HarnessId
}

/** At most one is set, that of the state. */
export interface VisibleFlags {
  readonly visibleIdle: boolean
  readonly visibleWorking: boolean
  readonly visibleAttention: boolean
}

/** What the window title and the progress reports of a seat said last. */
export interface SeatHookState {
  readonly state: 'idle' | 'working' | 'attention'
  readonly reason: string
  readonly at: number
}

export const FALLBACK_IDLE_REASON = 'default_known_agent_idle_fallback'
export const UNKNOWN_HARNESS_REASON = 'unknown_harness'
export const HOOK_REASON_PREFIX = 'hook:'
const HOOK_PRIORITY = 5000

/** Codex tells the same in its title, which its screen rules read. */
const HOOK_AUTHORITATIVE: readonly HarnessId[] = ['claude', 'grok', 'hermes']

export const PACKS: { readonly [Id in HarnessId]: ScreenRulePack } = {
  claude: claudeRules,
  codex: codexRules,
  grok: grokRules,
  hermes: hermesRules,
}

export const rulePackFor = (harness: HarnessId): ScreenRulePack => PACKS[harness]

export interface EvaluateOptions {
  readonly harness: string
  readonly hookState?: SeatHookState
  readonly pack?: ScreenRulePack
}

/** Whoever waits for the operator counts before everything else; hook evidence only where the screen is vague. */
export function evaluate(
  snapshot: ScreenSnapshot,
  { harness, hookState, pack }: EvaluateOptions,
): SeatEvaluation {
  const rules = pack ?? (isHarnessId(harness) ? rulePackFor(harness) : undefined)
  if (!rules) return withoutRule('unknown', UNKNOWN_HARNESS_REASON, 'claude')
  const screen = evaluateScreen(snapshot, rules)
  if (screen.state === 'attention') return screen
  const attention = findMatchingAttention(snapshot, rules)
  if (attention) return attention
  const isVague = screen.confidence === 'low' && HOOK_AUTHORITATIVE.includes(rules.harness)
  return hookState && isVague ? evaluationFromHook(hookState, rules) : screen
}

export function evaluateScreen(snapshot: ScreenSnapshot, pack: ScreenRulePack): SeatEvaluation {
  const rule = sortedRules(pack).find((candidate) => ruleMatches(candidate, snapshot))
  return rule ? evaluationFromRule(rule, pack) : withoutRule('idle', FALLBACK_IDLE_REASON, pack.harness)
}

export function findMatchingAttention(
  snapshot: ScreenSnapshot,
  pack: ScreenRulePack,
): SeatEvaluation | undefined {
  const rule = sortedRules(pack).find(
    (candidate) => candidate.state === 'attention' && ruleMatches(candidate, snapshot),
  )
  return rule && evaluationFromRule(rule, pack)
}

export function ruleMatches({ region, regionN, matchers }: ScreenRule, snapshot: ScreenSnapshot): boolean {
  const lines = regionLines(snapshot, region, regionN)
  const isSilent = lines.length === 0 && (region === 'osc_title' || region === 'osc9')
  return !isSilent && matcherMatches(matchers, regionText(lines), lines)
}

export const sortedRules = ({ rules }: ScreenRulePack): readonly ScreenRule[] =>
  rules.toSorted((a, b) => b.priority - a.priority)

export function evaluationFromRule(rule: ScreenRule, { harness }: ScreenRulePack): SeatEvaluation {
  const { id, state, priority } = rule
  const flags = flagsFor(rule, state)
  const isPlain = Object.values(flags).includes(true) || state === 'attention' || state === 'working'
  const confidence = isPlain ? 'high' : 'low'
  return { state, reason: `rule:${id}`, priority, confidence, ...flags, ruleId: id, harness }
}

export function flagsFor(
  rule: ScreenRule,
  state: ScreenState,
): VisibleFlags & { readonly skipStateUpdate: boolean } {
  return {
    visibleIdle: state === 'idle' && rule.visibleIdle === true,
    visibleWorking: state === 'working' && rule.visibleWorking === true,
    visibleAttention: state === 'attention' && rule.visibleAttention === true,
    skipStateUpdate: rule.skipStateUpdate === true,
  }
}

export const visibleFlagsOf = (state: string): VisibleFlags => ({
  visibleIdle: state === 'idle',
  visibleWorking: state === 'working',
  visibleAttention: state === 'attention',
})

function evaluationFromHook({ state, reason }: SeatHookState, { harness }: ScreenRulePack): SeatEvaluation {
  return {
    state,
    reason: `${HOOK_REASON_PREFIX}${reason}`,
    priority: HOOK_PRIORITY,
    confidence: 'high',
    ...visibleFlagsOf(state),
    skipStateUpdate: false,
    harness,
  }
}

function withoutRule(state: 'idle' | 'unknown', reason: string, harness: HarnessId): SeatEvaluation {
  return {
    state,
    reason,
    priority: 0,
    confidence: 'low',
    ...visibleFlagsOf('none'),
    skipStateUpdate: false,
    harness,
  }
}
