/*
 * Runs a real control server over a temporary home and a LocalSessionHost, and reaches it through
 * a socket that an SSH test server forwards. Requests come from TermControlClient or from speak(),
 * which writes the JSON lines by hand and keeps each frame it hears. The SSH server and the home
 * last for the whole run, while host, control server and token folder are new for each test. A
 * test that needs other options restarts the server on the same host. In the last group the roles
 * change: the client is put before a fake server that sends malformed answers.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, lstatSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { createConnection, createServer } from 'node:net'
import type { Socket } from 'node:net'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { text } from 'node:stream/consumers'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import type { TermHostEvent } from '../../shared/ipc/records/terminal.ts'
import { startSshServer } from '../../test/harness/ssh-server.ts'
import type { SshServer } from '../../test/harness/ssh-server.ts'
import { createAppProcessPlane } from '../process/app-process-plane.ts'
import { until } from '../process/testing/running.ts'
import { TermControlClient } from './control-client.ts'
import { startTermControlServer } from './control-server.ts'
import type { TermControlOptions, TermControlServer } from './control-server.ts'
import { LocalSessionHost } from './session-host.ts'

const processes = createAppProcessPlane({ termGraceMs: 300 })
/**
 * Unix socket paths are limited to about a hundred bytes and the sockets lie below this folder, so
 * its name has to stay short.
 */
const home = mkdtempSync('/tmp/tc-')
/** The way of another machine to the socket. */
let door: string
let machine: SshServer
let host: LocalSessionHost
let server: TermControlServer

const start = async (options: TermControlOptions = {}) => {
  server = await startTermControlServer(host, { home, ...options })
}
/**
 * The old server has to be gone first, because both use the same paths below the home. The host
 * stays the same object.
 */
const restart = async (options: TermControlOptions) => {
  await server.drainOnQuit()
  await start(options)
}
// The forward names a path where nothing listens yet. It works for each test because each server
// opens its socket at this same path.
beforeAll(async () => {
  machine = await startSshServer({ home })
  door = await machine.forward(join(home, '.orlend/term/control.sock'))
})
beforeEach(async () => {
  host = new LocalSessionHost({ processes, killGraceMs: 100 })
  await start()
})
// The server goes first, so that no client can open a session while the host shuts down. Removing
// the folder makes the next test begin without an old token or socket.
afterEach(async () => {
  await server.drainOnQuit()
  await host.shutdownAll()
  rmSync(join(home, '.orlend'), { recursive: true })
})
afterAll(async () => {
  await machine[Symbol.asyncDispose]()
  await processes.drainOnQuit()
  rmSync(home, { recursive: true })
})

/**
 * Read anew on each call, since the folder with the token is deleted after each test.
 */
const token = () => readFileSync(join(home, '.orlend/term/token'), 'utf8').trim()
const connect = () => TermControlClient.connect({ socketPath: door, token: token() })
/**
 * Goes straight to the host and past the socket, so a test can have a session before any client
 * exists.
 */
const open = (script: string) =>
  host.create({ bindingId: 'b', launch: { kind: 'command', argv: ['/bin/sh', '-c', script] } })

/** A program that speaks the protocol by itself. */
async function speak({ authenticate = true } = {}) {
  const socket = createConnection(door)
  // Many tests make the server cut the connection. Without a listener an 'error' event would be
  // thrown and fail the run.
  socket.on('error', () => {})
  await once(socket, 'connect')
  const frames: any[] = []
  const lines = createInterface(socket).on('line', (line) => frames.push(JSON.parse(line)))
  // The readline interface passes on the errors of its input, so it needs a listener of its own.
  lines.on('error', () => {})
  let ids = 0
  // Replies and events share one stream, so the reply is found by its id and not by its position.
  const ask = async (op: string, fields: object = {}) => {
    const id = `q${++ids}`
    socket.write(`${JSON.stringify({ v: 1, id, op, ...fields })}\n`)
    await until(() => frames.some((frame) => frame.id === id))
    return frames.find((frame) => frame.id === id)
  }
  if (authenticate) {
    // The carriage return and the empty line after it must be tolerated: an answer to the empty
    // line would be a second frame, and exactly one is expected.
    socket.write(`${JSON.stringify({ token: token() })}\r\n\n`)
    await until(() => frames.length === 1)
    expect(frames).toEqual([{ v: 1, id: 'auth', ok: true }])
  }
  return { socket, frames, ask }
}

