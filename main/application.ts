/*
 * Puts the main process together and runs it from start to end. Module level builds the
 * subsystems, windows, teardown and quit, which refer to each other through closures, and then
 * registers the handlers for the app's events. Once the app is ready, startMainProcess settles
 * whether this process stays, opens a window ahead, runs the start steps and at last lets links
 * and windows in. A failure on that way is told to the operator and leaves through the teardown.
 * The variables productStarted, origin, wantedAgain and the promise quitBegins hold the state
 * these parts share.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { Effect } from 'effect'
import { createQuitPreparationArbiter } from './app/quit/arbiter.ts'
import { createAuthoringCommit } from './app/quit/authoring-commit.ts'
import { hasLiveWork } from './app/quit/live-work.ts'
import { installProcessSignalTermination, PROCESS_SIGNAL_EXIT_GRACE_MS } from './app/quit/process-signals.ts'
import { createQuit } from './app/quit/quit.ts'
import { createSignalQuitState } from './app/quit/signal-state.ts'
import { createTeardown } from './app/quit/teardown.ts'
import { ENROLMENT_START } from './base/order.ts'
import { createAppRuntime, openSubsystems } from './app/subsystems.ts'
import { resolveControlHome } from './app/start/control-home.ts'
import { adviceInTime, tellFailedStart } from './app/start/failed-start.ts'
import { runStart } from './app/start/steps.ts'
import { inPlainWords } from './base/plain-words.ts'
import { CanvasQuiesceAndFlushError, createCanvasFlushes } from './app/window/canvas-flush.ts'
import { latestNodeRefUri, makeNodeRefIngress } from './app/window/node-refs.ts'
import { createOperatorWindows } from './app/window/operator-windows.ts'
import { installTrustedRendererProtocol } from './app/window/page-scheme.ts'
import { installTrustedRendererPermissionPolicy } from './app/window/permission-policy.ts'
import { resolveRendererSurfaceTimeoutMs } from './app/window/surface-readiness.ts'
import {
  DEVELOPMENT_RENDERER_URL,
  resolveTrustedRendererOrigin,
  type TrustedRendererOrigin,
} from './app/window/trusted-origin.ts'
import { makeLinkOpener } from './browser/index.ts'
import { CanvasesService, mainAuthoringGate, resolveNodeRef } from './canvas/index.ts'
import { e2e, headless, installation, isolateFocus, platform } from './desktop.ts'
import { spawnEnvSettled, startProgramsAfter } from './process/index.ts'
import { adviceAtStart, SettingsService, StateEngine } from './state/index.ts'
import { ensureSupervised } from './supervision/index.ts'

const RENDERER_SURFACE_READY_TIMEOUT_MS = 30_000
/** The page asks for its canvas as soon as it stands. */
const CANVAS_SHOWS_MS = 500
/** On a slow machine agents begin before the page is there. */
const LONGEST_START_MS = 3_000
const WITHOUT_WINDOW =
  'it runs without a window on this machine, as a service does. To use it here, end that one first.'

const { isPackaged } = installation
const { app } = platform
const controlHome = resolveControlHome({
  envHome: process.env.HOME,
  shellHome: app.homePath,
  userData: app.userDataPath,
  e2e,
  headless,
  packaged: isPackaged,
})

/**
 * Turns true once all start steps have finished. Others read it through closures, so they see the
 * change.
 */
let productStarted = false
/** Somebody has opened the application, perhaps by a link, while it was about to end. */
let wantedAgain: { readonly link?: string } | undefined
/**
 * Stays undefined until the page step has run, which is why the windows get a function and not the
 * value.
 */
let origin: TrustedRendererOrigin | undefined
/**
 * Resolved when the teardown closes admission, so that programs waiting for their start do not
 * hold up a quit.
 */
const quitBegins = Promise.withResolvers<void>()

const runtime = createAppRuntime(app)
/**
 * The three functions passed last are hoisted, but they use teardown and quit, which are constants
 * defined further down. They can be handed over here but must not be called before those lines
 * have run.
 */
const parts = openSubsystems({ platform, installation, runtime, controlHome, startAgain, mayQuit, quitTo })

