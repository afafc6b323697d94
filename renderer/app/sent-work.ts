import { useMemo } from 'react'
import { useStore } from 'zustand'
import { createStore } from 'zustand/vanilla'
import { sinkGlance } from '../../shared/canvas/attention.ts'
import type { CanvasNode } from '../../shared/canvas/types.ts'
import type { SentWork } from '../../shared/ipc/records/canvas.ts'
import { metadataText, taskBrief, taskDetails, textOf } from '../../shared/work/item-text.ts'
import type { Task } from '../../shared/work/types.ts'
import { getOrlendApi } from './bridge.ts'
import { setError } from './navigation.ts'
import { state$, usePageState } from './state.ts'
import type { PageState } from './state.ts'
import { unsentWork } from './unsent-text.ts'

/** What other machines have to do, and have not answered yet. */
const sent$ = createStore<readonly SentWork[]>()(() => [])

export const onSentWork = (listener: () => void): (() => void) => sent$.subscribe(listener)

/** Whether the operator has done his part, and the machine of the item has only not heard of it. */
export const isOnItsWay = (itemId: string | undefined): boolean => isAnswered(sent$.getState(), itemId)

const isAnswered = (sent: readonly SentWork[], itemId: string | undefined): boolean =>
  sent.some((one) => one.itemId === itemId && one.state !== undefined)

let looks = 0
/** At the start, and whenever something was sent: it may be refused before anybody has seen it wait. */
let mayBeRefused = true

export async function lookForSentWork(): Promise<void> {
  mayBeRefused = true
  await look()
}

async function look(): Promise<void> {
  const mine = ++looks
  const known = sent$.getState()
  const isAsked = mayBeRefused
  const told = toldRefusals()
  const answer = await getOrlendApi()
    ?.workSent?.(isAsked ? (told ?? []) : undefined)
    .catch(() => undefined)
  if (!answer || mine !== looks) return
  const waiting = answer.filter(({ refusal }) => refusal === undefined)
  const hasNews = known.some(({ id }) => !waiting.some((one) => one.id === id))
  if (!isAsked && hasNews) return lookForSentWork()
  mayBeRefused = false
  if (isAsked) tellRefusals(answer, told)
  if (waiting.length + known.length > 0) sent$.setState(waiting, true)
}

/** Each refusal is told once, whenever the operator is there again. */
const TOLD = 'refusals told'
/** All that an earlier version remembers, which may have run before this one or run again. */
const TOLD_UNTIL = 'refusals told until'

function toldRefusals(): readonly string[] | undefined {
  const known = globalThis.localStorage?.getItem(TOLD)
  return known ? JSON.parse(known) : undefined
}

const MOST_TOLD = 3

function tellRefusals(sent: readonly SentWork[], known: readonly string[] | undefined): void {
  const refused = sent.filter(({ refusal }) => refusal)
  if (refused.length === 0 && known) return
  globalThis.localStorage?.setItem(TOLD, JSON.stringify([...(known ?? []), ...refused.map(({ id }) => id)]))
  const toldUntil = globalThis.localStorage?.getItem(TOLD_UNTIL)
  globalThis.localStorage?.setItem(TOLD_UNTIL, new Date().toISOString())
  // What was refused before this page remembers anything is long known.
  const news = known ? refused : refused.filter(({ refusal }) => toldUntil && refusal!.at > toldUntil)
  if (news.length === 0) return
  const told = news.map(({ refusal, ...one }) => {
    const [what, isAnswer] = nameOf(one)
    if (isAnswer) unsentWork.putBack(`answer to ${one.itemId}`, textOf(one.message!.parts))
    const newTask = refusal!.isThere ? undefined : one.task
    if (newTask) putBackTask(one.nodeId, newTask)
    const machine = machineName(state$.getState(), one.hostId)
    const field = newTask ? 'the form for a new task on its board' : 'its field'
    // It was put back all the same: the operator may undo the deletion.
    const hasField = (isAnswer || newTask) && !one.isWithoutCard
    const back = hasField ? ` What you wrote stands in ${field} again.` : ''
    return `${machine} did not take your ${what} “${refusal!.title}”: ${refusal!.why}.${back}`
  })
  const more = told.length > MOST_TOLD ? [`There are ${told.length - MOST_TOLD} more.`] : []
  setError([...told.slice(0, MOST_TOLD), ...more].join(' '))
}

