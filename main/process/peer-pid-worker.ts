/*
 * Runs a helper for each request and posts back the process id it prints. spawnSync blocks its
 * thread until the helper ends, so this happens in a worker, one request after the other. The id
 * in the answer matches it to its request.
 */
import { spawnSync } from 'node:child_process'
import { parentPort } from 'node:worker_threads'

export interface PeerPidRequest {
  readonly id: number
  readonly interpreter: string
  readonly helper: string
  readonly descriptor: number
}

export interface PeerPidAnswer {
  readonly id: number
  readonly pid: number | undefined
}

const HELPER_TIMEOUT_MS = 2000

parentPort!.on('message', ({ id, interpreter, helper, descriptor }: PeerPidRequest) => {
  // The fourth entry becomes descriptor 3 of the helper, hence its argument.
  const { status, stdout } = spawnSync(interpreter, [helper, '3'], {
    // As descriptor 0 the connection would begin to block, for the main process too.
    stdio: ['ignore', 'pipe', 'ignore', descriptor],
    timeout: HELPER_TIMEOUT_MS,
    encoding: 'utf8',
  })
  // A timeout leaves the status null, so it gives undefined just as a failed helper does.
  const isPid = status === 0 && /^\s*[1-9]\d*\s*$/.test(stdout)
  parentPort!.postMessage({ id, pid: isPid ? Number(stdout) : undefined } satisfies PeerPidAnswer)
})
