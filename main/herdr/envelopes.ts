/*
 * Turns what a run of the herdr command line gave into results that the rest of the program can
 * tell apart. Two kinds of failure are kept separate: parseCliEnvelope and refusedEnvelope handle
 * an answer that herdr printed, mapCliFailure a run that brought no answer. The patterns work on
 * error texts, so they depend on the wording of ssh, of the system and of the process runner.
 */
import type { HerdrOpResult } from '../../shared/ipc/records/herdr.ts'
import { parseJson } from '../process/index.ts'
import { rowOf } from './rows.ts'
import type { HerdrCliResult } from './types.ts'

/**
 * The code is whatever herdr printed, or 'empty', 'parse' or 'error' from here. refusedEnvelope
 * narrows it to the codes that a Failure may have.
 */
type Envelope =
  | { readonly ok: true; readonly result: unknown }
  | { readonly ok: false; readonly code: string; readonly message: string }

type Failure = Extract<HerdrOpResult<never>, { ok: false }>

const QUOTED_CHARS = 200

/** herdr prints one JSON document, or several lines of which the last that is JSON counts. */
export function parseCliEnvelope(output: string): Envelope {
  const text = output.trim()
  if (text === '') return { ok: false, code: 'empty', message: 'herdr returned empty output' }
  const lines = text.split('\n').map(parseJson)
  // Single lines come first, so that log lines around the document do no harm. A document printed
  // over several lines usually has no line that parses alone, and then the whole text is tried.
  const envelope = lines.findLast((line) => line !== undefined) ?? parseJson(text)
  if (envelope === undefined) {
    return { ok: false, code: 'parse', message: `herdr non-JSON: ${text.slice(0, QUOTED_CHARS)}` }
  }
  // null is valid JSON and has typeof 'object', so it needs its own check before the `in` below,
  // which would throw on it. Arrays pass.
  if (typeof envelope !== 'object' || envelope === null) {
    return { ok: false, code: 'parse', message: 'herdr envelope is not an object' }
  }
  const error = 'error' in envelope ? rowOf(envelope.error) : undefined
  if (error) {
    const { code, message } = error
    return {
      ok: false,
      code: typeof code === 'string' ? code : 'error',
      message: typeof message === 'string' ? message : 'herdr error',
    }
  }
  // Asks whether the key exists, not what it holds: a result of null stays null, while an envelope
  // without the key is itself the result.
  return { ok: true, result: 'result' in envelope ? envelope.result : envelope }
}

/** What herdr itself refuses. */
export function refusedEnvelope({ code, message }: Extract<Envelope, { ok: false }>): Failure {
  // 'pane_not_found' and 'unknown_tab' become 'not_found', 'busy' becomes 'failed'.
  return { ok: false, code: /not_found|unknown/i.test(code) ? 'not_found' : 'failed', message }
}

const UNREACHABLE =
  /ECONNREFUSED|Connection refused|Network is unreachable|No route to host|Permission denied|ssh operation exited with code 255\b/i

/** The program is not there. */
export const NOT_INSTALLED = /ENOENT|not found|ssh operation exited with code 127\b/i

/** Why herdr could not even be asked. The first that fits counts. */
const REASONS: readonly (readonly [RegExp, Failure['code'], (hostId: string) => string])[] = [
  [NOT_INSTALLED, 'missing', (hostId) => `herdr not available on ${hostId}: `],
  [/ETIMEDOUT|timeout|timed out/i, 'timeout', (hostId) => `herdr timeout on ${hostId}: `],
  [UNREACHABLE, 'unreachable', (hostId) => `host ${hostId} unreachable: `],
]

/**
 * The original text always stays behind the prefix. Reasons are tried in order, so 'timeout:
 * Connection refused' is a timeout and not an unreachable host.
 */
export function mapCliFailure({ error = 'herdr command failed' }: HerdrCliResult, hostId: string): Failure {
  const reason = REASONS.find(([pattern]) => pattern.test(error))
  if (!reason) return { ok: false, code: 'failed', message: error }
  const [, code, prefix] = reason
  return { ok: false, code, message: prefix(hostId) + error }
}

/** What `status --json` tells. Whatever is not understood counts as a server that does not run. */
export function serverRunning({ ok, stdout }: HerdrCliResult): boolean {
  // A failed run, text that is not JSON and a missing `server` all end as undefined here, and so
  // as false.
  const server = ok ? rowOf(rowOf(parseJson(stdout))?.server) : undefined
  return server?.running === true || server?.status === 'running'
}
