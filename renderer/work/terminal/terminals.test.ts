/*
 * Checks how a node is resolved to its terminal, how a terminal is started and its failures are
 * told, which nodes get a surface, and how seat events change the stored state. A fake bridge
 * stands for the application behind the page, with just the calls that a case needs. The stores
 * are shared by all tests, so some reset them, close what they opened or compare with an earlier
 * value.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import type { CanvasNode, DevevNodeExtension } from '../../../shared/canvas/types.ts'
import type { SessionSummary } from '../../../shared/ipc/records/terminal.ts'
import {
  agentSeat$,
  applyAgentSeatStateEvent,
  decodeAgentSeatStateEvent,
  terminalStatusByNodeIdFromSeats,
} from './agent-seats.ts'
import { replaceOrlendApi } from '../../app/bridge.ts'
import { resolveTerminalBinding } from '../../app/document/terminal-binding.ts'
import { state$ } from '../../app/state.ts'
import {
  closeTerminalSurface,
  ensureTerminalRunning,
  openTerminal,
  openTerminalSurface,
  rememberTerminalSession,
  terminal$,
  terminalNodeIds,
} from './terminals.ts'

/**
 * The kind is also the id, which is why the expectations below look for nodes called 'terminal'
 * and 'agent'.
 */
const node = (kind: string, devev: DevevNodeExtension, name?: string) =>
  ({ id: kind, type: 'text', text: '', devev: { entity: { kind, name }, ...devev } }) as CanvasNode
/**
 * The blanks around both values are cut off when the node is resolved, so ' b1 ' becomes b1.
 */
const terminalNode = node('terminal', { terminal: { bindingId: ' b1 ' }, host: ' studio ' })
const seatNode = node('agent', { terminal: { bindingId: 'b2', harness: 'codex' } }, 'local:codex')

test('a node resolves to the terminal that it stands for', () => {
  expect(resolveTerminalBinding(terminalNode)).toMatchObject({
    kind: 'native',
    bindingId: 'b1',
    hostId: 'studio',
    onDelete: 'detach',
  })
  expect(resolveTerminalBinding(seatNode)).toMatchObject({
    bindingId: 'b2',
    harness: 'codex',
    agentKey: 'local:codex',
    hostId: 'local',
  })
  const pane = { host: 'studio', terminalId: 't' }
  expect(resolveTerminalBinding(node('herdr', { herdr: pane }))).toMatchObject({
    kind: 'herdr',
    hostId: 'studio',
  })

  // A blank pane id does not fall back to the native binding beside it, a blank binding id counts
  // as none, and an agent needs a harness besides its binding id.
  const unbound = [
    node('herdr', { herdr: { ...pane, terminalId: ' ' }, terminal: { bindingId: 'b' } }),
    node('terminal', { terminal: { bindingId: '  ' } }),
    node('agent', { terminal: { bindingId: 'b' } }, 'local:codex'),
  ]
  expect(unbound.map(resolveTerminalBinding)).toEqual([undefined, undefined, undefined])
})

describe('starting a terminal', () => {
  const session = (status: SessionSummary['status']) => ({ bindingId: 'b1', status }) as SessionSummary
  const terminalCreate = vi.fn(async () => session('running'))
  // The count of calls and the stored sessions outlive a test. A session left from an earlier one
  // would look like a terminal that lives, and nothing would be created.
  beforeEach(() => {
    terminalCreate.mockClear()
    terminal$.setState({ sessionByBindingId: {} })
  })

  test('never replaces one that lives', async () => {
    // A session that is still starting already counts as alive.
    replaceOrlendApi({ terminalCreate, terminalGet: async () => session('starting') })
    expect(await ensureTerminalRunning(terminalNode)).toEqual({ ok: true })
    // Now the bridge cannot be asked, so the session remembered from the first call has to be
    // enough.
    replaceOrlendApi({ terminalCreate })
    expect(await ensureTerminalRunning(terminalNode)).toEqual({ ok: true })
    expect(terminalCreate).not.toHaveBeenCalled()
  })

  test('says why it failed', async () => {
    // Both calls fail, and the message told is that of the failed start, not that of the failed
    // look for a session.
    replaceOrlendApi({
      terminalCreate: () => Promise.reject(new Error('no shell')),
      terminalGet: () => Promise.reject(new Error('lost')),
    })
    expect(await ensureTerminalRunning(terminalNode)).toEqual({ ok: false, message: 'no shell' })
    expect(await ensureTerminalRunning(node('note', {}))).toEqual({ ok: false, message: 'unbound terminal' })
  })

  // Pairs the raw message of the bridge with what the operator reads. The name "box" in the second
  // case comes out of the message, as the node itself is on studio. The third message is not a
  // known one and is passed on word for word after the terminal's name.
  test.each([
    ['orlend:terminal-create: terminal host shutting down', /begun to quit.*open it again/],
    [
      'orlend:terminal-create: host box is not a remote SSH endpoint',
      /: This station does not know the host "box"\.$/,
    ],
    ['too many open files', /^"shop" could not start: too many open files$/],
  ])('tells the operator of "%s"', async (message, told) => {
    replaceOrlendApi({ terminalCreate: () => Promise.reject(new Error(message)) })
    // Keeps the one expected error out of the test's output.
    vi.spyOn(console, 'error').mockImplementationOnce(() => undefined)
    await openTerminal({ ...terminalNode, text: 'shop' } as CanvasNode)
    expect(state$.getState().error).toMatch(told)
  })

  test('the failure is forgotten once the same terminal starts', async () => {
    // All openings share the binding b1 and differ in their text only. The start of 'bank' must
    // therefore leave the message about 'shop' alone, and only 'shop' itself clears it.
    const open = (text: string) => openTerminal({ ...terminalNode, text } as CanvasNode)
    vi.spyOn(console, 'error').mockImplementationOnce(() => undefined)
    replaceOrlendApi({ terminalCreate: () => Promise.reject(new Error('no shell')) })
    await open('shop')
    replaceOrlendApi({ terminalCreate })
    await open('bank')
    expect(state$.getState().error).toMatch('shop')
    await open('shop')
    expect(state$.getState().error).toBe('')
  })
})

