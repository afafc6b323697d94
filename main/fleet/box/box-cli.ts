/*
 * Runs the provider's command line tool as a child process and turns its output into checked
 * records. Every command goes through one private runner, which finds the tool, starts a process
 * group, enforces limits on time and output and collects the lines. Most callers parse the whole
 * text afterwards, while creation reads events line by line as they arrive. The set of running
 * children lets shutdown end them, and the quiescing flag keeps new ones from starting.
 */
import { delimiter, join } from 'node:path'
import { createInterface } from 'node:readline'
import type { BoxAvailability } from '../../../shared/ipc/records/hosts.ts'
import { decode } from '../../../shared/work/strict-decoder.ts'
import type { Decoder } from '../../../shared/work/strict-decoder.ts'
import { isExecutableFile } from '../../process/index.ts'
import type { AppProcessLease, AppProcessPlane } from '../../process/index.ts'
import { BoxCliCommandError, BoxCliProtocolError, BoxCliUnavailableError } from './box-failures.ts'
import { actionEnvelope, createdBox, creationEvent, machineEnvelope, statusRecord } from './box-records.ts'
import type { BoxMachine } from './box-records.ts'

const TIMEOUT_MS = 30_000
const LONG_TIMEOUT_MS = 120_000
const MAX_OUTPUT_BYTES = 2 * 1024 * 1024
const BOX_PROCESS_QUIESCING_DETAIL = 'Box CLI process plane is shutting down'

interface Options {
  readonly processes: AppProcessPlane
  readonly home: string
  readonly environment: () => Promise<NodeJS.ProcessEnv>
}

/** Whether the machine gets the secrets that the operator's account at the provider holds. Else the tool decides. */
export interface BoxSecrets {
  readonly includeAccountSecrets?: boolean
}

/** The provider's own tool for rented machines. It knows the account; this application does not. */
export class BoxCli {
  readonly #options: Options
  readonly #running = new Set<AppProcessLease>()
  #isQuiescing = false
  #found: string | undefined

  constructor(options: Options) {
    this.#options = options
  }

  /** Whatever runs is asked to end. A machine that it names with its last words is still told of. */
  beginBoxProcessShutdown(): void {
    // Set before the loop, because a command that still waits for its environment is not in the
    // set yet. It meets the flag just before it would start its process.
    this.#isQuiescing = true
    for (const child of this.#running) this.#options.processes.terminate(child, 'Box CLI operation quit')
  }

  async availability(): Promise<Omit<BoxAvailability, 'ok'>> {
    const unknown = { available: true, authenticated: false, healthy: false }
    const executable = await this.#executable()
    if (!executable) return { ...unknown, available: false, detail: 'Box CLI not installed' }
    const found = { ...unknown, executable }
    // Kept outside the `try`, so a tool that gives its version but fails at its status is still
    // reported with that version.
    let version: string | undefined
    try {
      // An output of `box 1.4.2` becomes `1.4.2`; one without the leading word stays as it is.
      version = (await this.#run('version', ['--version'])).trim().replace(/^box\s+/, '')
      const { account, api } = this.#decode('status', statusRecord, await this.#json('status', ['status']))
      const authenticated = account.loginState === 'active' && account.status === 'active'
      const isReady = authenticated && api.healthy
      return {
        available: true,
        executable,
        version,
        authenticated,
        healthy: api.healthy,
        account: account.identifier,
        detail: `Box CLI ${version} ${isReady ? 'is authenticated' : 'requires authentication or API recovery'}`,
      }
    } catch (error) {
      return { ...found, ...(version && { version }), detail: (error as BoxCliCommandError).detail }
    }
  }

  /** Tells of each machine as soon as the tool has named it: from then on it costs money. */
  async create(
    onCreated: (id: string) => Promise<void>,
    { autoStop, includeAccountSecrets }: BoxSecrets & { readonly autoStop?: boolean } = {},
  ): Promise<BoxMachine> {
    let boxId: string | undefined
    let isReady = false
    let refusal: string | undefined
    // The line handler cannot wait, so the writes it starts are gathered here and awaited later.
    const written: Promise<void>[] = []
    const take = (line: string) => {
      const value = parse(line)
      const created = decode(createdBox, value)
      if (created.ok) {
        const { id } = created.value
        // The first id named is the one this creation answers for. A further one is still passed
        // to `onCreated` but does not take its place.
        boxId ??= id
        const recorded = onCreated(id)
        // Looked at when the tool has ended.
        recorded.catch(() => {})
        written.push(recorded)
      }
      // This may throw for a line that does not fit. It comes after the recording, so a machine
      // named in the same line is already being written down.
      const event = this.#decode('new', creationEvent, value)
      // Ready counts only for the id already named, so the created event has to come first. A
      // later ready event for another id sets this back to false.
      if (event.event === 'ready') isReady = event.id === boxId
      if (event.event === 'error') refusal ??= event.error
    }
    try {
      const args = ['--json', 'new', ...unless(autoStop, '--no-auto-stop')]
      await this.#run('new', [...args, ...unless(includeAccountSecrets, '--no-env')], {
        timeoutMs: LONG_TIMEOUT_MS,
        onLine: take,
      })
      // Waits before judging the events: if a machine could not be recorded, the creation fails
      // even though the tool ended well.
      await Promise.all(written)
      if (refusal !== undefined) throw new BoxCliCommandError({ operation: 'new', detail: refusal })
      if (boxId === undefined || !isReady) {
        throw this.#misunderstood('new', 'Box creation did not produce matching created and ready receipts')
      }
      const machine = await this.info(boxId, 'info-created')
      if (machine.id === boxId) return machine
      throw this.#misunderstood('new', 'Box info did not match the created Box identity')
    } catch (error) {
      // Without an id there is no machine to tell of, and the error passes unchanged. With one,
      // the recording is allowed to settle and the error is rebuilt to carry the id, so that the
      // caller can still find the machine. The tool's own refusal is preferred to a later error.
      if (boxId === undefined) throw error
      await Promise.allSettled(written)
      const { detail = String(error) } = error as Partial<BoxCliCommandError>
      throw new BoxCliCommandError({ operation: 'new', detail: refusal ?? detail, boxId })
    }
  }

