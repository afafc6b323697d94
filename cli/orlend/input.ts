import { readFileSync, statSync } from 'node:fs'
import { fail } from './failures.ts'

/** The application keeps 256 KB of JSON for one change. */
const MAX_BYTES = 250 * 1000
/** The bytes of a file become text, which is a third longer. */
const MAX_FILE_BYTES = 190 * 1000

export async function readStandardInput(): Promise<string> {
  if (process.stdin.isTTY) {
    fail('InputError', 'standard input is a terminal', {
      next_step: 'pipe the text in, or give it in place of -',
    })
  }
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of process.stdin as AsyncIterable<Buffer>) {
    chunks.push(chunk)
    size += chunk.length
    if (size > MAX_BYTES) tooLarge('standard input', MAX_BYTES)
  }
  return Buffer.concat(chunks).toString()
}

export function readFileBytes(path: string): Buffer {
  try {
    // A pipe or a device may never end.
    if (!statSync(path).isFile()) fail('InputError', `"${path}" is not a file`)
    if (statSync(path).size > MAX_FILE_BYTES) tooLarge(`"${path}"`, MAX_FILE_BYTES)
    return readFileSync(path)
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException
    if (code === undefined) throw error
    return fail('InputError', `"${path}" cannot be read: ${message}`)
  }
}

const tooLarge = (what: string, limit: number): never =>
  fail('InputError', `${what} has more than ${Math.round(limit / 1000)} KB`, {
    next_step: 'leave it in a file that the operator can reach, and send where it is',
  })
