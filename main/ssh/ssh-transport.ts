/*
 * Starts ssh as a child process for commands, streams, transfers and socket forwards, and watches
 * over each. The operations that connect go through `#dial`, which waits for a permit, fails early
 * where the machine lately refused the keys, and notes a new refusal. Beneath it `#start` makes
 * the `SshLease`, and `before` sets the time limit. `#whileOpen` and `#runChecked` close their
 * lease themselves, while `connect` and `forward` hand over something open once it is ready, and
 * close it only on failure.
 */
import { existsSync } from 'node:fs'
import { chmod, mkdir, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { inTime } from '../base/deadlines.ts'
import { OneAtATime } from '../base/one-at-a-time.ts'
import type { AppProcessPlane } from '../process/index.ts'
import { probeControlSocketLiveness } from '../socket/index.ts'
import { DialPermits } from './dial-permits.ts'
import {
  SshExitError,
  SshForwardError,
  SshIoError,
  SshSetupError,
  SshSpawnError,
  SshTimeoutError,
  SshTransferExitError,
} from './failures.ts'
import type { SshOperation } from './failures.ts'
import type { ForwardProgram, OneShotProgram, StreamProgram } from './programs.ts'
import { Refusals } from './refusals.ts'
import type { SshRoute } from './route.ts'
import { INPUT_CHUNK_LIMIT_BYTES, SshLease } from './ssh-lease.ts'
import type { Place } from './ssh-lease.ts'
import { allowedSshEnvironment, commandWords, forwardWords } from './ssh-words.ts'

/**
 * Output beyond these sizes makes the operation fail; it is not cut short.
 */
const STDOUT_LIMIT_BYTES = 8 * 1024 * 1024
const STDERR_LIMIT_BYTES = 256 * 1024
const WARM_TIMEOUT_MS = 8000
const FORWARD_CHECK_TIMEOUT_MS = 1000
const FORWARD_REQUEST_TIMEOUT_MS = 4000
const FORWARD_POLL_MS = 40
const ABANDONED_CHECK_MS = 1000

export interface SshTransportConfig {
  /** Holds the sockets of forwards. */
  readonly controlDir: string
  readonly sshExecutable: string
  readonly environment: () => Promise<NodeJS.ProcessEnv>
  readonly processes: AppProcessPlane
}

export interface SshOutput {
  readonly stdout: string
  readonly stderr: string
}

export interface SshForwardLease {
  /** Exists exactly while the forward runs. */
  readonly localSocket: string
  readonly exitCode: Promise<number>
  readonly close: () => Promise<void>
}

interface RunOptions {
  readonly timeoutMs: number
  readonly input?: Buffer
}

/**
 * The one way to other machines: the operator's own ssh, one connection for each program. Whoever opened a lease
 * closes it; what is left when the application quits, the process plane ends.
 */
export class SshTransport {
  readonly #config: SshTransportConfig
  /**
   * Counted per transport: a second instance would have its own permits and its own memory of
   * refusals.
   */
  readonly #permits = new DialPermits()
  readonly #refusals = new Refusals()
  readonly #warming = new OneAtATime()
  /**
   * Set by the first forward and awaited by later ones, so abandoned sockets are cleared once,
   * before this transport starts its first master.
   */
  #cleared: Promise<void> | undefined

  constructor(config: SshTransportConfig) {
    this.#config = config
  }

  /** The program that makes the connections. */
  get client(): string {
    return this.#config.sshExecutable
  }

  /** Runs a command to its end. Only an exit code of 0 is a success. */
  run({ route, text, timeoutMs, input }: OneShotProgram): Promise<SshOutput> {
    return this.#dial(route, () =>
      this.#runChecked(at(route, 'one-shot'), commandWords(route, text), {
        timeoutMs,
        ...(input && { input }),
      }),
    )
  }

  /**
   * Opens a stream, which stays open once `awaitReady` has answered. Whatever ends the program before that ends the
   * wait too.
   */
  connect<T>(program: StreamProgram, awaitReady: (lease: SshLease) => Promise<T>): Promise<T> {
    return this.connectWithExitObservation(program, async (lease) => {
      // Any exit counts here, code 0 too. This may reject long after the stream was ready;
      // `Promise.race` has taken it up, so it is no unhandled rejection.
      const ended = lease.exitCode.then((code) => {
        throw new SshExitError({ ...at(program.route, 'stream'), code })
      })
      return Promise.race([awaitReady(lease), ended])
    })
  }

  /** The same, for a caller who reads something from the exit itself. */
  connectWithExitObservation<T>(
    { route, text, readinessTimeoutMs }: StreamProgram,
    awaitReady: (lease: SshLease) => Promise<T>,
  ): Promise<T> {
    const place = at(route, 'stream')
    return this.#dial(route, async () => {
      const lease = await this.#start(place, commandWords(route, text))
      try {
        const value = await before(place, readinessTimeoutMs, awaitReady(lease))
        // `awaitReady` may have been satisfied by the last output of a program that has ended
        // since. Such a lease is not handed out.
        if (lease.isRunning) return value
        throw new SshIoError({ ...place, message: 'SSH stream exited during readiness confirmation' })
      } catch (error) {
        await lease.close()
        throw error
      }
    })
  }

  /** Feeds a command, and answers what it printed. */
  async transfer(
    { route, text }: StreamProgram,
    input: AsyncIterable<Uint8Array>,
    timeoutMs: number,
  ): Promise<SshOutput> {
    // `NaN`, 0 and `Infinity` are refused before a permit is taken. This limit covers the whole
    // transfer; the program's `readinessTimeoutMs` is not used.
    if (!Number.isFinite(timeoutMs) || timeoutMs <= 0) {
      const message = 'SSH transfer timeout must be a positive finite number'
      throw new SshSetupError({ endpoint: route.endpoint, message })
    }
    return this.#whileOpen(at(route, 'transfer'), route, text, timeoutMs, async (lease) => {
      // All four go on at once. If reading waited until the input was sent, a command that prints
      // meanwhile could fill its pipe and stop taking input, and both sides would wait for each
      // other.
      const [stdout, stderr, code] = await Promise.all([
        lease.collect('stdout', STDOUT_LIMIT_BYTES),
        lease.collect('stderr', STDERR_LIMIT_BYTES),
        lease.exitCode,
        feed(lease, input),
      ])
      if (code === 0) return { stdout, stderr }
      throw new SshTransferExitError({ endpoint: route.endpoint, code, stdout, stderr })
    })
  }

  /** A conversation with a command that must end with exit code 0. */
  transact<T>(
    { route, text, readinessTimeoutMs }: StreamProgram,
    use: (lease: SshLease) => Promise<T>,
  ): Promise<T> {
    const place = at(route, 'transaction')
    return this.#whileOpen(place, route, text, readinessTimeoutMs, async (lease) => {
      // `use` has to bring the command to its end, for instance with `closeInput`; otherwise no
      // exit code comes and the conversation runs into its limit.
      const [value, code] = await Promise.all([use(lease), lease.exitCode])
      if (code === 0) return value
      throw new SshExitError({ ...place, code })
    })
  }

  /** Makes a socket of the other machine reachable through one of this machine. */
  forward({ route, remoteSocket, readinessTimeoutMs }: ForwardProgram): Promise<SshForwardLease> {
    const { controlDir } = this.#config
    const { endpoint } = route
    return this.#dial(route, async () => {
      const nonce = crypto.randomUUID().replaceAll('-', '')
      const words = forwardWords(route, remoteSocket, controlDir, nonce)
      await this.#secureControlDir(endpoint)
      const master = await this.#start(at(route, 'forward-master'), words.master)
      // Nobody reads this output; left alone, it could fill the pipe and halt ssh.
      master.stdout.resume()
      master.stderr.resume()
      // ssh is ended first, so that its sockets are not taken from a working master. `force` lets
      // a missing file pass.
      const close = async () => {
        await master.close()
        await Promise.all(
          [words.localSocket, words.controlSocket].map((path) => rm(path, { force: true }).catch(() => {})),
        )
      }
      // Resolves to a text in both cases instead of failing, so an end long after readiness leaves
      // no unhandled rejection.
      const ended = master.exitCode.then(
        (code) => `SSH forward master exited before readiness (${code})`,
        () => 'SSH forward master failed before readiness',
      )
      // Waits until the master answers a check, asks it for the forward, then waits for the local
      // socket. The loops have no limit of their own: after a timeout `close` ends the master, and
      // `isRunning` stops them.
      const open = async () => {
        while (master.isRunning && !(await this.#answers(route, words.check))) await sleep(FORWARD_POLL_MS)
        if (!master.isRunning) return
        await this.#runChecked(at(route, 'forward-request'), words.request, {
          timeoutMs: FORWARD_REQUEST_TIMEOUT_MS,
        })
        while (master.isRunning && !existsSync(words.localSocket)) await sleep(FORWARD_POLL_MS)
      }
      try {
        // `undefined` means ready, and a text says why not. When `open` came back because the
        // master had ended, `ended` supplies the text.
        const failure = await before(
          at(route, 'forward'),
          readinessTimeoutMs,
          Promise.race([open().then(() => (master.isRunning ? undefined : ended)), ended]),
        )
        if (failure !== undefined) throw new SshForwardError({ endpoint, message: failure })
        return { localSocket: words.localSocket, exitCode: master.exitCode, close }
      } catch (error) {
        await close()
        throw error
      }
    })
  }

  /** Starts a program that runs on by itself. Its readiness is proved by other means, over connections of their own. */
  async handoff<T>(
    { route, text, readinessTimeoutMs }: StreamProgram,
    awaitReady: () => Promise<T>,
  ): Promise<T> {
    const place = at(route, 'daemon-handoff')
    const { stdout } = await this.#dial(route, () =>
      this.#runChecked(place, commandWords(route, text), { timeoutMs: readinessTimeoutMs }),
    )
    // “4711” is taken as a process id; empty output, or a greeting ahead of the number, is
    // refused.
    if (!/^\d+$/.test(stdout.trim())) {
      throw new SshIoError({ ...place, message: 'remote daemon handoff did not return a process receipt' })
    }
    // Outside `#dial`, so that the connections which prove readiness can have the permit. The
    // limit starts afresh: with 8000 ms, each of the two steps may take eight seconds.
    return before(place, readinessTimeoutMs, awaitReady())
  }

  /** Proves that the endpoint lets us in without a question. */
  async warm(route: SshRoute): Promise<void> {
    await this.#warming.run(route.endpoint, () =>
      this.#dial(route, () =>
        this.#runChecked(at(route, 'master-warm'), commandWords(route, 'true'), {
          timeoutMs: WARM_TIMEOUT_MS,
        }),
      ),
    )
  }

  /** The operator wants to know whether the machine lets him in now, whatever it said before. */
  knockAgain(endpoint: string): void {
    this.#refusals.forget(endpoint)
  }

  /**
   * Refusals are read and noted while the permit is held. A caller who waited for that permit
   * therefore sees what the attempt before him learnt, and need not dial in vain.
   */
  #dial<T>(route: SshRoute, work: () => Promise<T>): Promise<T> {
    return this.#permits.hold(route.endpoint, async () => {
      await this.#refusals.assertWorthTrying(route)
      try {
        return await work()
      } catch (error) {
        await this.#refusals.note(route, error)
        throw error
      }
    })
  }

  #whileOpen<T>(
    place: Place,
    route: SshRoute,
    text: string,
    timeoutMs: number,
    work: (lease: SshLease) => Promise<T>,
  ): Promise<T> {
    return this.#dial(route, async () => {
      const lease = await this.#start(place, commandWords(route, text))
      try {
        return await before(place, timeoutMs, work(lease))
      } finally {
        await lease.close()
      }
    })
  }

  /**
   * Any failure means “not yet”, a timeout as well. It runs under the permit that `forward` holds:
   * if it asked for another, two forwards to one endpoint could block each other.
   */
  #answers(route: SshRoute, check: readonly string[]): Promise<boolean> {
    const run = this.#runChecked(at(route, 'forward-check'), check, { timeoutMs: FORWARD_CHECK_TIMEOUT_MS })
    return run.then(
      () => true,
      () => false,
    )
  }

  /**
   * Takes no permit, as its callers run under one. Without input, `feed` closes stdin at once, so
   * a command that reads it meets the end instead of waiting. The error carries stderr because
   * `isRefusedKey` needs it.
   */
  async #runChecked(
    place: Place,
    words: readonly string[],
    { timeoutMs, input }: RunOptions,
  ): Promise<SshOutput> {
    const lease = await this.#start(place, words)
    try {
      const output = Promise.all([
        lease.collect('stdout', STDOUT_LIMIT_BYTES),
        lease.collect('stderr', STDERR_LIMIT_BYTES),
        lease.exitCode,
        feed(lease, input === undefined ? [] : [input]),
      ])
      const [stdout, stderr, code] = await before(place, timeoutMs, output)
      if (code !== 0) throw new SshExitError({ ...place, code, stderr })
      return { stdout, stderr }
    } finally {
      await lease.close()
    }
  }

  async #start(place: Place, words: readonly string[]): Promise<SshLease> {
    const { processes, sshExecutable, environment } = this.#config
    const kept = allowedSshEnvironment(await environment())
    try {
      // `env -i` begins with an empty environment, so ssh gets only what `allowedSshEnvironment`
      // kept.
      const child = processes.spawnGroup({
        source: 'ssh',
        purpose: `${place.operation} to ${place.endpoint}`,
        command: '/usr/bin/env',
        args: ['-i', ...kept, sshExecutable, ...words],
      })
      return new SshLease(processes, child, place)
    } catch {
      throw new SshSpawnError({ ...place, message: 'SSH process could not be started' })
    }
  }

  async #secureControlDir(endpoint: string): Promise<void> {
    const { controlDir } = this.#config
    try {
      await mkdir(controlDir, { recursive: true, mode: 0o700 })
      // `mkdir` applies its mode only to a folder that it creates; this closes an existing one to
      // other accounts.
      await chmod(controlDir, 0o700)
      await (this.#cleared ??= clearAbandoned(controlDir))
    } catch {
      throw new SshSetupError({ endpoint, message: 'SSH control directory could not be secured' })
    }
  }
}

