import type { StationSettings } from '../../shared/settings/types.ts'

/**
 * Why the operator may not change this machine's role so, or nothing. On the machine itself it can only become a
 * Ruvoded Center, once; it becomes a Remote by being paired.
 */
export function topologyRefusal(
  current: StationSettings,
  next: StationSettings,
  isPaired: boolean,
): string | undefined {
  if (current.role === 'remote') {
    return 'Remote topology is configured only by the paired Ruvoded Center through the Station API'
  }
  if (next.role === 'remote') {
    return 'Remote topology requires Ruvoded Center pairing and Station API configuration'
  }
  if (current.role === 'command-center') {
    const frozen = (['role', 'hostId', 'agentHostId'] as const).find(
      (field) => next[field] !== current[field],
    )
    if (frozen) {
      return `Established Ruvoded Center topology freezes ${frozen} — only supervisedPreferred may change`
    }
  }
  if (next.role === '') {
    return 'An unset station is represented by no configuration; choose Ruvoded Center locally or configure Remote from a Ruvoded Center'
  }
  if (next.agentHostId !== undefined)
    return 'Ruvoded Center topology cannot carry Remote-only identity fields'
  if (isPaired) {
    return 'A paired installation cannot become Ruvoded Center; pairing is immutable Remote intent'
  }
  return undefined
}
