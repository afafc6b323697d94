/*
 * Checks two layers. The transport is run against a recorded ssh object, to see which route,
 * command line and budget it picks. The remote client is run against a stream that the test holds,
 * to see in what order input, output, errors and the end arrive. Several tests use a deferred
 * connection, so they can write or close before it is there.
 */
import { PassThrough } from 'node:stream'
import { afterEach, expect, test, vi } from 'vitest'
import { hostsSnapshot, setHostsSnapshot } from '../hosts/routing-snapshot.ts'
import { openRemoteClient } from './remote-client.ts'
import type { SshStream, SshTransport } from './ssh.ts'
import { createHerdrTransport } from './transport.ts'

/**
 * Read while the module loads, before a test replaces the snapshot, so that `afterEach` has the
 * original entry to put back.
 */
const [local] = hostsSnapshot()
const box = {
  id: 'box',
  label: 'box',
  kind: 'remote',
  sshEndpoint: 'me@box',
  capabilities: ['herdr'],
} as const
// The snapshot is shared by the whole module; without this, `box` would stay known to the tests
// that follow.
afterEach(() => setHostsSnapshot([local!]))

function open() {
  setHostsSnapshot([local!, box])
  const ssh = {
    run: vi.fn<SshTransport['run']>(async () => '{}'),
    // Ends in a newline, as command output does. The socket path expected below shows that it is
    // trimmed before the path is joined.
    homeDirectory: async () => '/home/me\n',
    forward: vi.fn(async () => ({ localSocket: '', closed: Promise.resolve(), close: async () => {} })),
  }
  return { ssh, transport: createHerdrTransport(ssh as unknown as SshTransport) }
}

test('a command for another machine goes there, by the way that was captured if there is one', async () => {
  const { ssh, transport } = open()
  expect(await transport.run('box', ['pane', 'list'], 'work', 7000)).toEqual({ ok: true, stdout: '{}' })
  expect(ssh.run).toHaveBeenLastCalledWith(
    { endpoint: 'me@box' },
    ['herdr', '--session', 'work', 'pane', 'list'],
    { budget: 'status' },
  )
  // `gone` is not in the snapshot, so the captured route alone makes this run possible. The null
  // session adds no `--session`, and the missing timeout falls back to the default, which gives
  // the `standard` budget.
  const route = { hostId: 'gone', kind: 'remote', endpoint: 'me@gone' } as const
  await transport.run('gone', ['status'], null, undefined, route)
  expect(ssh.run).toHaveBeenLastCalledWith({ endpoint: 'me@gone' }, ['herdr', 'status'], {
    budget: 'standard',
  })
  await transport.forwardMirror('box')
  expect(ssh.forward).toHaveBeenCalledWith({ endpoint: 'me@box' }, '/home/me/.config/herdr/herdr.sock')

  // The first call uses up this one rejection. The other two are refused before ssh is asked, and
  // all three resolve with an error instead of rejecting.
  ssh.run.mockRejectedValueOnce(new Error('ssh operation exited with code 255'))
  const refusals = await Promise.all([
    transport.run('box', ['status']),
    transport.run('gone', ['status']),
    transport.run('box', ['status'], null, undefined, route),
  ])
  expect(refusals.map(({ error }) => error)).toEqual([
    'ssh operation exited with code 255',
    'unknown herdr host: gone',
    'invalid captured herdr route for box',
  ])
})

function remoteStream() {
  const written: string[] = []
  // Settles once: after `exit(3)`, a later `close` cannot change the code to null.
  const exit = Promise.withResolvers<number | null>()
  const stream: SshStream = {
    write: async (bytes) => void written.push(Buffer.from(bytes).toString()),
    stdout: new PassThrough(),
    stderr: new PassThrough(),
    exitCode: exit.promise,
    close: vi.fn(async () => exit.resolve(null)),
  }
  return { stream, written, exit: exit.resolve }
}

test('a client on another machine takes its input before it is reached, and keeps the order', async () => {
  const connecting = Promise.withResolvers<SshStream>()
  const { child } = openRemoteClient(() => connecting.promise)
  const closed = vi.fn()
  child.onClose(closed)
  child.stdin.write('a')
  child.stdin.write('b')
  const { stream, written, exit } = remoteStream()
  connecting.resolve(stream)
  // Written after the connection has resolved but before its callbacks can run, so it has to queue
  // behind `a` and `b`.
  child.stdin.write('c')
  await vi.waitFor(() => expect(written.join('')).toBe('abc'))
  ;(stream.stdout as PassThrough).end()
  // Nobody else reads this output, and a stream that is not consumed does not reach its end.
  child.stdout.resume()
  exit(3)
  await vi.waitFor(() => expect(closed).toHaveBeenCalledExactlyOnceWith({ code: 3, signal: null }))
})

test('what a client on another machine says last is heard before its end', async () => {
  const { stream, exit } = remoteStream()
  const { child } = openRemoteClient(async () => stream)
  const heard: unknown[] = []
  child.stdout.on('data', (data) => heard.push(String(data)))
  child.onClose(({ code }) => heard.push(code))
  exit(0)
  // Lets a turn of the event loop pass between the exit code and the last output. A client that
  // closed on the code alone would put 0 ahead of `goodbye`.
  await new Promise(setImmediate)
  ;(stream.stdout as PassThrough).end('goodbye')
  await vi.waitFor(() => expect(heard).toEqual(['goodbye', 0]))
})

test('a client that is given up before it is reached ends without an error', async () => {
  const connecting = Promise.withResolvers<SshStream>()
  const { child, close } = openRemoteClient(() => connecting.promise)
  const failed = vi.fn()
  const closed = vi.fn()
  child.onError(failed)
  child.onClose(closed)
  // Awaited further down, after the connection has settled: the stream that arrives late must
  // still be closed, and giving up must not be reported as an error.
  const closing = close()
  const { stream } = remoteStream()
  connecting.resolve(stream)
  expect(await closing).toEqual({ status: 'closed' })
  expect(stream.close).toHaveBeenCalledOnce()
  await vi.waitFor(() => expect(closed).toHaveBeenCalledExactlyOnceWith({ code: null, signal: null }))
  expect(failed).not.toHaveBeenCalled()
})

test('a machine that cannot be reached is an error, and then the end', async () => {
  const { child } = openRemoteClient(() => Promise.reject(new Error('no route')))
  const heard: unknown[] = []
  child.onError(({ message }) => heard.push(message))
  child.onClose(({ code }) => heard.push(code))
  // The code is null because no process was there to report one.
  await vi.waitFor(() => expect(heard).toEqual(['no route', null]))
})
