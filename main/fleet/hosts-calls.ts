/*
 * Builds the host calls that the page can make. Each of them runs through the gate under a label,
 * and a failure comes back as an answer with `ok: false` rather than as a rejection. Two calls
 * differ: the removal question rejects, and the peer search answers an empty list. Configuring and
 * deploying share `enrol`, which sets the machine up, works out its id from what its station
 * reports, and only then changes cards, targets, work and registry here. That order matters,
 * because a run that breaks off has to be repeatable under the old id.
 */
import { Effect } from 'effect'
import { movedToHost } from '../../shared/canvas/station-hosts.ts'
import type { CanvasDoc } from '../../shared/canvas/types.ts'
import type {
  HostConfigureResult,
  HostDeployResult,
  HostsErrorCode,
  HostsResult,
  HostConnectionResult,
  RemoteHost,
} from '../../shared/ipc/records/hosts.ts'
import type { FleetApi } from '../../shared/ipc/page-api.ts'
import { OneAtATime } from '../base/one-at-a-time.ts'
import type { Run } from '../base/subsystem.ts'
import type { DeployNeeds } from '../deploy/index.ts'
import type { CallsOf } from '../ipc/calls.ts'
import { CanvasesService, runMainAuthoring } from '../canvas/index.ts'
import { HostsService, RemoteHostsError, computeDeployCapabilities, hermesKeyFor } from '../hosts/index.ts'
import { WorkRepository } from '../records/index.ts'
import { SettingsService } from '../state/index.ts'
import { StationFleetTargetRepository, StationRepository } from '../station/index.ts'
import type { StationFleetTarget, StatusResponse } from '../station/index.ts'
import { peersToAdd } from './discovered-peers.ts'
import type { NetworkPeer } from './discovered-peers.ts'
import { questionOfRemoval, questionOfRenewal } from './farewell.ts'
import { placeOf } from './known-machines.ts'
import type { Place } from './known-machines.ts'
import { HostOperationShutdownRefused } from './operation-gate.ts'
import type { HostOperationGate } from './operation-gate.ts'

/**
 * Derived from the page's interface by prefix, so a new `hosts…` call there fails to compile here
 * until `hostCalls` returns it.
 */
export type HostCalls = Pick<CallsOf<FleetApi>, Extract<keyof FleetApi, `hosts${string}`>>

interface Needs {
  readonly run: Run<
    | CanvasesService
    | HostsService
    | SettingsService
    | StationFleetTargetRepository
    | StationRepository
    | WorkRepository
  >
  readonly gate: HostOperationGate
  /** The machines of the operator's private network, or nothing when there is none. */
  readonly networkPeers: () => Promise<readonly NetworkPeer[] | undefined>
  readonly test: (host: RemoteHost, byItself: boolean) => Promise<Omit<HostConnectionResult, 'latencyMs'>>
  /**
   * Makes the machine a Remote of this one, as the host that `admit` answers once its station has said who it is. Answers
   * the identity of that station.
   */
  readonly configure: (
    host: RemoteHost,
    admit: (status: StatusResponse) => Promise<RemoteHost>,
  ) => Promise<HostConfigureResult & { readonly stationInstallationId?: string }>
  /** Stops the work of a Remote before it is removed. */
  readonly dismiss: (target: StationFleetTarget) => Promise<void>
  /** Takes that back. */
  readonly keep: (target: StationFleetTarget) => Promise<void>
  /** Does with the cards that only the machine has what the operator has decided. */
  readonly settleLostCards: (target: StationFleetTarget, answer: 'bring-back' | 'end') => Promise<void>
  readonly isConnected: (target: StationFleetTarget) => boolean
  readonly isRented: (hostId: string) => Promise<boolean>
  /** Installs this application on the machine, and has it enrolled then. Takes whatever the page sends. */
  readonly deploy: (
    request: unknown,
    ways: Pick<DeployNeeds, 'hostOf' | 'enrol' | 'alone'>,
  ) => Promise<HostDeployResult>
}

