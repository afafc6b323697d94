import { spawnSync } from 'node:child_process'
import { existsSync, globSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'

const manifest = join(import.meta.dirname, '..', 'package.json')
const BEGINNING = Date.UTC(2026, 0)
const SOURCES = ['bridge', 'cli', 'main', 'platform', 'renderer', 'scripts', 'shared', 'station']

/**
 * What was changed later has the higher version. Packages, releases and Macs all want three numbers, of at most nine
 * digits: the last one counts the seconds since 2026.
 */
export function versionOf(changed: Date): string {
  const { version } = JSON.parse(readFileSync(manifest, 'utf8')) as { version: string }
  const [major, minor] = version.split('.')
  const seconds = Math.floor((changed.getTime() - BEGINNING) / 1000)
  // Files of an archive may have lost their time.
  return `${major}.${minor}.${Math.max(0, seconds)}`
}

/** When the sources became what they are. Machines that are built from one commit have one version: none is behind. */
export function lastChange(root: string): Date {
  const committed = existsSync(join(root, '.git')) ? git(root, 'log', '-1', '--format=%ct') : undefined
  // A clone gives its files the time of the cloning; an archive keeps theirs.
  const files = committed
    ? git(root, 'ls-files', '--modified', '--others', '--exclude-standard', '--', ...SOURCES)?.split('\n')
    : globSync(`{${SOURCES}}/**/*.*`, { cwd: root })
  const changes = (files ?? []).filter((file) => file !== '' && existsSync(join(root, file)))
  const times = changes.map((file) => statSync(join(root, file)).mtimeMs)
  return new Date(Math.max(Number(committed ?? 0) * 1000, ...times))
}

/** Nothing where Git is missing or does not trust this folder. */
function git(root: string, ...args: readonly string[]): string | undefined {
  const { status, stdout } = spawnSync('git', args, { cwd: root, encoding: 'utf8' })
  return status === 0 ? stdout : undefined
}
