import { dirname } from 'node:path'
import type { BackupJob, BackupJobs } from './backup-worker.ts'
import { reconcilePendingStateBackups } from './backup.ts'
import { runInThread } from './run-in-thread.ts'

let last: Promise<unknown> = Promise.resolve()
let lastExport = last
/** Those that have not begun yet. Each serves all who ask for the same until then. */
const waiting = new Map<string, Promise<unknown>>()

/** Half an export looks like a backup: the application ends after it. A backup that is not finished is made anew. */
export const exportsEnded = (): Promise<unknown> => lastExport

/** One after the other: a backup in the making would spoil the list of those that are finished. */
export function runBackupJob<Name extends keyof BackupJobs>(
  name: Name,
  ...args: Parameters<BackupJobs[Name]>
): Promise<ReturnType<BackupJobs[Name]>> {
  const key = JSON.stringify([name, ...args])
  return (waiting.get(key) ?? queue(name, key)) as Promise<ReturnType<BackupJobs[Name]>>
}

function queue(name: keyof BackupJobs, key: string): Promise<unknown> {
  const job = last.then(() => begin(key))
  waiting.set(key, job)
  last = job.catch(() => undefined)
  if (name === 'exportBackup') lastExport = last
  return job
}

function begin(key: string): Promise<unknown> {
  waiting.delete(key)
  const [name, path] = JSON.parse(key) as BackupJob
  const job = runInThread(new URL('./backup-worker.ts', import.meta.url), JSON.parse(key))
  if (name !== 'createBackup') return job
  // A logout does not wait for a long copy, and half of one would only take room.
  const removeHalf = () => reconcilePendingStateBackups(dirname(path))
  process.once('exit', removeHalf)
  return job.finally(() => process.off('exit', removeHalf))
}