/** What the operator can do with machines. */
export function hostCalls(needs: Needs): HostCalls {
  const { run, gate, networkPeers, test, configure, dismiss, keep, isConnected, isRented, deploy } = needs
  const { settleLostCards } = needs
  const hosts = () => run(HostsService)
  const targets = () => run(StationFleetTargetRepository)
  const role = () =>
    run(
      Effect.map(
        SettingsService.use(({ get }) => get),
        ({ station }) => station.role,
      ),
    )
  const mustBeCenter = async (message: string) => {
    if ((await role()) !== 'command-center') throw refusal('validation', message)
  }
  // One instance serves configuring and deploying alike, since `deploy` is handed `alone`. The key
  // is the SSH endpoint where there is one, so two entries with the same endpoint count as one
  // machine.
  const changes = new OneAtATime()
  /** Two programs that change one machine would undo each other's work. */
  const alone = <T>(host: RemoteHost, work: () => Promise<T>) =>
    changes.run(host.sshEndpoint ?? host.id, work)
  // Ids come from the page, so their type is checked at run time. An empty id is refused as
  // `validation`, one without an entry as `not_found`.
  const hostOf = async (id: string) => {
    if (typeof id !== 'string' || id === '') throw refusal('validation', 'host id required')
    const host = await run((await hosts()).get(id))
    if (host === undefined) throw refusal('not_found', `unknown host: ${id}`)
    return host
  }

  // For calls that answer the whole registry: the operation returns the list as it stands after
  // the change, and a failure carries its code and message.
  const listAnswer = (label: string, operation: () => Promise<readonly RemoteHost[]>): Promise<HostsResult> =>
    gate.run(label, operation).then(
      (all) => ({ ok: true, hosts: all }),
      (error: unknown) => ({ ok: false, ...told(error) }),
    )
  // For calls whose result has its own `ok` and `detail`. Such a result passes through unchanged,
  // even a negative one; only something thrown is rebuilt, with its message in both `detail` and
  // `message`.
  const detailed = <Result extends { readonly ok: boolean; readonly detail: string }>(
    label: string,
    operation: () => Promise<Result>,
  ) =>
    gate.run(label, operation).catch((error: unknown) => {
      const { code, message } = told(error)
      return { ok: false, detail: message, code, message } as const
    })

  return {
    hostsList: () => listAnswer('hosts.list', async () => run((await hosts()).list)),

    // Finding peers is only a convenience, so a failure looks the same to the page as a network
    // without new machines.
    hostsDiscoverPeers: () =>
      gate
        .run('hosts.list', async () => {
          const peers = await networkPeers()
          return peersToAdd(peers ?? [], await run((await hosts()).list))
        })
        .then(
          (peers) => ({ ok: true, peers }),
          () => ({ ok: true, peers: [] }),
        ),

    hostsUpsert: (_page, host) =>
      listAnswer('hosts.upsert', async () => {
        await mustBeCenter(ONLY_A_CENTER)
        return run((await hosts()).upsert(host))
      }),

    // Changes nothing; it only words the question. A host without a fleet target counts as not
    // connected.
    hostsRemovalQuestion: (_page, id) =>
      gate.run('hosts.remove', async () => {
        const host = await hostOf(id)
        const target = await run((await targets()).get(id))
        const question = await questionOfRemoval(
          run,
          host,
          target,
          target !== undefined && isConnected(target),
        )
        return (await isRented(id)) ? `${question} ${STAYS_RENTED}` : question
      }),

    hostsRemove: (_page, id) =>
      listAnswer('hosts.remove', async () => {
        await mustBeCenter(ONLY_A_CENTER)
        if (typeof id !== 'string' || id === '') throw refusal('validation', 'host id required')
        // The target is read before anything is removed, because it is needed afterwards to bind
        // the machine again.
        const fleet = await targets()
        const target = await run(fleet.get(id)).catch(failed('fleet target could not be removed'))
        // Only a connected machine can be told to stop. If that fails, the error leaves before the
        // `try`, so target and registry entry both remain.
        if (target && isConnected(target)) {
          await dismiss(target).catch(failed(NOT_TOLD))
        }
        try {
          // The target goes before the registry entry. If either step fails, the `catch` below
          // binds the same pair again, and `keep` runs even when that binding fails.
          await run(fleet.remove(id)).catch(failed('fleet target could not be removed'))
          return await run((await hosts()).remove(id))
        } catch (error) {
          // The machine is still there, and so is its work.
          if (target) {
            const { hostId, stationInstallationId } = target
            await run(fleet.bind({ hostId, stationInstallationId })).finally(() => keep(target))
          }
          throw error
        }
      }),

    hostsSettleLostCards: (_page, id, answer) =>
      listAnswer('hosts.settle-lost-cards', async () => {
        // The type does not hold for what a page sends, and the answer may end work, so anything
        // but the two words is refused.
        if (answer !== 'bring-back' && answer !== 'end') throw refusal('validation', 'unknown answer')
        const target = await run((await targets()).get((await hostOf(id)).id))
        // A host that was never bound has no target and thus nothing to settle; the call then just
        // answers the list.
        if (target) await settleLostCards(target, answer)
        return run((await hosts()).list)
      }),

    hostsTest: (_page, id, byItself) =>
      detailed('hosts.test', async () => {
        const host = await hostOf(id)
        // The clock starts after the lookup, so the latency covers the test alone.
        const start = performance.now()
        const result = await test(host, byItself === true)
        return { ...result, latencyMs: Math.round(performance.now() - start) }
      }),

    hostsConfigureRemote: (_page, id, anew) =>
      detailed<HostConfigureResult>('hosts.configure-remote', async () => {
        await mustBeCenter('Configure as Remote is only available when this station is Ruvoded Center')
        const host = await hostOf(id)
        // `GivesUpWork` is caught here, before `detailed` would turn it into a plain failure. The
        // page gets the question, and a second call with `anew` set to exactly `true` goes
        // through.
        return alone(host, () => enrol(host, anew === true)).catch((error: unknown) => {
          if (!(error instanceof GivesUpWork)) throw error
          const { message } = error
          return { ok: false, detail: message, question: message }
        })
      }),

    hostsDeployCapabilities: () =>
      gate
        .run('hosts.configure-remote', capabilities)
        .catch((error: unknown) => ({ ok: false, code: 'io', message: told(error).message })),

    hostsDeployRemote: (_page, request) =>
      detailed('hosts.deploy-remote', async () => {
        const { detail } = await capabilities()
        // A text in `deployRemote` is the reason why deploying is closed. It is worked out again
        // here, so the call does not depend on what the page was told earlier.
        if (detail.deployRemote !== undefined) return closed(detail.deployRemote)
        return deploy(request, { hostOf, enrol, alone })
      }),
  }

  async function capabilities() {
    const { station, fleet } = await run(SettingsService.use(({ get }) => get))
    const { remoteManagedInstalls } = fleet
    return computeDeployCapabilities({ stationRole: station.role, remoteManagedInstalls })
  }

  /** Makes the machine a Remote, and shares work with it from then on. */
  async function enrol(host: RemoteHost, isAnew = false): Promise<HostConfigureResult> {
    const { id } = host
    // Stays at the present id unless the callback below runs and `placeOf` decides otherwise.
    let place: Place = { hostId: id }
    const { stationInstallationId, ...result } = await configure(host, async (status) => {
      const { installationId: own } = await run(StationRepository)
      // `everBound` also holds pairs whose host has been removed, which is how a returning machine
      // gets its former id back.
      const [bound, known] = [await run((await targets()).everBound), await run((await hosts()).list)]
      place = placeOf(host, status, { own, bound, hosts: known })
      // Thrown from within `configure`, before the callback has answered a host. If “box” was
      // bound to installation “first” and now reports “fresh”, `gone` is “first”, and the operator
      // is asked before that work is given up.
      if (place.gone !== undefined && !isAnew) {
        throw new GivesUpWork({ code: 'conflict', message: await questionOfRenewal(run, host, place.gone) })
      }
      return place.hostId === id ? host : { ...host, id: place.hostId, hermesId: hermesKeyFor(host) }
    })
    // Nothing has been changed in the records here up to this point, so a failed configuration
    // needs no undoing.
    if (!result.ok) return result
    if (!stationInstallationId) {
      throw refusal('conflict', 'Remote configuration succeeded without a Station installation identity')
    }
    // Read again because configuring takes time, in which the entry may have been removed or
    // edited.
    const now = await hostOf(id)
    if (now.kind !== 'remote' || now.sshEndpoint === undefined) {
      throw refusal('conflict', `configured Station ${id} no longer has an enrolled Remote endpoint`)
    }
    const { hostId, gone } = place
    // Whatever ends this in between, the machine is taken up again under its old name, and the rest is done then.
    if (hostId !== id) {
      // The registry entry keeps its old id until the rename further down, so that a repeated run
      // still finds the host by it.
      await moveCards(run, id, hostId)
      await run((await targets()).remove(id))
    }
    if (gone !== undefined) await run((await run(WorkRepository)).giveUpItemsOf(gone))
    if (hostId !== id) await run((await hosts()).rename(id, hostId))
    // Bound last, under the final id, once cards, work and registry agree on it.
    await run((await targets()).bind({ hostId, stationInstallationId })).catch((error: unknown) => {
      throw refusal('conflict', `configured Station target could not be admitted: ${reasonOf(error)}`)
    })
    // Spreading `false` adds nothing, so the answer has a `hostId` only when the id has changed.
    const renamed = hostId !== id && { hostId }
    return { ...result, ...renamed, message: result.message ?? result.detail }
  }
}

