/*
 * Asks the codexbar command for account usage and turns its JSON into quota snapshots. A source
 * first checks once that the command runs; fetch then reads all providers and remembers the
 * result, and enrich uses that memory to swap the Codex entry for one entry per account. The
 * parsers below work from entry to quota to window to pace, and leave out or mark as failed what
 * lacks its essential fields.
 */
import type {
  ProviderQuota,
  UsagePace,
  UsageSnapshot,
  UsageWindow,
} from '../../../shared/ipc/records/usage.ts'
import { messageOf } from '../../../shared/message-of.ts'
import { parseJson, runCli } from '../../process/index.ts'
import { type Json, number, present, record, records, text } from './json.ts'
import type { UsageSource } from './usage-source.ts'

const DETECT_TIMEOUT_MS = 10_000
const FETCH_TIMEOUT_MS = 90_000
export const CODEXBAR = 'codexbar'

type Run = typeof runCli

/** A command-line tool that prints the usage of all provider accounts of the operator. */
export function makeCodexbarSource(run: Run = runCli): UsageSource {
  // Holds the promise, not its result, so calls that overlap share one run. The first answer, also
  // a negative one, stays for the life of the source.
  let detecting: Promise<boolean> | undefined
  // Replaced after output has been parsed; a later fetch that fails before that leaves the former
  // list for enrich.
  let primary: readonly ProviderQuota[] = []

  const detect = () => (detecting ??= run('codexbar', ['--version'], DETECT_TIMEOUT_MS).then(({ ok }) => ok))

  const fetch = async (): Promise<UsageSnapshot> => {
    const fetchedAt = new Date().toISOString()
    const failure = (reason: UsageSnapshot['reason'], error: string): UsageSnapshot => ({
      source: CODEXBAR,
      fetchedAt,
      ok: false,
      reason,
      error,
      quotas: [],
    })
    try {
      if (!(await detect())) return failure('cli-missing', 'codexbar CLI not found on PATH')
      const result = await run('codexbar', ['usage', '--json'], FETCH_TIMEOUT_MS)
      // Output counts before success: a run that failed but printed something is still parsed.
      // With nothing printed, a failed run is a cli-error and a successful one a parse-error.
      if (result.stdout.trim() === '') {
        const error = (!result.ok && result.error) || 'codexbar usage failed'
        return failure(result.ok ? 'parse-error' : 'cli-error', error)
      }
      const json = parseJson(result.stdout)
      if (json === undefined) return failure('parse-error', 'codexbar returned non-JSON output')
      primary = parseCodexbarUsage(json, fetchedAt)
      return { source: CODEXBAR, fetchedAt, ok: true, quotas: primary }
    } catch (error) {
      return failure('cli-error', messageOf(error))
    }
  }

  /** The plain answer holds one account for each provider; Codex users often have several. */
  const enrich = async (): Promise<UsageSnapshot | undefined> => {
    // Taken before the first await, so a fetch that ends meanwhile cannot change which entries are
    // kept.
    const others = primary.filter((quota) => !isCodex(quota))
    try {
      // Undefined means there is nothing better than the last fetch, which is also the answer to
      // failures here.
      if (primary.length === 0 || !(await detect())) return undefined
      const args = ['usage', '--json', '--provider', 'codex', '--all-accounts']
      const { stdout } = await run('codexbar', args, FETCH_TIMEOUT_MS)
      const fetchedAt = new Date().toISOString()
      const accounts = parseCodexbarUsage(parseJson(stdout), fetchedAt).filter(isCodex)
      if (accounts.length === 0) return undefined
      // With Claude and one Codex entry in primary and two accounts found, this gives three
      // quotas: Claude and both accounts.
      return { source: CODEXBAR, fetchedAt, ok: true, quotas: [...others, ...accounts] }
    } catch {
      return undefined
    }
  }

  return { id: CODEXBAR, detect, fetch, enrich }
}

