/*
 * Describes the application as two ordered lists: steps that start it and components that end it.
 * The functions in them run when the caller gets to them, not while the lists are built. The
 * canvas control server is shared through a variable that its start step fills and that the quit
 * entries and `detach` read. A drain gives undefined when nothing is left over, else a message
 * that names what is.
 */
import type { Platform } from '../../platform/index.ts'
import { type CanvasControlServer, startCanvasControlServer } from '../canvas/control-server.ts'
import { setSeatResourcesPath } from '../harness/seat-environment.ts'
import { answerForAbsentServices } from '../ipc/absent-services.ts'
import { createBroadcast } from '../ipc/broadcast.ts'
import { registerCanvasIpc } from '../ipc/canvas-ipc.ts'
import { registerDoctorIpc } from '../ipc/doctor-ipc.ts'
import { registerTerminalIpc } from '../ipc/terminal-ipc.ts'
import { trustedRendererIpc } from '../ipc/trusted-sender.ts'
import { registerUsageIpc } from '../ipc/usage-ipc.ts'
import { appProcessPlane } from '../process/app-process-plane.ts'
import { terminateAdapterChildrenOnQuit } from '../process/owned-file-run.ts'
import { resolvedSpawnEnv } from '../process/spawn-environment.ts'
import { configurePeerPidHelperRoots } from '../process/unix-peer.ts'
import { registerSettingsIpc } from '../state/settings-ipc.ts'
import { ensureInstallation } from '../station/installation.ts'
import { termPlane, termPlaneBlocksAppExit } from '../terminal/term-plane.ts'
import type { Installation } from './installation.ts'
import type { QuitComponent } from './quit/drains.ts'
import { assessLiveWork } from './quit/live-work.ts'
import type { AppRuntime } from './runtime.ts'
import { wireSeats } from './seats.ts'
import type { StartStep } from './start/steps.ts'
import { wireServices } from './wiring.ts'

interface Options {
  readonly platform: Platform
  readonly installation: Installation
  readonly runtime: AppRuntime
  /** The folder under which `.orlend` holds the control sockets. */
  readonly controlHome: string
}

