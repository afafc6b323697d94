/*
 * Runs the work control server and talks to it over its real socket, with this process as both
 * server and client. Before each test a server starts in a temporary folder of its own, and
 * afterwards it is drained and the folder removed. The helpers read the shared server and folder
 * at the time of the call, so they follow a test that restarts the server with other options. Most
 * of what is checked is behaviour on the wire: order of answers, fairness, limits, privacy of
 * files and what a shutdown leaves.
 */
import { once } from 'node:events'
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { createConnection } from 'node:net'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { text } from 'node:stream/consumers'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createMainAuthoringGate } from '../canvas/authoring-gate.ts'
import { makeProcessIdentityMap } from '../process/identity-map.ts'
import { processTable } from '../process/process-table.ts'
import { workControlReadiness } from './control-readiness.ts'
import { startWorkControlServer } from './control-server.ts'
import type { WorkControlLimits, WorkControlOptions, WorkControlServer } from './control-server.ts'
import { board, factory, openControlServices } from './control.fixture.ts'

let workHome: string
let server: WorkControlServer

/** This process acts for the agent of node "w1". */
const processMap = makeProcessIdentityMap()
// The clients connect from the process that runs the tests, so its own pid is the one that must be
// bound for them to be admitted.
processMap.bind(process.pid, { bindingId: 'b1', canvasName: factory, nodeId: 'w1' })

/** Lets this process act for four agents, each in the order of its connections. */
function asFourAgents(agentOf: (connection: number) => number): Partial<WorkControlOptions> {
  // Makes up a process for any pid, each its own group and session, so that the pids 1 to 4 need
  // not be looked up in the real process table.
  const row = (pid: number) => ({ pid, processGroupId: pid, sessionId: pid, startKey: '' })
  const processMap = makeProcessIdentityMap({ ...processTable, row })
  const places = [{}, { canvasName: factory }]
  // Two places times two nodes gives four principals: w1 and w2 without a canvas, then w1 and w2
  // on the factory canvas. They get the pids 1 to 4 in that order.
  const agents = places.flatMap((place) => ['w1', 'w2'].map((id) => ({ agentKey: `local:${id}`, ...place })))
  for (const [index, principal] of agents.entries()) processMap.bind(index + 1, principal)
  let connections = 0
  // Counts the lookups from 0, so the first one asks agentOf(0). An answer of 2 becomes pid 3,
  // which is w1 on the factory canvas.
  return { processMap, readPeerPid: async () => agentOf(connections++) + 1 }
}

async function start(options: Partial<WorkControlOptions> = {}, limits?: WorkControlLimits): Promise<void> {
  server = await startWorkControlServer(
    { ...openControlServices().context, workHome, processMap, ...options },
    limits,
  )
}
async function restart(...args: Parameters<typeof start>): Promise<void> {
  // The old server has to let go of the folder first, because a second one on the same folder is
  // refused. If the new start fails, the variable still holds the drained server, which afterEach
  // can drain again.
  await server.drainOnQuit()
  await start(...args)
}

beforeEach(async () => {
  // Keeps a test run that systemd itself started from publishing a readiness receipt.
  vi.stubEnv('INVOCATION_ID', undefined)
  // The path is short because that of a Unix socket has room for only about a hundred bytes.
  workHome = mkdtempSync('/tmp/wc-')
  await start()
})
afterEach(async () => {
  await server.drainOnQuit()
  rmSync(workHome, { recursive: true })
  vi.unstubAllEnvs()
})

const token = () => readFileSync(join(workHome, 'token'), 'utf8').trim()
/**
 * What is passed in comes last and so can replace the token or add members that the protocol does
 * not know.
 */
const request = (op: string, more: object = {}) => `${JSON.stringify({ token: token(), op, ...more })}\n`

async function connect() {
  const socket = createConnection(server.socketPath)
  // An error event without a listener would be thrown, and the server may well cut a connection in
  // these tests.
  socket.on('error', () => {})
  await once(socket, 'connect')
  const lines = createInterface(socket)[Symbol.asyncIterator]()
  // When the connection ends before an answer, there is no value and the parsing throws, so a lost
  // answer fails the test.
  const next = async () => JSON.parse((await lines.next()).value!)
  const ask = (line: string | Buffer) => {
    // The read is queued before the write. Reads are served in the order in which they were
    // queued, so several may wait at once.
    const answer = next()
    socket.write(line)
    return answer
  }
  return { socket, next, ask }
}
const ask = async (line: string | Buffer) => {
  const { socket, ask } = await connect()
  const answer = await ask(line)
  socket.destroy()
  return answer
}

