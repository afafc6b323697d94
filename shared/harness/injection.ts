import type { HarnessId } from '../canvas/types.ts'
import { CLI_CONTRACT, WORKER_DOCTRINE } from './doctrine.ts'
import { templateFor } from './templates.ts'
import type { InjectionTier } from './templates.ts'

/** What an agent is told of its place on the canvas when it starts. */
export interface InjectionContext {
  /** Whether the agent's node has a neighbour that it works with. Without one it is told nothing. */
  readonly connected: boolean
  /** The node id of the agent. */
  readonly seatRef?: string
  readonly connectedTargets?: readonly ConnectedTarget[]
}

/** Others can read a command line: nothing that anybody wrote on the canvas stands here. */
export interface ConnectedTarget {
  readonly id: string
  readonly kind?: string
}

export type InjectionPlan =
  | { readonly inject: false; readonly tier: InjectionTier }
  | { readonly inject: true; readonly tier: 'A'; readonly systemPrompt: string }
  | { readonly inject: true; readonly tier: 'B'; readonly firstTypedMessage: string }

export function planManagedInjection(harness: HarnessId, context: InjectionContext): InjectionPlan {
  const { tier } = templateFor(harness).injectionSpec
  const text = buildInjectionText(context)
  if (text === undefined) return { inject: false, tier }
  return tier === 'A'
    ? { inject: true, tier, systemPrompt: text }
    : { inject: true, tier, firstTypedMessage: text }
}

export function buildInjectionText(context: InjectionContext): string | undefined {
  if (!context.connected) return undefined
  return [
    '# Orlend — factory work plane',
    'You are running as a **managed factory worker** inside Orlend. Use the station CLI (`orlend`) for all work-plane ops.',
    WORKER_DOCTRINE,
    CLI_CONTRACT,
    buildSeatContextSection(context),
  ].join('\n\n')
}

export function buildSeatContextSection({ seatRef, connectedTargets }: InjectionContext): string {
  const seat = seatRef?.trim() || '(unknown at spawn — call `orlend onboard`)'
  return [
    '## Seat context',
    '',
    `- **Seat ref:** \`${seat}\` (context only; identity is process-bind)`,
    '- **Connected targets (at spawn):**',
    formatConnectedTargets(connectedTargets),
    '',
    'Re-run `orlend onboard` for the live map after compaction or edge changes.',
  ].join('\n')
}

/** Tools get it as one argument, and Linux starts no program with an argument of 128 KB. */
const MOST_TARGET_CHARS = 30_000

export function formatConnectedTargets(targets: readonly ConnectedTarget[] = []): string {
  if (targets.length === 0) return '(none listed at spawn — call `orlend onboard` for the live map)'
  const lines = targets.map(({ id, kind }) => `- \`${id}\`${kind?.trim() ? ` · ${kind.trim()}` : ''}`)
  let chars = 0
  const end = lines.findIndex((line) => (chars += line.length) > MOST_TARGET_CHARS)
  if (end >= 0) lines.splice(end, Infinity, `- ${lines.length - end} more: call \`orlend onboard\` for all`)
  return lines.join('\n')
}
