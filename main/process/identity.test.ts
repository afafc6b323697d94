/*
 * Tests how processes are bound to their owners, how the peer of a Unix socket is attributed, and
 * which terminal shells are accepted. Where reuse of a pid or a line of ancestors matters, a
 * made-up process table stages it; the socket tests use real processes. Those tests all listen on
 * one path in the shared temporary folder, so each relies on the clean-ups that run after the test
 * before it.
 */
import { spawn } from 'node:child_process'
import { chmodSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer, Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, describe, expect, it } from 'vitest'
import { createAppProcessPlane } from './app-process-plane.ts'
import { validateExecutableShell } from './executable-shell.ts'
import { makeProcessIdentityMap } from './identity-map.ts'
import { peerPidOf } from './peer-credentials.ts'
import { processTable } from './process-table.ts'
import type { ProcessRow } from './process-row.ts'
import { admitProcessIdentity, askPeerPidHelper } from './unix-peer.ts'

const folder = mkdtempSync(join(tmpdir(), 'id-'))
const plane = createAppProcessPlane({ termGraceMs: 100 })
const cleanUps: (() => void)[] = []

// `splice(0)` empties the list while handing it over, so no clean-up runs again after the next
// test.
afterEach(() => cleanUps.splice(0).forEach((cleanUp) => cleanUp()))
afterAll(async () => {
  // The drain comes first because the terminal has the folder as its working directory.
  await plane.drainOnQuit()
  rmSync(folder, { recursive: true })
})

/**
 * Without an `agentKey`, a principal needs all three of these fields to be accepted.
 */
const terminal = { bindingId: 'b1', canvasName: 'main', nodeId: 'n1' }

describe('identity map', () => {
  // Zero fails the test `pid > 0`. 1.5 passes it and is refused only because the table has no such
  // row. The last principal has neither an agent key nor a binding id.
  it.each([
    ['no process', 0, terminal],
    ['half a process', 1.5, terminal],
    ['nobody in particular', process.pid, { canvasName: 'main', nodeId: 'n1' }],
  ])('binds %s to nothing', (_, pid, principal) => {
    expect(makeProcessIdentityMap().bind(pid, principal)).toBe(false)
  })

  it('never gives a live process another owner', () => {
    const map = makeProcessIdentityMap()
    expect(map.bind(process.pid, terminal)).toBe(true)
    expect(map.bind(process.pid, { agentKey: 'local:claude' })).toBe(false)
    // Principals are compared field by field, so a copy is the same owner and may bind again.
    expect(map.bind(process.pid, { ...terminal })).toBe(true)
    expect(map.resolve(process.pid)).toEqual(terminal)
  })

  it('drops a process whose id was reused, and keeps one that cannot be read just now', () => {
    const row: ProcessRow = { pid: process.pid, processGroupId: 1, sessionId: 1, startKey: 'first' }
    // The table answers with whatever this holds, which lets the test change the process between
    // two calls.
    let now: ProcessRow | undefined = row
    const map = makeProcessIdentityMap({ ...processTable, row: () => now })
    const removed: unknown[] = []
    map.subscribe((principal) => removed.push(principal))
    map.bind(process.pid, terminal)

    // Without a row the map asks the system whether the pid still exists. It is the pid of this
    // test, so the binding survives although `resolve` has no answer for the moment.
    now = undefined
    expect(map.resolve(process.pid)).toBeUndefined()
    now = row
    expect(map.resolve(process.pid)).toEqual(terminal)
    // Same number, other start key: `resolve` now drops the binding and tells the listener, once.
    now = { ...row, startKey: 'second' }
    expect(map.resolve(process.pid)).toBeUndefined()
    expect(removed).toEqual([terminal])
    expect(map.size()).toBe(0)
  })

  it('looks at the process and seven ancestors', () => {
    const row = (pid: number) => ({ pid, processGroupId: 1, sessionId: 1, startKey: 'x' })
    const map = makeProcessIdentityMap({
      ...processTable,
      row,
      originOf: (pid) => ({ parentPid: pid - 1, command: '' }),
    })
    map.bind(100, terminal)
    // The walk from 107 visits 107 down to 100 and meets the binding at its eighth and last step.
    // From 108 it ends at 101, one short.
    expect(map.resolveInTree(107)).toEqual(terminal)
    expect(map.resolveInTree(108)).toBeUndefined()
  })
})

