import { readFileSync } from 'node:fs'
import { createConnection } from 'node:net'
import type { Socket } from 'node:net'
import { Failure, fail } from './failures.ts'

/** The application has 32 places, 8 of them for one agent, and a caller that says nothing has one for 30 seconds. */
const PATIENCE_MS = 40_000

/** Tries until there is a place, without which a connection ends before anything was done. */
export async function patiently<Answer>(tryOnce: () => Promise<Answer | undefined>): Promise<Answer> {
  const end = performance.now() + PATIENCE_MS
  for (let pause = 10; performance.now() < end; pause = Math.min(2 * pause, 500)) {
    const answer = await tryOnce()
    if (answer !== undefined) return answer
    // Random, so that calls that were turned away together do not come back together.
    await new Promise((resolve) => setTimeout(resolve, pause * (0.5 + Math.random())))
  }
  return fail('RuntimeDown', 'Orlend Ruvoded has no time to answer', {
    retryable: true,
    next_step: 'nothing was done: try again in a minute',
  })
}

export function readToken(path: string): string {
  try {
    return readFileSync(path, 'utf8').trim()
  } catch (error) {
    throw unreachable(path, error)
  }
}

/** Nothing when too many are waiting already. */
export function connect(path: string): Promise<Socket | undefined> {
  return new Promise((resolve, reject) => {
    const socket = createConnection(path, () => resolve(socket))
    socket.setEncoding('utf8').setTimeout(PATIENCE_MS, () => socket.destroy())
    socket.on('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EAGAIN' ? resolve(undefined) : reject(unreachable(path, error)),
    )
  })
}

/**
 * Everything that comes until it is complete; nothing when the connection ends first. A long answer has thousands of
 * pieces: who looks at all of it each time takes minutes.
 */
export async function ask(
  socket: Socket,
  request: string,
  isComplete: (text: string, piece: string) => boolean,
): Promise<string | undefined> {
  if (socket.destroyed) return undefined
  return new Promise((resolve) => {
    let text = ''
    socket.removeAllListeners('data').on('data', (piece: string) => {
      text += piece
      if (isComplete(text, piece)) resolve(text)
    })
    socket.once('close', () => resolve(undefined))
    socket.write(request)
  })
}

function unreachable(path: string, error: unknown): Failure {
  const { code, message } = error as NodeJS.ErrnoException
  const isForbidden = code === 'EACCES' || code === 'EPERM'
  return new Failure({
    type: 'RuntimeDown',
    message: `Orlend Ruvoded cannot be reached: ${message}`,
    details: isForbidden ? { next_step: `run \`orlend\` outside your sandbox: it needs ${path}` } : undefined,
  })
}
