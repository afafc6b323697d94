import type { StateReader } from './state-engine.ts'

/**
 * Reads again only when somebody has written to the database since, this connection or another one. For what is asked all
 * the time, outside of transactions: one that is rolled back was never written.
 */
export function untilWrite<A>(read: (db: StateReader) => A): (db: StateReader) => A {
  let known: { readonly ours: unknown; readonly others: unknown; readonly value: A } | undefined
  return (db) => {
    const ours = db.get<{ count: number }>('SELECT total_changes() AS count')!.count
    const others = db.get<{ data_version: number }>('PRAGMA data_version')!.data_version
    if (known?.ours !== ours || known.others !== others) known = { ours, others, value: read(db) }
    return known.value
  }
}
