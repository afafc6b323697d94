import { runCli } from '../process/index.ts'
import { oneShot, parseHostSshRoute, remoteHermesCli } from '../ssh/index.ts'
import type { OneShotBudget, RemoteCommand, SshTransport } from '../ssh/index.ts'
import { remoteHermesHost } from './hermes-hosts.ts'
import { avatarProgram, identityBatchProgram } from './profile-programs.ts'

const COMMAND_TIMEOUT_MS = 12_000

/** What a program printed; nothing when it failed, or when its machine cannot be reached. Never rejects. */
type Printed = Promise<string | undefined>

/** Asks the agents' program, here and on other machines, and looks into its files there. */
export interface HermesTransport {
  /** Of this machine without a host key. */
  readonly run: (args: readonly string[], host?: string) => Printed
  readonly identityBatch: (host: string) => Printed
  readonly avatar: (host: string, profile: string) => Printed
}

/** The way to other machines is there when somebody first asks for it. */
export function createHermesTransport(ssh: () => Promise<SshTransport>): HermesTransport {
  const runOn = async (host: string, command: () => RemoteCommand, budget?: OneShotBudget) => {
    const machine = remoteHermesHost(host)
    if (!machine) return undefined
    try {
      const program = oneShot(parseHostSshRoute(machine), command(), { budget })
      return (await (await ssh()).run(program)).stdout
    } catch {
      return undefined
    }
  }
  return {
    run: async (args, host) => {
      if (host !== undefined) return runOn(host, () => remoteHermesCli(args))
      const answer = await runCli('hermes', args, COMMAND_TIMEOUT_MS)
      return answer.ok ? answer.stdout : undefined
    },
    identityBatch: (host) => runOn(host, identityBatchProgram, 'bulk'),
    avatar: (host, profile) => runOn(host, () => avatarProgram(profile), 'bulk'),
  }
}
