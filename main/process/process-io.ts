import type { ChildProcessByStdio } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import type { AppProcessExit, AppProcessIo } from './leases.ts'
import { Listeners, nothingToUnsubscribe, tell } from './listeners.ts'

export type PipedChild = ChildProcessByStdio<Writable, Readable, Readable>

/** What the plane itself does first when a child ends. */
export interface EndHooks {
  readonly onExit: () => void
  readonly onClose: () => void
}

export function makeProcessIo(child: PipedChild, hooks: EndHooks): AppProcessIo {
  const exits = new Listeners<AppProcessExit>()
  const closes = new Listeners<AppProcessExit>()
  const errors = new Listeners<Error>()
  const exited = Promise.withResolvers<AppProcessExit>()
  const closed = Promise.withResolvers<AppProcessExit>()
  let exit: AppProcessExit | undefined
  let close: AppProcessExit | undefined

  child.once('exit', (code, signal) => {
    exit = Object.freeze({ code, signal })
    hooks.onExit()
    exited.resolve(exit)
    exits.emit(exit)
    exits.clear()
  })
  child.once('close', (code, signal) => {
    close = Object.freeze({ code, signal })
    exited.resolve(close)
    hooks.onClose()
    closed.resolve(close)
    closes.emit(close)
    for (const listeners of [exits, closes, errors]) listeners.clear()
  })
  // These handlers stay to the end: an error that nobody hears would end the application.
  child.on('error', (error) => errors.emit(error))
  for (const stream of [child.stdin, child.stdout, child.stderr]) stream.on('error', () => {})

  return Object.freeze({
    stdin: child.stdin,
    stdout: child.stdout,
    stderr: child.stderr,
    pidForDiagnostics: child.pid,
    exited: exited.promise,
    closed: closed.promise,
    onExit: (listener) => {
      if (exit) tell(listener, exit)
      return exit || close ? nothingToUnsubscribe : exits.add(listener)
    },
    onClose: (listener) => {
      if (close) tell(listener, close)
      return close ? nothingToUnsubscribe : closes.add(listener)
    },
    onError: (listener) => (close ? nothingToUnsubscribe : errors.add(listener)),
  } satisfies AppProcessIo)
}
