/*
 * Runs one backup job in a worker thread and posts its result to the parent. The name and
 * arguments arrive as workerData, and the job starts as soon as the module is loaded.
 */
import { dirname } from 'node:path'
import { parentPort, workerData } from 'node:worker_threads'
import { exportBackup, listBackups } from './backup-inventory.ts'
import { createVerifiedStateBackup } from './backup.ts'
import type { StateBackup } from './backup.ts'
import { isSound, openConnection, STATE_BUSY_TIMEOUT_MS } from './connection.ts'
import { newestSoundBackup, recentCopy, removeOldBackups } from './retained-backups.ts'
import { inOperatorsWords } from './trouble.ts'

const jobs = {
  createBackup,
  removeOldBackups,
  newestSoundBackup,
  recentCopy,
  isWhole,
  listBackups,
  exportBackup,
}

export type BackupJobs = typeof jobs
/**
 * A union of tuples, one for each job, such as ['isWhole', string]: the name decides which
 * arguments may follow.
 */
export type BackupJob = {
  [Name in keyof BackupJobs]: [Name, ...Parameters<BackupJobs[Name]>]
}[keyof BackupJobs]

function createBackup(databasePath: string): StateBackup {
  const database = openConnection(databasePath, { readOnly: true, timeout: STATE_BUSY_TIMEOUT_MS })
  try {
    return createVerifiedStateBackup(database, dirname(databasePath))
  } catch (error) {
    throw inOperatorsWords(error, databasePath)
  } finally {
    database.close()
  }
}

function isWhole(databasePath: string): boolean {
  using database = openConnection(databasePath, { readOnly: true, timeout: STATE_BUSY_TIMEOUT_MS })
  return isSound(database)
}

const [name, ...args] = workerData as BackupJob
// The result crosses threads as a structured clone, so a job has to return plain data. An error it
// throws ends the thread.
parentPort!.postMessage((jobs[name] as (...args: string[]) => unknown)(...args))
