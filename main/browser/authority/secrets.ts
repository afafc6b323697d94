import { createHash, randomBytes } from 'node:crypto'
import { BROWSER_CAPABILITY_SECRET_BYTES } from '../limits.ts'

export const newSecret = (): string => randomBytes(BROWSER_CAPABILITY_SECRET_BYTES).toString('base64url')

export const digestOf = (secret: string): string => createHash('sha256').update(secret).digest('base64url')

/** The same bytes can be written in several ways. Only one of them counts. */
export function isCanonicalSecret(text: string): boolean {
  const bytes = Buffer.from(text, 'base64url')
  return bytes.length === BROWSER_CAPABILITY_SECRET_BYTES && bytes.toString('base64url') === text
}

let issued = 0

export const newId = (prefix: 'owner' | 'principal' | 'job' | 'audit' | 'use'): string =>
  `${prefix}_${randomBytes(12).toString('base64url')}_${(++issued).toString(36)}`