it('lets a second program drive a session that the first one has opened', async () => {
  const [client, other] = [await connect(), await speak()]
  const events: TermHostEvent[] = []
  client.subscribe((event) => events.push(event))
  const launch = { kind: 'command', argv: ['/bin/cat'], cwd: '/', env: { A: 'é' } } as const
  const summary = await client.create({ bindingId: 'b', launch, cols: 100, title: 'not sent' })
  // What went through JSON and back has to equal what the host itself tells.
  expect(summary).toEqual(host.get('b'))
  expect(summary).toMatchObject({ hostId: 'local', cwd: '/', status: 'running' })

  const mine = await client.attach({ bindingId: 'b', mode: 'control' })
  if (!mine.ok) throw new Error(mine.message)
  // Only the columns were given, so the 32 rows are a default. The journal is empty because cat
  // prints nothing before it gets input.
  expect(mine).toMatchObject({ cols: 100, rows: 32, journal: [] })
  // A session has one control lease at a time, and a second client gets it only by asking for a
  // takeover.
  expect(await other.ask('attach', { bindingId: 'b', mode: 'control' })).toMatchObject({
    ok: false,
    error: 'control lease held (pass takeover)',
  })
  expect(await client.write(mine.lease.leaseId, 'from the client é\r')).toBe(true)
  // The terminal echoes what is typed. Waiting for an event makes sure that the journal has
  // something before the other program attaches.
  await until(() => events.length > 0)

  const theirs = await other.ask('attach', { bindingId: 'b', mode: 'control', takeover: true })
  // On the wire seq is a string of digits; the client turns it into a number, as the '12' in the
  // last test shows.
  expect(theirs.data.journal).toContainEqual({
    seq: expect.stringMatching(/^\d+$/),
    type: 'output',
    data: expect.stringContaining('from the client é'),
  })
  // A lease that was taken over answers false instead of throwing, and its text must not reach the
  // terminal.
  expect(await client.write(mine.lease.leaseId, 'refused\r')).toBe(false)
  const { leaseId } = theirs.data
  expect(await other.ask('write', { leaseId, data: 'from the other\r' })).toMatchObject({ data: true })
  expect(await other.ask('resize', { leaseId, cols: 90, rows: 20 })).toMatchObject({ data: true })
  // The first client has lost control but still follows the session: it hears the resize and the
  // text of the other one.
  await until(() => events.some(({ type }) => type === 'resize'))
  expect(JSON.stringify(events)).toContain('from the other')
  expect(JSON.stringify(events)).not.toContain('refused')
  await until(() => other.frames.some(({ payload }) => payload?.cols === 90))

  // A broken connection gives its lease back. The host grants control without a takeover only once
  // that has happened.
  other.socket.destroy()
  await until(() => host.attach({ bindingId: 'b', mode: 'control' }).ok)
  expect(await client.kill('b')).toBe(true)
  await until(() => events.some(({ type }) => type === 'exit'))
  // A session that has ended can still be looked up, now with the status exited.
  expect(await client.get('b')).toMatchObject({ status: 'exited' })
  expect(await client.drainOnQuit()).toMatchObject({ clean: true })
})

it('gives everything that a session prints to a client that attaches in the middle', async () => {
  // The final read keeps the session running after the last line, so the client is not racing
  // against its exit.
  open('i=0; while [ $i -lt 3000 ]; do echo "line $i"; i=$((i+1)); done; read x')
  const client = await connect()
  let output = ''
  const attached = await client.attach({ bindingId: 'b', mode: 'observe' })
  if (!attached.ok) throw new Error(attached.message)
  // The journal is taken first and the subscription follows without an await between them, so no
  // event can slip in between and be lost or counted twice.
  for (const entry of attached.journal) if (entry.type === 'output') output += entry.data
  client.subscribe((event) => {
    if (event.type === 'output') output += event.data
  })
  await until(() => output.endsWith('line 2999\r\n'))
  // The terminal turns each \n into \r\n. The whole is about 32,000 characters, far below
  // MAX_JOURNAL_BYTES, so a journal has no need to drop the beginning. Exact equality catches lost
  // pieces as well as doubled ones.
  expect(output).toBe(Array.from({ length: 3000 }, (_, line) => `line ${line}\r\n`).join(''))
  client.close()
})

