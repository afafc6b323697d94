import type { StateWriter } from './state-engine.ts'

/**
 * Some rows may never change, which triggers see to. For the rare change that has to be, the triggers are away until the
 * end of it; afterwards the schema is, character by character, what it was. A failed transaction brings them back, too.
 */
export function withoutTriggers(db: StateWriter, names: readonly string[], change: () => void): void {
  const triggers = names.map((name) => db.get<{ readonly sql: string }>(SELECT_TRIGGER, [name])!.sql)
  for (const name of names) db.run(`DROP TRIGGER ${name}`)
  change()
  for (const sql of triggers) db.run(sql)
}

const SELECT_TRIGGER = "SELECT sql FROM sqlite_schema WHERE type = 'trigger' AND name = ?"
