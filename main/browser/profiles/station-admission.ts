/*
 * Decides whether this machine may run browser work, from its station configuration, pairing, plan
 * and declared hosts. `readStationOf` turns the repository into a reader of those facts, and the
 * authority calls it afresh for each `admit`, then hands the result to `admitStation`. A revision
 * counter, shared with the host subscription and `close`, catches changes that happen during the
 * read. Subscribers are told when hosts change, so that they can ask again.
 */
import { Effect } from 'effect'
import { DEFAULT_STATION_HOST_ID } from '../../../shared/canvas/station-hosts.ts'
import type { RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import { Subscribers } from '../../base/subscribers.ts'
import type { StationConfiguration } from '../../state/index.ts'
import type { StationRepositoryShape } from '../../station/index.ts'
import { declaresBrowser } from './host-admission.ts'
import type { BrowserStationAdmission, BrowserStationAdmissionAuthority } from './types.ts'

/** What this machine knows of its place among others. All of it is read at one moment. */
export interface StationFacts {
  readonly configuration?: StationConfiguration
  readonly pairing?: { readonly commandCenterInstallationId: string }
  /** Which plan the Ruvoded Center has sent, and the one that is in place. */
  readonly projection?: ProjectionReference
  readonly installedProjection?: ProjectionReference & { readonly scope: string }
}

interface ProjectionReference {
  readonly generation: string
  readonly contentSha256: string
  readonly receivedAt: string
}

export interface StationAdmissionSources {
  readonly readStation: () => Promise<StationFacts>
  readonly findHost: (hostId: string) => RemoteHost | undefined
  readonly subscribeHosts: (listener: () => void) => () => void
}

export const readStationOf =
  (station: StationRepositoryShape): StationAdmissionSources['readStation'] =>
  async () => {
    const { configuration, pairing, projection } = await Effect.runPromise(station.statusFacts)
    // The installed plan is looked up by the reference that was sent; with no reference there is
    // nothing to look up, and it stays undefined.
    const installedProjection =
      projection && (await Effect.runPromise(station.projectionByReference(projection)))
    return { configuration, pairing, projection, installedProjection }
  }

export function prepareBrowserStationAdmissionAuthority({
  readStation,
  findHost,
  subscribeHosts,
}: StationAdmissionSources): BrowserStationAdmissionAuthority {
  const subscribers = new Subscribers<void>('[orlend:browser] station admission listener failed')
  let revision = 0
  let isClosed = false

  const unsubscribeHosts = subscribeHosts(() => {
    revision++
    subscribers.tell()
  })

  return {
    admit: async () => {
      if (isClosed) return refuse('browser admission is closed')
      const before = revision
      // A failed read becomes an unclear answer, so `admit` does not reject on account of it.
      const facts = await readStation().catch(() => undefined)
      if (!facts) return unclear("this machine's configuration is unavailable")
      const admission = admitStation(facts, findHost)
      // Say `before` is 3 and a host changes during the read: the revision is 4, and a positive
      // answer is withdrawn as unclear. A refusal is passed on as it is, because it grants
      // nothing.
      return admission.ok && revision !== before
        ? unclear('machine state changed during browser admission')
        : admission
    },
    subscribe: (listener) => subscribers.add(listener),
    close: () => {
      if (isClosed) return
      isClosed = true
      // An `admit` that is still reading when this happens can no longer answer with ok. Later
      // calls are refused at their first line.
      revision++
      unsubscribeHosts()
      subscribers.clear()
    },
  }
}

function admitStation(
  { configuration, pairing, projection, installedProjection }: StationFacts,
  findHost: StationAdmissionSources['findHost'],
): BrowserStationAdmission {
  if (!configuration) return refuse('this machine is not configured')
  // The command center needs neither host entry, pairing nor plan; the checks below apply to the
  // other machines.
  if (configuration.role === 'command-center') return { ok: true }

  // The default id is not looked up, so a station that still has it is refused by the next check.
  const host = configuration.hostId === DEFAULT_STATION_HOST_ID ? undefined : findHost(configuration.hostId)
  if (host?.kind !== 'remote' || !declaresBrowser(host)) {
    return refuse('Remote browser capability is not current')
  }
  if (pairing?.commandCenterInstallationId !== configuration.commandCenterInstallationId) {
    return refuse('Remote pairing does not match its configuration')
  }
  const isInPlace =
    projection &&
    installedProjection?.scope === 'full' &&
    installedProjection.generation === projection.generation &&
    installedProjection.contentSha256 === projection.contentSha256 &&
    installedProjection.receivedAt === projection.receivedAt
  // The next one is put in its place in several steps.
  return isInPlace ? { ok: true } : unclear('Remote projection is absent or inconsistent')
}

const refuse = (message: string) => ({ ok: false, message }) as const
/**
 * The extra flag sets apart answers that may change by themselves, such as a failed read or a plan
 * not yet in place, from a plain refusal.
 */
const unclear = (message: string) => ({ ok: false, message, isUnclear: true }) as const
