/*
 * Builds one supervisor for the connections to Remotes and ties it to the services whose changes
 * it has to pass on. Subscriptions to canvases, pauses, work and targets end in a wake or a
 * reconcile, and the supervisor calls back into the functions given here to connect, synchronize
 * and answer reports. It starts only once the settings carry the role 'command-center', either at
 * the first reading or by a later change. The returned handle shares the supervisor and the
 * projection source with those callbacks, so dismissing, keeping and welcoming a machine act on
 * the same state.
 */
import type { InstallationId } from '../../shared/work/types.ts'
import type { Run } from '../base/subsystem.ts'
import { CanvasesService } from '../canvas/index.ts'
import { farSeats } from '../harness/index.ts'
import { PausePlane } from '../kernel/index.ts'
import { Ssh } from '../ssh/index.ts'
import { SettingsService, StateEngine } from '../state/index.ts'
import { WorkRepository } from '../records/index.ts'
import { stationControlErrorEnvelope } from './api/dispatch.ts'
import { StationApiService } from './api/types.ts'
import { StationPeerExchange } from './peer/peer-exchange.ts'
import {
  StationFleetTargetRepository,
  StationRepository,
  connectedStations,
  stationControlOk,
} from '../station/index.ts'
import type { StationFleetTargetIdentity, StationProtocolPeerDiagnostics } from '../station/index.ts'
import { termPlane } from '../terminal/index.ts'
import { FleetSupervisor } from './fleet-supervisor.ts'
import { resolvePeerRoute } from './peer-route.ts'
import { ProjectionSource } from './projection-source.ts'
import { endWorkOf } from './farewell.ts'
import { synchronizeReport, propagate } from './propagate.ts'
import { selectPeersWithUnsentWork } from './unsent-work.ts'

/** Work comes in bursts, and each burst is told once. */
const WORK_DELAY_MS = 20

/**
 * All that an effect handed to run may require. The layer asks its context for this same union, so
 * a service newly used here has to be named here too.
 */
export type FleetServices =
  | CanvasesService
  | PausePlane
  | SettingsService
  | Ssh
  | StateEngine
  | StationApiService
  | StationFleetTargetRepository
  | StationRepository
  | WorkRepository

interface Options {
  readonly run: Run<FleetServices>
  readonly diagnostics: StationProtocolPeerDiagnostics
}

const READY = { database: true, workControl: true, simulation: true, session: true }

