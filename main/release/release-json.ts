import { must } from './field-rules.ts'

/** The one way in which the metadata of a release is written. Digests and signatures include the last line feed. */
export const releaseJson = (value: unknown): string => `${JSON.stringify(value, null, 2)}\n`

export function parseReleaseJson(bytes: Buffer, label: string): unknown {
  let value: unknown
  let canonical: Buffer
  try {
    value = JSON.parse(bytes.toString())
    canonical = Buffer.from(releaseJson(value))
  } catch {
    throw new Error(`malformed ${label}`)
  }
  must(canonical.equals(bytes), `${label} is not canonical JSON`)
  return value
}
