/*
 * Joins the subsystems into one application: one Effect runtime made of their service layers, and
 * one set of start steps, end steps and page calls. createAppRuntime comes first, as its runtime
 * goes into openSubsystems. There every part that can be opened gets the same shell, and what it
 * answers is collected, put in order and handed to the caller. The shell reaches back into the
 * opened parts for checks and member activity, so those two work only once all parts are open.
 */
import { Layer, ManagedRuntime } from 'effect'
import type { Application, Platform } from '../../platform/index.ts'
import { webPages } from '../browser/subsystem.ts'
import { canvases } from '../canvas/subsystem.ts'
import { seats } from '../harness/subsystem.ts'
import { usage } from '../harness/usage/subsystem.ts'
import { chats } from '../chat/subsystem.ts'
import { startsInThisRun } from '../base/demo-mode.ts'
import { demo } from '../demo/subsystem.ts'
import { herdr } from '../herdr/subsystem.ts'
import { hosts } from '../hosts/subsystem.ts'
import { answerCalls } from '../ipc/calls.ts'
import { createPush } from '../ipc/push.ts'
import { trustedRendererIpc } from '../ipc/trusted-sender.ts'
import { kernel, pause, snapshots } from '../kernel/subsystem.ts'
import { doctor } from '../process/doctor/subsystem.ts'
import { processes } from '../process/subsystem.ts'
import { state } from '../state/subsystem.ts'
import { ssh } from '../ssh/subsystem.ts'
import { fleet, machines, stationControl } from '../fleet/subsystem.ts'
import { station } from '../station/subsystem.ts'
import { terminals } from '../terminal/subsystem.ts'
import { updates } from '../update/subsystem.ts'
import { workRecords } from '../records/subsystem.ts'
import { work } from '../work/subsystem.ts'
import type { Installation } from '../base/subsystem.ts'
import { runChecks } from './checks.ts'
import { CHECK_ORDER, END_ORDER, inOrder, START_ORDER } from '../base/order.ts'
import { assessLiveWork } from './quit/live-work.ts'
import { type OpenSubsystem, type Shell, TheApplication } from '../base/subsystem.ts'

/**
 * All parts of the application, each below those that stand on its services. In which order their steps run at the start
 * and at the end is said in `base/order.ts`.
 */
const subsystems = [
  state,
  processes,
  ssh,
  station,
  hosts,
  workRecords,
  canvases,
  pause,
  work,
  stationControl,
  fleet,
  machines,
  chats,
  snapshots,
  kernel,
  usage,
  doctor,
  seats,
  terminals,
  webPages,
  herdr,
  updates,
  demo,
] as const
// Checked by the compiler alone. A part that stands too early turns, in the expected type, into an
// object with `listAfterThoseThatGive`, so the error names the services it lacks.
subsystems satisfies FromTheGround<typeof subsystems>

type Gives<Part> = Part extends { readonly services: infer L extends Layer.Any } ? Layer.Success<L> : never
/**
 * A part without a layer gives and needs `never`, so it passes the check at any place in the list.
 */
type Needs<Part> = Part extends { readonly services: infer L extends Layer.Any } ? Layer.Services<L> : never

/** The list itself, as long as each subsystem stands after those whose services it is made of. */
type FromTheGround<Parts, Below = TheApplication> = Parts extends readonly [infer First, ...infer Above]
  ? [Exclude<Needs<First>, Below>] extends [never]
    ? readonly [First, ...FromTheGround<Above, Below | Gives<First>>]
    : readonly [{ readonly listAfterThoseThatGive: Exclude<Needs<First>, Below> }, ...Above]
  : Parts

type Services = Layer.Success<Extract<(typeof subsystems)[number], WithServices>['services']>
type Needed = Layer.Services<Extract<(typeof subsystems)[number], WithServices>['services']>
interface WithServices {
  readonly services: Layer.Any
}

/** Nothing is built before the first use, and each service only once. */
export function createAppRuntime(app: Application) {
  const layers = subsystems.flatMap((part) => ('services' in part ? [part.services as Layer.Any] : []))
  // Each layer is built on all those before it, and `provideMerge` keeps their services in the
  // result, so the third layer can use the first one's. Plain `provide` would hide them from the
  // outcome.
  const all = layers.reduce<Layer.Any>(
    (below, layer) => (layer as Layer.Layer<unknown>).pipe(Layer.provideMerge(below as Layer.Layer<never>)),
    Layer.succeed(TheApplication)(app),
  )
  // A service that nobody provides does not compile.
  return ManagedRuntime.make(
    all as Layer.Layer<Services, unknown, Exclude<Needed, Services | TheApplication>>,
  )
}

export type AppRuntime = ReturnType<typeof createAppRuntime>

interface Options {
  readonly platform: Platform
  readonly installation: Installation
  readonly runtime: AppRuntime
  readonly controlHome: string
  readonly startAgain: Shell<Services>['startAgain']
  readonly mayQuit: Shell<Services>['mayQuit']
  readonly quitTo: Shell<Services>['quitTo']
}

/** What the application does when it starts, when it ends, and when the page calls. */
export function openSubsystems({
  platform,
  installation,
  runtime,
  controlHome,
  startAgain,
  mayQuit,
  quitTo,
}: Options) {
  const channels = trustedRendererIpc(platform.channels)
  let servicesEnd = false
  const shell: Shell<Services> = {
    platform,
    installation,
    controlHome,
    startAgain,
    mayQuit,
    quitTo,
    messages: channels,
    push: createPush(platform),
    // The flag is read when an operation fails, not when it begins. After the end a failure
    // becomes a promise that never settles, so nothing behind the caller's `await` runs, not even
    // a `finally`. Successes still arrive.
    run: (operation) =>
      runtime.runPromise(operation).catch((error: unknown) => {
        // Whoever still waits ends together with them, and has nothing to report.
        if (servicesEnd) return new Promise<never>(() => {})
        throw error
      }),
    // `parts` is assigned further down. A subsystem may keep this function, but calling it while
    // it is being opened would throw.
    checkAll: () =>
      runChecks(
        inOrder(
          CHECK_ORDER,
          parts.flatMap(({ checks = [] }) => checks),
        ),
      ),
    // Parts without an answer add nothing. Where two parts report the same key, the later one in
    // the list wins, and one rejection rejects the whole.
    memberActivity: async (doc) =>
      Object.assign({}, ...(await Promise.all(parts.map((part) => part.memberActivity?.(doc))))),
  }
  const parts: readonly OpenSubsystem[] = subsystems.map((part) => ('open' in part ? part.open(shell) : {}))
  // The page's calls are answered only after every part has been opened.
  for (const { calls = {} } of parts) answerCalls(channels, calls)
  return {
    start: inOrder(START_ORDER, parts.flatMap(({ start = [] }) => start).filter(startsInThisRun)),
    end: inOrder(
      END_ORDER,
      parts.flatMap(({ end = [] }) => end),
    ),
    // The flag has to be set before the disposal, so that operations failing because of it are
    // already silenced by `run`.
    endServices: () => {
      servicesEnd = true
      return runtime.dispose()
    },
    detach: () => parts.forEach(({ detach }) => detach?.()),
    liveWork: () => assessLiveWork(parts.map(({ liveWork }) => liveWork?.() ?? {})),
    browserHost: parts.find(({ browserHost }) => browserHost)?.browserHost,
  }
}
