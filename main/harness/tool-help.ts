import type { HarnessId } from '../../shared/canvas/types.ts'
import { runOwnedFile } from '../process/index.ts'
import { spawnEnvSettled } from '../process/index.ts'

/** Those of which only some versions know an option that their seats need. */
const ASKED = ['claude', 'grok'] as const satisfies readonly HarnessId[]
const HELP_TIMEOUT_MS = 8000
const HELP_LIMIT_BYTES = 1024 * 1024

const helps = new Map<HarnessId, string>()
let asking: Promise<void> | undefined

/** Whether the tool, as it is installed now, knows an option. */
export const helpNames = (harness: HarnessId, option: string): boolean =>
  helps.get(harness)?.includes(option) ?? false

/** To be awaited before a seat starts. Tools update themselves: each time they are asked anew, the first time in time. */
export async function toolHelpSettled(): Promise<void> {
  const isFirst = helps.size < ASKED.length
  asking ??= ask().finally(() => (asking = undefined))
  if (isFirst) await asking
}

async function ask(): Promise<void> {
  await spawnEnvSettled()
  await Promise.all(
    ASKED.map(async (harness) => {
      const { ok, stdout } = await runOwnedFile(harness, ['--help'], {
        timeoutMs: HELP_TIMEOUT_MS,
        maxBuffer: HELP_LIMIT_BYTES,
      })
      // A tool that is too busy to answer still knows what it knew.
      if (ok || !helps.has(harness)) helps.set(harness, stdout)
    }),
  )
}
