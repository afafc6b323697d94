import { setTimeout as sleep } from 'node:timers/promises'
import { appProcessPlane } from './app-process-plane.ts'
import { collectText } from './collect-text.ts'
import type { AppProcessLease } from './leases.ts'

export type AdapterResult =
  | { readonly ok: true; readonly stdout: string }
  | { readonly ok: false; readonly stdout: string; readonly error: string }

export interface OwnedFileOptions {
  readonly timeoutMs: number
  /** In bytes, for each of the two output streams. */
  readonly maxBuffer: number
  readonly env?: NodeJS.ProcessEnv
}

export interface AdapterQuitReceipt {
  readonly scope: 'adapter-operations'
  readonly settled: boolean
  readonly pending: number
}

export const ADAPTER_QUIESCING_ERROR = 'adapter process plane is shutting down'
export const LEADERLESS_STREAM_ERROR =
  'adapter command leader exited while output streams remained open; adapter operation stopped waiting for stream closure'

/** In steps: a busy main process that was late for the first one hears the end of the streams before the next. */
const LEADER_STREAM_DRAIN_GRACE_MS = [20, 20, 20, 20, 20]

/** What ends each run that is still open. */
const openRuns = new Map<AppProcessLease, (error: string) => void>()
let quiescing = false

/** Asks a command-line tool a short question. Never rejects: every failure is an answer. */
export function runOwnedFile(
  command: string,
  args: readonly string[],
  { timeoutMs, maxBuffer, env }: OwnedFileOptions,
): Promise<AdapterResult> {
  if (quiescing) return Promise.resolve(failure(ADAPTER_QUIESCING_ERROR))
  let lease: AppProcessLease
  try {
    const purpose = 'read-only adapter command'
    lease = appProcessPlane.spawnGroup({ source: 'adapter.cli', purpose, command, args, env })
  } catch (error) {
    return Promise.resolve(failure(error instanceof Error ? error.message : 'adapter command spawn failed'))
  }

  const { io } = lease
  const run = Promise.withResolvers<AdapterResult>()
  const tooMuch = () => {
    appProcessPlane.forceTerminate(lease, 'adapter command output limit')
    fail('adapter command exceeded the output limit')
  }
  const stdout = collectText(io.stdout, maxBuffer, tooMuch)
  const stderr = collectText(io.stderr, maxBuffer, tooMuch)
  const timeout = setTimeout(() => {
    appProcessPlane.forceTerminate(lease, 'adapter command timeout')
    fail(`adapter command timed out after ${timeoutMs}ms`)
  }, timeoutMs).unref()

  openRuns.set(lease, fail)
  io.stdin.end()
  io.onError((error) => {
    appProcessPlane.terminate(lease, 'adapter command process error')
    fail(error.message)
  })
  io.onExit(async () => {
    clearTimeout(timeout)
    for (const ms of LEADER_STREAM_DRAIN_GRACE_MS) await sleep(ms, undefined, { ref: false })
    fail(LEADERLESS_STREAM_ERROR)
  })
  io.onClose(({ code, signal }) => {
    if (code === 0) return settle({ ok: true, stdout: stdout.text() })
    const end = signal ? `terminated by ${signal}` : `exited with code ${code}`
    fail(stderr.text().trim() || `adapter command ${end}`)
  })
  return run.promise

  function fail(error: string): void {
    settle(failure(error, stdout.text()))
  }

  function settle(result: AdapterResult): void {
    if (!openRuns.delete(lease)) return
    clearTimeout(timeout)
    stdout.stop()
    stderr.stop()
    io.stdin.destroy()
    run.resolve(result)
  }
}

/** Answers every open run at once and asks its tool to end; the process plane sees to it that it does. */
export async function terminateAdapterChildrenOnQuit(): Promise<AdapterQuitReceipt> {
  quiescing = true
  for (const [lease, fail] of openRuns) {
    fail(ADAPTER_QUIESCING_ERROR)
    appProcessPlane.terminate(lease, 'adapter operation quit')
  }
  return { scope: 'adapter-operations', settled: openRuns.size === 0, pending: openRuns.size }
}

function failure(error: string, stdout = ''): AdapterResult {
  return { ok: false, stdout, error }
}
