/*
 * Starts `codex app-server` as a service child, writes two JSON lines to its stdin and answers the
 * result of the first stdout line whose id is 0. A single promise, `reply`, gathers every outcome:
 * the answer, a timeout, a stream error, too much output, an early end or the shutdown of the
 * application. The first to settle it wins and later ones change nothing. Either way the child is
 * torn down before the caller hears of it.
 */
import { StringDecoder } from 'node:string_decoder'
import { appProcessPlane } from '../app-process-plane.ts'
import { parseJson } from '../cli.ts'
import { collectText } from '../collect-text.ts'
import type { AppProcessExit } from '../leases.ts'
import { SERVICE_CHILD_PLANE_QUIESCING_ERROR, spawnServiceChild } from '../service-child.ts'
import { resolvedSpawnEnv } from '../spawn-environment.ts'

const PROBE_TIMEOUT_MS = 6000
const APP_SERVER_JSONL_REMAINDER_LIMIT_BYTES = 256 * 1024
const APP_SERVER_STDERR_LIMIT_BYTES = 256 * 1024

const INITIALIZE = {
  id: 0,
  method: 'initialize',
  params: { clientInfo: { name: 'framlet', title: 'Framlet', version: '0.1.0' } },
}
const INITIALIZED = { method: 'initialized', params: {} }

/** Starts an app server, shakes hands with it and ends it. Answers its reply as JSON text. */
export async function runAppServerInitializeProbe(): Promise<string> {
  assertOpen()
  const env = await resolvedSpawnEnv()
  // The shutdown may have begun while the environment was being looked up.
  assertOpen()
  const child = spawnServiceChild({
    source: 'services.codex-app-server:service-probe',
    purpose: 'Codex App Server initialize probe',
    command: 'codex',
    args: ['app-server'],
    env,
  })
  const { io } = child
  const reply = Promise.withResolvers<string>()
  const fail = (message: string) => reply.reject(new Error(`codex app-server ${message}`))
  const failOn = (part: string) => (error: Error) =>
    fail(`${part} failed before initialize response: ${error.message}`)

  io.onError(failOn('child'))
  child.onQuiesce(() => reply.reject(new Error(SERVICE_CHILD_PLANE_QUIESCING_ERROR)))
  // A stream error without a listener would be thrown as an uncaught exception, for instance when
  // the child ends before it has read its input.
  for (const name of ['stdin', 'stdout', 'stderr'] as const) io[name].on('error', failOn(name))
  const stderr = collectText(io.stderr, APP_SERVER_STDERR_LIMIT_BYTES, () =>
    fail(`stderr exceeded ${APP_SERVER_STDERR_LIMIT_BYTES} bytes`),
  )
  const withStderr = (message: string, text: string) => (text ? `${message}: ${text}` : message)
  const timer = setTimeout(() => fail(withStderr('initialize timed out', stderr.text())), PROBE_TIMEOUT_MS)
  let exit: AppProcessExit | undefined
  // Only remembered here: the failure waits for the close, when stderr has been read to its end
  // and can go into the message.
  io.onExit((event) => {
    exit = event
  })
  io.onClose((close) => {
    const end = `${exit ? 'exited' : 'closed'} before initialize response (${statusOf(exit ?? close)})`
    fail(withStderr(end, stderr.text().trim()))
  })

  const decoder = new StringDecoder('utf8')
  let remainder = ''
  io.stdout.on('data', (piece: Buffer) => {
    const lines = (remainder + decoder.write(piece)).split(/\r?\n/)
    // The last part has no line end yet and waits for the next piece. After `{"id":0}\n{"me` one
    // line is examined and `{"me` is kept.
    remainder = lines.pop()!
    // Lines that are not JSON become undefined and are passed over.
    const answer = lines.map(parseJson).find(isInitializeReply)
    if (answer) reply.resolve(JSON.stringify(answer.result) ?? '{}')
    if (Buffer.byteLength(remainder) > APP_SERVER_JSONL_REMAINDER_LIMIT_BYTES) {
      fail(`unterminated JSONL exceeded ${APP_SERVER_JSONL_REMAINDER_LIMIT_BYTES} bytes`)
    }
  })
  io.stdin.write(`${JSON.stringify(INITIALIZE)}\n${JSON.stringify(INITIALIZED)}\n`)

  let closed = false
  let result: string
  try {
    result = await reply.promise
  } finally {
    clearTimeout(timer)
    io.stdin.destroy()
    io.stdout.destroy()
    stderr.stop()
    // Awaited on failure too, so no probe returns while its child is still being ended.
    closed = await child.terminateAndWaitForClose()
  }
  // Reached only after a reply; a failed handshake keeps its own error.
  if (!closed) throw new Error('codex app-server did not close after initialize response')
  return result
}

function assertOpen(): void {
  if (appProcessPlane.isQuiescing()) throw new Error(SERVICE_CHILD_PLANE_QUIESCING_ERROR)
}

function isInitializeReply(value: unknown): value is { id: 0; result?: unknown } {
  return typeof value === 'object' && value !== null && 'id' in value && value.id === 0
}

function statusOf({ code, signal }: AppProcessExit): string {
  if (signal) return `signal ${signal}`
  return code === null ? 'no exit status' : `code ${code}`
}
