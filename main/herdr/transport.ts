/*
 * Turns a herdr command for a host id into a run of the local CLI or a call over ssh. Routes are
 * looked up per call, so an edited host counts from the next call on, unless the caller passes a
 * route captured earlier. `run` turns refusals and ssh failures into a result, while the other
 * operations reject.
 */
import type { HerdrSession } from '../../shared/ipc/records/herdr.ts'
import { findHostById } from '../hosts/index.ts'
import { runCli } from '../process/index.ts'
import { budgetFor, withSession } from './command-line.ts'
import { isKnownHerdrHost, unknownHerdrHost } from './known-hosts.ts'
import { herdrShutdownMessage } from './receipts.ts'
import { compileHerdrImageStage } from './remote-image.ts'
import type { SshRoute, SshStream, SshTransport } from './ssh.ts'
import type { HerdrCliResult, HerdrRunner, HerdrServerRoute, MirrorForward } from './types.ts'

/**
 * Used when the caller leaves the timeout undefined. The local CLI gets the milliseconds; over ssh
 * they are first turned into a named budget.
 */
const DEFAULT_TIMEOUT_MS = 12_000

/** Where a herdr operation becomes a process: here, or on the machine that it is meant for. */
export interface HerdrTransport {
  /** Never rejects. */
  readonly run: HerdrRunner
  readonly connect: (hostId: string, args: readonly string[], session?: HerdrSession) => Promise<SshStream>
  readonly forwardMirror: (hostId: string) => Promise<MirrorForward>
  /** Starts a server that outlives the connection. */
  readonly handoffServer: (
    hostId: string,
    session: HerdrSession,
    isReady: () => Promise<boolean>,
    route?: HerdrServerRoute,
  ) => Promise<void>
  /** Answers the path of the picture on the host. */
  readonly stageImage: (hostId: string, remoteName: string, bytes: Uint8Array) => Promise<string>
}

export function createHerdrTransport(ssh: SshTransport): HerdrTransport {
  const run: HerdrRunner = async (hostId, args, session, timeoutMs = DEFAULT_TIMEOUT_MS, route) => {
    // A captured route skips this check, so an operation that is under way can still reach a host
    // that has since been removed.
    if (!route && !isKnownHerdrHost(hostId)) return failure(unknownHerdrHost(hostId))
    // Outside the `try`, so for this machine the promise not to reject rests on `runCli`. A
    // captured route is not looked at here.
    if (hostId === 'local') return runCli('herdr', withSession(args, session), timeoutMs)
    try {
      const options = { budget: budgetFor(timeoutMs) }
      // `routeTo` throws for a route that does not fit. Inside the `try`, that becomes a failed
      // result too.
      return { ok: true, stdout: await ssh.run(routeTo(hostId, route), herdr(args, session), options) }
    } catch (error) {
      return failure(herdrShutdownMessage(error))
    }
  }

  return {
    run,
    connect: async (hostId, args, session) => {
      if (hostId === 'local' || !isKnownHerdrHost(hostId)) {
        throw new Error('HerdrTransport.connect is reserved for configured ssh herdr hosts')
      }
      return ssh.connect(routeTo(hostId), herdr(args, session))
    },
    forwardMirror: async (hostId) => {
      const route = routeTo(hostId)
      // Without the trim, the newline after `/home/me` would end up in the middle of the socket
      // path.
      const home = (await ssh.homeDirectory(route)).trim()
      return ssh.forward(route, `${home}/.config/herdr/herdr.sock`)
    },
    handoffServer: async (hostId, session, isReady, route) =>
      ssh.handoff(routeTo(hostId, route), herdr(['server'], session), isReady),
    stageImage: async (hostId, remoteName, bytes) => {
      const { path, executable, args } = compileHerdrImageStage(remoteName)
      // The picture travels as stdin. The path is returned after the command has succeeded, so a
      // failed write rejects and names no file.
      await ssh.run(routeTo(hostId), [executable, ...args], { budget: 'standard', stdin: bytes })
      return path
    },
  }
}

/**
 * `pane list` in session `work` becomes `herdr --session work pane list`; with a null session it
 * stays `herdr pane list`.
 */
const herdr = (args: readonly string[], session?: HerdrSession) => ['herdr', ...withSession(args, session)]
const failure = (error: string): HerdrCliResult => ({ ok: false, stdout: '', error })

/** A route that was captured earlier counts more than what is known of the host now. */
export function routeTo(hostId: string, captured?: HerdrServerRoute): SshRoute {
  if (captured) {
    const { kind, endpoint, identityFile, hostKeyPolicy } = captured
    // The host id must match, so that a route captured for one machine cannot carry a command to
    // another. The endpoint may be null by its type, and is refused then.
    if (captured.hostId !== hostId || kind !== 'remote' || !endpoint) {
      throw new Error(`invalid captured herdr route for ${hostId}`)
    }
    return { endpoint, identityFile, hostKeyPolicy }
  }
  const host = findHostById(hostId)
  // An unknown host gives undefined here, so one error covers unknown hosts, local ones and
  // remotes without an endpoint.
  if (host?.kind !== 'remote' || !host.sshEndpoint) {
    throw new Error(`herdr host ${hostId} is not a configured ssh endpoint`)
  }
  const { sshEndpoint: endpoint, sshIdentityFile: identityFile, sshHostKeyPolicy: hostKeyPolicy } = host
  return { endpoint, identityFile, hostKeyPolicy }
}
