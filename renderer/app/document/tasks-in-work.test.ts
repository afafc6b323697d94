/*
 * Checks what becomes of tasks in work when their queue, the agent that has them or the whole
 * canvas is removed. `start` opens a page, puts fakes in place of the question and the two bridge
 * calls, and then draws a queue with two claimed tasks. Where canceling matters, workEndTasks
 * refuses once and then agrees, so that the same removal is seen to fail and to succeed.
 */
import { afterEach, expect, it, vi } from 'vitest'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import type { ActorSeatId } from '../../../shared/work/types.ts'
import { canvas, note, startPage, taskQueue } from './page.fixture.ts'

const queue = taskQueue('q', 'Fix the login', 'Write docs')
/**
 * `claimedBy` must be the seat id that the agent test puts into `actorRefs`, or the tasks would
 * not count as that agent's.
 */
const working: CanvasNode = {
  ...queue,
  devev: {
    ...queue.devev,
    tasks: {
      items: queue.devev!.tasks!.items.map((task) => ({ ...task, state: 'working', claimedBy: 'seat' })),
    },
  },
}
const AWAY = '“studio” is out of reach.'

async function start() {
  const page = await startPage({ factory: canvas(note('note')), other: canvas(note('note')) })
  const confirm = vi.fn((_question: string) => true)
  vi.stubGlobal('askUser', confirm)
  const workEndTasks = vi.fn(async (_place: unknown) => ({ ok: true }) as { ok: boolean; message?: string })
  Object.assign(page.store.bridge, {
    workTasksInWork: async () => ['Fix the login', 'Write docs'],
    workEndTasks,
  })
  // Drawn by hand, so that an undo takes it away.
  page.commitDoc(canvas(note('note'), working))
  return { ...page, confirm, workEndTasks, ids: () => page.state().doc.nodes.map(({ id }) => id) }
}
type Page = Awaited<ReturnType<typeof start>>

afterEach(() => vi.unstubAllGlobals())

it.each<[string, (page: Page) => unknown]>([
  ['deleted', (page) => page.deleteNodesInternal(['q', 'note'])],
  ['undone', (page) => page.undo()],
])('a queue that is %s names its tasks in work, and goes once they are canceled', async (_, remove) => {
  const page = await start()
  // Holds for the first call only; the second falls back to the answer from `start`, which is ok.
  page.workEndTasks.mockResolvedValueOnce({ ok: false, message: AWAY })
  await remove(page)
  await vi.waitFor(() => expect(page.state().error).toBe(AWAY))
  // In the deletion the note was to go as well, and it stays too: one refusal holds back the whole
  // removal.
  expect(page.ids()).toEqual(['note', 'q'])
  expect(page.confirm.mock.calls[0]![0]).toContain(
    '2 tasks in work will be canceled: “Fix the login”, “Write docs”.',
  )

  await remove(page)
  await vi.waitFor(() => expect(page.ids()).not.toContain('q'))
  // The note is not in the list although it was deleted along with the queue, since it holds no
  // tasks.
  expect(page.workEndTasks.mock.calls[1]).toEqual([{ canvas: 'factory', nodeIds: ['q'] }])
})

it('an agent that is deleted leaves its tasks in work, and the question names them', async () => {
  const page = await start()
  const actorRefs = [{ seatId: 'seat' as ActorSeatId, canvasName: 'factory', nodeId: 'note' }]
  page.state$.setState({ actorRefs })
  await page.deleteNodesInternal(['note'])
  expect(page.confirm).toHaveBeenCalledWith(
    'Delete this node?\n“note”.\n“Fix the login”, “Write docs” stay in work until you settle them.',
  )
})

it('a canvas stays until its tasks in work are canceled', async () => {
  const page = await start()
  const navigation = { openCanvas: vi.fn(), createCanvas: vi.fn() }
  page.workEndTasks.mockResolvedValueOnce({ ok: false, message: AWAY })
  await page.deleteCanvas('factory', navigation)
  expect(page.state().error).toBe(AWAY)
  expect(page.store.canvases.has('factory')).toBe(true)
  await page.deleteCanvas('factory', navigation)
  // Without `nodeIds` the call is for the canvas as a whole.
  expect(page.workEndTasks).toHaveBeenLastCalledWith({ canvas: 'factory' })
  expect(page.store.canvases.has('factory')).toBe(false)
})
