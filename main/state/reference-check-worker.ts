/*
 * Looks through one database, opened read-only, for rows that name a missing one, and fails its
 * thread if there are any or the reading fails.
 */
import { workerData } from 'node:worker_threads'
import { foreignKeyViolations, openConnection, STATE_BUSY_TIMEOUT_MS } from './connection.ts'
import { damageOf, inOperatorsWords } from './trouble.ts'

const path = workerData as string
try {
  const database = openConnection(path, { readOnly: true, timeout: STATE_BUSY_TIMEOUT_MS })
  const violations = foreignKeyViolations(database)
  database.close()
  if (violations > 0) throw damageOf(path)
} catch (error) {
  throw inOperatorsWords(error, path)
}
