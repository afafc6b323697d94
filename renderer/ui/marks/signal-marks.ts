/*
 * Decides how a member's severity and a node's identity look. A severity selects a fixed mark, and
 * the member's first reason may then change its label and, in one case, its symbol. A node's hue
 * comes from its own colour, else its kind, else its type. minimapFill joins the two sides: a
 * severity other than idle wins over the node's hue.
 */
import { ownValue } from '../../../shared/canvas/own-value.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import type { MemberSeverity } from '../../../shared/ipc/records/factory.ts'
import { accentColor, HUE } from '../palette.ts'

export interface SignalMark {
  readonly kind: MemberSeverity
  readonly tone: 'crimson' | 'amber' | 'cyan' | 'violet' | 'steel'
  readonly hue: string
  readonly symbol: string
  readonly label: string
  readonly mode: 'wave' | 'static'
}

/**
 * The label starts out as the severity's own name; a reason may replace it later.
 */
const mark = (
  kind: MemberSeverity,
  tone: SignalMark['tone'],
  symbol: string,
  mode: SignalMark['mode'],
): SignalMark => ({ kind, tone, hue: HUE[tone], symbol, label: kind, mode })

/**
 * The mapped type demands an entry for each severity, so a new one does not compile until it has a
 * mark here.
 */
export const MARK: { readonly [Severity in MemberSeverity]: SignalMark } = {
  blocked: mark('blocked', 'crimson', '⊗', 'wave'),
  attention: mark('attention', 'amber', '⚠', 'wave'),
  working: mark('working', 'cyan', '◉', 'wave'),
  parked: mark('parked', 'violet', '◌', 'static'),
  idle: mark('idle', 'steel', '·', 'static'),
}

export const signalMark = (severity: MemberSeverity = 'idle'): SignalMark => MARK[severity]

/** The member's mark, its label refined by the most important reason. */
export function signalMarkForMember(member: {
  readonly severity?: MemberSeverity
  readonly reasons: readonly string[]
}): SignalMark {
  const base = signalMark(member.severity)
  // Only the first reason counts, so callers must put the most important one in front.
  const reason = member.reasons[0]
  if (reason === undefined) return base
  if (reason === 'permission:pending') return { ...base, label: 'awaiting permission', symbol: '?' }
  // Spreads into a new object, because the entries of MARK are shared by all members.
  return { ...base, label: reasonLabel(reason) ?? base.label }
}

/**
 * Exact entries come before prefixes. "glyph:wip:spec" becomes "glyph spec" and "flag:blocker"
 * becomes "blocker"; undefined tells the caller to keep the severity's label.
 */
function reasonLabel(reason: string): string | undefined {
  const fixed = ownValue(REASON_LABELS, reason)
  if (fixed) return fixed
  if (reason.startsWith('glyph:wip:')) return `glyph ${reason.slice('glyph:wip:'.length)}`
  if (reason.startsWith('flag:')) return reason.slice('flag:'.length)
  if (reason.startsWith('edge:')) return reason.slice('edge:'.length)
  if (reason.startsWith('seed:')) return 'seed block'
  return undefined
}

const REASON_LABELS: Record<string, string | undefined> = {
  'session:live': 'session live',
  'herdr:working': 'herdr working',
  'herdr:blocked': 'herdr blocked',
  'herdr:done': 'herdr done',
  relay: 'relayed block',
}

export const KIND_HUE: { readonly [kind: string]: string | undefined } = {
  project: HUE.amber,
  agent: HUE.orange,
  orbit: HUE.indigo,
  plugin: HUE.violet,
  station: HUE.cyan,
  skill: HUE.gold,
  watcher: HUE.amber,
  timer: HUE.steel,
  herdr: HUE.orange,
  page: HUE.cyan,
  node: HUE.steel,
}

export function identityHue(node?: CanvasNode): string {
  if (!node) return HUE.steel
  if (node.color) return accentColor(node.color)
  const ofKind = ownValue(KIND_HUE, node.devev?.entity?.kind ?? '')
  // The group's hue is rgba text, not hex, so a result of this function must not be passed on to
  // withAlpha or blend, which read hexadecimal digits.
  return ofKind ?? (node.type === 'group' ? 'rgba(143,163,176,0.45)' : HUE.amber)
}

export function minimapFill(node?: CanvasNode, severity?: MemberSeverity): string {
  return severity && severity !== 'idle' ? MARK[severity].hue : identityHue(node)
}
