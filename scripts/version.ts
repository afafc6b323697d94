import { readFileSync } from 'node:fs'
import { join } from 'node:path'

const manifest = join(import.meta.dirname, '..', 'package.json')
const BEGINNING = Date.UTC(2026, 0)

/**
 * What was made later has the higher version, also where nobody knows the history of the sources. Packages, releases and
 * Macs all want three numbers, of at most nine digits: the last one counts the seconds since 2026.
 */
export function versionOf(made: Date): string {
  const { version } = JSON.parse(readFileSync(manifest, 'utf8')) as { version: string }
  const [major, minor] = version.split('.')
  const seconds = Math.floor((made.getTime() - BEGINNING) / 1000)
  // Files of an archive may have lost their time.
  return `${major}.${minor}.${Math.max(0, seconds)}`
}
