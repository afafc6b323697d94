import { writeSync } from 'node:fs'
import { Effect } from 'effect'
import { openStateEngine } from './state-engine.ts'

// Writes generation after generation and tells each number once it is committed, until it is killed. It waits when
// nobody reads: that would fail on the usual output as soon as a thread has started.
const say = (line: string) => writeSync(3, `${line}\n`)

say('opening')
const { engine } = await Effect.runPromise(openStateEngine(process.argv[2]))
const hash = '0'.repeat(64)
const last = engine.read('last', (db) =>
  db.get<{ last: number }>('SELECT max(CAST(generation AS INTEGER)) AS last FROM canvas_generations'),
)

for (let number = (Effect.runSync(last)?.last ?? 0) + 1; ; number++) {
  const generation = String(number)
  Effect.runSync(
    engine.transaction('write', (db) => {
      db.run(`INSERT INTO canvas_generations VALUES (?, 'now', 'write', ?, 1)`, [generation, hash])
      db.run(`INSERT INTO canvas_generation_documents VALUES (?, 'factory', ?, ?, 'now')`, [
        generation,
        generation.repeat(100),
        hash,
      ])
      db.run(
        `INSERT INTO canvas_head VALUES (1, ?) ON CONFLICT (singleton) DO UPDATE SET generation = excluded.generation`,
        [generation],
      )
    }),
  )
  say(generation)
}
