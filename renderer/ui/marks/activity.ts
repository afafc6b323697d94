/*
 * Translates the raw states of connections, pages, watchers, timers, chats and tools into one
 * common description: a mode, a tone, a label and perhaps a pattern. Each translator is a pure
 * function that tests its conditions from the top, and the first match wins, so the order of the
 * lines is the order of importance. States that no line names end in a steel mark. The tones
 * become hex colours and wave gradients here as well.
 */
import { blend, GREEN, HUE } from '../palette.ts'

export type ActivityTone = 'amber' | 'cyan' | 'green' | 'crimson' | 'steel'
export type ActivityPattern = 'snake' | 'arrow-up' | 'ripple' | 'diagonal'

/** What one live thing is doing, whatever it is. */
export interface ActivitySpec {
  /** "wave": something is moving. */
  readonly mode: 'wave' | 'static'
  readonly tone: ActivityTone
  readonly pattern?: ActivityPattern
  /** Tooltip and spoken name. */
  readonly label: string
}

/**
 * The mapped type makes a tone without a colour a type error.
 */
export const ACTIVITY_TONE_HEX: { readonly [Tone in ActivityTone]: string } = {
  amber: HUE.amber,
  cyan: HUE.cyan,
  green: GREEN,
  crimson: HUE.crimson,
  steel: HUE.steel,
}

/**
 * `satisfies` checks the values as tones but keeps the exact keys and words in the type.
 */
export const SEVERITY_TONE = {
  blocked: 'crimson',
  attention: 'amber',
  working: 'cyan',
  idle: 'steel',
} as const satisfies Record<string, ActivityTone>

/**
 * Without a pattern the key is left out altogether, and ActivityMark falls back to its default,
 * "snake".
 */
const wave = (tone: ActivityTone, label: string, pattern?: ActivityPattern): ActivitySpec => ({
  mode: 'wave',
  tone,
  label,
  ...(pattern && { pattern }),
})
const still = (tone: ActivityTone, label: string): ActivitySpec => ({ mode: 'static', tone, label })

export function herdrActivity({
  metaStatus,
  agentStatus = 'unknown',
  connState,
}: {
  readonly metaStatus?: string
  readonly agentStatus?: string
  readonly connState?: string
}): ActivitySpec {
  if (metaStatus === 'loading') return still('cyan', 'loading meta')
  // What the agent does outranks the state of the connection: "working" on a degraded connection
  // still shows as working.
  if (agentStatus === 'working') return wave('cyan', 'working', 'snake')
  if (agentStatus === 'blocked') return wave('crimson', 'blocked', 'arrow-up')
  if (agentStatus === 'done') return wave('amber', 'done — waiting for look', 'ripple')
  // Stands before the meta error, so a connection that is degraded and has one shows "degraded".
  if (connState === 'degraded') return wave('steel', 'degraded', 'diagonal')
  if (metaStatus === 'error') return still('crimson', 'error')
  if (connState === 'lost' || connState === 'failed') return still('crimson', connState)
  if (agentStatus === 'idle') return still('steel', 'idle')
  // No word from the agent counts as connected, but only after the lines above have ruled out a
  // bad connection.
  if (agentStatus === 'unknown' || agentStatus === '') return still('green', 'connected')
  // A status not known here becomes its own label.
  return still('steel', agentStatus)
}

export function browserActivity({
  state,
  attaching,
}: {
  readonly state?: string
  readonly attaching?: boolean
}): ActivitySpec {
  // Outranks any state, so a page that is "ready" shows "attaching" until that is over.
  if (attaching) return wave('cyan', 'attaching')
  if (state === 'loading') return wave('cyan', 'loading')
  if (state === 'ready') return still('green', 'ready')
  if (state === 'failed') return still('crimson', 'failed')
  if (state === 'detached' || state === 'destroyed') return still('steel', state)
  return still('steel', 'idle')
}

export function watcherActivity(status?: string): ActivitySpec {
  if (status === 'pending') return wave('amber', 'pending')
  if (status === 'satisfied') return still('green', 'satisfied')
  return still('steel', status ?? 'unknown')
}

export function timerActivity({
  nextFire,
  now,
}: {
  readonly nextFire?: number | null
  readonly now: number
}): ActivitySpec {
  // Only a missing time is pending; 0 is a time like any other.
  if (nextFire === undefined || nextFire === null) return still('steel', 'pending')
  // The moment itself counts as due: with `nextFire` 1000, 999 is "scheduled" and 1000 is
  // "pulsing".
  return now >= nextFire ? wave('amber', 'pulsing') : still('steel', 'scheduled')
}

export function chatActivity({
  status,
  pendingPermission,
  sending,
  tools = [],
}: {
  readonly status?: string
  readonly pendingPermission?: boolean
  readonly sending?: boolean
  readonly tools?: readonly { readonly status?: string }[]
}): ActivitySpec {
  if (status === 'connecting') return wave('cyan', 'connecting')
  // A question to the user comes before sending and running tools, which would otherwise hide it.
  if (pendingPermission) return wave('amber', 'awaiting permission')
  if (sending) return wave('cyan', 'sending')
  // One running tool is enough, and it also hides an "error" or "live" status.
  if (tools.some((tool) => isToolRunning(tool.status))) return wave('cyan', 'tool running')
  if (status === 'error') return still('crimson', 'error')
  if (status === 'live') return still('green', 'live')
  if (status === 'closed') return still('steel', 'closed')
  return still('steel', 'idle')
}

export function toolActivity(status?: string): ActivitySpec {
  // The guard narrows `status` to its two words, so it can serve as the label.
  if (isToolRunning(status)) return wave('cyan', status)
  if (status === 'completed') return still('green', 'done')
  if (status === 'failed') return still('crimson', 'failed')
  return still('steel', status ?? 'unknown')
}

/**
 * "pending" counts as running, for a chat as for a single tool.
 */
const isToolRunning = (status?: string): status is 'pending' | 'in_progress' =>
  status === 'pending' || status === 'in_progress'

/** The three stops of a wave, top row first: a dark tint, the tone, a lighter one. */
export function houseGradientStops(tone: ActivityTone): readonly { at: number; color: string }[] {
  const color = ACTIVITY_TONE_HEX[tone]
  return [
    { at: 0, color: blend('#0c0b0a', color, 0.2) },
    { at: 0.5, color },
    { at: 1, color: blend(color, '#ffffff', 0.12) },
  ]
}