test('the view of a terminal whose machine is out of reach opens at once', () => {
  // A promise that never settles: if the opening waited for one of these calls, the surface would
  // not appear.
  const silent = () => new Promise<never>(() => {})
  replaceOrlendApi({ terminalCreate: silent, terminalGet: silent })
  const away = { since: '2027-01-01T00:00:00.000Z', reason: 'asleep' }
  state$.setState({ machineLinks: [{ hostId: 'box', label: 'Box', state: 'away', away }] })
  const far = node('terminal', { host: 'box', terminal: { bindingId: 'far' } })
  // Not awaited, since it may never end. The next line looks for the surface in the same turn.
  void openTerminal(far)
  expect(terminalNodeIds()).toEqual([far.id])
  // The store is shared, so the open terminal would otherwise still be there in the tests that
  // follow.
  closeTerminalSurface(far.id)
})

test('only native terminals have a surface', () => {
  // Earlier tests have raised the counter, so it is compared with its value here. Two openings
  // raise it by one, as the herdr node is ignored.
  const { openSeq } = terminal$.getState()
  openTerminalSurface(node('herdr', { herdr: { host: 'h', terminalId: 't' } }))
  openTerminalSurface(terminalNode, 'pinned')
  expect(terminal$.getState()).toMatchObject({
    openSeq: openSeq + 1,
    openByNodeId: { terminal: terminalNode },
    preferredZoneByNodeId: { terminal: 'pinned' },
  })
  closeTerminalSurface('terminal')
  expect(terminal$.getState()).toMatchObject({ openByNodeId: {}, preferredZoneByNodeId: {} })
})

describe('seat events', () => {
  // The time of 10 leaves room for an older event below it.
  const event = {
    bindingId: 'b2',
    epoch: 'e',
    state: 'working',
    reason: '',
    confidence: 'high',
    at: 10,
  } as const

  test('only well-formed ones count', () => {
    // An empty harness is left out of the result, and so are fields that the event does not know.
    expect(decodeAgentSeatStateEvent({ ...event, harness: '', extra: 1 })).toEqual(event)
    // Each case spoils one field of an otherwise good event, so a rejection can only come from
    // that field.
    for (const wrong of [
      { bindingId: '' },
      { state: 'busy' },
      { confidence: 'medium' },
      { at: Number.NaN },
      { epoch: 1 },
    ]) {
      expect(decodeAgentSeatStateEvent({ ...event, ...wrong })).toBeUndefined()
    }
  })

  test('an older one never wins, and a seat that is gone has no session', () => {
    applyAgentSeatStateEvent(event)
    // Time 5 is before the stored 10, so the seat goes on working.
    applyAgentSeatStateEvent({ ...event, at: 5, state: 'idle' })
    expect(agentSeat$.getState().byBindingId.b2?.state).toBe('working')
    const live = { bindingId: 'b2', epoch: 'e', status: 'running' } as SessionSummary
    rememberTerminalSession('b2', live)
    // The end of an earlier run must not take away the session of the present one, which has epoch
    // e.
    applyAgentSeatStateEvent({ ...event, epoch: 'earlier', state: 'gone' })
    expect(terminal$.getState().sessionByBindingId.b2).toBe(live)
    // Here the epoch is that of the stored session, so the session goes.
    applyAgentSeatStateEvent({ ...event, state: 'gone' })
    expect(terminal$.getState().sessionByBindingId.b2).toBeUndefined()
    // The plain terminal has no seat and thus no entry. A seat that is gone reads as exited, and
    // its harness is unknown because the event named none, although the node says codex.
    expect(
      terminalStatusByNodeIdFromSeats([terminalNode, seatNode], agentSeat$.getState().byBindingId),
    ).toEqual({
      agent: { session: 'exited', harness: 'unknown', source: 'native' },
    })
  })
})
