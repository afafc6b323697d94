import { setTimeout as sleep } from 'node:timers/promises'
import { Effect } from 'effect'
import { nodeKind } from '../../shared/canvas/kinds.ts'
import type { NodeRef } from '../../shared/canvas/types.ts'
import { findNode } from '../../shared/canvas/work-target.ts'
import type { WorkEndResult, WorkPlace } from '../../shared/ipc/records/canvas.ts'
import { messageOf } from '../../shared/message-of.ts'
import { oneLine } from '../../shared/one-line.ts'
import { taskBrief } from '../../shared/work/item-text.ts'
import type { InstallationId } from '../../shared/work/types.ts'
import type { Run } from '../base/subsystem.ts'
import { CanvasesService, runMainAuthoring } from '../canvas/index.ts'
import { WorkRepository } from '../records/index.ts'
import { StateEngine } from '../state/index.ts'
import { WorkService } from './work-service.ts'
import { stationContext } from './work-station.ts'

interface Options {
  readonly run: Run<CanvasesService | StateEngine | WorkRepository | WorkService>
  /** Keeps nodes at rest until the answer is called. */
  readonly rest: (nodes: readonly NodeRef[]) => Promise<() => void>
  /** Whether a Remote is connected. */
  readonly isLive: (hostId: string, installationId: InstallationId) => boolean
  readonly patienceMs?: number
}

const PATIENCE_MS = 20_000
const LOOK_MS = 100
/** An agent may have changed its task meanwhile, which turns the first try down. */
const ASK_AGAIN_MS = 3000
/** The page removes what it has asked for within this time, or never. */
const REST_MS = 20_000

/**
 * Before a queue or a canvas is deleted, its tasks in work are canceled, and each owner has to confirm it: a task
 * that lived on somewhere could be ended by nobody, and its agent would get no other one.
 */
export function workEndings({ run, rest, isLive, patienceMs = PATIENCE_MS }: Options) {
  const look = async ({ canvas, nodeIds }: WorkPlace) => {
    const [canvases, repository, state] = [
      await run(CanvasesService),
      await run(WorkRepository),
      await run(StateEngine),
    ]
    const { doc } = await run(canvases.read(canvas))
    const { homes, installationId } = await run(state.read('work.station', stationContext))
    const [held, offered] = await run(Effect.all([repository.tasksInWork, repository.pendingClaims]))
    const queues = doc.nodes.filter(
      (node) => nodeKind(node) === 'task' && (nodeIds?.includes(node.id) ?? true),
    )
    const tasks = [...held, ...offered].flatMap(({ home, sink, taskId }) => {
      const queue = sink.canvasName === canvas && queues.find(({ id }) => id === sink.nodeId)
      const task = queue && queue.devev?.tasks?.items.find(({ id }) => id === taskId)
      // A machine that was removed is asked no more.
      const [host] = [...homes].find(([, installation]) => installation === home) ?? []
      if (!task || host === undefined) return []
      const isAway = home !== installationId && !isLive(host, home)
      return { nodeId: sink.nodeId, task, host, isAway }
    })
    return { queues: queues.map(({ id }) => ({ canvasName: canvas, nodeId: id })), tasks }
  }

  /** What is undone soon after must not be found at rest. */
  const letGoOnceGone = async (nodes: readonly NodeRef[], letGo: () => void) => {
    for (let waited = 0; waited < REST_MS; waited += LOOK_MS) {
      await sleep(LOOK_MS, undefined, { ref: false })
      const documents = await run(CanvasesService.use(({ liveDocuments }) => liveDocuments))
      const isThere = ({ canvasName, nodeId }: NodeRef) =>
        documents.some((canvas) => canvas.canvasName === canvasName && findNode(canvas.doc, nodeId))
      if (!nodes.some(isThere)) break
    }
    letGo()
  }

  const end = async (place: WorkPlace): Promise<WorkEndResult> => {
    const { queues, tasks } = await look(place)
    const away = tasks.filter(({ isAway }) => isAway)
    if (away.length > 0) return { ok: false, message: awayMessage(away) }
    const letGo = await rest(queues)
    const work = await run(WorkService)
    const askedAt = new Map<string, number>()
    const start = performance.now()
    try {
      for (;;) {
        const left = (await look(place)).tasks
        if (left.length === 0) break
        const now = performance.now()
        if (now - start > patienceMs) throw new Error(lateMessage(left))
        for (const { nodeId, task } of left) {
          if (now - (askedAt.get(task.id) ?? -Infinity) < ASK_AGAIN_MS) continue
          askedAt.set(task.id, now)
          const canceled = work.workTaskTransition(place.canvas, nodeId, task.id, 'canceled')
          await runMainAuthoring('ipc.work.end-tasks', () => run(canceled))
        }
        await sleep(LOOK_MS)
      }
    } catch (error) {
      letGo()
      return { ok: false, message: messageOf(error) }
    }
    void letGoOnceGone(queues, letGo).catch(letGo)
    return { ok: true }
  }

  return {
    /** Their titles. */
    tasksAt: async (place: WorkPlace) =>
      (await look(place)).tasks.map(({ task }) => oneLine(taskBrief(task))),
    end,
  }
}

interface Elsewhere {
  readonly host: string
}

const awayMessage = (tasks: readonly Elsewhere[]): string =>
  `${machinesOf(tasks)} is out of reach, and only there the tasks in work can be canceled. Nothing was deleted. Try again when it is connected. If it never comes back, remove the machine first.`

const lateMessage = (tasks: readonly Elsewhere[]): string =>
  `${machinesOf(tasks)} has not confirmed that its tasks in work are canceled. Nothing was deleted.`

const machinesOf = (tasks: readonly Elsewhere[]): string =>
  [...new Set(tasks.map(({ host }) => `“${host}”`))].join(', ')