  async info(id: string, operation = 'info'): Promise<BoxMachine> {
    return this.#decode(operation, machineEnvelope, await this.#json(operation, ['info', id])).box
  }

  stop(id: string): Promise<BoxMachine> {
    return this.#act('stop', id)
  }

  resume(id: string, { includeAccountSecrets }: BoxSecrets = {}): Promise<BoxMachine> {
    return this.#act('resume', id, unless(includeAccountSecrets, '--no-env'))
  }

  /** Has the tool set up its key for the machine. */
  async prepareSsh(id: string): Promise<void> {
    // The command run on the machine is just `true`, so success shows that the tool got through by
    // SSH.
    await this.#run('prepare-ssh', ['ssh', id, 'true'], { timeoutMs: LONG_TIMEOUT_MS })
  }

  async #act(operation: 'stop' | 'resume', id: string, flags: readonly string[] = []): Promise<BoxMachine> {
    const output = await this.#json(operation, [operation, id, ...flags], LONG_TIMEOUT_MS)
    const { id: answered, box } = this.#decode(operation, actionEnvelope, output)
    // The tool may confirm the action without describing the machine; then its record is asked for
    // separately. An answer with another id in either place is refused.
    if (answered === id && box === null) return this.info(id, `${operation}-info`)
    if (answered === id && box?.id === id) return box
    throw this.#misunderstood(operation, 'Box action receipt did not match the owned Box')
  }

  async #json(operation: string, args: readonly string[], timeoutMs?: number): Promise<unknown> {
    const output = await this.#run(
      operation,
      ['--json', ...args],
      timeoutMs === undefined ? {} : { timeoutMs },
    )
    const value = parse(output)
    if (value === undefined) throw this.#misunderstood(operation, 'Box CLI returned invalid JSON')
    return value
  }

  async #run(
    operation: string,
    args: readonly string[],
    {
      timeoutMs = TIMEOUT_MS,
      onLine = () => {},
    }: { readonly timeoutMs?: number; readonly onLine?: (line: string) => void } = {},
  ): Promise<string> {
    const command = await this.#executable()
    if (!command) {
      const detail = 'Box CLI was not found in PATH or at ~/.ascii/bin/box'
      throw new BoxCliUnavailableError({ detail })
    }
    const { processes, environment } = this.#options
    const env = await environment()
    const fail = (detail: string) => new BoxCliCommandError({ operation, detail })
    // Checked after the last `await` before the start. Nothing can come between this check and the
    // adding to the set, so shutdown cannot miss a child.
    if (this.#isQuiescing) throw fail(BOX_PROCESS_QUIESCING_DETAIL)
    const child = processes.spawnGroup({
      source: 'box.cli',
      purpose: `Box CLI ${operation}`,
      command,
      args: ['--no-update', ...args],
      env,
    })
    this.#running.add(child)
    // Lets a timeout, too much output or a process error end the wait below at once, without
    // waiting for the process to close. Only the first rejection has an effect.
    const broken = Promise.withResolvers<never>()
    const end = (reason: string, detail: string) => {
      processes.forceTerminate(child, reason)
      broken.reject(fail(detail))
    }
    const timer = setTimeout(
      () => end('Box CLI command timeout', `timed out after ${timeoutMs}ms`),
      timeoutMs,
    ).unref()
    const texts = { stdout: '', stderr: '' }
    // Counts raw bytes of both streams together: 1.5 MiB on each is over the limit of 2 MiB.
    let bytes = 0
    let misfit: unknown
    for (const name of ['stdout', 'stderr'] as const) {
      child.io[name].on('data', (piece: Buffer) => {
        bytes += piece.length
        if (bytes > MAX_OUTPUT_BYTES) {
          end('Box CLI output limit', `output exceeded ${MAX_OUTPUT_BYTES} bytes`)
        }
      })
    }
    const lines = createInterface({ input: child.io.stdout, crlfDelay: Infinity })
    lines.on('line', (line) => {
      texts.stdout += `${line}\n`
      // Blank lines stay in the collected text but are not passed on, since they would fail to
      // parse as events.
      if (line.trim() === '') return
      try {
        onLine(line)
      } catch (error) {
        // The tool goes on, and may still name a machine.
        misfit ??= error
      }
    })
    child.io.stderr.setEncoding('utf8').on('data', (text: string) => (texts.stderr += text))
    child.io.onError((error) => broken.reject(fail(error.message)))
    child.io.stdin.end()
    const linesEnded = new Promise<void>((done) => lines.once('close', done))
    // Waits for the line reader as well as the process, because the last lines may be delivered
    // after the process has closed, and they can hold the result or the error.
    const ended = Promise.all([child.io.closed, linesEnded])
    ended.catch(() => {})
    try {
      const [{ code }] = await Promise.race([ended, broken.promise])
      // A line that did not fit matters only when the tool ended well. Otherwise its own account
      // of the failure, thrown below, says more.
      if (code === 0 && misfit !== undefined) throw misfit
      if (code === 0) return texts.stdout
      if (this.#isQuiescing) throw fail(BOX_PROCESS_QUIESCING_DETAIL)
      // The detail is the tool's error event if it wrote one, else its stderr, else the bare
      // status. `exitCode` is left out when a signal ended the process, so its presence means that
      // the tool itself came to an end.
      throw new BoxCliCommandError({
        operation,
        detail:
          saidBy(texts.stdout) || texts.stderr.trim() || `Box CLI ${operation} exited with status ${code}`,
        ...(code !== null && { exitCode: code }),
      })
    } finally {
      clearTimeout(timer)
      this.#running.delete(child)
    }
  }

  /** Looked for at each call until it is there: the operator may be installing it just now. */
  async #executable(): Promise<string | undefined> {
    if (this.#found) return this.#found
    const { home, environment } = this.#options
    // Empty PATH entries are dropped, as they would make a path relative to the working directory.
    // The home folder comes last, so a tool on the PATH wins.
    const folders = ((await environment()).PATH ?? '').split(delimiter).filter(Boolean)
    const candidates = [...folders, join(home, '.ascii', 'bin')].map((folder) => join(folder, 'box'))
    this.#found = candidates.find(isExecutableFile)
    return this.#found
  }

  #decode<T>(operation: string, decoder: Decoder<T>, value: unknown): T {
    const decoded = decode(decoder, value)
    if (decoded.ok) return decoded.value
    throw this.#misunderstood(
      operation,
      `Box CLI response did not match the ${operation} contract: ${decoded.message}`,
    )
  }

  #misunderstood(operation: string, detail: string): BoxCliProtocolError {
    return new BoxCliProtocolError({ operation, detail })
  }
}

/**
 * Only an explicit `false` adds the flag. Both `true` and undefined add nothing and leave the tool
 * to its default.
 */
const unless = (wanted: boolean | undefined, flag: string) => (wanted === false ? [flag] : [])

/**
 * No JSON text parses to `undefined`, so that value can stand for unreadable input, while `null`
 * remains a proper result.
 */
function parse(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** The tool's last word on what went wrong. */
function saidBy(output: string): string | undefined {
  // Lines that are not error events are dropped. Plain text therefore gives `undefined`, and the
  // caller turns to stderr.
  const events = output.split('\n').flatMap((line) => {
    const event = decode(creationEvent, parse(line))
    return event.ok && event.value.event === 'error' ? event.value.error : []
  })
  return events.at(-1)
}
