/*
 * Checks how the launch of an agent seat is worked out and when a seat is started, on a small
 * canvas built in memory. `canvas` places the agent `a` among its neighbours and `spawn` plans a
 * launch for it; the last group hands a fake host to ensureManagedSeatRunning and looks at what
 * the host was asked to create. No terminal is opened, but the folder test does ask the real disk
 * which folders exist.
 */
import { describe, expect, it, vi } from 'vitest'
import type { CanvasDoc, DevevTerminal, DevevTerminalLaunch } from '../../shared/canvas/types.ts'
import { deriveActorSeatId } from '../canvas/actor-seats.ts'
import { TerminalAdmitError } from '../terminal/index.ts'
import {
  ensureManagedSeatRunning,
  launchForManagedSpawn,
  launchWithNewSession,
  seatInputFor,
} from './managed-spawn.ts'
import type { ManagedSpawnInput, SeatHost } from './managed-spawn.ts'

const stored = (...argv: string[]): DevevTerminalLaunch => ({ kind: 'harness', argv, cwd: '/srv' })
const box = { x: 0, y: 0, width: 1, height: 1 }

function canvas(neighbours: { [kind: string]: string }, terminal: Partial<DevevTerminal> = {}): CanvasDoc {
  const entity = { kind: 'agent', name: 'local:claude' }
  const agent = { terminal: { bindingId: 'b', harness: 'claude' as const, ...terminal }, entity }
  const others = Object.entries(neighbours).map(([kind, text]) => ({
    ...box,
    id: `the-${kind}`,
    type: 'text' as const,
    text,
    devev: { entity: { kind } },
  }))
  // Each neighbour gets two edges. The first changes direction from one to the next, the second
  // always leaves the agent, so the tests notice if direction matters or if a neighbour is counted
  // twice.
  return {
    nodes: [{ ...box, id: 'a', type: 'text', text: '', devev: agent }, ...others],
    edges: others.flatMap(({ id }, n) => [
      { id: `e${n}`, fromNode: n % 2 ? 'a' : id, toNode: n % 2 ? id : 'a' },
      { id: `back${n}`, fromNode: 'a', toNode: id },
    ]),
  }
}

function spawn(harness: string, input: Partial<ManagedSpawnInput>) {
  return launchForManagedSpawn({ harness, nodeId: 'a', ...input })
}

describe('the launch of a seat', () => {
  it('is the stored one for an agent without work and without a session', () => {
    const documentLaunch = stored('claude', '--odd')
    // `page` is not a kind of work, so the stored launch itself comes back, not a copy of it.
    expect(spawn('claude', { doc: canvas({ page: 'x' }), documentLaunch }).launch).toBe(documentLaunch)
    // `gemini` is no known harness id. There is no plan then, even with a task beside the agent,
    // and the answer has no `plan` key.
    expect(spawn('gemini', { doc: canvas({ task: 'x' }), documentLaunch })).toEqual({
      launch: documentLaunch,
    })
  })

  it('tells a connected agent of all its neighbours, and keeps what the operator chose', () => {
    const documentLaunch = stored('claude', '--model', 'opus', '--effort=high', '--permission-mode', 'plan')
    const doc = canvas({ task: ' Fix it \nnow', watcher: '' })
    const { launch } = spawn('claude', { doc, documentLaunch })
    // The command line is made anew from the recovered choices, which is why `--effort=high`
    // returns as two words.
    const argv = ['claude', '--model', 'opus', '--effort', 'high', '--permission-mode', 'plan']
    expect(launch).toMatchObject({
      cwd: '/srv',
      argv: [...argv, '--append-system-prompt', expect.anything()],
    })
    // The watcher is no work, yet it is listed as soon as the task makes the agent a connected
    // one. Each neighbour appears once in spite of its two edges.
    expect(launch!.argv!.at(-1)).toContain('- `the-task` · task\n- `the-watcher` · watcher\n')
  })

  it('begins in the folder of its region, unless it has one of its own', () => {
    const { nodes, edges } = canvas({})
    const devev = { region: { defaults: { paths: { local: '~/shop' } } } }
    // The region has the same box as the agent.
    const doc = { nodes: [{ ...box, id: 'yard', type: 'group', devev } as const, ...nodes], edges }
    const folder = (launch: DevevTerminalLaunch) =>
      seatInputFor({ bindingId: 'b', harness: 'claude', agentKey: 'k', nodeId: 'a', launch }, doc).launch?.cwd
    // The three cases are no folder of its own, one that is gone, and one that exists. Only the
    // last is kept.
    expect(folder({ kind: 'harness', argv: ['claude'] })).toBe('~/shop')
    expect(folder({ kind: 'harness', argv: ['claude'], cwd: '/no/such/folder' })).toBe('~/shop')
    expect(folder({ kind: 'harness', argv: ['claude'], cwd: '/' })).toBe('/')
  })

  it('resumes the session that the node stores', () => {
    const doc = canvas({}, { sessionId: ' S ' })
    const argv = ['claude', '--resume', 'S', '--permission-mode', 'default']
    expect(spawn('claude', { doc }).launch?.argv).toEqual(argv)
    // A session id that is handed in goes before the stored one. Without `resume` it names a new
    // session, so `T` is not resumed.
    expect(spawn('claude', { doc, sessionId: 'T' }).launch?.argv).toContain('--session-id')
  })

  // The last column holds the words expected beyond the plain command. Only the last `-c` is
  // looked at, so `a=b` behind the effort leaves none to recover. A final `-m` without a value is
  // passed over and `b` counts. The profile `hermes` stands for the default one and adds nothing,
  // and a launch of the kind `shell` is not searched.
  it.each([
    [
      'codex',
      stored('codex', '-c', 'model_reasoning_effort="xhigh"'),
      '',
      ['-c', 'model_reasoning_effort="xhigh"'],
    ],
    ['codex', stored('codex', '-c', 'model_reasoning_effort="xhigh"', '-c', 'a=b'), '', []],
    ['codex', stored('codex', '-m', 'a', '-m', 'b', '-m'), '', ['-m', 'b']],
    ['hermes', stored('hermes', '--yolo'), 'local:research', ['--profile', 'research', '--yolo']],
    ['hermes', stored('hermes'), 'local:hermes', []],
    ['hermes', { kind: 'shell' as const, argv: ['x', '-m', 'y'] }, '', []],
  ])('%s reads the choices out of %j', (harness, documentLaunch, agentKey, choices) => {
    // The task is there to have the command line made anew; without it the stored launch would
    // come back untouched.
    const { argv } = spawn(harness, { doc: canvas({ task: 'x' }), documentLaunch, agentKey }).launch!
    const plain = harness === 'codex' ? ['codex', '-a', 'on-request'] : ['hermes', 'chat', '--tui']
    expect(argv!.filter((word) => !plain.includes(word))).toEqual(choices)
  })

  it('can give a new session the id that was to be resumed', () => {
    const argv = (...words: string[]) => launchWithNewSession(words[0]!, stored(...words))?.argv
    // Only the flag is exchanged, in its own place; the id and the words behind it stay.
    expect(argv('claude', '--resume', 'S', '--model', 'x')).toEqual([
      'claude',
      '--session-id',
      'S',
      '--model',
      'x',
    ])
    expect(argv('grok', '-r', 'S')).toEqual(['grok', '--session-id', 'S'])
    expect([argv('claude'), argv('codex', 'resume', 'S'), argv('hermes', '-r', 'S')]).toEqual(
      Array(3).fill(undefined),
    )
  })
})

