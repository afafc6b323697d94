/*
 * Adds up the tokens and cost of turns found in Grok's session logs that changed within the last
 * seven days, and gives one quota without windows. `newestLogs` walks the folders and picks the
 * files, `tailOf` reads the end of each, and `turnIn` keeps the lines that record a completed
 * turn. Both the number of logs and the bytes read from each are bounded, and the extras are
 * marked `partial`.
 */
import { existsSync } from 'node:fs'
import { open, readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { parseJson } from '../../../process/index.ts'
import { type Json, number, record } from '../json.ts'
import { makeNativeSource, NothingToRead, WINDOW_MS } from './native-source.ts'

const LOG = 'updates.jsonl'
const DEEPEST = 6
/** Enough to choose the newest from. */
const ENOUGH_LOGS = 160
const MOST_LOGS = 80
const TAIL_BYTES = 512 * 1024
const COUNTED = ['inputTokens', 'outputTokens', 'totalTokens', 'costUsdTicks'] as const

type Usage = { readonly [name in (typeof COUNTED)[number]]: number }

/** Grok writes down the tokens of each turn, but not how much of the plan they are. */
export function makeGrokUsage(home: string) {
  const place = join(home, '.grok')
  return makeNativeSource('grok', place, async (fetchedAt) => {
    const sessions = join(place, 'sessions')
    if (!existsSync(sessions)) throw new NothingToRead('source-missing', '~/.grok/sessions not found')
    const logs: (readonly Usage[])[] = []
    for (const path of await newestLogs(sessions)) {
      // Logs are read one after another, so one at most is open at a time, and 80 * 512 KiB = 40
      // MiB is the most that is read in all.
      const turns = (await tailOf(path)).split('\n').flatMap(turnIn)
      // A log without a counted turn does not count among `sessions` either.
      if (turns.length > 0) logs.push(turns)
    }
    const turns = logs.flat()
    if (turns.length === 0) {
      throw new NothingToRead('source-missing', 'no recent Grok turn usage in updates.jsonl')
    }
    const sums = COUNTED.map((name) => [name, turns.reduce((sum, turn) => sum + turn[name], 0)])
    const extras = {
      capability: 'tokens',
      partial: true,
      note: 'tokens/cost from local sessions · plan weekly % needs /usage scrape (not live)',
      window: '7d',
      ...Object.fromEntries(sums),
      turns: turns.length,
      sessions: logs.length,
    }
    return [{ provider: 'grok', source: LOG, status: 'ok', windows: [], extras, updatedAt: fetchedAt }]
  })
}

async function newestLogs(sessions: string): Promise<readonly string[]> {
  const since = Date.now() - WINDOW_MS
  const found: { readonly path: string; readonly at: number }[] = []
  let folders = [sessions]
  // Goes down one level a round: depth 0 is the sessions folder itself, so logs up to six folders
  // below it are found.
  for (let depth = 0; depth <= DEEPEST && folders.length > 0; depth++) {
    const deeper: string[] = []
    for (const folder of folders) {
      // A folder holds at most one file of this name, so checking once per folder keeps `found`
      // within its limit.
      if (found.length >= ENOUGH_LOGS) break
      // The tool may remove a session at any moment.
      for (const entry of await readdir(folder, { withFileTypes: true }).catch(() => [])) {
        if (!entry.isDirectory() && !(entry.isFile() && entry.name === LOG)) continue
        const path = join(folder, entry.name)
        // An entry that can no longer be looked at gets the time 0 and falls out as too old.
        const at = await stat(path).then(
          ({ mtimeMs }) => mtimeMs,
          () => 0,
        )
        if (at < since) continue
        if (entry.isFile()) found.push({ path, at })
        else deeper.push(path)
      }
    }
    folders = deeper
  }
  return found
    .toSorted((a, b) => b.at - a.at)
    .slice(0, MOST_LOGS)
    .map(({ path }) => path)
}

/** The whole lines at the end of a file. */
async function tailOf(path: string): Promise<string> {
  await using file = await open(path)
  const { size } = await file.stat()
  const start = Math.max(size - TAIL_BYTES, 0)
  // The file may have shrunk since its size was taken, so only `bytesRead` bytes are decoded
  // below, not the zeros after them.
  const { buffer, bytesRead } = await file.read(Buffer.alloc(size - start), 0, size - start, start)
  const text = buffer.toString('utf8', 0, bytesRead)
  // A read from the middle may begin inside a line, even inside a character, so all up to the
  // first newline is cut off.
  return start === 0 ? text : text.slice(text.indexOf('\n') + 1)
}

function turnIn(line: string): readonly Usage[] {
  // Most lines are about something else, and long.
  if (!line.includes('turn_completed')) return []
  // The text may occur anywhere in a line, so the parsed record has to confirm it.
  const update = record(record(record(parseJson(line))?.params)?.update)
  const usage = update?.sessionUpdate === 'turn_completed' ? record(update.usage) : undefined
  if (!usage) return []
  const turn = usageOf(usage)
  // A turn whose four figures are all zero or absent is left out and does not raise the count of
  // turns.
  return COUNTED.some((name) => turn[name] !== 0) ? [turn] : []
}

function usageOf(usage: Json): Usage {
  const inputTokens = number(usage.inputTokens) ?? 0
  const outputTokens = number(usage.outputTokens) ?? 0
  // A total that the log gives wins; otherwise 10 in and 1 out make 11.
  const totalTokens = number(usage.totalTokens) ?? inputTokens + outputTokens
  return { inputTokens, outputTokens, totalTokens, costUsdTicks: number(usage.costUsdTicks) ?? 0 }
}
