/*
 * Turns the usage figures cached in `.claude.json` under the home folder into one quota with
 * percentage windows. The reader handed to `makeNativeSource` parses the file, `quotaOf` picks out
 * the cached block, and `windowsOf` makes its limits into windows. Values go through the readers
 * of `json.ts`, so a member of another kind is dropped instead of throwing. Where nothing is left
 * to show, a `NothingToRead` is thrown, which the source turns into a failed snapshot with its
 * reason.
 */
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { ProviderQuota, UsageWindow } from '../../../../shared/ipc/records/usage.ts'
import { parseJson } from '../../../process/index.ts'
import { type Json, number, present, record, records, text } from '../json.ts'
import { makeNativeSource, NothingToRead } from './native-source.ts'

const SESSION_MINUTES = 5 * 60
const WEEK_MINUTES = 7 * 24 * 60
/** The named windows hold the same. */
const KNOWN_LIMITS = ['session', 'weekly_all']
const MOST_TITLE_CHARS = 18

/** Claude Code keeps what its own page of usage showed last. */
export function makeClaudeUsage(home: string) {
  const place = join(home, '.claude.json')
  return makeNativeSource('claude', place, async (fetchedAt) => {
    if (!existsSync(place)) throw new NothingToRead('source-missing', '~/.claude.json not found')
    const settings = record(parseJson(await readFile(place, 'utf8')))
    // A file that holds an array or a bare value ends here too, as `record` accepts only objects.
    if (!settings) throw new NothingToRead('parse-error', '~/.claude.json is not valid JSON')
    const quota = quotaOf(settings, fetchedAt)
    if (quota) return [quota]
    // A cached block without a single usable window is reported the same way as an absent one.
    const advice = 'cachedUsageUtilization absent (open /usage in Claude to populate)'
    throw new NothingToRead('source-missing', advice)
  })
}

function quotaOf(settings: Json, fetchedAt: string): ProviderQuota | undefined {
  const cached = record(settings.cachedUsageUtilization)
  const utilization = record(cached?.utilization)
  if (!cached || !utilization) return undefined
  const windows = windowsOf(utilization)
  if (windows.length === 0) return undefined
  const fetchedAtMs = number(cached.fetchedAtMs)
  const spend = record(utilization.spend)
  // The amount is in minor units: 1234 with exponent 2 gives 1234 / 10 ** 2 = 12.34. Without both
  // numbers no cost is given.
  const [minor, exponent] = [number(record(spend?.used)?.amount_minor), number(record(spend?.used)?.exponent)]
  return present({
    provider: 'claude',
    source: 'claude.json',
    status: 'ok' as const,
    account: text(record(settings.oauthAccount)?.emailAddress) ?? text(cached.accountUuid),
    windows,
    extras: present({
      capability: 'limits',
      sourcePath: 'cachedUsageUtilization',
      note: 'refreshes when /usage is opened in Claude',
      fetchedAtMs,
      costUsd: minor === undefined || exponent === undefined ? undefined : minor / 10 ** exponent,
      spendEnabled: typeof spend?.enabled === 'boolean' ? spend.enabled : undefined,
    }),
    updatedAt: fetchedAtMs === undefined ? fetchedAt : new Date(fetchedAtMs).toISOString(),
  })
}

function windowsOf(utilization: Json): readonly UsageWindow[] {
  const windowOf = (facts: Omit<UsageWindow, 'usedPercent'>, used: unknown, { resets_at }: Json) => {
    const usedPercent = number(used)
    const resetsAt = text(resets_at)
    const resetDescription = resetsAt && `resets ${resetsAt}`
    // Without a finite percentage the list is empty and vanishes in the spreads and `flatMap`
    // below; a percentage of 0 still makes a window.
    return usedPercent === undefined ? [] : [present({ ...facts, usedPercent, resetsAt, resetDescription })]
  }
  const named = (name: string, facts: Omit<UsageWindow, 'usedPercent'>) => {
    const window = record(utilization[name]) ?? {}
    return windowOf(facts, window.utilization, window)
  }
  return [
    ...named('five_hour', { label: 'primary', title: '5h', windowMinutes: SESSION_MINUTES }),
    ...named('seven_day', { label: 'secondary', title: '7d', windowMinutes: WEEK_MINUTES }),
    ...records(utilization.limits).flatMap((limit) => {
      const id = text(limit.kind) ?? 'scoped'
      if (KNOWN_LIMITS.includes(id)) return []
      const model = text(record(record(limit.scope)?.model)?.display_name)
      // A name of 18 characters stays whole, one of 20 is cut to its first 17.
      const title = model && model.length > MOST_TITLE_CHARS ? model.slice(0, MOST_TITLE_CHARS - 1) : model
      // A limit from the list is taken as weekly whatever its kind, and is titled by its kind if
      // it names no model.
      const facts = { label: 'extra', id, title: title ?? id, windowMinutes: WEEK_MINUTES } as const
      return windowOf(facts, limit.percent, limit)
    }),
  ]
}
