/*
 * Proves that a program can be started in a terminal by running a shell that ends at once. A start
 * that throws, an end that comes too late and a bad exit each give a fault code of their own,
 * while undefined means that all went well. A shell that misses the deadline is asked to end, then
 * forced.
 */
import { appProcessPlane } from './app-process-plane.ts'
import type { AppProcessPlane, AppTerminalLease } from './leases.ts'
import { within } from '../base/deadlines.ts'

const PROBE_TIMEOUT_MS = 1500
const PROBE_CLEANUP_GRACE_MS = 400
const LATE = 'native-terminal-readiness-timeout'

export interface NativeTerminalFault {
  readonly code: 'native_spawn_failed' | 'native_probe_timeout' | 'native_probe_exit'
  readonly detail: string
}

/** Starts a program in a terminal, as every agent is started. Answers what went wrong, if anything did. */
export async function probeNativeTerminalReadiness(
  plane: Pick<AppProcessPlane, 'spawnTerminal' | 'terminate' | 'forceTerminate'> = appProcessPlane,
): Promise<NativeTerminalFault | undefined> {
  let lease: AppTerminalLease
  try {
    lease = plane.spawnTerminal({
      source: 'doctor:native-terminal',
      purpose: 'prove native PTY load and spawn',
      command: '/bin/sh',
      args: ['-c', 'exit 0'],
      cwd: '/',
      env: { ...process.env, TERM: 'xterm-256color', COLORTERM: 'truecolor' },
      cols: 80,
      rows: 24,
    })
  } catch (error) {
    return { code: 'native_spawn_failed', detail: (error as Error).message }
  }
  const { exited } = lease.io
  const tooLate: NativeTerminalFault = {
    code: 'native_probe_timeout',
    detail: 'native PTY probe did not exit inside its bounded deadline',
  }
  const isInTime = await within(exited, PROBE_TIMEOUT_MS)
  if (!isInTime) {
    plane.terminate(lease, LATE)
    if (!(await within(exited, PROBE_CLEANUP_GRACE_MS))) {
      // Its end is not awaited any more, so the answer comes after about 1900 ms of waiting (1500
      // + 400).
      plane.forceTerminate(lease, LATE)
      return tooLate
    }
  }
  // Has settled on either path, so nothing waits here. An end without a signal counts as signal 0.
  const { code, signal = 0 } = await exited
  // Also when we were held up ourselves, and heard of its end too late.
  if (code === 0 && signal === 0) return undefined
  // A shell that ended only because it was asked to is reported as late, not as a bad exit: the
  // signal was ours.
  if (!isInTime) return tooLate
  return { code: 'native_probe_exit', detail: `native PTY probe exited code=${code} signal=${signal}` }
}
