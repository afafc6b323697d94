/*
 * Projects the kernel's snapshots onto the open canvas and sends arming and pulses back through
 * the bridge. Each snapshot is kept whole in `last`; `project` cuts out what concerns one canvas
 * and writes only the fields whose content differs, so that subscribers comparing by reference
 * stay quiet. The projection runs again when a snapshot arrives, when the canvas changes and when
 * `onSentWork` calls back. Beside it, the names of deleted armed regions are kept in localStorage,
 * since a snapshot carries only their keys.
 */
import { createStore } from 'zustand/vanilla'
import { messageOf } from '../../shared/message-of.ts'
import { ownValue } from '../../shared/canvas/own-value.ts'
import type {
  ExecutionSnapshot,
  HeldUp,
  KernelCanvasEntry,
  KernelSnapshot,
  PulseOutlook,
  PulseOptions,
  PulseRecord,
} from '../../shared/ipc/records/factory.ts'
import { timeOf } from '../ui/time.ts'
import { getOrlendApi } from './bridge.ts'
import { flushCanvasEdits } from './document/flush-edits.ts'
import { nodeTitle } from './document/node-text.ts'
import { isOnItsWay, onSentWork } from './sent-work.ts'
import { state$ } from './state.ts'
import type { PageState } from './state.ts'

/** The kernel's state as far as it concerns the open canvas. A field changes only when its content does. */
export interface KernelState {
  /**
   * A watcher whose fields are all equal keeps its object from one snapshot to the next, so a view
   * of a single watcher can compare by reference.
   */
  readonly watchers: KernelCanvasEntry['watchers']
  readonly armed: KernelCanvasEntry['armed']
  readonly nextFire: KernelCanvasEntry['nextFire']
  readonly outlooks: ById<PulseOutlook>
  readonly execution: ExecutionSnapshot | null
  /** Rises whenever `execution` changes, so that views can key on a number. */
  readonly executionRev: number
  /**
   * Only the pulses of the open canvas, in the order of the snapshot.
   */
  readonly pulseLog: readonly PulseRecord[]
  readonly fault: string
  /** Over all canvases; nothing as long as nobody has looked. */
  readonly heldUp: readonly HeldUp[] | undefined
  /** `canvas::region` keys over all canvases. */
  readonly orphaned: readonly string[]
}

export const kernel$ = createStore<KernelState>()(() => ({
  watchers: {},
  armed: {},
  nextFire: {},
  outlooks: {},
  execution: null,
  executionRev: 0,
  pulseLog: [],
  fault: '',
  heldUp: undefined,
  orphaned: [],
}))

/**
 * Stands in for a canvas the snapshot has no entry for. Without it, the watchers and arming of the
 * canvas before would stay on show after a switch.
 */
const EMPTY_CANVAS_ENTRY: KernelCanvasEntry = { watchers: {}, armed: {}, nextFire: {} }

/**
 * Outlives a stop, and lets a canvas switch be answered without asking the kernel again.
 */
let last: KernelSnapshot = { canvases: {}, pulseLog: [] }
/**
 * Set exactly while the bridge is started, which makes it the guard against a second set of
 * subscriptions.
 */
let stops: (() => void)[] | undefined

/** A second call while started answers the same stop function. */
export function startKernelBridge(): () => void {
  const api = getOrlendApi()
  if (stops || !api) return stopKernelBridge
  const take = (snapshot: KernelSnapshot) => {
    // Must come before `project`, which reads `last` and not an argument.
    last = snapshot
    project(state$.getState().canvasName)
  }
  const unsubscribe = api.onKernelChanged?.(take)
  // The canvas name is checked first: on a switch the document changes too, and the nodes of the
  // former canvas would otherwise be taken for deleted ones.
  const follow = state$.subscribe((now, before) => {
    if (now.canvasName !== before.canvasName) project(now.canvasName)
    else if (now.doc !== before.doc) rememberDeleted(now, before)
  })
  stops = [() => unsubscribe?.(), follow, onSentWork(() => project(state$.getState().canvasName))]
  project(state$.getState().canvasName)
  // Asks once for the current state, as a push comes only with a change. If the call fails, the
  // store keeps what it has until the next push.
  api.getKernelState?.().then(take, () => undefined)
  return stopKernelBridge
}

