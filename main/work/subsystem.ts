/*
 * Wires the work services to the rest of the application and says how they start, drain and
 * detach. Opening it builds the page's calls at once, while the start step connects the mail and
 * then the control server through which agents work. Both take the same pause check, so a paused
 * seat is judged alike by each. Shutting down has two stages: the server is first told to begin,
 * and the drain then waits for its receipt.
 */
import { Effect } from 'effect'
import { seatPaused } from '../../shared/canvas/factory-pause.ts'
import type { OpenSubsystem, Shell } from '../base/subsystem.ts'
import { CanvasesService } from '../canvas/index.ts'
import { managedPulseDeliver, subscribeManagedPulseReady } from '../harness/index.ts'
import { KernelService, PausePlane } from '../kernel/index.ts'
import { LockPatience } from '../state/index.ts'
import type { SettingsService, StateEngine } from '../state/index.ts'
import { connectedStations } from '../station/index.ts'
import { termPlane } from '../terminal/index.ts'
import type { SeatGates } from './control-operations.ts'
import { startWorkControlServer } from './control-server.ts'
import type { WorkControlServer } from './control-server.ts'
import { createMessageDelivery } from './message-delivery.ts'
import { createSeatBlocks, stopDirectiveFromBlock } from './seat-blocks.ts'
import { workCalls } from './work-calls.ts'
import { workEndings } from './work-endings.ts'
import { WorkLive } from './work-live.ts'
import { WorkRepository } from '../records/index.ts'
import type { WorkRepositoryShape } from '../records/index.ts'
import { sentWorkCalls } from './sent-work.ts'
import type { WorkService } from './work-service.ts'
import type { StationFleetTargetRepository } from '../station/index.ts'

type Services =
  | CanvasesService
  | KernelService
  | PausePlane
  | SettingsService
  | StateEngine
  | StationFleetTargetRepository
  | WorkRepository
  | WorkService

/** An agent that is refused may end its turn, with its work unreported. Its tool waits somewhat longer. */
const AGENT_PATIENCE_MS = 30_000

/** Work between the operator and the agents: the page's calls, the agents' tool, and the mail. */
export const work = {
  services: WorkLive,

  open: ({ run, installation }: Shell<Services>): OpenSubsystem => {
    // Stays undefined until the server has started, so each use below must cope with a start that
    // failed or has not finished.
    let control: WorkControlServer | undefined
    // Does nothing until the mail is connected, which lets detach call it at any time.
    let stopMail = () => {}

    const start = async () => {
      const pause = await run(PausePlane)
      const kernel = await run(KernelService)
      // Looks up the pause state on each call instead of keeping a copy, so a pause takes effect
      // without a restart.
      const isPaused: SeatPaused = (canvasName, doc, nodeId) =>
        seatPaused(pause.stateFor(canvasName), doc, nodeId)
      // The mail is connected before the server starts. If the server then fails, stopMail is
      // already set and detach can still undo the subscriptions.
      stopMail = connectMail(await run(CanvasesService), await run(WorkRepository), pause, isPaused)
      control = await startWorkControlServer({
        // Gives the longer lock patience to whatever the control server runs. The page's calls use
        // the plain run and do not get it.
        run: (operation) => run(Effect.provideService(operation, LockPatience, AGENT_PATIENCE_MS)),
        version: installation.version,
        gates: {
          ...createSeatBlocks(),
          seatPaused: isPaused,
          markHeldBack: pause.markHeldBack,
          markStored: (seat, isStored) => kernel.markStored(seat, isStored),
          stopDirectiveFromBlock,
        },
      })
    }

    const endings = workEndings({
      run,
      // The pause plane is fetched when nodes are put to rest, since these endings are built
      // before the start step has run.
      rest: async (nodes) => (await run(PausePlane)).rest(nodes),
      isLive: (hostId, installationId) => connectedStations.isLive(hostId, installationId),
    })

    return {
      calls: {
        ...workCalls(run),
        ...sentWorkCalls(run),
        workTask: (_page, canvasName, nodeId, id) =>
          run(WorkRepository.use(({ readTask }) => readTask({ canvasName, nodeId }, id))),
        workArtifact: (_page, canvasName, nodeId, id) =>
          run(WorkRepository.use(({ readArtifact }) => readArtifact({ canvasName, nodeId }, id))),
        workMail: (_page, canvasName, nodeId, id) =>
          run(WorkRepository.use(({ readMail }) => readMail({ canvasName, nodeId }, id))),
        workTasksInWork: (_page, place) => endings.tasksAt(place),
        workEndTasks: (_page, place) => endings.end(place),
      },
      start: [
        {
          name: 'work control',
          run: start,
          // Only begins the shutdown; waiting for the outcome is left to the drain below.
          onQuit: () => control?.beginShutdown(),
          failure: {
            message: '[work-control] failed to start:',
            exitReason: 'work-control-startup-failure',
          },
        },
      ],
      end: [
        {
          name: 'work control',
          // Reports nothing if no server was started or its receipt is clean. Otherwise the
          // message names what was retained: labels "a" and "b" give "retained a, b", and an empty
          // list gives "retained transport state".
          drain: async () => {
            const receipt = await control?.drainOnQuit()
            if (receipt === undefined || receipt.clean) return undefined
            const retained = receipt.retainedLabels.join(', ') || 'transport state'
            return { message: `work control shutdown retained ${retained}` }
          },
        },
      ],
      detach: () => {
        stopMail()
        control?.beginShutdown()
      },
    }
  },
}

type SeatPaused = SeatGates['seatPaused']

/** Looks after the mail whenever a seat may take some. Answers how to stop that. */
function connectMail(
  canvases: CanvasesService['Service'],
  repository: WorkRepositoryShape,
  pause: PausePlane['Service'],
  isPaused: SeatPaused,
): () => void {
  const messageDelivery = createMessageDelivery({
    canvases,
    work: repository,
    seatPaused: isPaused,
    type: managedPulseDeliver,
  })
  // Four events can make mail deliverable: a change in the repository, a managed terminal becoming
  // ready, a terminal being attached, and a canvas resuming. Each entry must yield an unsubscribe
  // function, because the returned stop function calls them all.
  const subscriptions = [
    repository.subscribeChanges(messageDelivery.onInboxChanged),
    subscribeManagedPulseReady(({ bindingId }) => messageDelivery.onManagedTerminalIdle(bindingId)),
    termPlane.attached.add(messageDelivery.onTerminalAttached),
    pause.subscribe((canvasName) => {
      // The subscription also fires when a canvas is not playing, and then there is nothing to
      // resume.
      if (pause.stateFor(canvasName).playing) messageDelivery.onResumed(canvasName)
    }),
  ]
  return () => subscriptions.forEach((unsubscribe) => unsubscribe())
}
