/*
 * Takes one line from an agent's connection to one answer, in two calls that follow each other.
 * The first parses the line, checks the token and has the peer's process identified. What it
 * admits goes to the second, which finds the agent's node in the live canvases and runs the
 * operation. The steps in between refuse by throwing, and the two exported functions catch that
 * and turn it into an answer.
 */
import { resolveCallerAcrossCanvases } from '../../shared/canvas/caller.ts'
import { changesWork } from '../../shared/canvas/work-operations.ts'
import type { WorkOpName } from '../../shared/canvas/work-operations.ts'
import { parseForeignJson } from '../../shared/foreign-json.ts'
import { decodeWorkRequest, workErr, workOk } from '../../shared/work/control-protocol.ts'
import type { WorkRequestEnvelope, WorkResponse } from '../../shared/work/control-protocol.ts'
import type { WorkErrorBody } from '../../shared/work/types.ts'
import { messageOf } from '../../shared/message-of.ts'
import { CanvasesService, MainAuthoringRefused } from '../canvas/index.ts'
import type { MainAuthoringGate } from '../canvas/index.ts'
import type { ProcessAdmission } from '../process/index.ts'
import { safeEqualToken } from '../socket/index.ts'
import { dispatchOp } from './control-operations.ts'
import type { WorkCaller, WorkOperationContext } from './control-operations.ts'
import { refuse, WorkRefusal } from './control-refusal.ts'

export interface WorkRequestContext extends WorkOperationContext {
  readonly token: string
  readonly authoringGate: Pick<MainAuthoringGate, 'run'>
}

/** The connection over which a request came. */
export interface WorkPeer {
  /** For whom the process at the other end acts. */
  readonly identify: () => Promise<ProcessAdmission>
  /** Keeps what is under way on the server's books. */
  readonly dispatch: <A>(op: WorkOpName, stage: () => Promise<A>) => Promise<A>
}

type Identity = Extract<ProcessAdmission, { readonly ok: true }>

export interface AdmittedWork {
  readonly request: WorkRequestEnvelope
  readonly identity: Identity
}

/** Every line gets one answer, whatever it holds: either its refusal here, or that of the work that it asks for. */
export async function admitWorkLine(
  line: string,
  peer: WorkPeer,
  context: WorkRequestContext,
): Promise<AdmittedWork | { readonly refusal: WorkResponse }> {
  // Declared outside the try so that a refusal after parsing still carries the op and id of the
  // request. A line that cannot be parsed leaves it undefined.
  let request: WorkRequestEnvelope | undefined
  try {
    request = parseWorkLine(line)
    // The await keeps a refused identity inside this try. Without it the caller would get a
    // pending promise as identity, and the rejection would miss the catch.
    return { request, identity: await admitWorkIdentity(request.token, peer, context) }
  } catch (error) {
    return { refusal: workErr(errorBodyOf(error), request) }
  }
}

export async function answerWorkRequest(
  { request, identity }: AdmittedWork,
  peer: WorkPeer,
  context: WorkRequestContext,
): Promise<WorkResponse> {
  try {
    const { op, args } = request
    // Runs only when called, so the caller is looked up once the gate has let a change in, not
    // before.
    const stage = async () => dispatchOp(op, args, await resolveWorkCaller(identity, context), context)
    // The gate is entered inside the dispatch, so a change is on the books from the moment it asks
    // for admission. Reads go past the gate. The label of "tasks.claim" is
    // "control.work.tasks-claim".
    const data = await peer.dispatch(op, () =>
      changesWork(op) ? context.authoringGate.run(`control.work.${op.replace('.', '-')}`, stage) : stage(),
    )
    return workOk(request, data)
  } catch (error) {
    return workErr(errorBodyOf(error), request)
  }
}

function parseWorkLine(line: string): WorkRequestEnvelope {
  let value: unknown
  try {
    value = parseForeignJson(line)
  } catch {
    refuse('ProtocolError', 'malformed JSON frame', {
      retryable: false,
      hint: 'send one NDJSON object per line',
    })
  }
  const request = decodeWorkRequest(value)
  if (request.ok) return request.value
  return refuse('ProtocolError', request.message, {
    retryable: false,
    path: 'request',
    hint: 'request must be {token, op, args?}',
  })
}

/** The token alone admits nobody: any program of the user can read it. */
async function admitWorkIdentity(
  token: string,
  peer: WorkPeer,
  context: WorkRequestContext,
): Promise<Identity> {
  if (!safeEqualToken(token, context.token)) {
    refuse('AuthError', 'invalid or missing work control token', {
      retryable: true,
      next_step: 'launch Orlend Ruvoded, then `orlend doctor`',
    })
  }
  // Asked only after the token matched, so a wrong token is refused without looking up the
  // process.
  const identity = await peer.identify()
  if (identity.ok) return identity
  return refuse('AuthError', identity.message, {
    retryable: identity.denial === 'peer_pid_unavailable',
    next_step: WAYS_IN[identity.denial],
    missing: 'process-bind',
  })
}

/**
 * Keyed by the denials of a process admission: a new kind of denial needs its own entry here.
 */
const WAYS_IN = {
  process_unbound: "open the agent's terminal in Orlend Ruvoded so its process is registered",
  process_shared:
    'ask the operator to end this session and to start the agent from its card: there it gets a process of its own',
  peer_pid_unavailable: 'ensure the CLI runs as a child of a live Orlend Ruvoded agent process',
}

async function resolveWorkCaller(
  { principal, peerPid }: Identity,
  { run }: WorkRequestContext,
): Promise<WorkCaller> {
  // Read anew for each request, so a node that has gone since the last one no longer counts. Any
  // failure of the read becomes a refusal that may be retried.
  const documents = await run(CanvasesService.use(({ liveDocuments }) => liveDocuments)).catch(() =>
    refuse('StaleNodeRef', 'live canvas authority is unavailable', {
      retryable: true,
      next_step: 'open Orlend and ensure canvases are loaded',
    }),
  )
  const resolution = resolveCallerAcrossCanvases(documents, principal)
  if (!resolution.ok) {
    refuse(resolution.code === 'ambiguous' ? 'ScopeError' : 'StaleNodeRef', resolution.message, {
      retryable: false,
      next_step: 'ensure exactly one actor node matches the live process',
    })
  }
  const { canvasName, nodeId } = resolution.caller
  // The first name that is there wins: a principal with only the binding "b1" and a process 42
  // gives "agent:b1@pid:42".
  const name = principal.agentKey ?? principal.bindingId ?? principal.nodeId ?? 'unknown'
  return { canvasName, nodeId, occupant: `agent:${name}@pid:${peerPid}` }
}

/**
 * Refusals pass through as they were thrown, and a closed gate becomes RuntimeDown. Anything else
 * is an InternalError, whose message the agent gets to read.
 */
function errorBodyOf(error: unknown): WorkErrorBody {
  if (error instanceof WorkRefusal) return error.body
  if (error instanceof MainAuthoringRefused) {
    const next_step = 'wait for Orlend shutdown to finish or restart Orlend'
    return { type: 'RuntimeDown', message: error.message, details: { retryable: false, next_step } }
  }
  const message = messageOf(error)
  return { type: 'InternalError', message, details: { retryable: false } }
}