/** Its work stands still until the gate opens. */
function stillService() {
  // Holds the services back at their first call and records that they were called, so a test can
  // wait until a request is really under way before it goes on.
  const gate = Promise.withResolvers<void>()
  const { context } = openControlServices()
  const started = vi.fn()
  const run: typeof context.run = async (operation) => {
    started()
    await gate.promise
    return context.run(operation)
  }
  return { run, gate, isAtWork: () => expect.poll(() => started.mock.calls.length).toBeGreaterThan(0) }
}

it('answers the program of an agent, however its lines arrive', async () => {
  const { ask, next, socket } = await connect()
  expect(await ask(request('ping', { id: 'é' }))).toEqual({
    ok: true,
    op: 'ping',
    data: { pong: true, protocol_version: 'orlend-work/v1', version: '1.2.3' },
    protocol_version: 'orlend-work/v1',
    id: 'é',
  })
  const bytes = Buffer.from(request('onboard', { id: 'é' }).replace('\n', ' \r\n'))
  // The letter takes two bytes in UTF-8, and the cut falls between them. Decoding each chunk by
  // itself would spoil the id.
  const middle = bytes.indexOf('é') + 1
  // The blank lines in front get no answer: the next one to arrive is that of the split request.
  socket.write(Buffer.concat([Buffer.from('\n  \r\n'), bytes.subarray(0, middle)]))
  await new Promise(setImmediate)
  expect(await ask(bytes.subarray(middle))).toMatchObject({ id: 'é', data: { node: { id: 'w1' } } })

  // These 900 nested arrays are well-formed JSON and are still refused as malformed. The
  // connection goes on working after that.
  const nested = await ask(`{"args":${'['.repeat(900)}${']'.repeat(900)}}\n`)
  expect(nested).toMatchObject({ error: { message: 'malformed JSON frame' } })

  // What needs no work overtakes what does.
  const first = ask(request('tasks.list', { id: '1', args: { target: 'todo' } }) + '{\n')
  expect(await first).toMatchObject({ error: { message: 'malformed JSON frame' } })
  expect(await next()).toMatchObject({ id: '1', data: { target: 'todo' } })
})

it('says so when an answer is too long to be sent', async () => {
  // One text of 65 MB is enough to push the answer past the limit of 64 MB, while the request
  // itself stays small.
  const parts = [{ kind: 'text', text: 'x'.repeat(65 * 1024 * 1024) }] as const
  const history = [{ messageId: 'long', role: 'user', parts }] as const
  const tasks = { items: [{ id: 'long', state: 'submitted', history }] } as const
  const nodes = board.nodes.map((node) =>
    node.id === 'todo' ? { ...node, devev: { ...node.devev, tasks } } : node,
  )
  await restart(openControlServices({ doc: { ...board, nodes } }).context)
  expect(await ask(request('tasks.list', { id: '1', args: { target: 'todo' } }))).toMatchObject({
    id: '1',
    error: { type: 'InputError', message: 'the answer has more than 64 MB' },
  })
})

it('answers what it refuses in the order of the lines', async () => {
  // Finds no pid, and only after 20 ms. The broken lines could be refused at once, so the order
  // holds only if their answers wait for the slower ones before them.
  const readPeerPid = () => new Promise<undefined>((resolve) => void setTimeout(resolve, 20))
  await restart({ readPeerPid })
  const { ask, next } = await connect()
  const lines = ['{', request('ping'), '[]', request('ping', { token: 'old' }), '{']
  const first = ask(lines.map((line) => `${line.trim()}\n`).join(''))
  const answers = [await first, await next(), await next(), await next(), await next()]
  expect(answers.map(({ error }) => error.type)).toEqual([
    'ProtocolError',
    'AuthError',
    'ProtocolError',
    'AuthError',
    'ProtocolError',
  ])
})

it('answers one agent while another one sends thousands of requests at once', async () => {
  const { context } = openControlServices()
  const run = vi.fn(context.run)
  await restart({ run: run as typeof context.run })
  const [eager, calm] = [await connect(), await connect()]
  eager.socket.write(request('onboard').repeat(5000))
  expect(await calm.ask(request('ping'))).toMatchObject({ ok: true })
  // Each operation calls the services at least once to find its caller. Fewer than 200 calls by
  // now means that the ping was answered long before the 5000 requests were through.
  expect(run.mock.calls.length).toBeLessThan(200)
  for (let answer = 0; answer < 5000; answer++) expect(await eager.next()).toMatchObject({ ok: true })
})

it('leaves room between large requests, each of which is there before the next one', async () => {
  const { context } = openControlServices()
  const run = vi.fn(context.run)
  await restart({ run: run as typeof context.run })
  const { socket } = await connect()
  socket.write(request('onboard', { args: 'x'.repeat(70_000) }).repeat(50))
  /** How often the services were called between two rounds of the event loop. */
  const inRound: number[] = []
  // Goes on until 100 calls, which is two for each of the 50 requests, and notes after every round
  // how many were added.
  for (let done = 0; done < 100; done = run.mock.calls.length) {
    await new Promise(setImmediate)
    inRound.push(run.mock.calls.length - done)
  }
  // At most four calls in one round, the work of about two requests, so other connections get
  // their turn in between.
  expect(Math.max(...inRound)).toBeLessThan(5)
})

