import type { BackupJobs } from './backup-worker.ts'
import { runInThread } from './run-in-thread.ts'

let last: Promise<unknown> = Promise.resolve()

/** Half an export looks like a backup: the application ends after it. */
export const backupJobsEnded = (): Promise<unknown> => last

/** One after the other: a backup in the making would spoil the list of those that are finished. */
export function runBackupJob<Name extends keyof BackupJobs>(
  name: Name,
  ...args: Parameters<BackupJobs[Name]>
): Promise<ReturnType<BackupJobs[Name]>> {
  const script = new URL('./backup-worker.ts', import.meta.url)
  const job = last.then(() => runInThread(script, [name, ...args]))
  last = job.catch(() => undefined)
  return job as Promise<ReturnType<BackupJobs[Name]>>
}