it('tells all canvases that the station shows, also when they are longer than a frame', async () => {
  const refused = await connect()
  await expect(refused.canvases()).rejects.toThrow('no canvases')
  refused.close()
  // Each emoji takes two UTF-16 units, which gives 3,145,729 characters with the leading letter,
  // more than the 2,097,152 that a frame may have. The letter moves the pairs to odd positions, so
  // a cut at an even one falls inside a pair.
  const canvases = `a${'😀'.repeat(1.5 * 1024 * 1024)}`
  await restart({ canvases: async () => canvases })
  const client = await connect()
  // Compared outside of expect, so that a failure does not print millions of characters.
  expect((await client.canvases()) === canvases).toBe(true)
  client.close()
})

describe('knows its token, and is not let in:', () => {
  /** Says the right token, and prints what it hears. */
  const call = `
    const socket = require('node:net').connect(process.argv[1], () => socket.write(JSON.stringify({ token: process.argv[2] }) + '\\n'))
    socket.pipe(process.stdout)`
  // A function, because server and token differ from test to test. It uses the socket itself and
  // not the door, so the caller counts as local.
  const words = () => ['-e', call, server.socketPath, token()]

  it('a program of this machine', async () => {
    // The output ends only when the child does, and the child lives as long as its connection. An
    // empty text therefore means that the server hung up without even an auth reply.
    expect(await text(spawn(process.execPath, words()).stdout)).toBe('')
  })

  it('one that has left its family', async () => {
    // The outer process starts a detached child and exits, so the child loses its parent. The
    // inherited output stays open until the child ends, and the "--" below keeps the outer node
    // from taking the second -e as its own.
    const script = `require('node:child_process').spawn(process.execPath, process.argv.slice(1), { detached: true, stdio: 'inherit' }).unref()`
    expect(await text(spawn(process.execPath, ['-e', script, '--', ...words()]).stdout)).toBe('')
  })

  it('anybody, when no other station uses this one', async () => {
    // With this answer even the way through the door is closed, with the right token or without
    // one.
    await restart({ servesAnother: async () => false })
    await expect(connect()).rejects.toThrow()
    expect(await text(createConnection(door))).toBe('')
  })
})

it('is private, and tells its token only there', async () => {
  // The mask drops the bits for the file type and leaves the permissions: only the owner may enter
  // the folder or use the socket and the token.
  expect(lstatSync(join(home, '.orlend/term')).mode & 0o777).toBe(0o700)
  expect(lstatSync(server.socketPath).mode & 0o777).toBe(0o600)
  expect(lstatSync(join(home, '.orlend/term/token')).mode & 0o777).toBe(0o600)
  await expect(TermControlClient.connect({ socketPath: door, token: 'guess' })).rejects.toThrow(
    'unauthorized',
  )
})

describe('ends a connection that', () => {
  // Each row has a name, whether the token is sent first, the bad input and the error. The bytes
  // 0xff and 0xfe occur in no UTF-8 text. The last row has 2,097,153 characters and no line end,
  // so the limit must apply before a line is complete.
  it.each([
    ['knows no token', false, '{"v":1,"id":"a","op":"list"}\n', 'unauthorized'],
    ['gives no text for a token', false, '{"token":{"length":64}}\n', 'unauthorized'],
    ['sends no JSON', true, `${'['.repeat(100_000)}\n`, 'invalid json'],
    ['sends bytes that are no text', true, Buffer.from([0xff, 0xfe, 0x0a]), 'invalid json'],
    ['sends a list', true, '[]\n', 'invalid request'],
    ['speaks another version', true, '{"v":2,"id":"a","op":"ping"}\n', 'invalid request'],
    ['never ends its line', true, 'x'.repeat(2 * 1024 * 1024 + 1), 'frame too large'],
  ])('%s', async (_, authenticate, line, error) => {
    const { socket, frames } = await speak({ authenticate })
    socket.write(line)
    // A valid request right behind the bad line must go unanswered, so the error stays the last
    // frame.
    socket.write('{"v":1,"id":"after","op":"list"}\n')
    await once(socket, 'close')
    // The id is '0' even where the bad line carried one of its own, as the request without a token
    // does.
    expect(frames.at(-1)).toEqual({ v: 1, id: '0', ok: false, error })
    // Only the one connection has ended; the server still takes new ones.
    expect((await (await speak()).ask('ping')).data).toEqual({ pong: true })
  })
})