const isCodex = ({ provider }: ProviderQuota) => provider.toLowerCase() === 'codex'

export function parseCodexbarUsage(json: unknown, fetchedAt: string): readonly ProviderQuota[] {
  // An entry without a provider is dropped, since its figures could not be assigned to anyone.
  return records(json).flatMap((entry) => {
    const provider = text(entry.provider)
    return provider === undefined ? [] : [quotaOf(provider, entry, fetchedAt)]
  })
}

function quotaOf(provider: string, entry: Json, fetchedAt: string): ProviderQuota {
  const source = text(entry.source) ?? 'auto'
  const failed = (error: string): ProviderQuota => ({
    provider,
    source,
    status: 'error',
    windows: [],
    error,
    updatedAt: fetchedAt,
  })
  // An error outranks usage: an entry that carries both becomes a failed quota without windows.
  // One bad entry does not spoil the others.
  const error = record(entry.error)
  if (error) return failed(text(error.message) ?? 'provider error')
  const usage = record(entry.usage)
  if (!usage) return failed('unparseable entry: no usage payload')
  const identity = record(usage.identity)
  const credits = number(record(entry.credits)?.remaining)
  const extras = present({
    version: entry.version,
    openaiDashboard: entry.openaiDashboard,
    dataConfidence: usage.dataConfidence,
    accountOrganization: usage.accountOrganization,
    providerCost: usage.providerCost,
    ampUsage: usage.ampUsage,
  })
  // The status is ok even if no window could be read. Account and plan come from the usage itself
  // first, then from its identity; credits fall back to the dashboard when the entry has none.
  return present({
    provider,
    source,
    status: 'ok' as const,
    account: text(usage.accountEmail) ?? text(identity?.accountEmail),
    plan: text(usage.loginMethod) ?? text(identity?.loginMethod),
    windows: windowsOf(usage, record(entry.pace)),
    creditsRemaining: credits ?? number(record(entry.openaiDashboard)?.creditsRemaining),
    extras: Object.keys(extras).length > 0 ? extras : undefined,
    updatedAt: text(usage.updatedAt) ?? fetchedAt,
  })
}

function windowsOf(usage: Json, pace: Json | undefined): readonly UsageWindow[] {
  // Each window takes the pace under its own label. Order is fixed: primary, secondary, tertiary,
  // then the extra ones, with gaps closed by the filter.
  const named = (['primary', 'secondary', 'tertiary'] as const).map((label) =>
    windowOf(usage[label], { label, pace: paceOf(pace?.[label]) }),
  )
  const extra = records(usage.extraRateWindows).map(({ window, id, title }) =>
    windowOf(window, { label: 'extra', id: text(id), title: text(title) }),
  )
  return [...named, ...extra].filter((window) => window !== undefined)
}

function windowOf(
  value: unknown,
  facts: Pick<UsageWindow, 'label' | 'id' | 'title' | 'pace'>,
): UsageWindow | undefined {
  const window = record(value)
  const usedPercent = number(window?.usedPercent)
  // Compared with undefined because 0 percent is a valid figure for an unused window.
  if (!window || usedPercent === undefined) return undefined
  return present({
    ...facts,
    usedPercent,
    windowMinutes: number(window.windowMinutes),
    resetsAt: text(window.resetsAt),
    resetDescription: text(window.resetDescription),
  })
}

function paceOf(value: unknown): UsagePace | undefined {
  const pace = record(value)
  const stage = text(pace?.stage)
  const deltaPercent = number(pace?.deltaPercent)
  // Without both stage and delta there is no pace, but its window stays.
  if (!pace || stage === undefined || deltaPercent === undefined) return undefined
  return present({
    stage,
    deltaPercent,
    expectedUsedPercent: number(pace.expectedUsedPercent),
    willLastToReset: typeof pace.willLastToReset === 'boolean' ? pace.willLastToReset : undefined,
    summary: text(pace.summary),
  })
}