const arbiter = createQuitPreparationArbiter()
const signalState = createSignalQuitState()
const flushes = createCanvasFlushes({
  channels: platform.channels,
  gate: mainAuthoringGate,
  onPageQuiesced: arbiter.observeRendererGateQuiesced,
})
const nodeRefs = makeNodeRefIngress(
  (ref) => runtime.runPromise(Effect.flatMap(CanvasesService, (canvases) => resolveNodeRef(canvases, ref))),
  (message) => {
    if (headless) return
    platform.dialogs.messageBox(windows.currentTrustedMainWindow(), message).catch(() => undefined)
  },
)
const authoring = createAuthoringCommit(
  mainAuthoringGate,
  async (epoch) => {
    // Without a window to save there is nothing to flush, and the commit goes on.
    const window = windows.windowToSave()
    if (window !== undefined) await flushes.requestCanvasQuiesceAndFlush(window, epoch)
  },
  () => productStarted,
)
const teardown = createTeardown({
  components: parts.end,
  arbiter,
  onAdmissionClosed: () => {
    quitBegins.resolve()
    nodeRefs.close()
  },
  onDetach: () => {
    // Somebody may have opened the application during the quit. The new start is requested here,
    // as this process can no longer serve them.
    startWhenWanted()
    parts.detach()
  },
  disposeServices: parts.endServices,
  exit: app.exit.bind(app),
  onExitBlocked: () => {
    quit.forgetConfirmation()
    windows.recreateWindowIfEmpty()
  },
})
const windows = createOperatorWindows({
  platform,
  bridgeScript: installation.bridgeScript,
  origin: () => origin,
  surfaceTimeoutMs: resolveRendererSurfaceTimeoutMs(
    isPackaged,
    e2e,
    process.env.ORLEND_E2E_RENDERER_SURFACE_TIMEOUT_MS,
    RENDERER_SURFACE_READY_TIMEOUT_MS,
  ),
  isolateFocus,
  arbiter,
  signalState,
  teardown,
  flushes,
  nodeRefs,
  productStarted: () => productStarted,
  programsRun: () => hasLiveWork(parts.liveWork()),
  exitWithReason: exitFailedStart,
  browserHost: parts.browserHost,
  openLink: makeLinkOpener(platform),
})
const quit = createQuit({
  headless,
  arbiter,
  signalState,
  teardown,
  authoring,
  liveWork: parts.liveWork,
  confirm: (prompt) => platform.dialogs.messageBox(windows.currentTrustedMainWindow(), prompt),
  quitApp: () => app.quit(),
  startAgain: () => {
    app.relaunch()
    app.quit()
  },
  destroyQuiescedRenderer: windows.destroyQuiescedRenderer,
  recreateWindowIfEmpty: windows.recreateWindowIfEmpty,
  resumeWindow: () => {
    // The quit did not go through and this process lives on, so it serves the wish itself.
    // Clearing it keeps a later quit from starting the application again.
    if (wantedAgain) quit.stay()
    wantedAgain = undefined
    return windows.resumeWindow()
  },
  isUnsaved: (error) => error instanceof CanvasQuiesceAndFlushError,
  // Narrower than the test above: each failure that counts here is also unsaved, but not the other
  // way round.
  isQuiescedFailure: (error) => error instanceof CanvasQuiesceAndFlushError && error.quiesced,
})

app.on('open-url', (event, url) => {
  event.preventDefault()
  nodeRefs.queueNodeRefUri(url)
})
// A link can come with the first start, with a second one or as an event. All three end in the
// same queue, which opens only at the end of a successful start.
openNodeRef(app.arguments)

app.on('second-instance', (event, commandLine) => {
  openNodeRef(commandLine)
  // During the preparation of a quit the wish is only noted, for onDetach or resumeWindow to act
  // on. After the detach the new start is requested right here.
  if (!headless && (arbiter.preparing() || teardown.detached())) {
    // A later opening without a link keeps the earlier link: first with one, then without, still
    // starts with the first.
    wantedAgain = { link: latestNodeRefUri(commandLine) ?? wantedAgain?.link }
    if (teardown.detached()) startWhenWanted()
    return
  }
  quit.stay()
  event.waitFor(headless ? Promise.reject(new Error(WITHOUT_WINDOW)) : windows.presentOrCreate())
})
app.on('activate', () => {
  nodeRefs.retryActiveNodeRef()
  if (!headless) windows.recreateWindowIfEmpty()
})
void app
  .whenReady()
  .then(startMainProcess)
  .catch(async (error: unknown) => {
    // A quit has taken away what the start stands on.
    if (teardown.detached()) return
    console.error('[startup] initialization failed:', inPlainWords(error))
    const window = windows.currentTrustedMainWindow()
    const failed = { dialogs: platform.dialogs, headless, window, error }
    // Of our own failures only those of the state come here.
    const isOfState = error instanceof Error && '_tag' in error
    const advice = isOfState ? await adviceInTime(failed, adviceAtStart(error)) : ''
    // Asked again because a quit may have come while the advice was awaited.
    if (teardown.detached()) return
    if (advice) console.error(advice)
    await exitFailedStart(1, 'startup-failure', error, advice)
  })

app.on('window-all-closed', windows.quitWhenNoOperatorWindow)
app.on('before-quit', quit.onBeforeQuit)
app.on('will-quit', () => teardown.detachRuntimeOnQuit('will-quit'))
installProcessSignalTermination({
  app,
  cleanup: quit.signalTerminationCleanup,
  // A committed quit has passed the point where it could be called off, so a forced exit is
  // allowed then too.
  allowForceExit: () => signalState.forceExitAllowed() || arbiter.committed(),
})