/** Where the form already has another task, it goes into the long text. */
function putBackTask(nodeId: string, task: Task): void {
  const about = (field: string) => `${field} of a new task for ${nodeId}`
  const [title, details, role] = [taskBrief(task), taskDetails(task), metadataText(task.metadata, 'workRole')]
  const isFree = !unsentWork.textOf(about('title'))
  if (isFree) unsentWork.set(about('title'), title)
  if (isFree && role) unsentWork.set(about('role'), role)
  const text = [isFree ? undefined : title, details].filter(Boolean).join('\n')
  if (text) unsentWork.putBack(about('description'), text)
}

function nameOf({ task, state, message }: SentWork): readonly [what: string, isAnswer: boolean] {
  if (task) return ['new task', false]
  if (!state) return ['new title for', false]
  return message && state !== 'canceled' ? ['answer to', true] : ['decision on', false]
}

/** Busy agents change a canvas many times a second. */
const LOOK_AGAIN_MS = 300

/** Keeps the list up to date. */
export function followSentWork(): () => void {
  let next: ReturnType<typeof setTimeout> | undefined
  const soon = () => {
    next ??= setTimeout(() => {
      next = undefined
      void look()
    }, LOOK_AGAIN_MS)
  }
  const stops = [
    getOrlendApi()?.onCanvasChanged?.(soon),
    state$.subscribe((now, before) => now.machineLinks !== before.machineLinks && soon()),
  ]
  soon()
  return () => {
    clearTimeout(next)
    for (const stop of stops) stop?.()
  }
}

/** What is on its way to the machine that keeps the item. Until it has arrived, nothing else can be asked of it. */
export interface OnItsWay {
  readonly machine: string
  /** The machine takes it: the end of a sentence. */
  readonly when: string
  /** The item itself is. */
  readonly isNew: boolean
  readonly text: string
}

export function useOnItsWay(itemId: string): OnItsWay | undefined {
  const sent = useStore(sent$, (all) => all.find((one) => one.itemId === itemId && !isDecided(one)))
  const machine = usePageState((state) => machineName(state, sent?.hostId))
  if (!sent) return undefined
  const { task, message, isRemoved } = sent
  const when = isRemoved ? 'once it is in your fleet again' : 'as soon as it answers'
  return { machine, when, isNew: task !== undefined, text: textOf(message?.parts ?? []) }
}

/** A machine that was removed may never hear of it. So it counts at once, and can still be decided otherwise. */
const isDecided = ({ isRemoved, state }: SentWork): boolean => isRemoved === true && state !== undefined

/** Those to which no answer is on its way. */
export function useUnanswered(requests: readonly Task[]): readonly Task[] {
  const sent = useStore(sent$)
  return requests.filter(({ id }) => !isAnswered(sent, id))
}

/** How many tasks of a queue are in work, and how many wait for the operator. */
export function useGlance(tasks: readonly Task[]): Pick<Glance, 'inFlight' | 'needsInput'> {
  const { needsInput } = sinkGlance(useUnanswered(tasks))
  return { inFlight: sinkGlance(tasks).inFlight, needsInput }
}
type Glance = ReturnType<typeof sinkGlance>

const machineName = ({ machineLinks }: PageState, hostId = 'another machine'): string =>
  machineLinks.find((link) => link.hostId === hostId)?.label ?? hostId

const NO_TASKS: readonly Task[] = []

/** The tasks of a queue as the operator wants them: with those that its machine has not got yet. */
export function useTasksOf(node: CanvasNode): readonly Task[] {
  const tasks = node.devev?.tasks?.items ?? NO_TASKS
  const sent = useStore(sent$)
  const canvas = usePageState(({ canvasName }) => canvasName)
  return useMemo(() => {
    const here = sent.filter((one) => one.nodeId === node.id && one.canvasName === canvas)
    if (here.length === 0) return tasks
    const decided = new Map(here.filter(isDecided).map(({ itemId, state }) => [itemId, state!]))
    const known = tasks.map((task) => {
      const state = decided.get(task.id)
      return state ? { ...task, state } : task
    })
    const isNew = ({ itemId }: SentWork) => !tasks.some(({ id }) => id === itemId)
    return [...known, ...here.flatMap((one) => (one.task && isNew(one) ? one.task : []))]
  }, [tasks, sent, node.id, canvas])
}
