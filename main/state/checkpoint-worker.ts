import { parentPort, workerData } from 'node:worker_threads'
import { openConnection } from './connection.ts'

/** Others write meanwhile, and the log begins anew only when all of it is in the file. */
const ROUNDS = 3

parentPort!.on('message', () => {
  try {
    const database = openConnection(workerData as string)
    for (let round = 0; round < ROUNDS; round++) database.exec('PRAGMA wal_checkpoint')
    database.close()
  } finally {
    parentPort!.postMessage('done')
  }
})
