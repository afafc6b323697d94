/*
 * Runs system tools for both supervisors through the shared process runner, with fixed limits of
 * three seconds and 64 KiB of output.
 */
import { runProcess } from '../process/index.ts'
import type { RunProcessResult } from '../process/index.ts'

export type RunTool = (
  path: string,
  args: readonly string[],
  env?: NodeJS.ProcessEnv,
) => Promise<RunProcessResult>

const DEADLINE_MS = 3000
const MAX_OUTPUT_BYTES = 64 * 1024

export const runTool: RunTool = (path, args, env) =>
  runProcess(path, args, { env, timeoutMs: DEADLINE_MS, maxOutputBytes: MAX_OUTPUT_BYTES })
