/*
 * Keeps one control client for each terminal that is taken over, writes commands to it as lines
 * and turns what it prints into events for a single sink. Opening closes the former holder, starts
 * the client, pauses observing and enters the stream in a map; from then on the client's output
 * and errors are followed. Commands find their stream by id and are refused when it is gone, no
 * longer live, or the manager is shut down. A stream leaves the map in one place, `#end`, so its
 * closed event is told once.
 */
import {
  encodeHerdrControlLine,
  type HerdrControlCommand,
  normalizeControlGeometry,
  parseHerdrControlInbound,
} from '../../shared/herdr/control-lines.ts'
import { sessionRecoveryCodeFromReason } from '../../shared/herdr/recovery.ts'
import type {
  HerdrPasteResult,
  HerdrScrollPoint,
  HerdrStreamEvent,
  HerdrStreamInput,
  HerdrStreamOpenResult,
  HerdrStreamResult,
} from '../../shared/ipc/records/herdr.ts'
import { makeControlWriter } from './control-writer.ts'
import { drainOnce } from './drain-once.ts'
import { isKnownHerdrHost, unknownHerdrHost } from './known-hosts.ts'
import { makeLineFeed } from './lines.ts'
import type { HerdrObservePool } from './observe-pool.ts'
import { Operations } from './operations.ts'
import { type OwnedClient, OwnedClients } from './owned-clients.ts'
import { herdrComponentReceipt, herdrShutdownMessage, validateHerdrShutdownTimeout } from './receipts.ts'
import { pastePathPayload, stageImageOnHost, type StageRemote } from './stage-image.ts'
import type { HerdrComponent, HerdrSpawner } from './types.ts'

const SHUTDOWN_DRAIN_TIMEOUT_MS = 3250
const MAX_DIAGNOSTIC_LENGTH = 400
const MAX_SCROLL_STEPS = 20
/**
 * Asked only of stdout lines that are neither a frame nor a closing. Lines on stderr are told
 * whatever they say, unless they are blank.
 */
const DIAGNOSTIC = /input ignored|invalid json|error/i
const SHUT_DOWN = 'herdr streams shut down (app quitting)'

/**
 * The size follows each accepted resize, because `#end` hands this object to the pool when the
 * terminal is to be observed again.
 */
interface ControlStream {
  readonly streamId: string
  readonly hostId: string
  readonly session: HerdrStreamInput['session']
  readonly terminalId: string
  readonly client: OwnedClient
  readonly write: (payload: string) => void
  cols: number
  rows: number
  /** One that has sent too much is not live any more, but stays until its client has ended. */
  isLive: boolean
}

type Writable =
  | { readonly ok: true; readonly stream: ControlStream }
  | { readonly ok: false; readonly error: string }

interface Options {
  readonly pool: HerdrObservePool
  readonly spawn: HerdrSpawner
  readonly stageRemote: StageRemote
  readonly shutdownDrainTimeoutMs?: number
}

interface Ending {
  /** Told before the end. */
  readonly error?: string
  /**
   * Left out, it means 'watch again'. With 'leave the terminal' neither branch in `#end` applies,
   * and the pool is not called.
   */
  readonly afterwards?: 'watch again' | 'forget the picture' | 'leave the terminal'
}

/** The terminals that the operator has taken over, each by one control client. Its end never ends the pane. */
export class HerdrStreamManager implements HerdrComponent {
  readonly #pool: HerdrObservePool
  readonly #clients: OwnedClients
  readonly #stageRemote: StageRemote
  readonly #drainTimeoutMs: number
  /**
   * A stream in here has not had its end told yet. Handlers use this to drop whatever comes too
   * late.
   */
  readonly #streams = new Map<string, ControlStream>()
  readonly #pastes = new Operations()
  #tell: (event: HerdrStreamEvent) => void = () => {}
  #onOpen: (terminalId: string) => void = () => {}
  /**
   * Keeps ids apart when two streams open within the same millisecond.
   */
  #count = 0
  #isShutDown = false

  constructor({ pool, spawn, stageRemote, shutdownDrainTimeoutMs }: Options) {
    this.#pool = pool
    this.#clients = new OwnedClients('control', spawn)
    this.#stageRemote = stageRemote
    this.#drainTimeoutMs = validateHerdrShutdownTimeout(shutdownDrainTimeoutMs, SHUTDOWN_DRAIN_TIMEOUT_MS)
  }

