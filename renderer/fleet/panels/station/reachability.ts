/*
 * Turns the last probe of a machine into a short text, a tone and, if the probe has one, a detail.
 * The cases are tried in order and the first that fits wins, so an unreachable machine is not
 * reported as needing an update.
 */
import type { HostProbe } from '../../../app/state.ts'

export interface Reachability {
  readonly text: string
  readonly detail?: string
  readonly tone: 'cyan' | 'amber' | 'green' | 'crimson' | 'dim'
}

/** How a machine was last found, in a few words. */
export function reachabilityLine(probe: HostProbe | undefined): Reachability {
  if (!probe) return { text: 'link untested', tone: 'dim' }
  if (probe.status === 'probing') return { text: 'probing link…', tone: 'cyan' }
  const { status, latencyMs, protocol } = probe
  const detail = probe.detail ? { detail: probe.detail } : {}
  if (status === 'unreachable') return { text: 'unreachable', ...detail, tone: 'crimson' }
  if (protocol?.compatibility === 'update-required') {
    return { text: 'reachable · update required', ...detail, tone: 'amber' }
  }
  if (protocol?.legacy || protocol?.compatibility === 'deprecated') {
    const age = protocol.legacy ? 'legacy' : 'deprecated'
    return { text: `reachable · protocol ${protocol.negotiatedProtocol} ${age}`, ...detail, tone: 'amber' }
  }
  // Compares with undefined because 0 is a valid latency: it gives "reachable · 0 ms", while a
  // missing one gives just "reachable".
  const latency = latencyMs === undefined ? '' : ` · ${latencyMs} ms`
  return { text: `reachable${latency}`, ...detail, tone: 'green' }
}
