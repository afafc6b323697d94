/*
 * Builds the doctor's row about this station. `checkStation` starts the look at the Remotes,
 * gathers the local facts meanwhile, lets `assessStationDoctor` turn both into a row, and then
 * tempers that row with the verdict of `assessReadiness`. `remoteHostsNow` works out which
 * machines to ask from this station's role and shares a look in progress through the module-level
 * promise, so callers may overlap in any order.
 */
import { Effect } from 'effect'
import type { DoctorResult } from '../../../shared/ipc/records/application.ts'
import type { Run } from '../../base/subsystem.ts'
import { HostsService } from '../../hosts/index.ts'
import { KernelService } from '../../kernel/index.ts'
import { Ssh } from '../../ssh/index.ts'
import { SettingsService } from '../../state/index.ts'
import { assessSupervisedRuntime, probeSupervisedRuntime } from '../../supervision/index.ts'
import { workControlReadiness } from '../../work/index.ts'
import { runRemoteHostsDoctorSnapshot, type RemoteHostsDoctorSnapshot } from '../host-check.ts'
import { StationFleetPropagation } from '../station-fleet-propagation.ts'
import { StationRepository, StationStatusService, kernelRecordFromSnapshot } from '../../station/index.ts'
import { assessReadiness, stationReadinessMetadata } from './readiness.ts'
import { assessStationDoctor } from './assess-station-doctor.ts'

export type DoctorServices =
  | StationRepository
  | StationStatusService
  | KernelService
  | HostsService
  | SettingsService
  | StationFleetPropagation
  | Ssh

/**
 * Holds the look in progress, not its result: set while one runs, undefined otherwise.
 */
let lookingAtRemotes: Promise<RemoteHostsDoctorSnapshot> | undefined

/** Two rows of the report are about the Remotes, which are asked once for both. */
export function remoteHostsNow(run: Run<DoctorServices>): Promise<RemoteHostsDoctorSnapshot> {
  const look = async () => {
    const [ssh, { supervisor }, hosts] = [
      await run(Ssh),
      await run(StationFleetPropagation),
      await run(HostsService),
    ]
    const { role, hostId } = (await run(SettingsService.use(({ get }) => get))).station
    // A Remote knows itself by the name that its Ruvoded Center gave it, and no other machine.
    const others = (await run(hosts.list)).filter(({ id }) => role !== 'remote' || id !== hostId)
    for (const { sshEndpoint } of others) if (sshEndpoint) ssh.knockAgain(sshEndpoint)
    return runRemoteHostsDoctorSnapshot(ssh, supervisor, others)
  }
  // Callers that overlap get the same promise. `finally` clears it on success and on failure, so a
  // later report looks afresh and a failed look does not stick.
  return (lookingAtRemotes ??= look().finally(() => (lookingAtRemotes = undefined)))
}

/** For the doctor report: whether this station can do its part. */
export async function checkStation(
  run: Run<DoctorServices>,
  session: () => { readonly isReady: boolean; readonly lastFailure: string | undefined },
): Promise<DoctorResult> {
  // Started before the local probes are awaited, so that it runs alongside them.
  const remotes = remoteHostsNow(run)
  // The result is awaited further down. Without this handler, a look that fails in the meantime
  // would count as an unhandled rejection; the failure still reaches the caller through the later
  // `Promise.all`.
  remotes.catch(() => {})
  const [facts, status, supervisedInstalled] = await Promise.all([
    run(Effect.flatMap(StationRepository, ({ statusFacts }) => statusFacts)),
    run(Effect.flatMap(StationStatusService, ({ read }) => read)),
    probeSupervisedRuntime(),
  ])
  const { configuration } = facts
  // A station without configuration is still assessed, with an empty role and `unconfigured` as
  // its host.
  const supervision = assessSupervisedRuntime({
    role: configuration?.role ?? '',
    hostId: configuration?.hostId ?? 'unconfigured',
    supervisedPreferred: configuration?.supervisedPreferred ?? false,
    supervisedInstalled,
  })
  const kernel = kernelRecordFromSnapshot((await run(KernelService)).getSnapshot())
  const isWorkControlReady = workControlReadiness.ready()
  const isSimulationReady = kernel.fault === undefined
  const [readiness, { observations }] = await Promise.all([
    assessReadiness({
      configuration,
      isSupervisorAligned: supervision.aligned,
      hasProjection: facts.projection !== undefined,
      isWorkControlReady,
      isSimulationReady,
    }),
    remotes,
  ])
  // Asked after the awaits, so the row tells how the session is at the end of the gathering.
  const { isReady, lastFailure } = session()
  const row = assessStationDoctor({
    facts,
    supervision,
    kernel,
    status,
    remotes: observations,
    readiness: {
      database: true,
      workControl: isWorkControlReady,
      simulation: isSimulationReady,
      session: isReady,
    },
    undelivered: isReady ? lastFailure : undefined,
  })
  // Readiness can worsen a row but not improve it: `ok` with readiness `degraded` becomes
  // `warning`, while `error` stays `error`.
  return {
    ...row,
    status: row.status === 'error' || readiness.state === 'ready' ? row.status : 'warning',
    detail: `${row.detail}; readiness ${readiness.state}`,
    metadata: { ...row.metadata, ...stationReadinessMetadata(readiness) },
  }
}
