/*
 * Sums the sessions of the last seven days over the `state.db` files of Hermes, its own and those
 * of its profiles. `databasesIn` finds the files, the `sqlite3` command answers `QUERY` with one
 * row for each, and the rows are added up into a single quota without windows. A database that
 * cannot be queried is passed over as long as another one answers. The command runs through `run`,
 * which a caller may replace.
 */
import { existsSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { parseJson, runCli } from '../../../process/index.ts'
import { type Json, number, present, records, text } from '../json.ts'
import { makeNativeSource, NothingToRead, WINDOW_MS } from './native-source.ts'

const DATABASE = 'state.db'
const QUERY_TIMEOUT_MS = 8000
const SUMMED = [
  'input_tokens',
  'output_tokens',
  'cache_read_tokens',
  'reasoning_tokens',
  'estimated_cost_usd',
] as const
/**
 * An aggregate without GROUP BY gives one row even if no session matches, and COALESCE makes its
 * empty sums 0. So a missing row means a failed query, not an idle week. `started_at` is compared
 * in seconds: 604800 of them.
 */
const QUERY = `SELECT COUNT(*) AS sessions, MAX(billing_mode) AS billing_mode,
  ${SUMMED.map((name) => `COALESCE(SUM(${name}), 0) AS ${name}`).join(', ')}
  FROM sessions WHERE started_at >= strftime('%s', 'now') - ${WINDOW_MS / 1000}`

/** Hermes counts the tokens of each session, and has one database for each profile. */
export function makeHermesUsage(home: string, run: typeof runCli = runCli) {
  const place = join(home, '.hermes')
  return makeNativeSource('hermes', place, async (fetchedAt) => {
    if (!existsSync(place)) throw new NothingToRead('source-missing', '~/.hermes not found')
    const databases = await databasesIn(place)
    if (databases.length === 0) throw new NothingToRead('source-missing', 'no hermes state.db found')
    const rows: Json[] = []
    for (const path of databases) {
      const { ok, stdout } = await run('sqlite3', ['-json', path, QUERY], QUERY_TIMEOUT_MS)
      const [row] = ok ? records(parseJson(stdout)) : []
      if (row) rows.push(row)
    }
    if (rows.length === 0) {
      throw new NothingToRead('cli-error', 'sqlite3 query failed (is sqlite3 on PATH?)')
    }
    // Adds the named columns over all rows; one that is absent or not a number counts as 0.
    const sum = (...names: readonly string[]) =>
      rows.reduce((total, row) => total + names.reduce((own, name) => own + (number(row[name]) ?? 0), 0), 0)
    const sessions = sum('sessions', 'cnt')
    const totalTokens = sum('input_tokens', 'output_tokens', 'cache_read_tokens', 'reasoning_tokens')
    // Some database has answered, but with nothing recent, which is a different reason from a
    // failed query.
    if (sessions === 0 && totalTokens === 0) {
      throw new NothingToRead('source-missing', 'no hermes sessions in the last 7 days')
    }
    const extras = present({
      capability: 'tokens',
      partial: true,
      note: 'tokens from state.db · subscription has no separate limit surface',
      window: '7d',
      inputTokens: sum('input_tokens'),
      outputTokens: sum('output_tokens'),
      cacheReadTokens: sum('cache_read_tokens'),
      reasoningTokens: sum('reasoning_tokens'),
      totalTokens,
      costUsd: sum('estimated_cost_usd'),
      sessions,
      databases: rows.length,
      billingMode: rows.map((row) => text(row.billing_mode)).find(Boolean),
    })
    return [{ provider: 'hermes', source: DATABASE, status: 'ok', windows: [], extras, updatedAt: fetchedAt }]
  })
}

async function databasesIn(place: string): Promise<readonly string[]> {
  const profiles = join(place, 'profiles')
  // Without a folder of profiles only the database of the main folder is looked for.
  const names = await readdir(profiles).catch(() => [])
  const own = join(place, DATABASE)
  const others = names.toSorted().map((name) => join(profiles, name, DATABASE))
  const areThere = await Promise.all(
    others.map((path) =>
      stat(path).then(
        (file) => file.isFile(),
        () => false,
      ),
    ),
  )
  // The main database comes first and the profiles follow by name. The order matters: the first
  // row with a billing mode decides the one shown.
  return [...(existsSync(own) ? [own] : []), ...others.filter((_, at) => areThere[at])]
}
