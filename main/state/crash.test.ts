/*
 * Kills a writing process again and again and checks after each kill that the database still has
 * what was told. The build bundles the writer and its worker threads, killedWriter starts one and
 * ends it at a random moment, and storedGenerations reopens the database and answers the last
 * generation for comparison. Lanes run side by side, each with its own home, while the rounds of a
 * lane follow one another on one database.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import type { Readable } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import { Effect } from 'effect'
import { build } from 'vite'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { isSound, openConnection } from './connection.ts'
import { makeFirstVersion, tamper } from './home.fixture.ts'
import { openStateEngine } from './state-engine.ts'

const LANES = 4
const KILLS_PER_LANE = 15
const homes = Array.from({ length: LANES }, () => mkdtempSync(join(tmpdir(), 'orlend-crash-')))
const bundle = mkdtempSync(join(tmpdir(), 'orlend-crash-writer-'))
afterAll(() => [...homes, bundle].forEach((directory) => rmSync(directory, { recursive: true })))

// One file starts in a quarter of the time that its modules take. Its threads keep their names.
beforeAll(() =>
  build({
    configFile: false,
    logLevel: 'warn',
    build: {
      ssr: true,
      outDir: bundle,
      emptyOutDir: true,
      rolldownOptions: {
        input: ['crash-writer.fixture', 'backup-worker', 'checkpoint-worker'].map((name) =>
          join(import.meta.dirname, `${name}.ts`),
        ),
        output: { entryFileNames: '[name].ts', chunkFileNames: '[name].mjs' },
      },
    },
    ssr: { noExternal: true },
  }),
)

test('keeps every acknowledged write through kill -9', async () => {
  const lanes = await Promise.all(
    homes.map(async (home) => {
      const path = join(home, 'state', 'orlend.db')
      let acknowledged = 0
      let killedWhileOpening = 0
      for (let kill = 0; kill < KILLS_PER_LANE; kill++) {
        // Each eighth kill falls into the opening, which creates the schema at first and takes a backup later.
        const whileOpening = kill % 8 === 0
        // Of the fifteen rounds only kill 8 comes here. At kill 0 there is no database yet that
        // could be made older.
        if (whileOpening && kill > 0) makeOlder(path)
        const last = await killedWriter(path, whileOpening)
        if (last === undefined) killedWhileOpening++
        acknowledged = last ?? acknowledged
        // A generation may be committed and the writer killed before it tells the number: then 12
        // is stored and 11 acknowledged. Less than what was told is a lost write.
        expect(await storedGenerations(path)).toBeGreaterThanOrEqual(acknowledged)
      }
      const leftovers = readdirSync(join(home, 'state', 'backups')).filter((name) => !name.endsWith('.db'))
      expect(leftovers).toEqual([])
      return { acknowledged, killedWhileOpening }
    }),
  )
  expect(lanes.every(({ acknowledged }) => acknowledged > 0)).toBe(true)
  expect(lanes.some(({ killedWhileOpening }) => killedWhileOpening > 0)).toBe(true)
})

/** Answers the last number that the writer told, or nothing when it died before it told one. */
async function killedWriter(path: string, whileOpening: boolean): Promise<number | undefined> {
  const writer = spawn(process.execPath, [join(bundle, 'crash-writer.fixture.ts'), path], {
    stdio: ['ignore', 'inherit', 'inherit', 'pipe'],
  })
  // Listened for before the output is read: the event may come before the loop ends, and would
  // then be missed.
  const exit = once(writer, 'exit')
  const killAfter = whileOpening ? 0 : 1 + Math.floor(Math.random() * 40)
  let last: number | undefined
  let lines = 0
  for await (const line of createInterface({ input: writer.stdio[3] as Readable })) {
    if (line !== 'opening') last = Number(line)
    // Lines that are still in the pipe after the kill are read to the end, so that last is the
    // final number told.
    if (lines++ !== killAfter) continue
    await sleep(Math.random() * (whileOpening ? 40 : 3))
    writer.kill('SIGKILL')
  }
  // The second argument of the event is the signal. A writer that failed by itself would have
  // none.
  expect((await exit)[1]).toBe('SIGKILL')
  return last
}

/** Opens the state as the next start does and checks it from the first generation to the last. */
async function storedGenerations(path: string): Promise<number> {
  const { engine, close } = await Effect.runPromise(openStateEngine(path))
  const found = Effect.runSync(
    engine.read('check', (db) =>
      db.get<{ generations: number; whole: number; last: number; head: number }>(
        `SELECT count(*) AS generations,
           count(document.body) AS whole,
           coalesce(max(CAST(generation.generation AS INTEGER)), 0) AS last,
           coalesce((SELECT CAST(generation AS INTEGER) FROM canvas_head), 0) AS head
         FROM canvas_generations AS generation
         LEFT JOIN canvas_generation_documents AS document ON document.generation = generation.generation`,
      ),
    ),
  )!
  close()
  // With numbers from 1 and no gap, the count equals the highest number. count(document.body)
  // leaves out NULL, so it falls short when a generation has lost its document.
  expect(found).toEqual({
    generations: found.last,
    whole: found.last,
    last: found.last,
    head: found.last,
  })
  const database = openConnection(path, { readOnly: true })
  expect(isSound(database)).toBe(true)
  database.close()
  return found.last
}

/** Puts the same generations into a database of the first version, which is brought up to date when it opens. */
function makeOlder(path: string): void {
  // Only the main file moves. A log beside it would stay behind, so every connection has to be
  // closed before.
  const newer = `${path}.newer`
  renameSync(path, newer)
  tamper(path, (database) => {
    makeFirstVersion(database)
    database.prepare('ATTACH ? AS newer').run(newer)
    for (const table of ['canvas_generations', 'canvas_generation_documents', 'canvas_head']) {
      database.exec(`INSERT INTO ${table} SELECT * FROM newer.${table}`)
    }
  })
  rmSync(newer)
}
