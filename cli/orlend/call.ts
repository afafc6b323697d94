import type { Socket } from 'node:net'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import type { WorkRequestEnvelope, WorkResponse } from '../../shared/work/control-protocol.ts'
import type { Given, WorkCommand } from './command.ts'
import { ask, connect, patiently, readToken } from './connection.ts'
import { Failure, fail } from './failures.ts'

/** Has the application do it, and answers what it says. */
export async function callApplication(command: WorkCommand, args: Given): Promise<object> {
  const answer = await patiently(() => callOnce(command, args))
  if (answer.ok) return answer.data as object
  throw new Failure(answer.error)
}

/** Nothing when there was no place, which shows only in a connection that ends without an answer. */
async function callOnce({ op, changes }: WorkCommand, args: Given): Promise<WorkResponse | undefined> {
  const path = socketPath()
  const token = readToken(join(dirname(path), 'token'))
  const socket = await connect(path)
  if (socket === undefined) return undefined
  try {
    // After its first answer a connection has its place: a later change without one may have been made.
    if (changes && !(await askForWork(socket, { token, op: 'ping' }))) return undefined
    const answer = await askForWork(socket, { token, op, args })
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

async function askForWork(socket: Socket, request: WorkRequestEnvelope): Promise<WorkResponse | undefined> {
  // Only one answer is ever under way, so a line feed at the end ends it.
  const answer = await ask(socket, `${JSON.stringify(request)}\n`, (_text, piece) => piece.endsWith('\n'))
  return answer === undefined ? undefined : (JSON.parse(answer) as WorkResponse)
}
