import type {
  HostConfigureResult,
  HostsResult,
  HostConnectionResult,
  RemoteHost,
} from '../../shared/ipc/records/hosts.ts'
import { messageOf } from '../../shared/message-of.ts'
import { getOrlendApi } from './bridge.ts'
import { confirmDestructive } from './document/questions.ts'
import { state$ } from './state.ts'
import type { FleetProbe, PageState } from './state.ts'

/** Reads the machines anew. What cannot be read stays as it was. */
export async function refreshFleet(): Promise<void> {
  const api = getOrlendApi()
  if (!api?.hostsList) return
  state$.setState({ fleetLoading: true })
  try {
    const hosts = await api.hostsList()
    if (hosts.ok) state$.setState({ fleetHosts: hosts.hosts })
    const peers = await api.hostsDiscoverPeers?.()
    if (peers?.ok) state$.setState({ fleetPeers: peers.peers })
  } catch {
    // The next opening tries again.
  } finally {
    state$.setState({ fleetLoading: false })
  }
}

/** The Remotes of this Ruvoded Center. A Remote knows none: the one in its list is itself. */
export const remotesOf = ({ fleetHosts, settings }: Pick<PageState, 'fleetHosts' | 'settings'>) =>
  settings.station.role === 'remote' ? [] : fleetHosts.filter(({ kind }) => kind === 'remote')

/**
 * For a new machine, which is tested at once: what can be done with it depends on that. The registry would put it in the
 * place of another one that has its id.
 */
export async function addHost(host: RemoteHost): Promise<HostsResult> {
  const { hostsList, hostsUpsert } = getOrlendApi() ?? {}
  if (!hostsList || !hostsUpsert) throw new Error('Hosts API unavailable.')
  const known = await hostsList()
  if (!known.ok) return known
  const isTaken = known.hosts.some(({ id }) => id === host.id)
  if (isTaken) return { ok: false, code: 'conflict', message: `duplicate host id: ${host.id}` }
  const answer = await hostsUpsert(host)
  if (answer.ok) void probeHost(host.id)
  return answer
}

/** Makes the machine a Remote. When something would be given up for it, the operator is asked first. */
export async function enrolHost(id: string): Promise<HostConfigureResult> {
  const configure = getOrlendApi()?.hostsConfigureRemote
  if (!configure) throw new Error('Configure Remote API unavailable.')
  const answer = await configure(id)
  if (answer.ok || !answer.question) return answer
  if (!(await confirmDestructive(answer.question))) return { ok: false, detail: 'Nothing was changed.' }
  const renewed = await configure(id, true)
  // The machine has a new id, and its cards with it.
  if (renewed.hostId) await refreshFleet()
  return renewed
}

/** What removing the machine means, for the operator to decide. */
export async function removalQuestion(id: string): Promise<string> {
  const ask = getOrlendApi()?.hostsRemovalQuestion
  return (await ask?.(id).catch(() => undefined)) ?? `Remove remote host “${id}”?`
}

/** Whether a machine can be reached; the answer lands in `state$.fleetProbe`. */
export async function probeHost(id: string, byItself = false): Promise<void> {
  const test = getOrlendApi()?.hostsTest
  if (!test) return setProbe(id, { status: 'unreachable', detail: 'hosts test API unavailable' })
  setProbe(id, { status: 'probing' })
  setProbe(id, await answerOf(test(id, byItself)))
}

const NEW_REMOTE_STARTS_MS = 60_000
const LOOK_FOR_IT_MS = 1000

/** A machine that has just become a Remote starts anew, and answers once it has. */
export async function probeNewRemote(id: string): Promise<void> {
  const test = getOrlendApi()?.hostsTest
  if (!test) return
  setProbe(id, { status: 'probing' })
  for (const start = performance.now(); ;) {
    const probe = await answerOf(test(id, true))
    const isLate = performance.now() - start > NEW_REMOTE_STARTS_MS
    const runs = probe.status === 'reachable' && probe.next !== 'start'
    if (runs || isLate) return setProbe(id, probe)
    await new Promise((done) => setTimeout(done, LOOK_FOR_IT_MS))
  }
}

/** Looks at all machines again. Until it has an answer, each of them shows the last one. */
export async function probeHostsAgain(): Promise<void> {
  const test = getOrlendApi()?.hostsTest
  const state = state$.getState()
  const settled = remotesOf(state).filter(({ id }) => state.fleetProbe[id]?.status !== 'probing')
  if (test) await Promise.all(settled.map(async ({ id }) => setProbe(id, await answerOf(test(id, true)))))
}

const answerOf = (test: Promise<HostConnectionResult>): Promise<FleetProbe> =>
  test.then(probeFrom, (cause) => ({ status: 'unreachable', detail: messageOf(cause) }))

function setProbe(id: string, probe: FleetProbe): void {
  state$.setState(({ fleetProbe }) => ({ fleetProbe: { ...fleetProbe, [id]: probe } }))
}

function probeFrom({
  ok,
  detail,
  message,
  latencyMs,
  reachability,
  next,
  protocol,
}: HostConnectionResult): FleetProbe {
  const known = { ...(next && { next }), ...(protocol && { protocol }) }
  const isReachable = reachability ? reachability === 'reachable' : ok
  return isReachable
    ? { status: 'reachable', detail, ...(latencyMs !== undefined && { latencyMs }), ...known }
    : { status: 'unreachable', detail: detail || message || 'probe failed', ...known }
}
