import { readFileSync } from 'node:fs'
import { createConnection } from 'node:net'
import type { Socket } from 'node:net'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import type { WorkRequestEnvelope, WorkResponse } from '../../shared/work/control-protocol.ts'
import type { Command, Given } from './commands.ts'
import { Failure, fail } from './failures.ts'

/** The application serves 32 callers at a time, and one that says nothing can keep its place for 30 seconds. */
const PATIENCE_MS = 40_000

/** Has the application do it, and answers what it says. */
export async function callApplication(command: Command, args: Given): Promise<object> {
  const end = performance.now() + PATIENCE_MS
  for (let pause = 10; performance.now() < end; pause = Math.min(2 * pause, 500)) {
    const answer = await callOnce(command, args)
    if (answer?.ok) return answer.data as object
    if (answer) throw new Failure(answer.error)
    // Those who found no place together should not come back together.
    await new Promise((resolve) => setTimeout(resolve, pause * (0.5 + Math.random())))
  }
  return fail('RuntimeDown', 'Orlend Ruvoded has no time to answer', {
    retryable: true,
    next_step: 'nothing was done: try again in a minute',
  })
}

/** Nothing when there was no place, which shows only in a connection that ends without an answer. */
async function callOnce({ op, changes }: Command, args: Given): Promise<WorkResponse | undefined> {
  const path = socketPath()
  const token = readToken(join(dirname(path), 'token'))
  const socket = await connect(path)
  if (socket === undefined) return undefined
  try {
    // Whoever got an answer has a place. A change that gets none after that may have been made, and is not tried again.
    if (changes && !(await ask(socket, { token, op: 'ping' }))) return undefined
    const answer = await ask(socket, { token, op, args })
    if (answer || !changes) return answer
    return fail('RuntimeDown', 'Orlend Ruvoded ended before it answered', {
      next_step: 'it may have been done or not: look with `orlend tasks list` or `orlend msg list` first',
    })
  } finally {
    socket.destroy()
  }
}

function socketPath(): string {
  const { ORLEND_WORK_SOCKET, ORLEND_SOCKET } = process.env
  return ORLEND_WORK_SOCKET || ORLEND_SOCKET || join(homedir(), '.orlend', 'work', 'control.sock')
}

function readToken(path: string): string {
  try {
    return readFileSync(path, 'utf8').trim()
  } catch (error) {
    throw unreachable(path, error)
  }
}

/** Nothing when too many are waiting already. */
function connect(path: string): Promise<Socket | undefined> {
  return new Promise((resolve, reject) => {
    const socket = createConnection(path, () => resolve(socket))
    socket.setEncoding('utf8').setTimeout(PATIENCE_MS, () => socket.destroy())
    socket.on('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EAGAIN' ? resolve(undefined) : reject(unreachable(path, error)),
    )
  })
}

/** Nothing when the connection ends first. */
async function ask(socket: Socket, request: WorkRequestEnvelope): Promise<WorkResponse | undefined> {
  if (socket.destroyed) return undefined
  const answer = await new Promise<string | undefined>((resolve) => {
    let text = ''
    socket.removeAllListeners('data').on('data', (piece: string) => {
      text += piece
      // Only one answer is ever under way, so a line feed at the end ends it.
      if (piece.endsWith('\n')) resolve(text)
    })
    socket.once('close', () => resolve(undefined))
    socket.write(`${JSON.stringify(request)}\n`)
  })
  return answer === undefined ? undefined : (JSON.parse(answer) as WorkResponse)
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