/** Keeps the Remotes of a Ruvoded Center up to date, as soon as this installation is one. */
export async function startFleet({ run, diagnostics }: Options) {
  // The names on the left follow the order of the list, so both have to change together. If one
  // service cannot be had, this rejects before anything is subscribed.
  const [ssh, state, station, api, fleet, canvases, pause, work, settings] = await Promise.all([
    run(Ssh),
    run(StateEngine),
    run(StationRepository),
    run(StationApiService),
    run(StationFleetTargetRepository),
    run(CanvasesService),
    run(PausePlane),
    run(WorkRepository),
    run(SettingsService),
  ])
  const exchange = new StationPeerExchange(ssh, station.installationId, diagnostics)
  // The wake callback names the supervisor, which is initialized only further down. It may
  // therefore be called only after this function has got there; during construction it would
  // throw.
  const source = new ProjectionSource(run, {
    canvasesOf: (hostId) => termPlane.router.canvasesOf(hostId),
    wake: (hostId) => supervisor.wake('all', hostId),
  })

  const supervisor = new FleetSupervisor({
    targets: () => run(fleet.list),
    connect: async (target, onRemoteReport) => {
      // A report can arrive while the greeting is still being dealt with. It waits on this
      // promise, so none is handled before the meeting is recorded; if the meeting fails, the
      // promise stays pending and the session is closed.
      const met = Promise.withResolvers<void>()
      const session = await exchange.open(await resolvePeerRoute(ssh, target), (report) =>
        met.promise.then(() => onRemoteReport(report)),
      )
      // Attached before the meeting, so that a session closed because its meeting failed gives up
      // its seats as well.
      void session.closed.then(() => farSeats.lose(target.stationInstallationId))
      try {
        await run(api.meet(session.greeting))
        met.resolve()
        return session
      } catch (error) {
        void session.close()
        throw error
      }
    },
    synchronize: async (target, session, news, known) => {
      const goOnSoon = () => supervisor.wake('work', target.hostId)
      const options = { run, source, goOnSoon }
      // Without a known state, or when everything may have changed, the whole is propagated and
      // gives a new state. For mere work, only a report goes out against the known projection, and
      // that state stays as it was.
      if (known === undefined || news === 'all') return propagate(target, session, options)
      await synchronizeReport(target, session, known.projection, options)
      return known
    },
    onRemoteReport: async (report) => {
      const peer = { kind: 'enrolled-remote', installationId: report.senderInstallationId } as const
      try {
        const response = await run(api.handle(report, READY, peer))
        // Either side may have more than fitted into one batch. Only a response that is itself a
        // report has a batch, hence the check of op; another round is then woken for this sender.
        const hasMore = report.batch.hasMore || (response.op === 'report' && response.batch.hasMore)
        if (hasMore) wakeWithWork(new Set([report.senderInstallationId]))
        return stationControlOk(response)
      } catch (error) {
        console.warn(`[station-fleet] report of ${report.senderInstallationId} refused:`, error)
        return stationControlErrorEnvelope(error)
      }
    },
    onLive: ({ hostId, stationInstallationId }, session) =>
      connectedStations.activate(hostId, stationInstallationId, session),
  })

  const wakeWithWork = (peers: ReadonlySet<string>) => {
    for (const { hostId, stationInstallationId } of supervisor.statuses()) {
      if (peers.has(stationInstallationId)) supervisor.wake('work', hostId)
    }
  }
  let looking: NodeJS.Timeout | undefined
  const lookForWork = () => {
    // A timer that is already pending is kept, not restarted: changes at 0, 5 and 19 ms lead to
    // one look about 20 ms after the first. It is cleared before the reading begins, so a change
    // during the reading sets a new one.
    looking ??= setTimeout(() => {
      looking = undefined
      if (supervisor.statuses().length === 0) return
      void run(
        state.read('fleet.unsent', (db) => selectPeersWithUnsentWork(db, station.installationId)),
      ).then(wakeWithWork, (error: unknown) =>
        console.warn('[station-fleet] work could not be looked for:', error),
      )
    }, WORK_DELAY_MS).unref()
  }

  /** A machine may be away when it gets a card on a canvas of which it has told before. */
  const takeInNoted = async () => {
    // The machines are taken one after another, and the first failure leaves out the rest until
    // the next call.
    for (const { stationInstallationId } of await run(fleet.list)) {
      await run(api.takeInNoted(stationInstallationId))
    }
  }

  const complain = (error: unknown) => console.warn('Station fleet reconciliation failed', error)
  // Runs for the current settings and again at each change of them, so the supervisor may be
  // started repeatedly. Any other role is ignored here and stops nothing.
  const startOnceCenter = ({ station: { role } }: { readonly station: { readonly role: string } }) => {
    if (role === 'command-center') void supervisor.start().then(takeInNoted).catch(complain)
  }
  const unsubscribe = [
    // Without a detail it was only work that changed.
    canvases.subscribeChanges((_name, detail) => {
      if (!detail || !supervisor.isRunning) return
      supervisor.wake('all')
      void takeInNoted().catch(complain)
    }),
    pause.subscribe(() => supervisor.wake('all')),
    work.subscribeChanges(lookForWork),
    fleet.subscribeChanges(() => void supervisor.reconcile().catch(complain)),
    settings.subscribe(startOnceCenter),
  ]
  // Read after subscribing, so that a role set while this reading is under way is not missed.
  startOnceCenter(await run(settings.get))

  /** A machine that was dismissed and stays after all goes on working. */
  const keep = ({ hostId, stationInstallationId }: StationFleetTargetIdentity) => {
    source.rest(stationInstallationId, false)
    supervisor.reconnect(hostId)
  }

  return {
    supervisor,
    keep,
    /** One that is away hears of it when it is back. */
    settleLostCards: async (target: StationFleetTargetIdentity, answer: 'bring-back' | 'end') => {
      // Bringing back is awaited before the wake, so the round that follows already finds the
      // answer. If it fails, nobody is woken.
      if (answer === 'bring-back') await source.undecided.bringBack(target)
      else source.undecided.letGo(target)
      supervisor.wake('all', target.hostId)
    },
    /** Stops the work of a connected Remote before it is removed. Fails when it is not told. */
    dismiss: async (target: StationFleetTargetIdentity) => {
      const { hostId, stationInstallationId } = target
      // The source is put to rest and the connection retired before the work is ended. A failed
      // synchronization is thrown, so that the catch undoes the rest through keep and the caller
      // still gets the error. After success the installation stays at rest until it is kept or
      // welcomed.
      source.rest(stationInstallationId, true)
      connectedStations.retire(hostId)
      try {
        await endWorkOf(run, stationInstallationId, async () => {
          const result = await supervisor.synchronize(hostId)
          if (!result.ok) throw result.error
        })
      } catch (error) {
        keep(target)
        throw error
      }
    },
    /** A machine that was removed may come back. */
    welcome: (installation: InstallationId) => source.rest(installation, false),
    stop: async () => {
      // The subscriptions go first, since one still alive could set a new timer or wake a
      // supervisor that is stopping.
      for (const stop of unsubscribe) stop()
      clearTimeout(looking)
      await supervisor.stop()
    },
  }
}
