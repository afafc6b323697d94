import { workerData } from 'node:worker_threads'
import { openConnection, STATE_BUSY_TIMEOUT_MS } from './connection.ts'
import { assertForeignKeys } from './migration.ts'
import { inPlainWords } from './open-database.ts'

const path = workerData as string
try {
  const database = openConnection(path, { readOnly: true, timeout: STATE_BUSY_TIMEOUT_MS })
  assertForeignKeys(database)
  database.close()
} catch (error) {
  throw inPlainWords(error, path)
}