describe('refuses', () => {
  const error = (type: string, retryable: boolean, more: object = {}) => ({
    ok: false,
    error: { type, details: { retryable } },
    ...more,
  })
  // The lines are functions because this table is built before any server has written a token.
  // "constructor" is a name that every plain object inherits, so a careless lookup of operations
  // would find it.
  it.each([
    ['what is no JSON', () => 'ping\n', error('ProtocolError', false)],
    ['an empty request', () => '{}\n', error('ProtocolError', false)],
    ['an unknown member', () => request('ping', { more: 1 }), error('ProtocolError', false)],
    ['an unknown operation', () => request('constructor'), error('ProtocolError', false)],
    [
      'a wrong token',
      () => request('ping', { token: '', id: 'a' }),
      error('AuthError', true, { op: 'ping', id: 'a' }),
    ],
    [
      'what the agent may not do',
      () => request('tasks.list', { id: 'a', args: { target: 'far' } }),
      error('ScopeError', false, { op: 'tasks.list', id: 'a' }),
    ],
  ])('%s', async (_, line, answer) => {
    expect(await ask(line())).toMatchObject(answer)
  })

  it.each([
    ['a stranger', { processMap: makeProcessIdentityMap() }, error('AuthError', false)],
    ['someone unknown', { readPeerPid: async () => undefined }, error('AuthError', true)],
  ])('%s with the right token', async (_, options, answer) => {
    await restart(options)
    expect(await ask(request('ping'))).toMatchObject(answer)
  })

  it('changes, but not reads, once the application quits', async () => {
    const authoringGate = createMainAuthoringGate()
    await restart({ authoringGate })
    const claim = request('tasks.claim', { args: { target: 'todo', task: 'open' } })
    expect(await ask(claim)).toMatchObject({ ok: true })
    // From here on the gate turns changes away. The list below still works because reads never
    // enter it.
    authoringGate.beginPrecommit()
    expect(await ask(claim)).toMatchObject(error('RuntimeDown', false))
    expect(await ask(request('tasks.list', { args: { target: 'todo' } }))).toMatchObject({ ok: true })
  })

  it('a line without an end', async () => {
    const { socket, next } = await connect()
    // Exactly 8388608 bytes, the longest frame allowed. The single byte sent further down goes
    // over it, and the refusal has no op or id because nothing was parsed.
    const longest = 8 * 1024 * 1024
    socket.write('x'.repeat(longest))
    const answer = next()
    const ping = await connect()
    expect(await ping.ask(request('ping'))).toMatchObject({ ok: true })
    socket.write('x')
    expect(await answer).toEqual({
      ok: false,
      error: { type: 'ProtocolError', message: 'frame exceeds 8388608 bytes', details: { retryable: false } },
      protocol_version: 'orlend-work/v1',
    })
    await once(socket, 'close')
  })
})

it('serves 32 clients of which half never speak, and gives the places of those to others', async () => {
  // Spreads 32 connections evenly, 8 for each of the four agents, which is as many as one agent
  // may keep.
  await restart(
    asFourAgents((connection) => connection % 4),
    { silenceMs: 2000 },
  )
  const clients = await Promise.all(Array.from({ length: 32 }, connect))
  const speaking = clients.slice(16)
  const askAll = () => Promise.all(speaking.map(({ ask }) => ask(request('ping'))))
  expect(await askAll()).toHaveLength(16)
  // All 32 places are taken, so this is one too many. The read finishes only because the server
  // ends the connection.
  expect(await text(createConnection(server.socketPath))).toBe('')

  // The first connection still open is number 16 once all the silent ones, 0 to 15, have been
  // closed.
  await expect.poll(() => clients.findIndex(({ socket }) => !socket.destroyed)).toBe(16)
  expect(await ask(request('ping'))).toMatchObject({ ok: true })
  expect(await askAll()).toHaveLength(16)
})

it('has places left for others when one agent takes all that it can get', async () => {
  // The first 32 connections belong to one agent, and the next one, opened by the ping below, to
  // another.
  await restart(asFourAgents((connection) => (connection < 32 ? 0 : 1)))
  const clients = await Promise.all(Array.from({ length: 32 }, connect))
  const kept = () => clients.filter(({ socket }) => !socket.destroyed)
  await expect.poll(() => kept().length).toBe(8)
  expect(await ask(request('ping'))).toMatchObject({ ok: true })
  expect(await kept()[0]!.ask(request('ping'))).toMatchObject({ ok: true })
})

