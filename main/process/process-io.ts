/*
 * Turns the events of a piped child into promises and subscriptions. On exit and on close the
 * plane's hook runs before any listener hears of it, so listeners find the plane's own work done.
 * The results are kept, so that whoever subscribes after the event can still be told.
 */
import type { ChildProcessByStdio } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'
import { Subscribers } from '../base/subscribers.ts'
import { type AppProcessExit, type AppProcessIo, nothingToUnsubscribe } from './leases.ts'

const COMPLAINT = '[process] who follows a program failed:'

export type PipedChild = ChildProcessByStdio<Writable, Readable, Readable>

/** What the plane itself does first when a child ends. */
export interface EndHooks {
  readonly onExit: () => void
  readonly onClose: () => void
}

export function makeProcessIo(child: PipedChild, hooks: EndHooks): AppProcessIo {
  const exits = new Subscribers<AppProcessExit>(COMPLAINT)
  const closes = new Subscribers<AppProcessExit>(COMPLAINT)
  const errors = new Subscribers<Error>(COMPLAINT)
  const exited = Promise.withResolvers<AppProcessExit>()
  const closed = Promise.withResolvers<AppProcessExit>()
  let exit: AppProcessExit | undefined
  let close: AppProcessExit | undefined

  child.once('exit', (code, signal) => {
    exit = Object.freeze({ code, signal })
    hooks.onExit()
    exited.resolve(exit)
    exits.tell(exit)
    exits.clear()
  })
  child.once('close', (code, signal) => {
    close = Object.freeze({ code, signal })
    // Changes nothing after an exit, since a promise settles once. A child that could not be
    // started closes without an exit, and whoever awaits the exit would otherwise wait forever.
    exited.resolve(close)
    hooks.onClose()
    closed.resolve(close)
    closes.tell(close)
    for (const listeners of [exits, closes, errors]) listeners.clear()
  })
  // These handlers stay to the end: an error that nobody hears would end the application.
  child.on('error', (error) => errors.tell(error))
  for (const stream of [child.stdin, child.stdout, child.stderr]) stream.on('error', () => {})

  return Object.freeze({
    stdin: child.stdin,
    stdout: child.stdout,
    stderr: child.stderr,
    pidForDiagnostics: child.pid,
    exited: exited.promise,
    closed: closed.promise,
    onExit: (listener) => {
      if (exit) exits.tellLate(listener, exit)
      // After a close without an exit no exit can follow, so there is nothing to tell and nothing
      // to keep.
      return exit || close ? nothingToUnsubscribe : exits.add(listener)
    },
    onClose: (listener) => {
      if (close) closes.tellLate(listener, close)
      return close ? nothingToUnsubscribe : closes.add(listener)
    },
    // An error that came before the subscription is not told again.
    onError: (listener) => (close ? nothingToUnsubscribe : errors.add(listener)),
  } satisfies AppProcessIo)
}