/** What the application consists of: in which order its parts start, and in which order they end. */
export function createComponents({ platform, installation, runtime, controlHome }: Options) {
  // Stays undefined until its start step has succeeded. A quit may come earlier or after a failed
  // start, so its readers use `?.`.
  let canvasControl: CanvasControlServer | undefined

  const run: AppRuntime['runPromise'] = (operation) => runtime.runPromise(operation)
  const channels = trustedRendererIpc(platform.channels)
  const broadcast = createBroadcast(platform)
  const { dialogs, loginItems } = platform
  // Serves the page's calls and the canvas control server alike: both get an empty list of
  // bundles, on a refresh too.
  const nothingKnown = async () => ({ bundles: [] })

  const start: readonly StartStep[] = [
    { name: 'login environment', run: resolvedSpawnEnv },
    { name: 'peer helper', run: () => configurePeerPidHelperRoots(installation.peerHelperRoots) },
    // Opens the database as well: without it nothing below makes sense.
    { name: 'installation', run: () => run(ensureInstallation) },
    {
      name: 'page calls',
      // Comes after the installation step because these handlers may be called as soon as they are
      // registered, and their operations run on the same runtime.
      run: () => {
        registerSettingsIpc({ channels, broadcast, dialogs, loginItems, run })
        registerCanvasIpc({ channels, run, snapshots: { current: nothingKnown, refresh: nothingKnown } })
        registerDoctorIpc({ channels, dialogs, run })
        registerUsageIpc({ channels, broadcast, run })
        registerTerminalIpc({ channels, run, plane: termPlane })
        answerForAbsentServices(channels, installation.version)
      },
    },
    {
      name: 'seats',
      run: () => {
        setSeatResourcesPath(installation.resourcesPath)
        wireSeats(termPlane, channels, broadcast)
      },
    },
    { name: 'services', run: () => wireServices(runtime, broadcast) },
    {
      name: 'canvas control',
      // The variable is set only once the server has started; if the start throws, there is
      // nothing to close later.
      run: async () => {
        canvasControl = await startCanvasControlServer({
          home: controlHome,
          run,
          currentSnapshots: nothingKnown,
          spawnChild: appProcessPlane.spawnChild,
        })
      },
      onQuit: () => canvasControl?.beginShutdown(),
      failure: { message: '[canvas-control] failed to start:', exitReason: 'canvas-control-startup-failure' },
    },
    {
      name: 'terminal control',
      run: () => termPlane.start({ home: controlHome, spawnChild: appProcessPlane.spawnChild }),
      onQuit: () => termPlane.beginShutdown(),
      failure: { message: '[term] control socket failed to start:' },
    },
  ]

  // The processes stand last: the terminals and the canvas control server start their children
  // through `appProcessPlane`, so it ends after those who use it.
  const end: readonly QuitComponent[] = [
    {
      name: 'terminals',
      beginShutdown: (reason) => termPlane.beginShutdown(reason),
      drain: async (reason) => {
        const receipt = await termPlane.drainOnQuit(reason)
        if (receipt.clean) return undefined
        const { retainedLabels, diagnostics, control } = receipt
        // Labels of the control socket get a prefix to tell them from the terminals' own. With `a`
        // retained, `a` and `b` as diagnostics and `c` from the control, the detail reads "a; b;
        // control:c", as the set drops the second `a`.
        const ofControl = control?.retainedLabels.map((label) => `control:${label}`) ?? []
        const detail =
          [...new Set([...retainedLabels, ...diagnostics, ...ofControl])].join('; ') || 'unknown resource'
        // Both outcomes report what was retained; only the one that does not block the exit is
        // marked harmless, and it names the reason for the quit as well.
        return termPlaneBlocksAppExit(receipt)
          ? { message: `terminal plane shutdown retained ${detail}` }
          : {
              message: `[term] quit continues with non-host terminal retention (${reason}): ${detail}`,
              harmless: true,
            }
      },
    },
    {
      name: 'canvas control',
      drain: async () => {
        const receipt = await canvasControl?.close()
        // There is no receipt when the server never started, which counts as nothing left over.
        if (receipt === undefined || receipt.clean) return undefined
        const retained = receipt.retainedLabels.join(', ') || 'transport state'
        return { message: `canvas control shutdown retained ${retained}` }
      },
    },
    {
      name: 'adapters',
      // The promise is dropped here because this step only sets the ending going. `drain` calls
      // the same function again and waits for its result, so it has to bear being called twice.
      beginShutdown: () => void terminateAdapterChildrenOnQuit(),
      drain: async () => {
        const { settled, pending } = await terminateAdapterChildrenOnQuit()
        return settled ? undefined : { message: `adapter shutdown retained ${pending} operation(s)` }
      },
    },
    {
      name: 'processes',
      beginShutdown: () => appProcessPlane.beginShutdown(),
      drain: async () => {
        const { clean, stragglers } = await appProcessPlane.drainOnQuit()
        if (clean) return undefined
        // A child reads like "source:purpose@2 pid=41"; one without a process id leaves the last
        // part out.
        const list = stragglers
          .map(
            ({ source, purpose, generation, pid }) =>
              `${source}:${purpose}@${generation}${pid ? ` pid=${pid}` : ''}`,
          )
          .join(', ')
        return { message: `app process shutdown retained ${stragglers.length} child generation(s): ${list}` }
      },
    },
  ]

  // `liveWork` counts anew at each call, and the number of running terminals is the one input that
  // varies; the others are fixed at empty or zero.
  return {
    start,
    end,
    /** The page's last saves go over the page's own road; other programs are refused from now on. */
    detach: () => canvasControl?.beginShutdown(),
    /** What a quit would interrupt. */
    liveWork: () =>
      assessLiveWork({
        armed: new Map(),
        nextFire: new Map(),
        attachedHerdrStreams: 0,
        localTerminalSessions: termPlane.runningCount(),
      }),
  }
}