/** What stood on the machine stands on it under its new id. */
async function moveCards(run: Run<CanvasesService>, from: string, to: string): Promise<void> {
  const canvases = await run(CanvasesService)
  for (const { canvasName, doc } of await run(canvases.liveDocuments)) {
    // Compares by identity: `movedToHost` has to return the very same node when there is nothing
    // to move. Canvases without such cards are not written, and a repeated run skips those already
    // done.
    if (doc.nodes.every((node) => movedToHost(node, from, to) === node)) continue
    // Works on the document that `mutate` passes in, not on the one read above, so edits made in
    // between are kept.
    const move = ({ nodes, ...rest }: CanvasDoc) => ({
      ...rest,
      nodes: nodes.map((node) => movedToHost(node, from, to)),
    })
    await runMainAuthoring('hosts.move-cards', () => run(canvases.mutate(canvasName, move)))
  }
}

/** The message asks the operator whether he wants that. */
class GivesUpWork extends RemoteHostsError {}

const closed = (detail: string): HostDeployResult => ({
  ok: false,
  detail,
  code: 'validation',
  message: detail,
  stages: [],
})

const ONLY_A_CENTER = 'Only a Ruvoded Center with established protected topology may mutate the host registry'

const STAYS_RENTED = 'It stays rented and may go on costing money: you can stop it under “Box”.'

const NOT_TOLD =
  'The machine could not be told to stop, and stays in the fleet. Some of its work may be canceled all the same'

const refusal = (code: HostsErrorCode, message: string) => new RemoteHostsError({ code, message })

/**
 * Made for `catch`: it always throws, and the new error has the code `io` whatever code the first
 * one had.
 */
const failed = (what: string) => (error: unknown) => {
  throw refusal('io', `${what}: ${reasonOf(error)}`)
}

const reasonOf = (error: unknown): string =>
  error instanceof Error ? error.message || error.name : String(error)

/**
 * Only these two classes bring a code of their own; anything else becomes `io`. `GivesUpWork` is a
 * subclass and keeps its `conflict`.
 */
function told(error: unknown): { readonly code: HostsErrorCode; readonly message: string } {
  if (error instanceof RemoteHostsError || error instanceof HostOperationShutdownRefused) {
    return { code: error.code as HostsErrorCode, message: error.message }
  }
  return { code: 'io', message: reasonOf(error) }
}
