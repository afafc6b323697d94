/*
 * Builds plain descriptions of remote work: a route, a text for the remote shell or a socket path,
 * and a time limit. Nothing runs here; `SshTransport` takes these objects and dials. Where callers
 * may choose the limit, they choose it by name.
 */
import { quoteRemoteToken } from './remote-command.ts'
import type { RemoteCommand } from './remote-command.ts'
import type { SshRoute } from './route.ts'

/** What a caller wants from a remote host. The transport alone turns it into words for ssh. */
export interface OneShotProgram {
  readonly route: SshRoute
  /** As the remote login shell reads it. */
  readonly text: string
  readonly timeoutMs: number
  readonly input?: Buffer
}

export interface StreamProgram {
  readonly route: SshRoute
  readonly text: string
  /**
   * `connect` spends this on readiness alone, while `transact` takes it as the limit of the whole
   * conversation.
   */
  readonly readinessTimeoutMs: number
}

export interface ForwardProgram {
  readonly route: SshRoute
  readonly remoteSocket: string
  readonly readinessTimeoutMs: number
}

const ONE_SHOT_TIMEOUT_MS = {
  short: 6000,
  status: 8000,
  list: 10_000,
  standard: 12_000,
  bulk: 20_000,
} as const
const READINESS_TIMEOUT_MS = { fast: 8000, agent: 20_000 } as const
const DEPLOYMENT_STREAM_TIMEOUT_MS = 20 * 60_000

export type OneShotBudget = keyof typeof ONE_SHOT_TIMEOUT_MS
export type StreamReadiness = keyof typeof READINESS_TIMEOUT_MS

/**
 * `input` is left out when undefined; an empty buffer is truthy and stays.
 */
export const oneShot = (
  route: SshRoute,
  command: RemoteCommand,
  { budget = 'standard', input }: { readonly budget?: OneShotBudget; readonly input?: Buffer } = {},
): OneShotProgram => ({
  route,
  text: command.render(),
  timeoutMs: ONE_SHOT_TIMEOUT_MS[budget],
  ...(input && { input }),
})

/**
 * Written by hand, since a `RemoteCommand` puts each word in single quotes, and the remote shell
 * would then leave `$HOME` unexpanded. The doubled backslash leaves one for `printf`, which makes
 * the line break.
 */
export const homeDirectoryLookup = (route: SshRoute): OneShotProgram => ({
  route,
  text: `printf '%s\\n' "$HOME"`,
  timeoutMs: ONE_SHOT_TIMEOUT_MS.standard,
})

export const dedicatedStream = (
  route: SshRoute,
  command: RemoteCommand,
  readiness: StreamReadiness = 'agent',
): StreamProgram => ({
  route,
  text: command.render(),
  readinessTimeoutMs: READINESS_TIMEOUT_MS[readiness],
})

export const deploymentStream = (route: SshRoute, command: RemoteCommand): StreamProgram => ({
  route,
  text: command.render(),
  readinessTimeoutMs: DEPLOYMENT_STREAM_TIMEOUT_MS,
})

export const unixForward = (route: SshRoute, remoteSocket: string): ForwardProgram => ({
  route,
  remoteSocket,
  readinessTimeoutMs: READINESS_TIMEOUT_MS.fast,
})

/** Starts a program that outlives the connection, and prints its process id. Not all login shells know that as `$!`. */
export const daemonHandoff = (route: SshRoute, command: RemoteCommand): StreamProgram => ({
  route,
  text: `/bin/sh -c ${quoteRemoteToken(`nohup ${command.render()} </dev/null >/dev/null 2>&1 & echo $!`)}`,
  readinessTimeoutMs: READINESS_TIMEOUT_MS.fast,
})
