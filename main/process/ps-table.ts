import { execFile, spawnSync } from 'node:child_process'
import { statSync } from 'node:fs'
import type { ProcessRow, ProcessTable } from './process-row.ts'

const PS_CANDIDATES: Partial<Record<NodeJS.Platform, readonly string[]>> = {
  darwin: ['/bin/ps', '/usr/bin/ps'],
  linux: ['/usr/bin/ps', '/bin/ps'],
}
const PS_ARGS = ['-axo', 'pid=,ppid=,pgid=,sess=,lstart=']
const PS_TIMEOUT_MS = 500
/** Nobody waits for this one but a quit, which would leave running what it does not know. */
const PS_ASIDE_TIMEOUT_MS = 2000
const PS_MAX_BUFFER = 16 * 1024 * 1024

const NUMBER = '(0|[1-9]\\d*)'
const DAY = '(?:Mon|Tue|Wed|Thu|Fri|Sat|Sun)'
const MONTH = '(?:Jan|Feb|Mar|Apr|May|Jun|Jul|Aug|Sep|Oct|Nov|Dec)'
const TIME = '(?:[01]\\d|2[0-3]):[0-5]\\d:[0-5]\\d'
const PS_ROW = new RegExp(
  `^\\s*([1-9]\\d*)\\s+${NUMBER}\\s+${NUMBER}\\s+${NUMBER}\\s+(${DAY}\\s+${MONTH}\\s+(?:[1-9]|[12]\\d|3[01])\\s+${TIME}\\s+\\d{4})\\s*$`,
)

export interface PsAnswer {
  readonly status: number | null
  readonly stdout: string
  readonly stderr: string
}

/** For systems that tell about processes only through a tool. Every look is one run of it. */
export const psTable: ProcessTable = {
  row: (pid) => parsePsTable(runPs(PS_ARGS))?.find((row) => row.pid === pid),
  snapshot: async () => parsePsTable(await runPsAside(PS_ARGS)),
  originOf: (pid) => {
    const { status, stdout } = runPs(['-ww', '-p', String(pid), '-o', 'ppid=,args='])
    const [, parent, command] = /^\s*(\d+)\s(.*)/.exec(stdout) ?? []
    return status === 0 && parent
      ? { parentPid: Number(parent) || undefined, command: command!.trim() }
      : undefined
  },
}

/** One doubtful line voids the whole table: a signal must never rest on a guess. */
export function parsePsTable(
  { status, stdout, stderr }: PsAnswer,
  witnessPid = process.pid,
): readonly ProcessRow[] | undefined {
  if (status !== 0 || stderr.trim() !== '') return undefined
  const rows = new Map<number, ProcessRow>()
  for (const line of stdout.split(/\r?\n/)) {
    if (line.trim() === '') continue
    const row = parseRow(line)
    if (!row || rows.has(row.pid)) return undefined
    rows.set(row.pid, row)
  }
  return rows.has(witnessPid) ? [...rows.values()] : undefined
}

function parseRow(line: string): ProcessRow | undefined {
  const match = PS_ROW.exec(line)
  if (!match) return undefined
  const numbers = match.slice(1, 5).map(Number) as [number, number, number, number]
  if (!numbers.every(Number.isSafeInteger)) return undefined
  const [pid, parentPid, processGroupId, sessionId] = numbers
  return { pid, parentPid: parentPid || undefined, processGroupId, sessionId, startKey: match[5]! }
}

const NO_ANSWER: PsAnswer = { status: null, stdout: '', stderr: '' }

function runPs(args: readonly string[]): PsAnswer {
  const command = resolveSystemPs()
  if (!command) return NO_ANSWER
  const { error, status, stdout, stderr } = spawnSync(command, args, psOptions())
  return error ? NO_ANSWER : { status, stdout, stderr }
}

function runPsAside(args: readonly string[]): Promise<PsAnswer> {
  const command = resolveSystemPs()
  return new Promise((resolve) => {
    if (!command) return resolve(NO_ANSWER)
    execFile(command, args, psOptions(PS_ASIDE_TIMEOUT_MS), (error, stdout, stderr) =>
      resolve(error ? NO_ANSWER : { status: 0, stdout, stderr }),
    )
  })
}

/** A fixed time zone and language: a change of the user's must not make a live process look like a new one. */
function psOptions(timeout = PS_TIMEOUT_MS) {
  const env = { ...process.env, LC_ALL: 'C', TZ: 'UTC' }
  return { env, timeout, maxBuffer: PS_MAX_BUFFER, encoding: 'utf8' } as const
}

/** Never looked up in PATH, where anybody could put another one. */
export function resolveSystemPs(): string | undefined {
  return PS_CANDIDATES[process.platform]?.find((path) => {
    const stat = statSync(path, { throwIfNoEntry: false })
    return stat?.isFile() && (stat.mode & 0o100) !== 0
  })
}
