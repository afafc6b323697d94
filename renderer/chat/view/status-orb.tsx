/*
 * Sums up the connection and the agent's turn in one small animated sign. resolveOrbState reduces
 * the flags to a state, a caption and a speed, and StatusOrb hands these to the style sheet as
 * data attributes and a custom property. The caption serves as label and tooltip.
 */
import type { CSSProperties } from 'react'
import type { ChatStatus } from '../conversation.ts'
import css from './status-orb.module.css'

interface OrbInput {
  readonly status: ChatStatus
  readonly hasPermission: boolean
  readonly hasBusyTools: boolean
  readonly turnBusy: boolean
}

interface OrbState {
  readonly state: 'searching' | 'solving' | 'working' | 'composing' | 'listening' | 'shaping'
  readonly caption: string
  readonly paused: boolean
  readonly speed: number
}

/**
 * The first match wins, so the order is the ranking: a permission awaited while tools are busy
 * shows "solving" at 0.65, not "working".
 */
export function resolveOrbState({ status, hasPermission, hasBusyTools, turnBusy }: OrbInput): OrbState {
  const moving = (state: OrbState['state'], speed: number, caption: string) => ({
    state,
    speed,
    caption,
    paused: false,
  })
  if (status === 'connecting') return moving('searching', 0.8, 'Connecting to ACP…')
  if (hasPermission) return moving('solving', 0.65, 'Waiting for operator permission…')
  if (hasBusyTools) return moving('working', 0.8, 'Agent is using tools…')
  if (turnBusy) return moving('composing', 0.72, 'Agent is composing…')
  // Being live counts only when nothing above applies, else it would hide what the agent is doing.
  if (status === 'live') return moving('listening', 0.45, 'ACP is listening')
  // What is left is neither connecting nor live. The sign stands still, and StatusOrb shows
  // "failed" in place of "shaping" after an error.
  const caption = status === 'error' ? 'ACP connection error' : 'ACP is detached'
  return { state: 'shaping', caption, paused: true, speed: 1 }
}

/** Says from afar what the agent is at. */
export function StatusOrb(props: OrbInput) {
  const { state, caption, paused, speed } = resolveOrbState(props)
  return (
    <span
      role="img"
      aria-label={caption}
      data-tooltip={caption}
      className={css.orb}
      data-state={props.status === 'error' ? 'failed' : state}
      data-paused={paused}
      style={{ '--speed': speed } as CSSProperties}
    >
      <i />
      <i />
      <i />
    </span>
  )
}
