import { Worker } from 'node:worker_threads'

/** For what takes long or waits for the disk. Answers what the script has sent, once its thread has ended. */
export function runInThread(script: URL, workerData: unknown): Promise<unknown> {
  return new Promise((resolve, reject) => {
    let answer: unknown
    const worker = new Worker(script, { workerData })
    worker.once('message', (message) => (answer = message))
    worker.once('error', reject)
    worker.once('exit', () => resolve(answer))
  })
}
