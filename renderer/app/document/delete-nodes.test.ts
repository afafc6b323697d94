/*
 * Drives deleteNodesInternal against a page whose open canvas has six nodes and one edge, with
 * mocks in place of the owners of pages, chats and panes. `start` builds that page, and the tests
 * bend the mocks they need before they delete. They compare the wording of the question, the nodes
 * left, the error in the state and the calls the owners got. Undo and redo are tried as well,
 * since a step that takes cards away asks the same question.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { region } from '../../../shared/canvas/fixtures.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import type { AgentDeleteLease } from './node-owners.ts'
import type { TaskState } from '../../../shared/work/types.ts'
import { note, startPage, taskQueue } from './page.fixture.ts'

const ref = (id: string) => `orlend://canvas/factory?node=${id}`
/**
 * `devev` is spread after the entity, so a test can add owner fields such as `browser` or `herdr`
 * while the entity stays. The name, `local:agent` for example, is the key that chats are closed
 * by.
 */
const of = (kind: string, id: string, devev: CanvasNode['devev'] = {}) =>
  note(id, { devev: { entity: { kind, name: `local:${id}` }, ...devev } })
const running = of('page', 'running')
/**
 * Differs from `running` in its fate: with `detach` the dock surface is closed, whereas `running`
 * names no choice and has its page stopped.
 */
const detached = of('page', 'detached', { browser: { profile: 'personal', onDelete: 'detach' } })
const edge = { id: 'e', fromNode: 'note', toNode: 'agent' }

async function start(lease: Partial<AgentDeleteLease> = {}) {
  const nodes = [
    note('note'),
    of('agent', 'agent'),
    of('herdr', 'pane'),
    of('herdr', 'plain'),
    running,
    detached,
  ]
  const page = await startPage({ factory: { nodes, edges: [edge] } })
  const confirm = vi.fn((_question: string) => true)
  vi.stubGlobal('askUser', confirm)
  const pages = { stopDockBrowser: vi.fn(async () => true) }
  const chat = {
    isAtWork: vi.fn(() => false),
    beginAgentNodeDelete: vi.fn(
      async () => ({ ok: true, leaseId: 'lease', closeResults: [], ...lease }) as AgentDeleteLease,
    ),
    finishAgentNodeDelete: vi.fn(),
  }
  const herdr = {
    // Removes its node by itself, in a commit of its own.
    handleHerdrNodeDelete: vi.fn(async (id: string) => {
      // False stands for a pane that the owner does not handle; the deletion then has to remove
      // that node itself.
      if (id === 'plain') return false
      const { doc } = page.state()
      page.commitDoc({ ...doc, nodes: doc.nodes.filter((node) => node.id !== id) })
      return true
    }),
  }
  page.listSubsystems([{ name: 'owners of everything', owners: { pages, chat, herdr } }])
  const ids = () => page.state().doc.nodes.map(({ id }) => id)
  return { ...page, confirm, pages, chat, herdr, ids }
}

afterEach(() => vi.unstubAllGlobals())

// The second row holds an id that no node has, and it is neither counted nor named. The third
// shows that names follow the order of the document, not of the ids passed in. Its nodes touch no
// edge, so the sentence about edges is missing.
it.each([
  [['note'], 'Delete this node? “note”. Connected edges (1) will also be removed.'],
  [
    ['note', 'agent', 'unknown'],
    'Delete 2 nodes? “note”, “agent”. Connected edges (1) will also be removed.',
  ],
  [['running', 'detached', 'pane'], 'Delete 3 nodes? “pane”, “running”, “detached”.'],
])('asks before it deletes %j', async (ids, question) => {
  const page = await start()
  page.confirm.mockReturnValue(false)
  await page.deleteNodesInternal(ids)
  expect(page.confirm.mock.calls).toEqual([[question]])
  expect(page.ids()).toHaveLength(6)
})

