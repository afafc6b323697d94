/*
 * Tests the native sources on real files in a temporary home folder, and the ranking of snapshots
 * on readings made by hand. Each test gets a new folder, which is removed after it; `write` fills
 * it with files of a chosen age, and `sourceOf` picks the source to read them. For Hermes,
 * `node:sqlite` makes the databases and also answers the query in place of the command.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { UsageSnapshot, UsageWindow } from '../../../../shared/ipc/records/usage.ts'
import { preferNativeUsageSnapshots } from '../prefer-native.ts'
import { makeHermesUsage } from './hermes.ts'
import { makeNativeUsageSources } from './native-sources.ts'

const DAY_MS = 24 * 3600 * 1000

let home: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'usage-'))
})
afterEach(() => rmSync(home, { recursive: true }))

/**
 * The age is set by hand because the Grok source chooses its logs by their time of modification.
 * The parent folders are made on the way.
 */
function write(name: string, text: string, daysAgo = 0): void {
  const path = join(home, name)
  mkdirSync(join(path, '..'), { recursive: true })
  writeFileSync(path, text)
  const at = new Date(Date.now() - daysAgo * DAY_MS)
  utimesSync(path, at, at)
}

const sourceOf = (id: string) => makeNativeUsageSources(home).find((source) => source.id === id)!

// Reads an empty home first and then one whose files hold no usage: `detect` turns true while the
// reading of most tools still fails.
it('of each tool that leaves nothing to read, the reason is known', async () => {
  const read = () =>
    Promise.all(
      makeNativeUsageSources(home).map(async (source) => {
        const { source: id, ok, reason, error } = await source.fetch()
        return [id, await source.detect(), ok, reason, error]
      }),
    )
  expect(await read()).toEqual([
    ['claude', false, false, 'source-missing', '~/.claude.json not found'],
    ['codex', false, false, 'source-missing', '~/.codex not found'],
    ['grok', false, false, 'source-missing', '~/.grok/sessions not found'],
    ['hermes', false, false, 'source-missing', '~/.hermes not found'],
  ])
  write('.claude.json', '{"cachedUsageUtilization":{"utilization":{}}}')
  // The folder alone is enough for Codex to succeed, with an empty list of quotas.
  write('.codex/config.toml', '')
  write('.grok/sessions/a/updates.jsonl', '{"params":{}}\n')
  write('.hermes/config.yaml', '')
  expect(await read()).toEqual([
    [
      'claude',
      true,
      false,
      'source-missing',
      'cachedUsageUtilization absent (open /usage in Claude to populate)',
    ],
    ['codex', true, true, undefined, undefined],
    ['grok', true, false, 'source-missing', 'no recent Grok turn usage in updates.jsonl'],
    ['hermes', true, false, 'source-missing', 'no hermes state.db found'],
  ])
  // Half an object is there but cannot be parsed, which is told apart from a missing source.
  write('.claude.json', '{')
  expect((await sourceOf('claude').fetch()).reason).toBe('parse-error')
})

// Of the five limits given, two leave no window: `seven_day` has no number, and `session` is
// already covered by `five_hour`. `toMatchObject` compares the length of arrays, so the three
// windows listed must be all there are.
it('Claude Code tells how much of its limits is used, as its page of usage showed it last', async () => {
  const utilization = {
    five_hour: { utilization: 12, resets_at: '2030-01-01' },
    seven_day: { utilization: null },
    limits: [
      { kind: 'session', percent: 12 },
      { kind: 'weekly_scoped', percent: 40, scope: { model: { display_name: 'A name of 19 letters' } } },
      { percent: 3 },
    ],
    spend: { enabled: true, used: { amount_minor: 1234, exponent: 2 } },
  }
  // A time of 0 has to count as a time: `updatedAt` becomes the start of 1970, not the moment of
  // reading.
  const cachedUsageUtilization = { utilization, accountUuid: 'u', fetchedAtMs: 0 }
  write('.claude.json', JSON.stringify({ cachedUsageUtilization, oauthAccount: { emailAddress: 'a@b' } }))
  const week = { label: 'extra', windowMinutes: 10080 }
  expect((await sourceOf('claude').fetch()).quotas).toMatchObject([
    {
      account: 'a@b',
      windows: [
        {
          label: 'primary',
          title: '5h',
          windowMinutes: 300,
          usedPercent: 12,
          resetsAt: '2030-01-01',
          resetDescription: 'resets 2030-01-01',
        },
        { ...week, id: 'weekly_scoped', title: 'A name of 19 lett', usedPercent: 40 },
        { ...week, id: 'scoped', title: 'scoped', usedPercent: 3 },
      ],
      extras: { costUsd: 12.34, spendEnabled: true, fetchedAtMs: 0 },
      updatedAt: '1970-01-01T00:00:00.000Z',
    },
  ])
})

