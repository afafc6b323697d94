import type { Readable } from 'node:stream'
import { parseForeignJson } from '../../../shared/foreign-json.ts'
import { ByteLines } from '../../base/byte-lines.ts'
import { STATION_CONTROL_MAX_FRAME_BYTES, encodeStationControlFrame } from '../../station/index.ts'
import { StationSessionTransportError } from './failures.ts'

/** The standard streams of a program that speaks for the other station. */
export interface FrameLease {
  readonly stdout: Readable
  readonly stderr: Readable
  readonly write: (bytes: Uint8Array) => Promise<void>
  readonly close: () => Promise<void>
}

/** As much as the connection takes at once. */
const WRITE_BYTES = 1024 * 1024

const LONGEST_COMPLAINT = 500

/** What is said of a value that is no frame of a session. */
export const NOT_AS_AGREED = 'OpenSSH Station frame violates the session contract'

/** JSON values over a program's standard streams, one a line. */
export class FrameLines {
  readonly #lease: FrameLease
  readonly #longestReceived: number
  readonly #incoming: AsyncGenerator<unknown, undefined>
  #writing: Promise<unknown> = Promise.resolve()
  #isClosed = false
  #complaint = ''

  constructor(lease: FrameLease, longestReceived = STATION_CONTROL_MAX_FRAME_BYTES) {
    this.#lease = lease
    this.#longestReceived = longestReceived
    this.#incoming = this.#read()
    lease.stderr.on('data', (text: Buffer) => {
      this.#complaint = (this.#complaint + String(text)).slice(-LONGEST_COMPLAINT)
    })
  }

  /** What the program last said in words, since it may know better why it ended. */
  get complaint(): string {
    return this.#complaint.trim().split('\n').at(-1)!
  }

  /** The next value, or nothing at the end. */
  async next(): Promise<unknown> {
    return (await this.#incoming.next()).value
  }

  /** Comes back when all of it was written. Values never mix. */
  send(value: object): Promise<void> {
    const bytes = Buffer.from(encodeStationControlFrame(value))
    const written = this.#writing.then(() => this.#write(bytes))
    this.#writing = written.catch(() => {})
    return written
  }

  async close(): Promise<void> {
    this.#isClosed = true
    await this.#lease.close()
  }

  async #write(bytes: Buffer): Promise<void> {
    try {
      for (let start = 0; start < bytes.length && !this.#isClosed; start += WRITE_BYTES) {
        await this.#lease.write(bytes.subarray(start, start + WRITE_BYTES))
      }
    } catch {
      throw failure('write-failed', 'OpenSSH Station session output failed')
    }
    if (this.#isClosed) throw failure('closed', 'OpenSSH Station session is closed')
  }

  /** Reads on only when the last value was taken. */
  async *#read(): AsyncGenerator<unknown, undefined> {
    const lines = new ByteLines()
    try {
      // The other direction of a socket stays open.
      const chunks = this.#lease.stdout.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>
      for await (const chunk of chunks) {
        if (lines.openBytes + chunk.length > this.#longestReceived) {
          throw failure('frame-too-large', `OpenSSH Station frame exceeds ${this.#longestReceived} bytes`)
        }
        for (const line of lines.take(chunk)) yield parse(line)
      }
    } catch (error) {
      if (this.#isClosed) return undefined
      throw error instanceof StationSessionTransportError
        ? error
        : failure('read-failed', 'OpenSSH Station session input failed')
    }
    if (lines.openBytes > 0 && !this.#isClosed) {
      throw failure('malformed-frame', 'OpenSSH Station session ended with a truncated frame')
    }
    return undefined
  }
}

const utf8 = new TextDecoder('utf-8', { fatal: true })

function parse(line: Buffer): unknown {
  try {
    return parseForeignJson(utf8.decode(line))
  } catch {
    throw failure('malformed-frame', 'OpenSSH Station frame is not valid JSON')
  }
}

export const failure = (reason: StationSessionTransportError['reason'], message: string) =>
  new StationSessionTransportError({ reason, message })
