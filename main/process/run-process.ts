import { appProcessPlane } from './app-process-plane.ts'
import { collectText } from './collect-text.ts'
import { SERVICE_CHILD_PLANE_QUIESCING_ERROR, spawnServiceChild } from './service-child.ts'

export interface RunProcessOptions {
  readonly cwd?: string
  readonly env?: NodeJS.ProcessEnv | undefined
  readonly timeoutMs?: number
  /** For each of the two output streams. */
  readonly maxOutputBytes?: number
}

export interface RunProcessResult {
  /** Null when a signal ended the process. */
  readonly code: number | null
  readonly stdout: string
  readonly stderr: string
}

const DEFAULT_PROCESS_OUTPUT_LIMIT_BYTES = 4 * 1024 * 1024

/**
 * Runs a command to its end. A non-zero exit is an answer; rejects when the command could not start, took too
 * long or printed too much, and only after it was ended.
 */
export async function runProcess(
  command: string,
  args: readonly string[],
  options: RunProcessOptions = {},
): Promise<RunProcessResult> {
  const { cwd, env, timeoutMs, maxOutputBytes = DEFAULT_PROCESS_OUTPUT_LIMIT_BYTES } = options
  if (appProcessPlane.isQuiescing()) throw new Error(SERVICE_CHILD_PLANE_QUIESCING_ERROR)
  if (!Number.isSafeInteger(maxOutputBytes) || maxOutputBytes <= 0) {
    throw new Error('maxOutputBytes must be a positive safe integer')
  }
  const child = spawnServiceChild({
    source: `services.run-process:operation:${command}`,
    purpose: `run ${command}`,
    command,
    args,
    cwd,
    env,
  })
  const { io } = child
  const failure = Promise.withResolvers<never>()
  const fail = (message: string) => failure.reject(new Error(`${command} ${message}`))
  const collect = (name: 'stdout' | 'stderr') => {
    io[name].on('error', (error) => fail(`${name} stream failed: ${error.message}`))
    return collectText(io[name], maxOutputBytes, () => fail(`${name} exceeded ${maxOutputBytes} bytes`))
  }
  const stdout = collect('stdout')
  const stderr = collect('stderr')
  const timer =
    timeoutMs === undefined ? undefined : setTimeout(() => fail(`timed out after ${timeoutMs}ms`), timeoutMs)
  io.onError(failure.reject)
  child.onQuiesce(() => failure.reject(new Error(SERVICE_CHILD_PLANE_QUIESCING_ERROR)))
  io.stdin.end()
  try {
    const { code } = await Promise.race([io.closed, failure.promise])
    return { code, stdout: stdout.text(), stderr: stderr.text() }
  } catch (error) {
    stdout.stop()
    stderr.stop()
    await child.terminateAndWaitForClose()
    throw error
  } finally {
    clearTimeout(timer)
  }
}