/**
 * May be called when nothing is started, and more than once. The store keeps its last content.
 */
export function stopKernelBridge(): void {
  for (const stop of stops ?? []) stop()
  stops = undefined
}

/** What armed regions were called that are gone, also for the next page: the kernel knows only their ids. */
const DELETED_NAMES = 'deleted armed regions'
const MOST_NAMES = 50
const deletedNames = (): { readonly [key: string]: string } =>
  JSON.parse(globalThis.localStorage?.getItem(DELETED_NAMES) ?? '{}')

/** Before the kernel says that one of them is still armed. */
function rememberDeleted({ canvasName, doc }: PageState, before: PageState): void {
  // Runs at each document change, so edits that do not shrink the node list, such as moving or
  // typing, end here.
  if (doc.nodes.length >= before.doc.nodes.length) return
  const left = new Set(doc.nodes.map(({ id }) => id))
  // The store still shows the arming from before the deletion, as `armed` changes only with a
  // projection.
  const { armed } = kernel$.getState()
  const gone = before.doc.nodes.filter(({ id }) => armed[id] && !left.has(id))
  if (gone.length === 0) return
  const added = gone.map((node) => [`${canvasName}::${node.id}`, nodeTitle(node)])
  // The newest stand last, so the oldest fall out: with 50 names kept and 2 added, the first 2 of
  // 52 go. If a key occurs twice, `Object.fromEntries` takes the later name.
  const names = [...Object.entries(deletedNames()), ...added].slice(-MOST_NAMES)
  globalThis.localStorage?.setItem(DELETED_NAMES, JSON.stringify(Object.fromEntries(names)))
}

/** An armed region that is gone, as the operator knew it. */
export function orphanName(key: string): string {
  return ownValue(deletedNames(), key) ?? 'a region'
}

/**
 * Collects a patch of changed fields and applies it in one step, so no subscriber sees the
 * watchers of one canvas beside the arming of another.
 */
function project(canvasName: string): void {
  const entry = ownValue(last.canvases, canvasName) ?? EMPTY_CANVAS_ENTRY
  const pulseLog = last.pulseLog.filter((pulse) => pulse.canvasName === canvasName)
  const { outlooks = {} } = entry
  const { fault = '', orphanedArming: orphaned = [] } = last
  // The time is put into the text before the comparison below, because the store holds the
  // finished text too. Comparing the raw records would report a change at each projection.
  const heldUp = last.heldUp?.filter(({ itemId }) => !isOnItsWay(itemId)).map(withTime)
  const now = kernel$.getState()
  // Compared as JSON because the snapshot is nested. A missing execution and a null one both give
  // an empty text, so a canvas without one does not raise `executionRev` again and again.
  const executionChanged = textOf(entry.execution) !== textOf(now.execution)
  // If a push changes only the detail of one watcher, the patch holds `watchers` and nothing else.
  const next: Partial<KernelState> = {
    ...(!sameRecord(now.watchers, entry.watchers, sameFields) && {
      watchers: keepUnchanged(now.watchers, entry.watchers),
    }),
    ...(!sameRecord(now.armed, entry.armed) && { armed: entry.armed }),
    ...(!sameRecord(now.nextFire, entry.nextFire) && { nextFire: entry.nextFire }),
    ...(!sameRecord(now.outlooks, outlooks, sameFields) && { outlooks }),
    ...(executionChanged && { execution: entry.execution ?? null, executionRev: now.executionRev + 1 }),
    ...(!sameList(now.pulseLog, pulseLog, (pulse) => pulse.id) && { pulseLog }),
    ...(now.fault !== fault && { fault }),
    ...(textOf(now.heldUp) !== textOf(heldUp) && { heldUp }),
    ...(!sameList(now.orphaned, orphaned, (key) => key) && { orphaned }),
  }
  // Zustand would make a new state object even from an empty patch and call all subscribers.
  if (Object.keys(next).length > 0) kernel$.setState(next)
}