describe('answers', () => {
  // Names such as constructor and __proto__ exist on plain objects, so a careless lookup would
  // find something there. Rows with nothing but ok: false leave the wording of the error open.
  it.each([
    ['constructor', {}, { ok: false, error: 'unknown op' }],
    ['shutdown', {}, { ok: false, error: 'shutdown not allowed over control socket' }],
    ['get', { bindingId: '__proto__' }, { ok: true, data: null }],
    ['kill', { bindingId: 7 }, { ok: true, data: false }],
    ['release', { leaseId: 'ls_0' }, { ok: true }],
    ['write', { leaseId: 'ls_0', data: 'x' }, { ok: false, error: 'unknown lease' }],
    ['create', { bindingId: ' ' }, { ok: false, error: 'bindingId required' }],
    ['create', { bindingId: 'b', launch: { kind: 'command', argv: 'rm' } }, { ok: false }],
    ['create', { bindingId: 'b', launch: { kind: 'shell', argv: ['sh'] } }, { ok: false }],
    ['attach', { bindingId: 'b' }, { ok: false, error: 'session not found' }],
    ['maintenance.acquire', { force: true }, { ok: false, error: 'invalid maintenance request' }],
    ['maintenance.acquire', { id: 'i'.repeat(129) }, { ok: false, error: 'invalid maintenance request' }],
    ['maintenance.fence', {}, { ok: false, error: 'terminal maintenance lease required' }],
    ['maintenance.release', {}, { ok: true, data: { released: false } }],
  ])('%s %o', async (op, fields, answer) => {
    const { socket, frames } = await speak()
    socket.write(`${JSON.stringify({ v: 1, id: 'a', op, ...fields })}\n`)
    // The first frame is the auth reply, the second is the answer.
    await until(() => frames.length === 2)
    expect(frames[1]).toMatchObject(answer)
    // No row may leave a session behind, the refused create requests included.
    expect(host.list()).toEqual([])
  })
})

it('closes the door to the one too many, and to a client that follows but never reads', async () => {
  await restart({ maxActiveClients: 2, silenceMs: 2000 })
  // The read holds the flood back until the test types a return, when the lazy client has attached
  // and stopped reading.
  open('read x; yes "a line that nobody reads"')
  const lazy = await speak()
  const client = await connect()
  const third = createConnection(door)
  // Both places are taken, so the third connection ends without a word.
  expect(await text(third)).toBe('')
  await lazy.ask('attach', { bindingId: 'b', mode: 'observe' })
  // A paused socket takes nothing more from the system, so what the server sends piles up on its
  // side.
  lazy.socket.pause()
  host.type('b', '\r')
  // Its place is free again.
  await expect.poll(() => connect().then((next) => next.close(), String)).toBeUndefined()
  // The client that kept to the rules is still served, and the session outlives the follower that
  // was cut off.
  expect(await client.list()).toHaveLength(1)
  client.close()
})

it('gives a client that cannot keep up the present screen in place of all that waits', async () => {
  // Beside much other work the flood takes longer than such a client has.
  await restart({ silenceMs: 600_000 })
  // Each line has 1000 zeros and a line end, and head stops after 12,000,000 bytes. The cat at the
  // end keeps the session open.
  open('read x; yes "$(printf %01000d 0)" | head -c 12000000; echo THE END; cat')
  const slow = await speak()
  await slow.ask('attach', { bindingId: 'b', mode: 'observe' })
  slow.socket.pause()
  host.type('b', '\r')
  // Asks the host directly, so the test knows that the flood is over while the slow client has
  // still read nothing more.
  const printedAll = () =>
    JSON.stringify(host.attach({ bindingId: 'b', mode: 'observe' }, 'journal')).includes('THE END')
  await expect.poll(printedAll, { interval: 500, timeout: 300_000 }).toBe(true)
  slow.socket.resume()
  const printed = () => slow.frames.map(({ payload }) => payload?.data ?? '').join('')
  await expect.poll(printed).toContain('THE END')
  // The flood alone has more than 12,000,000 characters. Fewer than 9,000,000 here prove that a
  // part was skipped, although the end has arrived.
  expect(printed().length).toBeLessThan(9_000_000)
})