// Both queues are called `tasks`, so the one in question is told apart by its region, Shop. Of the
// two requests just the one still waiting for input counts, and of the two panes just the one with
// `kill-pane`.
it('says what is lost with the cards, and which of several that are called alike go', async () => {
  const page = await start()
  const task = (id: string, state: TaskState) => ({ id, state, history: [] })
  const queue = taskQueue('q', 'Fix the login', 'Write docs')
  const inbox = of('requests', 'inbox', {
    requests: { items: [task('Deploy?', 'input-required'), task('Settled', 'completed')] },
  })
  const library = of('artifacts', 'library', {
    artifacts: { items: ['report', 'chart'].map((artifactId) => ({ artifactId, parts: [] })) },
  })
  const alike = Array.from({ length: 45 }, (_, index) =>
    note(`n${index}`, { text: index < 5 ? `plan ${'of the week '.repeat(9)}` : `${index}` }),
  )
  const nodes = [
    region('shop', { label: 'Shop' }),
    region('yard', { label: 'Yard', x: 2000 }),
    queue,
    { ...taskQueue('other'), x: 2000 },
    inbox,
    library,
    of('agent', 'agent'),
    of('herdr', 'pane', { herdr: { host: 'local', paneId: 'p1', onDelete: 'kill-pane' } }),
    of('herdr', 'other pane', { herdr: { host: 'local', paneId: 'p2' } }),
    ...alike,
  ]
  page.commitDoc({ nodes, edges: [] })
  page.chat.isAtWork.mockReturnValue(true)
  page.confirm.mockReturnValue(false)
  await page.deleteNodesInternal(['q', 'inbox', 'library', 'agent', 'pane', 'other pane'])
  expect(page.confirm.mock.lastCall![0].split('\n')).toEqual([
    'Delete 6 nodes?',
    '“tasks · Shop”, “requests”, “artifacts”, “agent”, “pane”, “other pane”.',
    '2 waiting tasks will be deleted: “Fix the login”, “Write docs”.',
    '1 open question will be deleted: “Deploy?”.',
    '2 results will be deleted.',
    '1 chat at work will be stopped.',
    '1 herdr pane will be closed, with all that runs there.',
  ])
  await page.deleteNodesInternal(['shop'])
  expect(page.confirm.mock.lastCall![0]).toBe('Delete this node? “Shop”. The cards inside stay.')
  await page.deleteNodesInternal(alike.map(({ id }) => id))
  // The five alike take one entry, and `5` to `15` take eleven more. That names 5 + 11 = 16 nodes,
  // and 45 - 16 leaves the 29 at the end.
  expect(page.confirm.mock.lastCall![0]).toMatch(
    /^Delete 45 nodes\? “plan of the week of the week…[a-z ]+ · Shop” \(5\), “5”, “6”, .*“15” and 29 more\.$/,
  )
})

it('lets go of all that the nodes own and removes them, and undo brings them back at once', async () => {
  const page = await start()
  page.state$.setState({ selectedNodeId: 'agent', selectedEdgeId: 'e' })
  page.openWorkbenchSurface({ id: ref('detached'), kind: 'browser' })
  for (const id of ['chat:agent', 'chat:other']) page.openWorkbenchSurface({ id, kind: 'chat' })
  await page.deleteNodesInternal(['agent', 'running', 'detached'])
  expect(page.ids()).toEqual(['note', 'pane', 'plain'])
  expect(page.state()).toMatchObject({
    selectedNodeId: '',
    selectedEdgeId: '',
    error: '',
    doc: { edges: [] },
  })
  expect(page.pages.stopDockBrowser.mock.calls).toEqual([[ref('running')]])
  expect(page.dock$.getState().registry.surfaces.map(({ id }) => id)).toEqual(['chat:other'])
  expect(page.chat.beginAgentNodeDelete).toHaveBeenCalledWith(['local:agent'])
  expect(page.chat.finishAgentNodeDelete.mock.calls).toEqual([['lease', 'committed']])
  // No card leaves the document here, so the step finishes without waiting and the state can be
  // checked on the next line.
  page.undo()
  expect(page.ids()).toHaveLength(6)
  expect(page.state().doc.edges).toEqual([edge])

  // Redo would take the agent away again, now with its chat at work, so it has to ask first, and
  // the no keeps all six nodes. The question comes after an await, hence the wait.
  page.chat.isAtWork.mockReturnValue(true)
  page.confirm.mockReturnValue(false)
  page.redo()
  await vi.waitFor(() =>
    expect(page.confirm.mock.lastCall![0]).toContain('\n1 chat at work will be stopped.'),
  )
  expect(page.ids()).toHaveLength(6)
})

