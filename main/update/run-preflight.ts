import { statSync } from 'node:fs'
import { decode } from '../../shared/work/strict-decoder.ts'
import { parseJson, runProcess } from '../process/index.ts'
import { stateDatabasePath } from '../state/index.ts'
import {
  STATE_UPDATE_PREFLIGHT_PROTOCOL,
  STATE_UPDATE_PREFLIGHT_SWITCH,
  stateUpdatePreflightReceipt,
  type StateUpdatePreflightReceipt,
} from './receipt.ts'
import { UpdateError } from './update-error.ts'

const TIMEOUT_MS = 120_000
/** All of the state is copied and read. After years of work that takes minutes on a slow disk. */
const TIMEOUT_MS_PER_MB = 200
/** The new version must run as it would once it is installed, whatever this one was started with. */
const PASSED_ON = ['HOME', 'USER', 'LOGNAME', 'PATH', 'TMPDIR', 'TMP', 'TEMP', 'LANG', 'LC_ALL']

interface Options {
  readonly timeoutMs?: number
  readonly source?: NodeJS.ProcessEnv
}

/** Has another version of the application prove that it can read the state of this one. */
export async function runCandidateStatePreflight(
  executablePath: string,
  { timeoutMs = enoughTime(), source = process.env }: Options = {},
): Promise<StateUpdatePreflightReceipt> {
  const env = Object.fromEntries(PASSED_ON.flatMap((name) => (source[name] ? [[name, source[name]]] : [])))
  try {
    return receiptOf(await runProcess(executablePath, [STATE_UPDATE_PREFLIGHT_SWITCH], { env, timeoutMs }))
  } catch (error) {
    throw new UpdateError('readiness-failed', `candidate readiness failed: ${(error as Error).message}`)
  }
}

function receiptOf({ code, stdout, stderr }: Awaited<ReturnType<typeof runProcess>>) {
  const complaint = stderr.trim()
  if (code !== 0) {
    throw new Error(`state preflight exited ${code}: ${complaint || stdout.trim() || 'no output'}`)
  }
  const line = stdout
    .split('\n')
    .find((text) => text.trim().startsWith('{') && text.includes(STATE_UPDATE_PREFLIGHT_PROTOCOL))
  if (line === undefined) {
    throw new Error(`state preflight produced no receipt (stderr: ${complaint || 'empty'})`)
  }
  const receipt = decode(stateUpdatePreflightReceipt, parseJson(line))
  if (!receipt.ok) throw new Error(`state preflight receipt failed schema decode: ${receipt.message}`)
  return receipt.value
}

function enoughTime(): number {
  const { size = 0 } = statSync(stateDatabasePath(), { throwIfNoEntry: false }) ?? {}
  return Math.max(TIMEOUT_MS, (size / 1e6) * TIMEOUT_MS_PER_MB)
}