it('the turns that Grok has written down in a week are added up, those at the end of a long log', async () => {
  const turn = (usage: object) =>
    `${JSON.stringify({ params: { update: { sessionUpdate: 'turn_completed', usage } } })}\n`
  // Gives no total, so each such turn counts 10 + 1 = 11.
  const used = turn({ inputTokens: 10, outputTokens: 1, costUsdTicks: 5 })
  // Two turns count here; the broken line and the turn without figures do not.
  write('.grok/sessions/shop/one/updates.jsonl', `${used}not a line\n${turn({})}${used}`)
  // Each é takes two bytes, so the long line has 600,000, more than the 524,288 read from the end.
  // The first turn is out of reach, the reading starts inside the long line, and only the last
  // turn counts.
  write('.grok/sessions/shop/two/updates.jsonl', `${used}${'é'.repeat(300_000)}\n${used}`)
  // Eight days old, so it is passed over. Three turns in two logs remain: 30 in, 3 out, 33 in
  // total.
  write('.grok/sessions/shop/old/updates.jsonl', used, 8)
  const [quota] = (await sourceOf('grok').fetch()).quotas
  expect(quota!.extras).toMatchObject({
    inputTokens: 30,
    outputTokens: 3,
    totalTokens: 33,
    costUsdTicks: 15,
    turns: 3,
    sessions: 2,
  })
})

it('the sessions of all profiles of Hermes in a week are added up', async () => {
  const columns =
    'started_at, input_tokens, output_tokens, cache_read_tokens, reasoning_tokens, estimated_cost_usd, billing_mode'
  for (const folder of ['.hermes', '.hermes/profiles/research']) {
    // Makes the folder and an empty file, which SQLite opens as an empty database.
    write(`${folder}/state.db`, '')
    using db = new DatabaseSync(join(home, folder, 'state.db'))
    db.exec(`CREATE TABLE sessions (${columns})`)
    const insert = db.prepare('INSERT INTO sessions VALUES (?, 10, 5, 2, 1, 0.5, ?)')
    // The session of eight days ago is outside the window. Two remain in each of two databases: 4
    // sessions of 10 + 5 + 2 + 1 = 18 tokens make 72, and 4 * 0.5 makes a cost of 2.
    for (const daysAgo of [0, 6, 8]) insert.run((Date.now() - daysAgo * DAY_MS) / 1000, 'plan')
  }
  // Is found as a file but fails when queried, so it must be missing from the count of databases
  // without spoiling the rest.
  write('.hermes/profiles/broken/state.db', 'no database')
  // Takes the path and the query from the arguments, skipping `-json`, and answers with rows as
  // JSON like the command does.
  const hermes = makeHermesUsage(home, async (_tool, [, path, query]) => {
    try {
      using db = new DatabaseSync(path!)
      return { ok: true, stdout: JSON.stringify(db.prepare(query!).all()) }
    } catch (error) {
      return { ok: false, stdout: '', error: String(error) }
    }
  })
  const [quota] = (await hermes.fetch()).quotas
  expect(quota!.extras).toMatchObject({
    inputTokens: 40,
    totalTokens: 72,
    costUsd: 2,
    sessions: 4,
    databases: 2,
    billingMode: 'plan',
  })
})

it('of two readings of one provider that with its plan counts, and the tool’s own before another’s', () => {
  const plan: readonly UsageWindow[] = [{ label: 'primary', usedPercent: 1 }]
  const read = (source: string, quotas: { [provider: string]: readonly UsageWindow[] }): UsageSnapshot => ({
    source,
    fetchedAt: 'now',
    ok: true,
    quotas: Object.entries(quotas).map(([provider, windows]) => ({
      provider,
      source,
      status: 'ok',
      windows,
      updatedAt: 'now',
    })),
  })
  const ranked = preferNativeUsageSnapshots([
    read('codexbar', { Claude: plan, grok: plan, codex: plan }),
    read('claude', { claude: plan }),
    read('grok', { grok: [] }),
    read('hermes', { hermes: [] }),
  ])
  // Codexbar loses `Claude`, matched regardless of case, to the tool's own plan. It keeps `grok`,
  // whose own reading has no windows and is dropped. Hermes stays without a plan, as codexbar has
  // none for it.
  expect(ranked.map(({ quotas }) => quotas.map(({ provider }) => provider))).toEqual([
    ['grok', 'codex'],
    ['claude'],
    [],
    ['hermes'],
  ])
})