it('gives the place of a client that never speaks to another one', async () => {
  await restart({ maxActiveClients: 2, silenceMs: 300 })
  // This one has shown its token. It is quiet for as long as the silent one and still keeps its
  // place.
  const known = await speak()
  const silent = createConnection(door)
  expect(await text(silent)).toBe('')
  // The text ends with the server's side; closed means that both directions are done.
  await until(() => silent.closed)
  expect(await (await speak()).ask('ping')).toMatchObject({ ok: true })
  expect(await known.ask('ping')).toMatchObject({ ok: true })
})

it('closes although one that was too many still had something to say', async () => {
  await restart({ maxActiveClients: 1 })
  await speak()
  // The server may hang up before it has read the token, which can surface here as an error.
  const second = createConnection(door).on('error', () => {})
  second.write(`${JSON.stringify({ token: token() })}\n`)
  await until(() => second.closed)
  // A refused connection must not hold up the end. The hook drains the same server again
  // afterwards, so draining has to be repeatable.
  expect(await server.drainOnQuit()).toMatchObject({ clean: true })
})

describe('maintenance', () => {
  // The second test makes getuid and getgid return the same 1000, so that this fence is meant for
  // the running user.
  const fence = {
    schema: 'orlend/linux-release-fence/v1',
    fenceId: 'a'.repeat(32),
    transactionId: 'b'.repeat(32),
    operation: 'install',
    targetUid: 1000,
    targetGid: 1000,
    stationId: 'station',
    machineIdSha256: 'c'.repeat(64),
    bootId: '00000000-0000-4000-8000-000000000000',
    candidateDigest: 'd'.repeat(64),
  } as const

  it('is granted to one client, and ends with its connection', async () => {
    const [client, other] = [await connect(), await connect()]
    const granted = await client.acquireMaintenance()
    expect(granted).toMatchObject({ acquired: true, evidence: { activeTerminalSessions: 0 } })
    expect(await other.acquireMaintenance()).toMatchObject({ acquired: false, reason: 'maintenance_held' })
    await expect(other.create({ bindingId: 'b' })).rejects.toThrow('admission closed for maintenance')
    // The expectation above does not narrow the type, so TypeScript needs this check before the
    // lease can be used.
    if (!granted.acquired) return
    await expect(granted.lease.acknowledgeFence()).rejects.toThrow('root release fence is not exact')
    // The failed acknowledgement costs the client its connection, and the lease goes with it. The
    // host can grant a new one only after that.
    await until(() => host.acquireMaintenanceLease().acquired)
    await expect(client.list()).rejects.toThrow('term control client closed')
    other.close()
  })

  it('knows the fence that is meant for this user', async () => {
    await restart({ observeReleaseFence: () => ({ state: 'active', fence }) })
    // The server runs in this same process, so it sees the faked ids too.
    const ids = [vi.spyOn(process, 'getuid'), vi.spyOn(process, 'getgid')]
    for (const id of ids) id.mockReturnValue(1000)
    const client = await connect()
    const granted = await client.acquireMaintenance()
    if (!granted.acquired) throw new Error(granted.reason)
    expect(await granted.lease.acknowledgeFence()).toEqual({
      acknowledged: true,
      evidence: granted.evidence,
      fence,
    })
    // Two releases at once both succeed. A client that never held a lease gets released: false
    // instead, as the table of answers shows.
    expect(await Promise.all([granted.lease.release(), granted.lease.release()])).toEqual([
      { released: true },
      { released: true },
    ])
    client.close()
    for (const id of ids) id.mockRestore()
  })
})

