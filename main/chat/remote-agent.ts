/*
 * Runs an agent's program on another machine over ssh and offers it as a child process with the
 * usual streams and events. The streams exist at once while the connection is still being made;
 * input waits for it, and `listen` passes on output until the exit code is known. Every way out
 * leads through `end`, which acts only once. A connection that fails is therefore told as an error
 * and an end, not thrown.
 */
import { PassThrough, Writable } from 'node:stream'
import { finished } from 'node:stream/promises'
import type { RemoteHost } from '../../shared/ipc/records/hosts.ts'
import { Subscribers } from '../base/subscribers.ts'
import type { AppProcessExit } from '../process/index.ts'
import { within } from '../base/deadlines.ts'
import {
  INPUT_CHUNK_LIMIT_BYTES,
  SshExitError,
  describeSshError,
  parseHostSshRoute,
  remoteHermesSession,
  dedicatedStream,
} from '../ssh/index.ts'
import type { SshLease, SshTransport } from '../ssh/index.ts'
import type { AgentChild } from './agent-child.ts'
import { type AgentTarget, commandArgs } from './agent-keys.ts'
import { remoteHermesHost } from './hermes-hosts.ts'

const LAST_WORDS_MS = 250
const MAX_COMPLAINT_LENGTH = 4096
const NOT_FOUND = 127
const SSH_FAILED = 255

/**
 * The program of an agent of another machine. What is said to it before the connection stands waits. Throws when
 * nobody has said how to reach the machine.
 */
export function spawnRemoteAgent(
  ssh: () => Promise<SshTransport>,
  { host, profile }: AgentTarget,
): AgentChild {
  const machine = remoteHermesHost(host)
  if (!machine) throw new Error(`hermes host ${host} is not a configured remote endpoint`)
  const command = remoteHermesSession(commandArgs(profile, ['acp']))
  const program = dedicatedStream(parseHostSshRoute(machine), command)

  const stdout = new PassThrough()
  const stderr = new PassThrough()
  const errors = new Subscribers<Error>('[chat] error listener failed:')
  const ends = new Subscribers<AppProcessExit>('[chat] end listener failed:')
  let lease: SshLease | undefined
  let hasEnded = false

  const end = (code: number | null, why?: string) => {
    if (hasEnded) return
    hasEnded = true
    stdout.end()
    stderr.end()
    // The reason goes out before the end does.
    if (why !== undefined) errors.tell(new Error(why))
    ends.tell({ code, signal: null })
  }
  const close = () => {
    // With a lease the end is left to `listen`, which tells it when the exit code has settled.
    // Without one nobody else would tell it.
    if (lease) void lease.close()
    else end(null)
    return true
  }

  const connect = async () =>
    (await ssh()).connect(program, async (opened) => {
      // `close` may have come during the wait, when there was no lease for it to close.
      if (hasEnded) throw new Error('the agent was closed before it was connected')
      return (lease = opened)
    })
  const listen = async (opened: SshLease) => {
    let hasSpoken = false
    let complaint = ''
    opened.stdout.once('data', () => (hasSpoken = true)).pipe(stdout)
    opened.stderr
      .on('data', (bytes) => (complaint = `${complaint}${bytes}`.slice(-MAX_COMPLAINT_LENGTH)))
      .pipe(stderr)
    // A rejected exit code becomes null, which stands for an end without a known code.
    const code = await opened.exitCode.catch(() => null)
    const outputEnd = Promise.all([finished(stdout), finished(stderr)])
    let isRead: boolean
    // The exit code can arrive before the last output. Each round waits up to 250 ms for both
    // streams to finish, and another follows only while the reader has stdout paused, so a slow
    // reader loses nothing.
    do isRead = await within(outputEnd, LAST_WORDS_MS)
    while (!isRead && stdout.isPaused())
    // `end` ends both streams, and writing to an ended stream is an error, so the sources are
    // taken off first.
    opened.stdout.unpipe(stdout)
    opened.stderr.unpipe(stderr)
    // Once the program has printed something, a failure is a lost connection; before that, it is a
    // refusal to be explained from stderr.
    end(code, hasSpoken ? lossOf(machine, code) : refusalOf(machine, code, complaint))
    await opened.close()
  }
  const connected = connect()
  // The second handler covers a failed connection only, not an error within `listen`.
  void connected.then(listen, (error: unknown) => end(null, unreachable(machine, error)))

  const stdin = new Writable({
    async write(bytes: Buffer, _encoding, done) {
      try {
        const opened = await connected
        // Pieces are awaited one by one, which keeps their order and holds back the writer. With a
        // limit of 10, 25 bytes would go as 10, 10 and 5.
        for (let start = 0; start < bytes.length; start += INPUT_CHUNK_LIMIT_BYTES) {
          await opened.write(bytes.subarray(start, start + INPUT_CHUNK_LIMIT_BYTES))
        }
      } catch {
        // Why it takes nothing more is told with its end.
        close()
      }
      // Called after a failure too, so the stream itself raises no error. When the connection
      // failed, the handler above was registered first and has already told the reason, so `close`
      // changes nothing.
      done()
    },
  })
  return {
    io: {
      stdin,
      stdout,
      stderr,
      onError: (listener) => errors.add(listener),
      onExit: (listener) => ends.add(listener),
      // Exit and close are one event here, as both outputs have been ended by the time it is told.
      onClose: (listener) => ends.add(listener),
    },
    terminate: close,
    kill: close,
  }
}

// For the operator, where the exit code alone would tell him nothing.

const lossOf = ({ label }: RemoteHost, code: number | null): string | undefined =>
  code === SSH_FAILED ? `the connection to ${label} was lost` : undefined

/**
 * Any other code gives no reason here and is left to speak for itself.
 */
function refusalOf(machine: RemoteHost, code: number | null, stderr: string): string | undefined {
  if (code === NOT_FOUND) return `hermes was not found on ${machine.label}`
  if (code !== SSH_FAILED) return undefined
  const place = { endpoint: machine.sshEndpoint!, operation: 'stream' } as const
  return unreachable(machine, new SshExitError({ ...place, code, stderr }))
}

const unreachable = ({ label }: RemoteHost, error: unknown): string =>
  `${label} cannot be reached: ${describeSshError(error)}`