type ById<Value> = { readonly [id: string]: Value }

/**
 * Equal counts, and each id of `b` found in `a`, together mean the same set of ids. `id in a`
 * tells a missing id from one whose value is undefined.
 */
function sameRecord<Value>(
  a: ById<Value>,
  b: ById<Value>,
  same: (a: Value, b: Value) => boolean = Object.is,
): boolean {
  const ids = Object.keys(b)
  return Object.keys(a).length === ids.length && ids.every((id) => id in a && same(a[id]!, b[id]!))
}

/**
 * One level deep: a field that holds an object counts as equal only if it is the same object.
 */
const sameFields = (a: object, b: object): boolean => sameRecord(a as ById<unknown>, b as ById<unknown>)

/**
 * Ids and their order come from `next`, so removed entries disappear; only the value objects are
 * taken over from `now` where their fields agree.
 */
function keepUnchanged<Value extends object>(now: ById<Value>, next: ById<Value>): ById<Value> {
  return Object.fromEntries(
    Object.entries(next).map(([id, value]) => [id, now[id] && sameFields(now[id], value) ? now[id] : value]),
  )
}

/**
 * Order counts, and items with the same key are taken as equal. The length check comes first, so
 * `b[index]` exists for each index.
 */
const sameList = <Item>(a: readonly Item[], b: readonly Item[], key: (item: Item) => string): boolean =>
  a.length === b.length && a.every((item, index) => key(item) === key(b[index]!))

/**
 * An empty array gives `[]` and undefined gives an empty text, so "nobody has looked" and "nothing
 * is held up" remain different for `heldUp`.
 */
const textOf = (value: object | null | undefined): string => (value ? JSON.stringify(value) : '')

const withTime = (heldUp: HeldUp): HeldUp => {
  const { what, triesAt } = heldUp
  // Compared with undefined and not by truthiness, so a time of 0 would still be shown.
  return triesAt === undefined
    ? heldUp
    : { ...heldUp, what: `${what}, and tries again at ${timeOf(triesAt)}` }
}

/** A text about something that is held up, and what to do. Questions have their mark already. */
export const withAdvice = (text: string, { todo }: Pick<HeldUp, 'todo'>): string =>
  /[.?!…]$/.test(text) ? `${text} ${todo}` : `${text}. ${todo}`

/**
 * Refusals come back as values, but a rejection of the bridge call passes through to the caller.
 */
type ArmResult = { readonly ok: true } | { readonly ok: false; readonly error: string }

export async function armRegion(regionId: string, armed: boolean): Promise<ArmResult> {
  const arm = getOrlendApi()?.armRegion
  const { canvasName } = state$.getState()
  if (!arm || !canvasName) return { ok: false, error: 'no canvas is open' }
  return await arm(canvasName, regionId, armed)
}

/**
 * Takes the canvas from the key, not from the page, since orphans come from all canvases. Only the
 * first `::` separates: in `old::r::1` it is at 3, so the canvas is `old` and the region, from 5
 * on, `r::1`.
 */
export async function disarmOrphan(key: string): Promise<ArmResult> {
  const arm = getOrlendApi()?.armRegion
  const split = key.indexOf('::')
  if (!arm || split < 0) return { ok: false, error: 'malformed key' }
  return await arm(key.slice(0, split), key.slice(split + 2), false)
}

/** The agents are told what the operator sees, also when he has just written it. */
export async function pulseRegion(regionId: string, options?: PulseOptions): Promise<void> {
  // Read before the wait below, so the pulse goes to the canvas it was asked for even if another
  // is opened while the edits are being saved.
  const { canvasName } = state$.getState()
  if (!canvasName) return
  await flushCanvasEdits()
  await getOrlendApi()?.pulseRegion?.(canvasName, regionId, options)
}

/** For buttons without a place for what went wrong. */
export function pulseAtOnce(regionId: string, options?: PulseOptions): void {
  // The promise is not returned, so a failure has to be caught here; it shows as the page's error.
  pulseRegion(regionId, options).catch((cause: unknown) =>
    state$.setState({ error: `No pulse was sent: ${messageOf(cause)}` }),
  )
}