// The owner removes `pane` in a commit of its own while the agent is still being deleted, which
// must not count as a foreign change of the canvas.
it('deletes panes and agents together, and panes that nobody handles', async () => {
  const page = await start()
  await page.deleteNodesInternal(['agent', 'pane', 'plain'])
  expect(page.ids()).toEqual(['note', 'running', 'detached'])
  expect(page.state().error).toBe('')
})

it('asks again when an agent has begun to work before the answer came', async () => {
  const page = await start()
  // The chat starts to work while the first question is open. That yes was given to a question
  // naming no loss, so a second one follows, and it gets the no set as default.
  page.confirm.mockReturnValue(false).mockImplementationOnce(() => {
    page.chat.isAtWork.mockReturnValue(true)
    return true
  })
  await page.deleteNodesInternal(['agent'])
  expect(page.confirm.mock.lastCall![0]).toContain('\n1 chat at work will be stopped.')
  expect(page.ids()).toHaveLength(6)
})

type Page = Awaited<ReturnType<typeof start>>

it.each<[string, Partial<AgentDeleteLease>, (page: Page) => void, string]>([
  [
    'a page does not stop',
    {},
    (page) => page.pages.stopDockBrowser.mockResolvedValue(false),
    'Stop Page failed; the page node was not deleted.',
  ],
  [
    'stopping is not possible',
    {},
    (page) => page.pages.stopDockBrowser.mockRejectedValue(new Error('gone')),
    'Stop Page is unavailable; the page node was not deleted.',
  ],
  [
    'the canvas changes while a page stops',
    {},
    (page) =>
      page.pages.stopDockBrowser.mockImplementation(async () => {
        page.editText('note', 'changed')
        return true
      }),
    'Canvas changed before Stop Page completed; no nodes were deleted.',
  ],
  [
    'the lease is refused',
    { ok: false },
    () => undefined,
    'Agent delete fence failed; the agent node was not deleted.',
  ],
  [
    'a session does not end cleanly',
    { closeResults: [{ agentKey: 'local:agent', ok: false }] },
    () => undefined,
    'Agent session teardown failed or was unclean; the agent node was not deleted.',
  ],
  [
    'the canvas changes while sessions end',
    {},
    (page) =>
      page.chat.beginAgentNodeDelete.mockImplementation(async () => {
        page.editText('note', 'changed')
        return { ok: true, leaseId: 'lease', closeResults: [] }
      }),
    'Canvas changed before deletion completed; no nodes were deleted.',
  ],
])('deletes nothing when %s', async (_case, lease, arrange, error) => {
  const page = await start(lease)
  arrange(page)
  await page.deleteNodesInternal(['agent', 'running'])
  expect(page.ids()).toHaveLength(6)
  expect(page.state().error).toBe(error)
  // Holds for an empty list too, which is the case when a page does not stop or the lease is
  // refused: there is no lease to finish then.
  expect(page.chat.finishAgentNodeDelete.mock.calls.every(([, outcome]) => outcome === 'aborted')).toBe(true)
})

it('gives the lease back and stays silent when the page quits meanwhile', async () => {
  const page = await start()
  page.chat.beginAgentNodeDelete.mockImplementation(async () => {
    page.quiesceCanvasMutations(() => undefined)
    return { ok: true, leaseId: 'lease', closeResults: [] }
  })
  await page.deleteNodesInternal(['agent'])
  // The lease was granted although the page quit meanwhile, so it must be finished all the same.
  expect(page.chat.finishAgentNodeDelete.mock.calls).toEqual([['lease', 'aborted']])
  expect(page.state().error).toBe('')
})
