import type { Readable } from 'node:stream'
import type { RemoteHost } from '../../shared/ipc/records/hosts.ts'
import type { budgetFor } from './command-line.ts'
import type { MirrorForward } from './types.ts'

/** How to reach a machine. Whoever connects checks it. */
export interface SshRoute {
  readonly endpoint: string
  readonly identityFile?: string
  readonly hostKeyPolicy?: RemoteHost['sshHostKeyPolicy']
}

/** A command that runs on another machine, with its standard streams. */
export interface SshStream {
  readonly write: (bytes: Uint8Array) => Promise<void>
  readonly stdout: Readable
  readonly stderr: Readable
  readonly exitCode: Promise<number | null>
  readonly close: () => Promise<void>
}

/** What herdr needs of the connections to other machines. Commands are lists of words; every failure rejects. */
export interface SshTransport {
  /** Runs a command to its end and answers what it printed. */
  readonly run: (
    route: SshRoute,
    command: readonly string[],
    options: { readonly budget: ReturnType<typeof budgetFor>; readonly stdin?: Uint8Array },
  ) => Promise<string>
  readonly connect: (route: SshRoute, command: readonly string[]) => Promise<SshStream>
  readonly forward: (route: SshRoute, remoteSocket: string) => Promise<MirrorForward>
  /** Starts a command that lives on, and fails unless it is ready in time. */
  readonly handoff: (
    route: SshRoute,
    command: readonly string[],
    isReady: () => Promise<boolean>,
  ) => Promise<void>
  readonly homeDirectory: (route: SshRoute) => Promise<string>
}