it('is not the process that got the number of another one', async () => {
  let startKey = 'first'
  const row = (pid: number) => ({ pid, processGroupId: 1, sessionId: 1, startKey })
  const map = makeProcessIdentityMap({ ...processTable, row, originOf: () => undefined })
  const [agent, other] = [{ agentKey: 'local:claude' }, { agentKey: 'local:codex' }]
  // Never connected: the third argument of the admission supplies the pid in place of a real peer.
  const socket = new Socket()
  map.bind(7, agent)
  expect(await admitProcessIdentity(socket, map, () => 7)).toMatchObject({ principal: agent })
  startKey = 'second'
  // Another owner is accepted here because the start key differs from the bound one; the old
  // binding is overwritten.
  map.bind(7, other)
  // The number now resolves to the other agent, but this socket was admitted for the earlier
  // process and must not inherit the new owner. A new socket with the same number is admitted.
  expect(await admitProcessIdentity(socket, map, () => 7)).toMatchObject({ denial: 'process_unbound' })
  expect(await admitProcessIdentity(new Socket(), map, () => 7)).toMatchObject({ principal: other })
})

it.each([
  '/usr/bin/codex app-server --listen unix:// --managed-daemon',
  'node /usr/bin/codex app-server --listen unix://',
  '/opt/grok/grok-native agent leader --no-exit-on-disconnect',
  '/opt/claude/bin/claude.exe daemon run --origin transient',
])('a process below "%s" acts for no agent in particular', async (command) => {
  // A line of parents: the caller 102 runs below the server 101, which runs below the agent 100.
  const [agent, server, caller] = [100, 101, 102]
  const row = (pid: number) => ({ pid, processGroupId: 1, sessionId: 1, startKey: 'x' })
  // Only 101 gets the server's command. The others merely mention one inside an argument, which
  // must not make them shared servers.
  const originOf = (pid: number) => ({
    parentPid: pid - 1,
    command: pid === server ? command : 'codex -c "codex app-server --listen x"',
  })
  const map = makeProcessIdentityMap({ ...processTable, row, originOf })
  map.bind(agent, terminal)
  // The walk finds nothing at 102, then stops at 101 because of its command, before it could reach
  // the binding of 100.
  expect(await admitProcessIdentity({} as Socket, map, () => caller)).toMatchObject({
    ok: false,
    denial: 'process_shared',
  })
  // A binding is looked up before the command, so a server that is bound itself gives its own
  // principal. This also shows that 102 was not taken for a server.
  map.bind(server, terminal)
  expect(map.resolveInTree(caller)).toEqual(terminal)
})

it('is known without reading a megabyte of arguments, which would take minutes', () => {
  const row = (pid: number) => ({ pid, processGroupId: 1, sessionId: 1, startKey: 'x' })
  // Six million characters. There is no `parentPid`, so the walk ends after this one process and
  // its single look at the command.
  const originOf = () => ({ command: '/codex'.repeat(1_000_000) })
  const map = makeProcessIdentityMap({ ...processTable, row, originOf })
  expect(map.resolveInTree(7)).toBeUndefined()
})

