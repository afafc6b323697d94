/** How well the page reaches the pane of one node. */
export interface HerdrConnection {
  /** "degraded" may come back by itself, "lost" has no pane any more, "failed" waits for the operator. */
  readonly state: 'connected' | 'degraded' | 'lost' | 'failed'
  /**
   * Starts since the pane last answered; a drop or a failure leaves the count as it is.
   */
  readonly reconnectAttempts: number
  readonly maxReconnectAttempts: number
}

export interface HerdrConnectionEvent {
  readonly type:
    | 'ok'
    | 'reconnected'
    | 'stream_drop'
    | 'host_unreachable'
    | 'reconnect_start'
    | 'reconnect_exhausted'
    | 'manual_fail'
    | 'pane_missing'
    | 'pane_closed'
}

export const initialHerdrConnection = (max = 5): HerdrConnection => ({
  state: 'connected',
  reconnectAttempts: 0,
  maxReconnectAttempts: max,
})

/** Answers the same record when nothing changes. */
export function reduceHerdrConnection(
  connection: HerdrConnection,
  { type }: HerdrConnectionEvent,
): HerdrConnection {
  const { state, reconnectAttempts: attempts, maxReconnectAttempts: max } = connection
  // Leaving out the count keeps the current one.
  const to = (state: HerdrConnection['state'], reconnectAttempts = attempts): HerdrConnection =>
    state === connection.state && reconnectAttempts === attempts
      ? connection
      : { ...connection, state, reconnectAttempts }
  switch (type) {
    case 'ok':
    case 'reconnected':
      return to('connected', 0)
    case 'stream_drop':
    case 'host_unreachable':
      // Only a connected pane degrades, so repeated drops while reconnecting change nothing.
      return state === 'connected' ? to('degraded') : connection
    case 'reconnect_start':
      // Another start cannot revive a lost or failed connection; "ok" or "reconnected" can.
      if (state === 'lost' || state === 'failed') return connection
      // With a maximum of 5, the fifth start gives 5 and stays degraded, while a sixth gives 6 and
      // fails.
      return to(attempts + 1 > max ? 'failed' : 'degraded', attempts + 1)
    case 'reconnect_exhausted':
    case 'manual_fail':
      return to('failed')
    case 'pane_missing':
    case 'pane_closed':
      return to('lost', 0)
    default:
      return connection
  }
}

/**
 * This stops one step before the reducer fails: at 5 of 5 the state is still degraded, but no
 * further automatic attempt is due.
 */
export const shouldAutoReconnect = (connection: HerdrConnection): boolean =>
  connection.state === 'degraded' && connection.reconnectAttempts < connection.maxReconnectAttempts
