import { Subscribers } from '../base/subscribers.ts'
import { type AppTerminalIo, nothingToUnsubscribe, type TerminalExit } from './leases.ts'
import type { Pty } from './pty.ts'
import { TerminalInput } from './terminal-input.ts'

const COMPLAINT = '[process] who follows a terminal failed:'
/** Ctrl+Z. */
const SUSPEND = '\x1a'
/**
 * At once, or a Ctrl+C behind it would end the program. A busy one obeys late. One that was not suspended at most draws
 * itself anew.
 */
const WAKE_AFTER_MS = [20, 300, 1500, 6000]

export function makeTerminalIo(terminal: Pty, onEnd: () => void): AppTerminalIo {
  const data = new Subscribers<string>(COMPLAINT)
  const exits = new Subscribers<TerminalExit>(COMPLAINT)
  const errors = new Subscribers<Error>(COMPLAINT)
  const input = new TerminalInput(terminal, (error) => errors.tell(error))
  const exited = Promise.withResolvers<TerminalExit>()
  let exit: TerminalExit | undefined

  const output = terminal.onData((text) => data.tell(text))
  terminal.onExit(({ exitCode, signal }) => {
    exit = Object.freeze({ code: exitCode, signal: signal || undefined })
    output.dispose()
    input.end()
    onEnd()
    exited.resolve(exit)
    exits.tell(exit)
    for (const listeners of [data, exits, errors]) listeners.clear()
  })
  terminal.on('error', (error) => errors.tell(error))

  const whileRunning = (act: () => void) => {
    if (exit) throw new Error('terminal process already exited')
    try {
      act()
    } catch (cause) {
      const error = cause instanceof Error ? cause : new Error(String(cause))
      errors.tell(error)
      throw error
    }
  }

  /** No shell is there to bring a program back that has suspended itself: it would hear nobody any more. */
  const wakeSoon = () => {
    for (const delay of WAKE_AFTER_MS) setTimeout(() => exit || wake(terminal.pid), delay).unref()
  }

  return Object.freeze({
    pidForDiagnostics: terminal.pid,
    exited: exited.promise,
    write: (text) =>
      whileRunning(() => {
        input.write(text)
        if (text.includes(SUSPEND)) wakeSoon()
      }),
    resize: (cols, rows) =>
      whileRunning(() => {
        // A program may let go of its terminal and run on. The descriptor may then be another terminal's.
        if (!terminal._socket.destroyed) terminal.resize(cols, rows)
      }),
    holdOutput: (isHeld) => void (isHeld ? terminal.pause() : terminal.resume()),
    onData: (listener) => (exit ? nothingToUnsubscribe : data.add(listener)),
    onExit: (listener) => {
      if (exit) exits.tellLate(listener, exit)
      return exit ? nothingToUnsubscribe : exits.add(listener)
    },
    onError: (listener) => (exit ? nothingToUnsubscribe : errors.add(listener)),
  } satisfies AppTerminalIo)
}

function wake(leader: number): void {
  try {
    process.kill(-leader, 'SIGCONT')
  } catch {
    // It has just ended, or is another user's.
  }
}

/** Under `sudo` a program is another user's and takes no signal from us. But it hears when its terminal hangs up. */
export function signalTerminal(terminal: Pty, signal: NodeJS.Signals): boolean {
  try {
    return process.kill(terminal.pid, signal)
  } catch (error) {
    if (signal !== 'SIGKILL' || (error as NodeJS.ErrnoException).code !== 'EPERM') throw error
    terminal._socket.destroy()
    return true
  }
}