describe('peer of a Unix socket', () => {
  const path = join(folder, 's')

  // Resolves with the server's end of the first connection, not when listening begins. A caller
  // must therefore start its client before awaiting the promise, or it waits for ever.
  function listen(): Promise<Socket> {
    return new Promise((resolve) => {
      const server = createServer((socket) => {
        cleanUps.push(() => socket.destroy())
        resolve(socket)
      })
      server.listen(path)
      cleanUps.push(() => server.close())
    })
  }

  // The path is quoted as a JavaScript string. Without the listener, an error on the connection
  // would be thrown in the client.
  const client = `require("net").connect(${JSON.stringify(path)}).on("error", () => {}).write("hello")`

  it('is attributed to the terminal in which it runs, three processes deep', async () => {
    const map = makeProcessIdentityMap()
    const connection = listen()
    // The `true` after each command keeps a shell from replacing itself with that command. So each
    // shell stays as a parent, and the client has exactly three steps up to the outermost one.
    const lease = plane.spawnTerminal({
      source: 'test',
      purpose: 'test',
      command: '/bin/sh',
      args: ['-c', `sh -c "sh -c '\\"${process.execPath}\\" \\"$CLIENT\\"; true'; true"; true`],
      env: { ...process.env, CLIENT: join(folder, 'client.cjs') },
      cwd: folder,
      cols: 80,
      rows: 24,
    })
    writeFileSync(join(folder, 'client.cjs'), client)
    const shellPid = lease.io.pidForDiagnostics!
    // Only the outermost shell is bound; the client is not, so the admission has to climb to find
    // its owner.
    map.bind(shellPid, terminal)
    const socket = await connection

    const admission = await admitProcessIdentity(socket, map)
    expect(admission).toMatchObject({ ok: true, principal: terminal })
    const { peerPid } = admission as { peerPid: number }
    const parentOf = (pid: number) => processTable.originOf(pid)!.parentPid!
    expect(parentOf(parentOf(parentOf(peerPid)))).toBe(shellPid)
    // Nothing was read from the connection.
    expect(await new Promise((resolve) => socket.once('data', (data) => resolve(String(data))))).toBe('hello')
    // The same peer with an empty map: the pid is still found, but nobody owns it.
    expect(await admitProcessIdentity(socket, makeProcessIdentityMap())).toMatchObject({
      ok: false,
      denial: 'process_unbound',
    })
  })

  it.runIf(process.platform === 'linux')('is asked without making the connection block', async () => {
    const connection = listen()
    const child = spawn(process.execPath, ['-e', client])
    cleanUps.push(() => child.kill('SIGKILL'))
    const socket = await connection
    // Node offers no public way to the descriptor of a socket, so the test reaches into the
    // handle.
    const { fd } = (socket as unknown as { _handle: { fd: number } })._handle
    const isNonBlocking = () => {
      const flags = /flags:\s*(\d+)/.exec(readFileSync(`/proc/self/fdinfo/${fd}`, 'utf8'))![1]!
      // Linux prints these flags in octal, and 0o4000 is the non-blocking bit: 04002 has it, 02
      // does not.
      return (Number.parseInt(flags, 8) & 0o4000) !== 0
    }
    expect(peerPidOf(fd)).toBe(child.pid)
    expect(await askPeerPidHelper(socket)).toBe(child.pid)
    expect(isNonBlocking()).toBe(true)

    const script = join(import.meta.dirname, '../../scripts/unix-peer-pid.py')
    // The script gets the connection as its stdin. Both processes then share one open file
    // description, so a blocking mode set over there would show here as well.
    const asInput = spawn('/usr/bin/python3', [script], { stdio: [fd, 'pipe', 'inherit'] })
    expect((await asInput.stdout!.toArray()).join('')).toBe(`${child.pid}\n`)
    expect(isNonBlocking()).toBe(true)
  })

  it('is unknown once the connection is gone', async () => {
    const connection = listen()
    const child = spawn(process.execPath, ['-e', client])
    cleanUps.push(() => child.kill('SIGKILL'))
    const socket = await connection
    // Destroyed before the admission, so there is no open connection left whose peer could be
    // asked.
    socket.destroy()
    expect(await admitProcessIdentity(socket)).toEqual({
      ok: false,
      denial: 'peer_pid_unavailable',
      message: 'could not attribute connecting process — process-bind requires a Unix peer PID',
    })
  })
})

describe('terminal shell', () => {
  it('may be a link to a program', () => {
    const link = join(folder, 'shell')
    symlinkSync('/bin/sh', link)
    expect(validateExecutableShell(link)).toBe(link)
  })

  // '/' exists, yet it is no file and is refused as missing.
  it.each([
    ['zsh', 'shell_not_absolute', 'terminal shell not absolute: zsh'],
    ['/', 'shell_missing', 'terminal shell missing: /'],
    ['/no/such/shell', 'shell_missing', 'terminal shell missing: /no/such/shell'],
  ])('is refused: %s', (shell, code, message) => {
    expect(() => validateExecutableShell(shell)).toThrow(expect.objectContaining({ code, message }))
  })

  it('must be executable', () => {
    const file = join(folder, 'plain')
    writeFileSync(file, '')
    // No execute bit for anybody, so the check fails even when root runs the tests.
    chmodSync(file, 0o644)
    expect(() => validateExecutableShell(file)).toThrow(
      expect.objectContaining({ code: 'shell_not_executable' }),
    )
  })
})