it('makes a new token at every start, and keeps both it and the socket private', async () => {
  const first = token()
  expect(readFileSync(server.tokenPath, 'utf8')).toMatch(/^[0-9a-f]{64}\n$/)
  for (const path of [server.tokenPath, server.socketPath]) expect(lstatSync(path).mode & 0o777).toBe(0o600)
  // The refused start must not touch the files of the running server, so the token is compared
  // right after it.
  await expect(start()).rejects.toThrow('control listener lease unavailable')
  expect(token()).toBe(first)
  await restart()
  expect(token()).not.toBe(first)
})

describe('under systemd', () => {
  const generation = '0123456789abcdef'.repeat(2)
  it('says that this run is up', async () => {
    vi.stubEnv('INVOCATION_ID', generation)
    vi.stubEnv('XDG_RUNTIME_DIR', workHome)
    // The receipt is written without creating its folder, so the folder has to be there first.
    mkdirSync(join(workHome, 'orlend-remote'))
    await restart()
    const receipt = join(workHome, 'orlend-remote', `ready-${generation}`)
    expect(readFileSync(receipt, 'utf8')).toBe(`${generation}\n`)
    expect(lstatSync(receipt).mode & 0o777).toBe(0o600)
    // The same run id leads to the same receipt, which is still there from the first start. The
    // failed start must leave neither a listener nor a socket behind.
    await expect(restart()).rejects.toThrow('EEXIST')
    expect(workControlReadiness.ready()).toBe(false)
    expect(existsSync(server.socketPath)).toBe(false)
  })

  // An id in capitals, a relative folder and a missing folder each fail the check, and the start
  // fails with them instead of going on without a receipt.
  it.each([
    ['', '/run'],
    ['A'.repeat(32), '/run'],
    [generation, 'run'],
    [generation, undefined],
  ])('does not start as run "%s" with the folder %s', async (id, folder) => {
    vi.stubEnv('INVOCATION_ID', id)
    vi.stubEnv('XDG_RUNTIME_DIR', folder)
    await expect(restart()).rejects.toThrow('invalid systemd generation readiness environment')
  })
})

describe('the end', () => {
  it('leaves nothing behind', async () => {
    expect(workControlReadiness.ready()).toBe(true)
    const { socket } = await connect()
    // Readiness ends at once, before the connections are closed and the server is drained.
    server.beginShutdown()
    expect(workControlReadiness.ready()).toBe(false)
    await once(socket, 'close')
    await server.drainOnQuit()
    await start()
    expect(await server.drainOnQuit()).toEqual({
      clean: true,
      rounds: 1,
      settled: 1,
      fulfilled: 1,
      rejected: 0,
      retainedCounts: { lineHandlers: 0, dispatches: 0, listenerClosures: 0, sockets: 0, socketPaths: 0 },
      retainedLabels: [],
    })
    expect(existsSync(server.socketPath)).toBe(false)
  })

  it('names the work that outlasts it, and finishes it', async () => {
    const { run, gate, isAtWork } = stillService()
    // The drain waits 300 ms and then reports what is left. The connection is closed by then, but
    // its work still counts as a line handler and a dispatch.
    await restart({ run }, { shutdownDeadlineMs: 300 })
    const { socket } = await connect()
    socket.write(request('tasks.list', { args: { target: 'todo' } }))
    // Without this wait the drain could begin before the request was read, and there would be
    // nothing to outlast it.
    await isAtWork()
    expect(await server.drainOnQuit()).toMatchObject({
      clean: false,
      retainedCounts: { lineHandlers: 1, dispatches: 1, sockets: 0 },
      retainedLabels: ['dispatch:tasks.list', 'line-handler'],
    })
    gate.resolve()
    expect(await server.drainOnQuit()).toMatchObject({ clean: true })
  })

  it('leaves alone what has taken the place of the socket', async () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {})
    // Moves the socket away and puts a plain file in its place. Closing a listener in Node removes
    // the file at its path, so the server keeps the listener and reports both as retained.
    renameSync(server.socketPath, `${server.socketPath}.old`)
    writeFileSync(server.socketPath, 'mine')
    expect(workControlReadiness.ready()).toBe(false)
    expect(await server.drainOnQuit()).toMatchObject({
      retainedCounts: { listenerClosures: 1, socketPaths: 1 },
      retainedLabels: ['listener', 'socket-path'],
    })
    expect(log).toHaveBeenCalledWith(
      expect.anything(),
      'refusing to close work listener over a replacement path',
    )
    expect(readFileSync(server.socketPath, 'utf8')).toBe('mine')
    // Done before afterEach drains the server again, which would otherwise meet the foreign file
    // once more.
    rmSync(server.socketPath)
    log.mockRestore()
  })
})