const at = ({ endpoint }: SshRoute, operation: SshOperation): Place => ({ endpoint, operation })

/**
 * Running out of time does not stop `work`, which has already begun. Callers with a lease end it
 * by closing that.
 */
const before = <T>(place: Place, timeoutMs: number, work: Promise<T>): Promise<T> =>
  inTime(work, timeoutMs, () => new SshTimeoutError({ ...place, timeoutMs }))

/** An application that crashed left the sockets of its forwards behind. */
async function clearAbandoned(controlDir: string): Promise<void> {
  const names = await readdir(controlDir).catch(() => [])
  const sockets = names.filter((name) => /^[fm]-[\da-f]{32}/.test(name)).map((name) => join(controlDir, name))
  await Promise.all(
    sockets.map(async (path) => {
      const liveness = await probeControlSocketLiveness(path, ABANDONED_CHECK_MS)
      // Any other answer leaves the socket alone, since a running forward may be behind it.
      if (liveness === 'inactive') await rm(path, { force: true }).catch(() => {})
    }),
  )
}

/** A command need not read all that it is given: its exit code tells how it went. */
async function feed(lease: SshLease, input: AsyncIterable<Uint8Array> | Iterable<Uint8Array>): Promise<void> {
  for await (const bytes of input) {
    // `write` refuses more than 1 MiB at a time: 2.5 MiB go out as 1, 1 and 0.5 MiB, each after
    // the one before was taken.
    for (let start = 0; start < bytes.length; start += INPUT_CHUNK_LIMIT_BYTES) {
      const isTaken = await lease.write(bytes.subarray(start, start + INPUT_CHUNK_LIMIT_BYTES)).then(
        () => true,
        () => false,
      )
      if (!isTaken) return
    }
  }
  await lease.closeInput().catch(() => {})
}
