/*
 * Turns the raw output of the other side into checked text lines and makes any breach a
 * `LinuxDeploymentProtocolError`. Standard output passes through `linesOf` into a small buffer,
 * from which `next` takes one line at a time. Standard error is only counted, and `end` demands
 * that both are finished and nothing was left over.
 */
import { isUtf8 } from 'node:buffer'
import { Readable } from 'node:stream'
import { ByteLines } from '../../base/byte-lines.ts'

const MAX_PROTOCOL_OUTPUT_BYTES = 64 * 1024
const MAX_PROTOCOL_LINE_BYTES = 16 * 1024
const MAX_WAITING_LINES = 8

export class LinuxDeploymentProtocolError extends Error {}

interface Output {
  readonly stdout: Readable
  readonly stderr: Readable
}

/** What the other side says: records on lines of their own, and no complaints. */
export class ReleaseTranscript {
  readonly #lines: AsyncIterator<string>
  readonly #complaints: Promise<number>

  constructor({ stdout, stderr }: Output) {
    // Reads ahead: the other side must never wait for us while we send.
    const lines = Readable.from(linesOf(stdout), { highWaterMark: MAX_WAITING_LINES })
    // `read(0)` starts the reading without taking a line. The empty handler keeps an early failure
    // from ending the process; `next` still rejects with it.
    lines.on('error', () => {}).read(0)
    this.#lines = lines[Symbol.asyncIterator]()
    this.#complaints = countBytes(stderr)
    // Marks a rejection as handled until `end` awaits the same promise and meets it.
    this.#complaints.catch(() => {})
  }

  async next(): Promise<string> {
    const { done, value } = await this.#lines.next()
    if (done) fail('Linux release transcript ended before its receipt')
    return value
  }

  async end(): Promise<void> {
    if (!(await this.#lines.next()).done) fail('Linux release transcript contains an extra record')
    if ((await this.#complaints) > 0) fail('Linux release transaction included diagnostics')
  }
}

export async function* linesOf(output: AsyncIterable<Buffer>): AsyncGenerator<string> {
  const lines = new ByteLines()
  let total = 0
  for await (const bytes of output) {
    total += bytes.length
    // Counts newlines too, and comes before the split, so a chunk that crosses the limit yields
    // none of its lines.
    if (total > MAX_PROTOCOL_OUTPUT_BYTES) fail('Linux release transcript exceeded its output boundary')
    for (const line of lines.take(bytes)) yield lineOf(line)
    // Looks at the unfinished rest only, so that a line without an end cannot keep growing;
    // finished lines are measured in `lineOf`.
    if (lines.openBytes > MAX_PROTOCOL_LINE_BYTES) fail('Linux release transcript line is oversized')
  }
  if (lines.openBytes > 0) fail('Linux release transcript ended with a partial line')
}

function lineOf(bytes: Buffer): string {
  const isLine = bytes.length > 0 && bytes.length <= MAX_PROTOCOL_LINE_BYTES
  if (!isLine || bytes.includes(0) || bytes.includes('\r')) {
    fail('Linux release transcript contains a malformed line')
  }
  if (!isUtf8(bytes)) fail('Linux release transcript is not canonical UTF-8')
  return bytes.toString()
}

async function countBytes(output: AsyncIterable<Buffer>): Promise<number> {
  let total = 0
  for await (const bytes of output) {
    total += bytes.length
    if (total > MAX_PROTOCOL_OUTPUT_BYTES) fail('Linux release diagnostics exceeded their boundary')
  }
  return total
}

export function fail(message: string): never {
  throw new LinuxDeploymentProtocolError(message)
}
