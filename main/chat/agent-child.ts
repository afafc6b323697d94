import { appProcessPlane, noteRunning, offspringOf, resolvedSpawnEnvSync } from '../process/index.ts'
import { homedir } from 'node:os'
import type { AppProcessIo } from '../process/index.ts'
import { commandArgs, type AgentTarget } from './agent-keys.ts'

/** The program of one agent, wherever it runs. */
export interface AgentChild {
  readonly io: Pick<AppProcessIo, 'stdin' | 'stdout' | 'stderr' | 'onError' | 'onExit' | 'onClose'>
  /** Asks it to end, with all that it runs. Answers whether anybody was told. */
  readonly terminate: () => boolean | Promise<boolean>
  /** Ends it. */
  readonly kill: () => boolean
}

/**
 * Some agents work on when their input ends: the folder tells the next start which ones run. Throws when the application
 * is about to end.
 */
export function spawnLocalAgent({ profile }: AgentTarget, runningAgents: string): AgentChild {
  const lease = appProcessPlane.spawnChild({
    source: `hermes-acp:${profile}`,
    purpose: `local ACP session for ${profile}`,
    command: 'hermes',
    args: commandArgs(profile, ['acp']),
    // Some agents work where they were started, whatever their session says.
    cwd: homedir(),
    env: resolvedSpawnEnvSync(),
  })
  lease.io.onExit(noteRunning(runningAgents, lease.io.pidForDiagnostics))
  return {
    io: { ...lease.io, onError: (listener) => lease.io.onError((error) => listener(inWords(error))) },
    terminate: async () => {
      const endOffspring = await offspringOf(lease.io.pidForDiagnostics)
      const { attempted } = appProcessPlane.terminate(lease, 'ACP generation teardown')
      endOffspring()
      return attempted
    },
    kill: () => appProcessPlane.forceTerminate(lease, 'ACP generation teardown escalation').attempted,
  }
}

const inWords = (error: Error): Error =>
  (error as NodeJS.ErrnoException).code === 'ENOENT'
    ? new Error('hermes was not found on this machine')
    : error
