import { parseForeignJson } from '../../shared/foreign-json.ts'
import { runOwnedFile } from './owned-file-run.ts'
import type { AdapterResult } from './owned-file-run.ts'
import { resolvedSpawnEnv } from './spawn-environment.ts'

const TIMEOUT_MS = 30_000
const MAX_BUFFER = 16 * 1024 * 1024

/** Runs one of the user's command-line tools and answers what it prints. Never rejects. */
export async function runCli(
  command: string,
  args: readonly string[],
  timeoutMs = TIMEOUT_MS,
): Promise<AdapterResult> {
  const env = await resolvedSpawnEnv()
  return runOwnedFile(command, args, { timeoutMs, maxBuffer: MAX_BUFFER, env })
}

/** Nothing when the text is not JSON. */
export function parseJson(text: string): unknown {
  try {
    return parseForeignJson(text)
  } catch {
    return undefined
  }
}