  /** Hears of all that the streams draw, and of their ends. */
  setSink(sink: (event: HerdrStreamEvent) => void): void {
    // There is one sink; a later one replaces it, and events before the first are dropped.
    this.#tell = sink
  }

  /** Hears which terminal was taken over, once it can be written to. */
  setOpenHook(hook: (terminalId: string) => void): void {
    this.#onOpen = hook
  }

  activeControlCount(): number {
    return this.#streams.size
  }

  streamIdForTerminal(terminalId: string): string | undefined {
    // At most one can match, because open closes the holder of a terminal before it adds another.
    return this.#streams.values().find((stream) => stream.terminalId === terminalId)?.streamId
  }

  /** Whoever held the terminal before loses it. */
  open({ hostId, session, terminalId, cols, rows, takeover }: HerdrStreamInput): HerdrStreamOpenResult {
    if (this.#isShutDown) return { ok: false, message: SHUT_DOWN }
    if (!terminalId) return { ok: false, message: 'terminalId required for control stream' }
    if (!isKnownHerdrHost(hostId)) return { ok: false, message: unknownHerdrHost(hostId) }
    const holder = this.streamIdForTerminal(terminalId)
    // Comes before the new client starts, so that the old one is released first. If that start
    // then fails, the former holder has lost the terminal all the same, and it is observed again.
    if (holder) this.close(holder, 'superseded')

    // Zero is passed on as undefined and so gets the default: 10 columns and 0 rows end as 20 and
    // 24.
    const size = normalizeControlGeometry(cols || undefined, rows || undefined)
    const geometry = ['--cols', String(size.cols), '--rows', String(size.rows)]
    // Only an explicit false leaves the flag out; a missing value takes the terminal over.
    const takeOver = takeover === false ? [] : ['--takeover']
    // Read before observing is paused. The caller gets these frames with the result, and the pool
    // is told to drop them once the new client has drawn.
    const retained = this.#pool.retainedFrames(terminalId)
    let client: OwnedClient
    try {
      const args = ['terminal', 'session', 'control', terminalId, ...takeOver, ...geometry]
      client = this.#clients.start(hostId, args, session)
    } catch (error) {
      return { ok: false, message: `failed to spawn control stream: ${herdrShutdownMessage(error)}` }
    }
    // Not before the client has started: a failed start returns above and leaves observing as it
    // is.
    this.#pool.pauseForControl(terminalId)
    const streamId = `hs-${Date.now().toString(36)}-${(++this.#count).toString(36)}`
    // The callback names `stream` before the next line declares it, so it must not be called until
    // that line has run, or it throws.
    const write = makeControlWriter(client.child.stdin, () => stream.isLive)
    const stream = { streamId, hostId, session, terminalId, client, write, ...size, isLive: true }
    // Has to come before `#follow`, whose handlers ignore a stream that is not in the map.
    this.#streams.set(streamId, stream)
    this.#follow(stream)
    try {
      // The stream is already in the map, so the hook can write to it, even before the caller
      // knows the id. A hook that throws is logged, and the open still succeeds.
      this.#onOpen(terminalId)
    } catch (error) {
      console.error(`[herdr] whoever waits for ${terminalId} failed:`, error)
    }
    return { ok: true, streamId, retained }
  }

  input(streamId: string, dataBase64: string): HerdrStreamResult {
    return this.#command(streamId, { type: 'terminal.input', bytes: dataBase64 })
  }

  inputText(streamId: string, text: string): HerdrStreamResult {
    return this.#command(streamId, { type: 'terminal.input', text })
  }

  resize(streamId: string, cols: number, rows: number): HerdrStreamResult {
    const size = normalizeControlGeometry(cols, rows)
    const result = this.#command(streamId, { type: 'terminal.resize', ...size })
    // The size is kept only when the command was accepted. An ok result means that `#writable` has
    // just found the stream in the map.
    if (result.ok) Object.assign(this.#streams.get(streamId)!, size)
    return result
  }

  scroll(streamId: string, delta: number, at?: HerdrScrollPoint): HerdrStreamResult {
    // A delta of -3 gives three lines up, 50 is cut to 20 lines down, and 0.2 rounds to 0 but
    // still moves one line down. NaN and the infinities count as one step down.
    const steps = Number.isFinite(delta) ? Math.round(delta) : 1
    const count = Math.min(MAX_SCROLL_STEPS, Math.max(1, Math.abs(steps)))
    // Without a point this is undefined, and spreading it adds no keys to the command.
    const cell = at && {
      column: cellOf(at.column),
      row: cellOf(at.row),
      modifiers: Number(at.modifiers) & 0xff,
    }
    const direction = steps < 0 ? 'up' : 'down'
    return this.#command(streamId, { type: 'terminal.scroll', direction, lines: 1, ...cell }, count)
  }

  /** The program in the pane gets the path of a file that holds the picture. */
  pasteImage(streamId: string, extension: string, dataBase64: string): Promise<HerdrPasteResult> {
    // Tracked, so that a quit can wait for a picture that is still on its way.
    return this.#pastes.track(this.#paste(streamId, extension, dataBase64))
  }

  async #paste(streamId: string, extension: string, dataBase64: string): Promise<HerdrPasteResult> {
    // Asked before staging, so that a stream that is already gone leaves no file behind.
    const target = this.#writable(streamId)
    if (!target.ok) return target
    const staged = await stageImageOnHost(target.stream.hostId, extension, dataBase64, this.#stageRemote)
    if (!staged.ok) return staged
    // The stream may have ended while the picture was being staged, so it is looked up again. If
    // it has, the caller gets that refusal, although the file exists.
    const typed = this.inputText(streamId, pastePathPayload(staged.path))
    return typed.ok ? staged : typed
  }

  close(streamId: string, reason = 'client_close', afterwards?: Ending['afterwards']): HerdrStreamResult {
    const stream = this.#streams.get(streamId)
    // Closing twice is no error; the second call changes nothing and tells nothing.
    if (!stream) return { ok: true }
    // Must come before `#end`, which clears `isLive`, the flag that the writer asks for.
    if (stream.isLive) stream.write(encodeHerdrControlLine({ type: 'terminal.release' }))
    this.#end(stream, reason, { afterwards })
    return { ok: true }
  }

  /** A client whose output is held waits, and its terminal with it. */
  hold(streamId: string, isHeld: boolean): void {
    const stdout = this.#streams.get(streamId)?.client.child.stdout
    if (isHeld) stdout?.pause()
    else stdout?.resume()
  }

  detachByHost(hostId: string): void {
    // Each close deletes the entry that is being visited, which a Map allows without skipping the
    // others.
    for (const stream of this.#streams.values()) {
      if (stream.hostId === hostId) this.close(stream.streamId, 'host_revoked', 'leave the terminal')
    }
  }

  beginShutdown(): void {
    // Refuses new streams and commands at once, but leaves running streams open until the drain
    // closes them.
    this.#isShutDown = true
  }

  readonly drainOnQuit = drainOnce(async () => {
    this.beginShutdown()
    for (const streamId of this.#streams.keys()) this.close(streamId, 'app_quit')
    // Both waits run side by side, so the limit is not spent twice.
    const [{ retained, causes }, pastes] = await Promise.all([
      this.#clients.drain(this.#drainTimeoutMs),
      this.#pastes.settle(this.#drainTimeoutMs),
    ])
    if (pastes === 0) return herdrComponentReceipt(retained, causes)
    const message = `${pastes} admitted control operation(s) remain unsettled`
    // Unsettled pastes are added to the clients that remain: one client and two pastes are
    // reported as 3.
    return herdrComponentReceipt(retained + pastes, [
      ...causes,
      { code: 'control-operation-retained', message },
    ])
  })

  #writable(streamId: string): Writable {
    const stream = this.#streams.get(streamId)
    // Comes before the lookup, so that after a quit the caller hears of the shutdown and not of an
    // unknown stream.
    if (this.#isShutDown) return { ok: false, error: SHUT_DOWN }
    if (!stream) return { ok: false, error: 'stream not active' }
    return stream.isLive ? { ok: true, stream } : { ok: false, error: 'herdr control stdin is closed' }
  }

  #command(streamId: string, command: HerdrControlCommand, times = 1): HerdrStreamResult {
    const target = this.#writable(streamId)
    if (!target.ok) return target
    // Repeated lines go out as one payload, so no other command can get between them.
    target.stream.write(encodeHerdrControlLine(command).repeat(times))
    return { ok: true }
  }

  #follow(stream: ControlStream): void {
    const { streamId, client } = stream
    const { stdin, stdout, stderr, onClose, onError } = client.child
    const isOpen = () => this.#streams.get(streamId) === stream
    const say = (message: string) => this.#tell({ streamId, type: 'error', message })
    const diagnose = (line: string) => say(line.slice(0, MAX_DIAGNOSTIC_LENGTH))
    // When the stream has overflowed or ended already, an error only ends the client again and is
    // not told, so the first reason stands.
    const fail = (reason: string, error: string) => {
      if (stream.isLive) this.#end(stream, reason, { error })
      else client.end()
    }
    let hasDrawn = false

    const take = (line: string) => {
      if (!isOpen()) return
      const message = parseHerdrControlInbound(line)
      if (message?.type === 'terminal.frame') {
        // The retained picture is dropped at the first frame and not at open, so a client that
        // ends without drawing leaves it in place.
        if (!hasDrawn) this.#pool.clearRetention(stream.terminalId)
        hasDrawn = true
        const { bytes, encoding = 'ansi', full, width, height, seq } = message
        this.#tell({ streamId, type: 'frame', bytes, encoding, full, width, height, seq })
      } else if (message?.type === 'terminal.closed') {
        this.#end(stream, message.reason ?? 'closed', { afterwards: 'forget the picture' })
      } else if (DIAGNOSTIC.test(line)) diagnose(line)
    }
    const overflow = () => {
      if (!stream.isLive) return
      // Not live, but still in the map: commands are refused from now on, while `onClose` can
      // still find the stream and end it as overflow.
      stream.isLive = false
      say('herdr control stream exceeded max NDJSON buffer — killing unresponsive child')
      client.end()
    }

    stdout.on('data', makeLineFeed(take, overflow))
    // Setting the encoding keeps a character whole when its bytes arrive in two chunks.
    stderr.setEncoding('utf8').on('data', (text: string) => {
      const lines = text.split('\n').map((line) => line.trim())
      if (isOpen()) lines.filter(Boolean).forEach(diagnose)
    })
    // In Node an error event without a listener is thrown, so each of the three pipes gets one.
    for (const [channel, pipe] of Object.entries({ stdin, stdout, stderr })) {
      pipe.on('error', (error: Error) => {
        const isBroken = isHerdrBrokenPipeError(error)
        const what = isBroken ? `${channel} pipe broken` : channel
        fail(isBroken ? 'pipe_broken' : `${channel}_error`, `herdr control ${what}: ${error.message}`)
      })
    }
    onError((error) => fail('child_error', error.message))
    onClose(({ code }) => {
      if (!isOpen()) return
      // Code 0 gives exit and code 2 gives exit_2. A stream that is in the map but not live has
      // overflowed, and its exit code is not told.
      const reason = code === 0 ? 'exit' : `exit_${code}`
      this.#end(stream, stream.isLive ? reason : 'overflow')
    })
  }

  /** The first that ends a stream says why; whatever follows is about its client alone. */
  #end(stream: ControlStream, reason: string, { error, afterwards = 'watch again' }: Ending = {}): void {
    const { streamId, terminalId } = stream
    stream.isLive = false
    // Has to come before the delete, because `hold` looks the stream up in the map. A client whose
    // output stayed paused could block on it and not end.
    this.hold(streamId, false)
    this.#streams.delete(streamId)
    stream.client.end()
    // During a quit the pool is left alone, or closing the streams would start new observing
    // clients.
    if (!this.#isShutDown) {
      if (afterwards === 'watch again') this.#pool.ensureObserve(stream)
      if (afterwards === 'forget the picture') this.#pool.releaseObserve(terminalId)
    }
    // The error goes first: StreamOwners forgets the page at the closed event, so an error told
    // after it would reach nobody.
    if (error !== undefined) this.#tell({ streamId, type: 'error', message: error })
    this.#tell({ streamId, type: 'closed', reason, code: sessionRecoveryCodeFromReason(reason) })
  }
}

/**
 * 3.7 gives 3, -2 gives 0, and a missing or infinite value gives 0.
 */
const cellOf = (value: number | undefined) => (Number.isFinite(value) ? Math.max(0, Math.floor(value!)) : 0)

/**
 * The message is searched as well, for errors that carry no fitting code. EIO counts only as a
 * code.
 */
export function isHerdrBrokenPipeError(error: NodeJS.ErrnoException): boolean {
  return (
    ['EPIPE', 'EIO', 'ERR_STREAM_DESTROYED'].includes(error.code ?? '') ||
    /EPIPE|broken pipe|ERR_STREAM_DESTROYED/i.test(error.message)
  )
}