describe('the end', () => {
  it('comes although a client holds on', async () => {
    const script = `
      const socket = require('node:net').connect({ path: process.argv[1], allowHalfOpen: true })
      socket.on('connect', () => console.log('up')).on('end', () => {}).resume()`
    // With allowHalfOpen the child keeps its own side open when the server ends the connection.
    // The printed word shows that it is connected before the drain begins.
    const holdsOn = spawn(process.execPath, ['-e', script, door])
    await once(holdsOn.stdout, 'data')
    const start = performance.now()
    expect(await server.drainOnQuit()).toEqual({ clean: true, retainedLabels: [], diagnostics: [] })
    expect(performance.now() - start).toBeLessThan(10_000)
    expect(existsSync(server.socketPath)).toBe(false)
    holdsOn.kill()
  })

  it('leaves alone what has taken the place of the socket', async () => {
    // The server goes on listening under the moved name, while its path now belongs to a foreign
    // file that it must not delete.
    renameSync(server.socketPath, `${server.socketPath}.old`)
    writeFileSync(server.socketPath, 'mine')
    expect(await server.drainOnQuit()).toMatchObject({
      clean: false,
      retainedLabels: ['listener', 'socket-path'],
    })
    expect(readFileSync(server.socketPath, 'utf8')).toBe('mine')
    rmSync(server.socketPath)
    // Once the foreign file is gone, a second drain finishes what the first had to leave.
    expect(await server.drainOnQuit()).toMatchObject({ clean: true })
  })
})

describe('the client', () => {
  async function serve(answer: (socket: Socket, line: any) => void): Promise<string> {
    // The folder exists already, because the hook has started the real server in it.
    const path = join(home, '.orlend/fake.sock')
    const fake = createServer((socket) => {
      socket.on('error', () => {})
      createInterface(socket).on('line', (line) => answer(socket, JSON.parse(line)))
    })
    fake.listen(path).unref()
    await once(fake, 'listening')
    return path
  }

  // A server that hangs up leads to the same timeout message as a silent one.
  it.each([
    ['says nothing', () => {}],
    ['hangs up', (socket: Socket) => socket.end()],
  ])('gives up on a server that %s', async (_, answer) => {
    const socketPath = await serve(answer)
    await expect(TermControlClient.connect({ socketPath, token: 't', timeoutMs: 50 })).rejects.toThrow(
      `term control connect timeout: ${socketPath}`,
    )
  })

  it('takes only what it understands, and fails what stays open at the end', async () => {
    const socketPath = await serve((socket, { token: isToken, id, op }) => {
      if (isToken) socket.write('{"id":"auth","ok":true}\n')
      else if (op === 'list') {
        const event = (payload: object) => `${JSON.stringify({ type: 'event', payload })}\n`
        const output = { type: 'output', bindingId: 'b', epoch: 'e', data: 'x' }
        // Neither a line that is no JSON nor an answer to an unknown question may disturb the
        // client.
        socket.write('no json\n{"id":"unknown"}\n')
        // The event with the empty epoch is dropped, '12' becomes the number 12, and a missing seq
        // becomes 0.
        socket.write(event({ ...output, epoch: '' }) + event({ ...output, seq: '12' }) + event(output))
        const session = { bindingId: 'b', epoch: 'e', status: 'running', cwd: {} }
        // Only the first entry survives, with its unusable cwd turned into an empty text. A status
        // that is no text, or null in place of a session, removes the entry.
        const sessions = [session, { ...session, status: { html: '' } }, null]
        const reply = { id, ok: true, data: { sessions } }
        // Answer and event travel in one write, so the client has both in hand at once.
        socket.write(`${JSON.stringify(reply)}\n${event({ ...output, data: 'after' })}`)
      } else if (op === 'get' || op === 'attach')
        socket.write(`{"id":"${id}","ok":true,"data":{"leaseId":7}}\n`)
      else socket.end()
    })
    const client = await TermControlClient.connect({ socketPath, token: 't' })
    const events: TermHostEvent[] = []
    client.subscribe((event) => events.push(event))
    expect(await client.list()).toMatchObject([{ bindingId: 'b', status: 'running', cwd: '' }])
    // What came right behind the answer waits until the caller has had it.
    expect(events).toMatchObject([{ seq: 12 }, { seq: 0 }])
    await until(() => events.length === 3)
    // The answer has a leaseId that is no text and nothing of a session, so get finds nothing and
    // attach fails without throwing.
    expect(await client.get('b')).toBeUndefined()
    expect(await client.attach({ bindingId: 'b', mode: 'control' })).toMatchObject({ ok: false })
    // The server ends the connection instead of answering, and the open request must fail rather
    // than wait.
    await expect(client.kill('b')).rejects.toThrow('term control socket closed')
    expect(await client.drainOnQuit()).toMatchObject({ clean: true, closeObserved: true, pendingRequests: 0 })
  })
})
