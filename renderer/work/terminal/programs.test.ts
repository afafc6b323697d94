/*
 * Checks what happens to a card's running program when the card is added, deleted or taken back by
 * undo. Each test starts a page whose bridge answers for the sessions and whose question to the
 * operator is a mock. The outcome is read from the question's text, the kill calls and the nodes
 * left on the page.
 */
import { afterEach, expect, it, vi } from 'vitest'
import type { SessionSummary } from '../../../shared/ipc/records/terminal.ts'
import { canvas, note, startPage } from '../../app/document/page.fixture.ts'

const shell = note('shell', { devev: { entity: { kind: 'terminal' }, terminal: { bindingId: 'b' } } })

/** The main process knows a running program for the card. */
async function start(place: Partial<SessionSummary> = { canvasName: 'factory', nodeId: 'shell' }) {
  // The stored canvas holds only the note 'a', so the shell card is unknown to the store until a
  // save.
  const page = await startPage({ factory: canvas(note('a')) })
  page.listSubsystems([(await import('./subsystem.tsx')).terminals])
  const terminalKill = vi.fn(async () => true)
  // A test that passes its own `place` replaces the default whole: with only a status, the session
  // names no canvas or node.
  const session = { status: 'running', detached: false, ...place } as SessionSummary
  const { replaceOrlendApi } = await import('../../app/bridge.ts')
  const terminalGet = vi.fn(async () => session)
  replaceOrlendApi({ ...page.store.bridge, terminalGet, terminalKill })
  const confirm = vi.fn((_question: string) => true)
  vi.stubGlobal('askUser', confirm)
  return { ...page, terminalGet, terminalKill, confirm }
}

afterEach(() => vi.unstubAllGlobals())

it('stops the program of a card that was never stored: nobody else hears of its end', async () => {
  const page = await start()
  page.addNode(shell)
  page.undo()
  // Undo returns before the question and the kill are through, so the test has to wait for them.
  await vi.waitFor(() => expect(page.terminalKill).toHaveBeenCalledWith('b', 'local'))
  expect(page.confirm).toHaveBeenCalledWith('Delete this node?\n“shell”.\n1 running program will be stopped.')
  expect(page.node('shell')).toBeUndefined()
})

it('starts a program once its card is stored: an agent asks at once who it is', async () => {
  const page = await start({ status: 'exited' })
  const { replaceOrlendApi } = await import('../../app/bridge.ts')
  const { ensureTerminalRunning } = await import('./terminals.ts')
  const terminalCreate = vi.fn(async () => {
    // Checked inside the call, because afterwards the card would be stored in either order.
    expect(page.store.doc('factory').nodes).toContainEqual(shell)
    return {} as SessionSummary
  })
  replaceOrlendApi({ ...page.store.bridge, terminalCreate })
  page.addNode(shell)
  expect(await ensureTerminalRunning(shell)).toEqual({ ok: true })
  expect(terminalCreate).toHaveBeenCalledOnce()
})

it('leaves the program of a stored card to the main process, and that of a copy to its card', async () => {
  const page = await start()
  page.addNode(shell)
  // Once saved, the card counts as stored, and leavePrograms sends no kill for it.
  await page.flushPendingCanvasSave()
  await page.deleteNodesInternal(['shell'])
  expect(page.node('shell')).toBeUndefined()
  expect(page.terminalKill).not.toHaveBeenCalled()

  // The session belongs to a card on another canvas, so this copy does not own it and the question
  // names no program.
  const other = await start({ canvasName: 'elsewhere', nodeId: 'shell' })
  other.addNode(shell)
  await other.deleteNodesInternal(['shell'])
  expect(other.confirm).toHaveBeenCalledWith('Delete this node? “shell”.')
  expect(other.terminalKill).not.toHaveBeenCalled()
})

it('asks without delay about a program whose machine does not answer', async () => {
  const page = await start()
  page.addNode(shell)
  const { rememberTerminalSession } = await import('./terminals.ts')
  rememberTerminalSession('b', await page.terminalGet())
  // This answer never comes, so after a second of patience the session remembered above has to do.
  page.terminalGet.mockReturnValue(new Promise(() => {}))
  await page.deleteNodesInternal(['shell'])
  expect(page.confirm).toHaveBeenCalledWith('Delete this node?\n“shell”.\n1 running program will be stopped.')
})

it('takes no step back that the operator does not agree to, or that is out of date', async () => {
  const page = await start()
  page.addNode(shell)
  page.confirm.mockReturnValue(false)
  page.undo()
  await vi.waitFor(() => expect(page.confirm).toHaveBeenCalledOnce())
  page.undo()
  // The edit lands in the same turn as the undo, before the session's answer can arrive, which
  // makes that step out of date.
  page.editText('a', 'typed before the question')
  // Nothing is expected to happen, so there is no event to wait for; the pause gives a second
  // question time to show up.
  await new Promise((resolve) => setTimeout(resolve, 10))
  expect(page.confirm).toHaveBeenCalledOnce()
  expect(page.node('shell')).toBe(shell)
})
