import { stateDatabasePath } from '../state/index.ts'
import { inspectStateUpdateCandidate } from './inspect-state.ts'
import { withStateUpdateCandidate } from './state-candidate.ts'

/**
 * All that a new version does while the one before still runs: it proves itself on a copy of the state, says so in
 * one line, and ends.
 */
export async function provePreflight(isPackaged: boolean): Promise<never> {
  if (!isPackaged) {
    console.error('[state-preflight] packaged candidate execution is required')
    process.exit(1)
  }
  try {
    const receipt = await withStateUpdateCandidate(stateDatabasePath(), inspectStateUpdateCandidate)
    await new Promise((written) => process.stdout.write(`${JSON.stringify(receipt)}\n`, written))
  } catch (error) {
    // The operator of the running version reads it.
    console.error('[state-preflight] candidate readiness failed:', (error as Error).message)
    process.exit(1)
  }
  process.exit(0)
}
