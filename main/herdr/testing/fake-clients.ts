/*
 * Provides a spawner whose clients live in memory and record what was done to them. The spawner
 * and its clients share `options`, which is read when a signal or close comes in, so a test can
 * change it after the spawn. Input is read back with `commands`, while output, errors and the end
 * come from the test through `say`, `fail` and `exit`.
 */
import { PassThrough } from 'node:stream'
import type { AppProcessExit } from '../../process/leases.ts'
import type { HerdrCloseReceipt, HerdrSpawner } from '../types.ts'

type FakeClient = ReturnType<typeof fakeClient>

/** Clients that end when they are told to, unless they are stubborn. */
export function fakeClients() {
  const clients: FakeClient[] = []
  const options = { isStubborn: false, closeReceipt: { status: 'closed' } as HerdrCloseReceipt }
  const spawn: HerdrSpawner = (hostId, args) => {
    const client = fakeClient(args)
    clients.push(client)
    const { child } = client
    // The exit comes before the receipt, so close listeners have already run when the caller gets
    // its answer. A stubborn client just records the signal.
    const signal = (name: 'SIGTERM' | 'SIGKILL') => (reason: string) => {
      client.signals.push(name)
      if (!options.isStubborn) client.exit(null)
      return {
        signal: name,
        reason,
        attempted: true,
        decision: { ok: true, mode: 'child' },
        via: 'child.kill',
      } as const
    }
    if (hostId === 'local') {
      return { kind: 'local-process', child, terminate: signal('SIGTERM'), forceTerminate: signal('SIGKILL') }
    }
    // This close answers with the set receipt and leaves the child running; a test that wants its
    // end calls `exit`.
    return { kind: 'remote-scope', child, close: async () => options.closeReceipt }
  }
  return { clients, options, spawn }
}

function fakeClient(args: readonly string[]) {
  const stdin = new PassThrough()
  const stdout = new PassThrough()
  const closes: ((exit: AppProcessExit) => void)[] = []
  const errors: ((error: Error) => void)[] = []
  const written: string[] = []
  stdin.setEncoding('utf8').on('data', (text: string) => written.push(text))
  let isClosed = false
  return {
    args,
    signals: [] as string[],
    child: {
      stdin,
      stdout,
      stderr: new PassThrough(),
      onClose: (listener: (exit: AppProcessExit) => void) => {
        closes.push(listener)
        return () => {}
      },
      onError: (listener: (error: Error) => void) => {
        errors.push(listener)
        return () => {}
      },
    },
    isClosed: () => isClosed,
    // Chunks are joined before they are split, so a command written in two pieces is still read as
    // one. The filter drops the empty piece after the last newline.
    commands: () =>
      written
        .join('')
        .split('\n')
        .filter(Boolean)
        .map((line) => JSON.parse(line)),
    // Emits straight to the listeners, so they have run when `say` returns. A string goes out as
    // it is, which lets a test send a line that is not JSON.
    say: (...messages: (object | string)[]) => {
      for (const message of messages) {
        stdout.emit(
          'data',
          Buffer.from(`${typeof message === 'string' ? message : JSON.stringify(message)}\n`),
        )
      }
    },
    frame: (bytes: string, full = false) => ({ type: 'terminal.frame', bytes, full }),
    fail: (error: Error) => errors.forEach((listener) => listener(error)),
    exit: (code: number | null) => {
      if (isClosed) return
      // Set before the listeners run, so a signal sent from inside one, or a second signal later,
      // does not report another end.
      isClosed = true
      closes.forEach((listener) => listener({ code, signal: null }))
    },
  }
}