describe('a seat that is needed', () => {
  // The harness is replaced but the entity keeps its name, so the seat below is a `codex` one with
  // the agent key `local:claude`.
  const doc = canvas({ task: 'x' }, { harness: 'codex', label: 'worker' })
  const node = doc.nodes[0]!
  // The seat id must be derived from the same installation and binding that the check derives it
  // from, or the seat would count as foreign.
  const actor = { seatId: deriveActorSeatId('here', 'b'), canvasName: 'main', nodeId: 'a' }
  const authority = { actor, installationId: 'here', hostId: 'local' }
  // Without a status `get` gives undefined, as for a seat that the host does not know.
  const hostWith = (status?: 'starting' | 'exited') =>
    ({ get: () => status && { status }, createAgentSeat: vi.fn() }) satisfies SeatHost

  it('is started unless it runs', () => {
    const host = hostWith('exited')
    expect(ensureManagedSeatRunning('main', doc, node, authority, host)).toBe(true)
    expect(host.createAgentSeat).toHaveBeenCalledExactlyOnceWith({
      bindingId: 'b',
      hostId: 'local',
      harness: 'codex',
      agentKey: 'local:claude',
      canvasName: 'main',
      nodeId: 'a',
      label: 'worker',
      launch: { kind: 'harness', argv: ['codex', '-a', 'on-request'] },
      firstTypedMessage: expect.stringContaining('`the-task` · task'),
    })
    // A seat that is still starting counts as running, so a second call does not create it twice.
    const running = hostWith('starting')
    expect(ensureManagedSeatRunning('main', doc, node, authority, running)).toBe(true)
    expect(running.createAgentSeat).not.toHaveBeenCalled()
  })

  // Each case breaks one condition of the ownership check. Another installation id does so
  // indirectly, as the seat id derived from it no longer matches.
  it.each([
    { ...authority, hostId: 'elsewhere' },
    { ...authority, installationId: 'other' },
    { ...authority, actor: { ...actor, nodeId: 'other' } },
  ])('is left to the station that it belongs to', (other) => {
    // The host knows no such seat, so a local one would be created here; the false can only come
    // from the ownership check.
    const host = hostWith()
    expect(ensureManagedSeatRunning('main', doc, node, other, host)).toBe(false)
    expect(host.createAgentSeat).not.toHaveBeenCalled()
  })

  // The last column is the number of complaints on the console. The answer is false in both cases.
  it.each([
    ['complains', new Error('no terminals left'), 1],
    ['is silent while the application ends', new TerminalAdmitError({ message: 'shutting down' }), 0],
  ])('answers false when it cannot start, and %s', (_, error, complaints) => {
    const complain = vi.spyOn(console, 'error').mockImplementation(() => {})
    const host = hostWith()
    host.createAgentSeat.mockImplementation(() => {
      throw error
    })
    expect(ensureManagedSeatRunning('main', doc, node, authority, host)).toBe(false)
    expect(complain).toHaveBeenCalledTimes(complaints)
    complain.mockRestore()
  })
})
