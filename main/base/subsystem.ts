import { Context, type Effect } from 'effect'
import type { Application, Channels, DesktopWindow, Platform } from '../../platform/index.ts'
import type { MemberActivity } from '../../shared/canvas/region-rollups.ts'
import type { CanvasDoc } from '../../shared/canvas/types.ts'
import type { DoctorResult } from '../../shared/ipc/records/application.ts'
import type { Calls, Push } from '../ipc/calls.ts'
import type { CheckName, EndName, StartName } from './order.ts'

/** For services that need to know where and as what this application runs. */
export class TheApplication extends Context.Service<TheApplication, Application>()('@orlend/Application') {}

/** Where this application's own files are. An installed one runs its built script, a working copy its sources. */
export interface Installation {
  readonly isPackaged: boolean
  readonly version: string
  readonly appPath: string
  readonly resourcesPath: string | undefined
  /** The built page. */
  readonly rendererRoot: string
  readonly bridgeScript: string
  /** Folders that may hold the helper which names the process behind a socket. */
  readonly peerHelperRoots: readonly string[]
}

export type Run<Services> = <A, E>(operation: Effect.Effect<A, E, Services>) => Promise<A>

/** What every subsystem can rely on. */
export interface Shell<Services> {
  readonly platform: Platform
  readonly installation: Installation
  /** The folder under which `.orlend` holds the control sockets. */
  readonly controlHome: string
  /** One-way messages of the trusted page; its calls come in through `calls`. */
  readonly messages: Pick<Channels, 'on'>
  readonly push: Push
  readonly run: Run<Services>
  /** Ends this run in good order, and has another one begin. */
  readonly startAgain: (reason: string) => void
  /** Whether the operator lets go of the programs that run; he is asked only when some do. */
  readonly mayQuit: () => Promise<boolean>
  /** Quits without a question, with this as the last act. False when it was given up: the window stays, but terminals and programs may have ended. */
  readonly quitTo: (lastAct: () => void) => Promise<boolean>
  /** Asks every subsystem whether it works. */
  readonly checkAll: () => Promise<readonly DoctorResult[]>
  /** What all of them know of the members of a canvas. */
  readonly memberActivity: (doc: CanvasDoc) => Promise<MemberActivity>
}

/**
 * What a subsystem is once the application runs. Its folder exports one value: `open` answers this, and `services`,
 * where it has any, is a layer that may stand on those of the subsystems that are listed before it.
 */
export interface OpenSubsystem {
  /** What the page may ask of it. */
  readonly calls?: Partial<Calls>
  readonly start?: readonly (StartStep & { readonly name: StartName })[]
  readonly end?: readonly (QuitComponent & { readonly name: EndName })[]
  /** Whether it works, for the doctor report. */
  readonly checks?: readonly Check[]
  /** What the agents are doing that a canvas shows. */
  readonly memberActivity?: (doc: CanvasDoc) => MemberActivity | Promise<MemberActivity>
  /** The page's last saves go over its own road: other programs are refused from now on. */
  readonly detach?: () => void
  /** What a quit would interrupt. */
  readonly liveWork?: () => LiveWork
  /** Only one of them shows web pages in the operator's window. */
  readonly browserHost?: BrowserHost
}

/** One step of the start. A subsystem joins the application by a name in `order.ts`. */
export interface StartStep {
  readonly name: string
  readonly run: () => unknown
  /** What a quit that began meanwhile, and so may have missed it, does to it. */
  readonly onQuit?: () => void
  /** Without it a failure fails the whole start. */
  readonly failure?: {
    readonly message: string
    /** Why the process exits. Without it the application runs without this part. */
    readonly exitReason?: string
  }
}

/** What has to end before the process does. A subsystem joins the quit by a name in `order.ts`. */
export interface QuitComponent {
  readonly name: string
  /** Stops taking new work: at once, without waiting. Called again without harm. */
  readonly beginShutdown?: (reason: string) => void
  /** Ends everything that the component owns. Answers what it had to leave, or nothing. */
  readonly drain: (reason: string) => Promise<Retained | undefined>
}

export interface Retained {
  /** One sentence for the log. */
  readonly message: string
  /** The quit goes on over it. */
  readonly harmless?: boolean
}

/** Whether one thing works that the application stands on. */
export interface Check {
  readonly name: CheckName
  readonly run: () => Promise<DoctorResult>
}

/** What one subsystem has under way. */
export interface LiveWork {
  /** Keys are a canvas name, `::` and a node id. */
  readonly armed?: ReadonlyMap<string, boolean>
  readonly nextFire?: ReadonlyMap<string, unknown>
  readonly attachedHerdrStreams?: number
  readonly localTerminalSessions?: number
  /** Those in which an agent works. */
  readonly workingChats?: number
}

/** Draws embedded web pages into the window. */
export interface BrowserHost {
  bindVisibleWindow(window: DesktopWindow): Promise<unknown>
  releaseVisibleWindow(window: DesktopWindow): Promise<unknown>
}
