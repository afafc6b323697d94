import { runInThread } from './run-in-thread.ts'

/** Whether each row that another one names is there. After years of work it takes seconds: a thread of its own does it. */
export async function checkReferences(databasePath: string): Promise<void> {
  await runInThread(new URL('./reference-check-worker.ts', import.meta.url), databasePath)
}
