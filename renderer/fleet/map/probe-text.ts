/*
 * Turns a probe into words, a short label and a longer title. Both functions ask in the same
 * order: no probe, still probing, unreachable, update required, old protocol, and last plain
 * reachability with its latency. The first match wins, and the helpers rely on the probing case
 * being gone by then.
 */
import type { HostProbe } from '../../app/state.ts'

/** What the last test of a machine said: in short on its card, in full on its pip. */
export function probeLabel(probe: HostProbe | undefined): string {
  if (!probe) return 'route untested'
  if (probe.status === 'probing') return 'checking route'
  if (probe.status === 'unreachable') return 'unreachable'
  if (probe.protocol?.compatibility === 'update-required') return 'update required'
  // An old protocol takes the place of the latency, so the two never stand together.
  return oldProtocol(probe) ?? reachable(probe)
}

export function probePipTitle(probe: HostProbe | undefined): string {
  if (!probe) return 'link untested'
  if (probe.status === 'probing') return 'probing link'
  if (probe.status === 'unreachable') return probe.detail ? `unreachable — ${probe.detail}` : 'unreachable'
  if (probe.protocol?.compatibility === 'update-required') return 'reachable — Station update required'
  const protocol = oldProtocol(probe)
  return protocol ? `reachable — ${protocol}` : reachable(probe)
}

type Tested = Exclude<HostProbe, { readonly status: 'probing' }>

function oldProtocol({ protocol }: Tested): string | undefined {
  // Also leaves when there is no protocol at all, so the next line can read its fields.
  if (!protocol?.legacy && protocol?.compatibility !== 'deprecated') return undefined
  return `protocol ${protocol.negotiatedProtocol} ${protocol.legacy ? 'legacy' : 'deprecated'}`
}

/**
 * Compares with undefined so that a latency of 0 still reads "reachable · 0 ms".
 */
const reachable = ({ latencyMs }: Tested) =>
  latencyMs === undefined ? 'reachable' : `reachable · ${latencyMs} ms`