async function startMainProcess(): Promise<void> {
  // Only a description: each run reads the settings anew, once for the supervision and once to see
  // whether enrolment is awaited.
  const readSettings = Effect.flatMap(SettingsService, ({ get }) => get)
  const staysHere =
    !isPackaged ||
    (await ensureSupervised({
      app,
      station: async () => (await runtime.runPromise(readSettings)).station,
      exit: (reason) => teardown.exitAfterDetach(0, reason),
    }))
  // Supervision may have handed the work to another process, or a quit may have begun while it was
  // awaited. Nothing has been opened yet in either case.
  if (!staysHere || teardown.shutdownAdmissionClosed()) return
  if (!headless) {
    windows.openAhead()
    // The earliest of three ends the wait. A first page after 1200 ms lets programs start at 1700
    // ms; one after 2700 ms would make it 3200 ms, so the limit of 3000 ms comes first.
    const canvasShows = windows.firstPage.then(() => sleep(CANVAS_SHOWS_MS))
    // Whoever waits to start a program would hold up a quit.
    startProgramsAfter(Promise.race([canvasShows, sleep(LONGEST_START_MS), quitBegins.promise]))
  }
  const servePage = {
    name: 'page',
    run: async () => {
      // Without a development server the built page is served, as in an installed application.
      const developmentUrl = process.env[DEVELOPMENT_RENDERER_URL]
      const built = isPackaged || developmentUrl === undefined
      // Throws when the configured address is no exact loopback root. It is set before the
      // permission policy below, which needs its address in development.
      origin = resolveTrustedRendererOrigin(built, developmentUrl)
      if (built) await installTrustedRendererProtocol(platform.session.protocol, installation.rendererRoot)
      installTrustedRendererPermissionPolicy(
        platform.session,
        windows.currentTrustedMainWindow,
        built ? undefined : origin.initialUrl,
      )
    },
    failure: {
      message: '[window] trusted renderer protocol setup failed\n',
      exitReason: 'trusted-renderer-startup-failure',
    },
  }
  const waitsToBeEnrolled =
    isPackaged && headless && (await runtime.runPromise(readSettings)).station.role === ''
  // While enrolment is awaited only the steps named in ENROLMENT_START remain. The page step is in
  // the list either way.
  const steps = parts.start.filter(({ name }) => !waitsToBeEnrolled || ENROLMENT_START.includes(name))
  const finished = await runStart([servePage, ...steps], {
    quitting: teardown.shutdownAdmissionClosed,
    exit: exitFailedStart,
  })
  if (!finished) return
  // Set before links and windows are let in, because the windows and the authoring commit ask for
  // it.
  productStarted = true
  process.on('uncaughtException', (error) => {
    // An error that nobody caught must not end the work of all agents.
    console.error('[runtime] unexpected error:', error)
    // The error may have broken off a quit, which could not be asked for again.
    if (teardown.detached()) setTimeout(() => app.exit(1), PROCESS_SIGNAL_EXIT_GRACE_MS).unref()
  })
  nodeRefs.open()
  if (!headless) {
    windows.admit()
    windows.createWindow()
  }
  // It reads the whole database, and the page would wait for the disk. No agent can start before.
  await spawnEnvSettled()
  await runtime.runPromise(StateEngine.use(({ checked }) => checked))
}

function mayQuit(): Promise<boolean> {
  return quit.mayQuit()
}

function quitTo(lastAct: () => void): Promise<boolean> {
  return quit.quitTo(lastAct)
}

/** A service manager starts its own program again after a failure, and would end one that we start. */
function startAgain(reason: string): void {
  // systemd sets this variable for the services it runs. There a status of 1 reports a failure, so
  // that the manager starts the program again; elsewhere the relaunch does it and the status is 0.
  const isService = process.env.INVOCATION_ID !== undefined
  if (!isService) app.relaunch()
  void teardown.exitAfterDetach(isService ? 1 : 0, reason)
}

async function exitFailedStart(status: number, reason: string, error: unknown, advice = ''): Promise<void> {
  const { dialogs } = platform
  windows.closeAhead()
  const window = windows.currentTrustedMainWindow()
  // The status to exit with is what this returns, not the one passed in. The teardown waits until
  // the operator has been told.
  const told = await tellFailedStart({ dialogs, headless, window, status, error, advice })
  await teardown.exitAfterDetach(told, reason)
}

function startWhenWanted(): void {
  if (wantedAgain) app.relaunch({}, wantedAgain.link)
}

function openNodeRef(commandLine: readonly string[]): void {
  const uri = latestNodeRefUri(commandLine)
  if (uri !== undefined) nodeRefs.queueNodeRefUri(uri)
}
