import type { HostStep } from '../../shared/ipc/records/hosts.ts'
import type { FleetProbe } from '../app/state.ts'

/** What the last test of a machine said: in short on its card, in full on its pip. */
export function probeLabel(probe: FleetProbe | undefined): string {
  if (!probe) return 'route untested'
  if (probe.status === 'probing') return 'checking route'
  if (probe.status === 'unreachable') return 'unreachable'
  return missing(probe) ?? outdated(probe) ?? reachable(probe)
}

export function probePipTitle(probe: FleetProbe | undefined): string {
  if (!probe) return 'link untested'
  if (probe.status === 'probing') return 'probing link'
  if (probe.status === 'unreachable') return probe.detail ? `unreachable — ${probe.detail}` : 'unreachable'
  if (probe.protocol?.compatibility === 'update-required') return 'reachable — Station update required'
  const fault = missing(probe) ?? outdated(probe)
  return fault ? `reachable — ${fault}` : reachable(probe)
}

export interface Reachability {
  readonly text: string
  readonly detail?: string
  readonly tone: 'cyan' | 'amber' | 'green' | 'crimson' | 'dim'
}

/** The same beside the map, where there is room for all that the test found. */
export function reachabilityLine(probe: FleetProbe | undefined): Reachability {
  if (!probe) return { text: 'link untested', tone: 'dim' }
  if (probe.status === 'probing') return { text: 'probing link…', tone: 'cyan' }
  const detail = probe.detail ? { detail: probe.detail } : {}
  if (probe.status === 'unreachable') return { text: 'unreachable', ...detail, tone: 'crimson' }
  const need = missing(probe)
  if (need) return { text: need, ...(isDoneThere(probe) && detail), tone: 'amber' }
  const fault = outdated(probe)
  if (fault) return { text: `reachable · ${fault}`, ...detail, tone: 'amber' }
  return { text: reachable(probe), ...detail, tone: 'green' }
}

type Tested = Exclude<FleetProbe, { readonly status: 'probing' }>

/** What keeps a machine that answers from being worked with. */
const missing = ({ next }: Tested): string | undefined => next && MISSING[next]

const MISSING: { readonly [Step in HostStep]: string } = {
  install: 'Orlend is not installed there',
  start: 'Orlend does not run there',
  release: 'works for another Ruvoded Center',
  configure: 'not set up yet',
  renew: 'needs a new identity',
  'make-room': 'cannot write to its disk',
}

/** No button helps, only somebody at that machine who reads what to do. */
export const isDoneThere = ({ next }: Pick<Tested, 'next'>) =>
  next === 'release' || next === 'renew' || next === 'make-room'

/** Why the application on that machine should be replaced by a newer one. */
function outdated({ protocol }: Tested): string | undefined {
  if (protocol?.compatibility === 'update-required') return 'update required'
  if (!protocol?.legacy && protocol?.compatibility !== 'deprecated') return undefined
  return `protocol ${protocol.negotiatedProtocol} ${protocol.legacy ? 'legacy' : 'deprecated'}`
}

const reachable = ({ latencyMs }: Tested) =>
  latencyMs === undefined ? 'reachable' : `reachable · ${latencyMs} ms`
