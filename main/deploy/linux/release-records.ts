import {
  decoded,
  Fault,
  finite,
  list,
  matching,
  record,
  rule,
  sha256,
} from '../../../shared/work/strict-decoder.ts'
import type { Decoder } from '../../../shared/work/strict-decoder.ts'
import { isVersion } from '../version.ts'

export const LINUX_RELEASE_MAX_FILES = 64
const LINUX_RELEASE_MAX_FILE_BYTES = 2 * 1024 ** 3
export const LINUX_RELEASE_MAX_TOTAL_BYTES = 3 * 1024 ** 3

export interface ReleaseTarget {
  readonly uid: number
  readonly gid: number
  /** The machine's own name. */
  readonly host: string
  /** The id under which the Ruvoded Center knows it. */
  readonly stationId: string
}

export interface ReleaseCandidate {
  readonly version: string
  readonly manifestSha256: string
  readonly debSha256: string
  /** Binds the list of files to the rest. */
  readonly inventorySha256: string
}

export interface ReleaseFile {
  readonly name: string
  readonly bytes: number
  readonly sha256: string
}

export const hex32 = matching(/^[0-9a-f]{32}$/, '32 hex digits')
export const host = matching(/^(?=.{1,253}$)[a-z0-9](?:[a-z0-9.-]*[a-z0-9])?$/, 'a host name')
const stationId = matching(/^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/, 'a station id')
const fileName = matching(/^[A-Za-z0-9][A-Za-z0-9 ._+()~-]{0,126}[A-Za-z0-9]$/, 'a file name')

export const version: Decoder<string> = (value) => {
  if (typeof value !== 'string' || !isVersion(value)) throw new Fault('must be a version of three numbers')
  return value
}

export const whole =
  (least: number, most: number): Decoder<number> =>
  (value) => {
    const number = finite(value)
    rule(Number.isInteger(number) && number >= least && number <= most, `must be ${least} to ${most}`)
    return number
  }
export const posixId = whole(1, 0x7fff_ffff)
export const totalBytes = whole(1, LINUX_RELEASE_MAX_TOTAL_BYTES)

export const target = record<ReleaseTarget>({ uid: posixId, gid: posixId, host, stationId })

const file = record<ReleaseFile>({
  name: fileName,
  bytes: whole(1, LINUX_RELEASE_MAX_FILE_BYTES),
  sha256,
})
export const files = list(file)

/** In one order, so that there is one text for one list. */
export function checkFiles(all: readonly ReleaseFile[], total: number): void {
  rule(all.length >= 1 && all.length <= LINUX_RELEASE_MAX_FILES, 'the list of files is empty or too long')
  const isOrdered = all.every(({ name }, index) => index === 0 || all[index - 1]!.name < name)
  rule(isOrdered, 'the files are not strictly ordered')
  const sum = all.reduce((bytes, one) => bytes + one.bytes, 0)
  rule(sum === total, 'the total is not that of the files')
}

/** Everything that is sent has one text only: compact, its members in the order of the record. */
export const encoder =
  <T extends object>(decoder: Decoder<T>) =>
  (value: T): string =>
    `${JSON.stringify(decoded(decoder, value))}\n`

/** What stands on the line, when it is the one text of a good record. */
export function readRecord<T extends object>(decoder: Decoder<T>, line: string): T | undefined {
  try {
    const value = decoded(decoder, JSON.parse(line))
    return JSON.stringify(value) === line ? value : undefined
  } catch {
    return undefined
  }
}
