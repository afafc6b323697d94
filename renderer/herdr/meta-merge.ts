import type { HerdrForegroundProcess, HerdrPaneMeta } from '../../shared/ipc/records/herdr.ts'
import type { HerdrMetaCacheEntry } from './herdr-store.ts'
import { CONFIRMED_AFTER_SEEN } from './seen-marks.ts'

/** What a host leaves out is still as it was. */
const KEPT = [
  'agent',
  'cwd',
  'foregroundCwd',
  'focused',
  'label',
  'workspaceLabel',
  'tabLabel',
  'preview',
  'processes',
  'service',
] as const satisfies readonly (keyof HerdrPaneMeta)[]

/** `startGen` is the entry's `seenGen` at the time of the question. */
export function mergeHerdrMetaAfterRefresh(
  entry: HerdrMetaCacheEntry | undefined,
  startGen: number,
  fetched: HerdrPaneMeta,
): HerdrPaneMeta {
  // A pane that took the place of another one has nothing from it.
  const known = entry?.meta?.paneId === fetched.paneId ? entry.meta : undefined
  const merged: Record<string, unknown> = { ...fetched }
  for (const field of KEPT) merged[field] = fetched[field] ?? known?.[field]
  merged['agentStatus'] = mergedStatus({ ...entry, meta: known }, startGen, fetched.agentStatus)
  const present = Object.entries(merged).filter(([, value]) => value !== undefined)
  return Object.fromEntries(present) as unknown as HerdrPaneMeta
}

/** The host may not have heard yet that the operator has looked. */
function mergedStatus(
  { meta, seenGen = 0, pendingSeen }: Partial<HerdrMetaCacheEntry>,
  startGen: number,
  fetched: string | undefined,
): string | undefined {
  const known = meta?.agentStatus
  if (!fetched) return known
  if (fetched === 'unknown' && known && [...CONFIRMED_AFTER_SEEN, 'done'].includes(known)) return known
  if (fetched !== 'done') return fetched
  if (pendingSeen) return known === 'working' || known === 'blocked' ? known : 'idle'
  const hasLookedMeanwhile = seenGen > startGen
  return hasLookedMeanwhile && known === 'idle' ? 'idle' : fetched
}

export function nextPendingSeen(
  previous: boolean | undefined,
  agentStatus: string | undefined,
): boolean | undefined {
  return previous ? !CONFIRMED_AFTER_SEEN.includes(agentStatus) : previous
}

const PAINTED = [
  'paneId',
  'agentStatus',
  'agent',
  'cwd',
  'foregroundCwd',
  'focused',
  'workspaceLabel',
  'tabLabel',
  'preview',
  'terminalId',
] as const satisfies readonly (keyof HerdrPaneMeta)[]

/** Whether a card looks the same with both. What a pane serves comes to the cards on its own way. */
export function herdrMetaPaintEqual(
  one: HerdrPaneMeta | undefined,
  other: HerdrPaneMeta | undefined,
): boolean {
  if (one === other) return true
  if (!one || !other) return false
  return (
    PAINTED.every((field) => one[field] === other[field]) &&
    processesPaintKey(one.processes) === processesPaintKey(other.processes)
  )
}

export const processesPaintKey = (processes: readonly HerdrForegroundProcess[] = []): string =>
  processes.map(({ name = '', cmdline = '', pid = '' }) => [name, cmdline, pid].join('\0')).join('\n')
