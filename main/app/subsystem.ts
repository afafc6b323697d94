import { Context, type Effect } from 'effect'
import type { Application, Channels, Platform } from '../../platform/index.ts'
import type { MemberActivity } from '../../shared/canvas/region-rollups.ts'
import type { CanvasDoc } from '../../shared/canvas/types.ts'
import type { DoctorResult } from '../../shared/ipc/records/application.ts'
import type { Calls, Push } from '../ipc/calls.ts'
import type { Check } from './checks.ts'
import type { Installation } from './installation.ts'
import type { EndName, StartName } from './order.ts'
import type { QuitComponent } from './quit/drains.ts'
import type { LiveWork } from './quit/live-work.ts'
import type { StartStep } from './start/steps.ts'
import type { BrowserHost } from './window/operator-windows.ts'

/** For services that need to know where and as what this application runs. */
export class TheApplication extends Context.Service<TheApplication, Application>()('@orlend/Application') {}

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
  /** Quits without a question, with this as the last act. False when it was given up, and everything goes on. */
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
