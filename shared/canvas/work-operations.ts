import { KindSpecs, resolveSpec } from './kinds.ts'
import type { SinkKind } from './kinds.ts'
import type { PortSet } from './ports.ts'
import type { Port } from './types.ts'

interface WorkOperation {
  /** What the caller needs on the node that it names; null when it names none. */
  readonly port: Port | null
  /** An agent that is paused may not do it, and a quit waits for it. */
  readonly changesWork: boolean
}

/** Everything that agents can ask for. */
const WORK_OPERATIONS = {
  ping: { port: null, changesWork: false },
  doctor: { port: null, changesWork: false },
  capabilities: { port: null, changesWork: false },
  onboard: { port: null, changesWork: false },
  'tasks.list': { port: 'tasks.list', changesWork: false },
  'tasks.claim': { port: 'tasks.claim', changesWork: true },
  'tasks.update': { port: 'tasks.update', changesWork: true },
  'msg.list': { port: 'msg.list', changesWork: false },
  'msg.send': { port: 'msg.send', changesWork: true },
  'request.create': { port: 'request.create', changesWork: true },
  'request.escalate': { port: 'request.create', changesWork: true },
  'artifact.publish': { port: 'artifact.publish', changesWork: true },
} as const satisfies { readonly [op: string]: WorkOperation }

type Operations = typeof WORK_OPERATIONS
export type WorkOpName = keyof Operations
export type TargetWorkOp = {
  [Op in WorkOpName]: Operations[Op]['port'] extends Port ? Op : never
}[WorkOpName]
export type ChangingWorkOp = {
  [Op in WorkOpName]: Operations[Op]['changesWork'] extends true ? Op : never
}[WorkOpName]

export const WORK_OP_NAMES = Object.keys(WORK_OPERATIONS) as WorkOpName[]

export const portForWorkOp = (op: TargetWorkOp): Port => WORK_OPERATIONS[op].port
export const isTargetWorkOp = (op: WorkOpName): op is TargetWorkOp => WORK_OPERATIONS[op].port !== null
export const changesWork = (op: WorkOpName): boolean => WORK_OPERATIONS[op].changesWork

const opsForPorts = (ports: PortSet): readonly TargetWorkOp[] =>
  [...ports].flatMap((port) =>
    WORK_OP_NAMES.filter(isTargetWorkOp).filter((op) => portForWorkOp(op) === port),
  )

const { task, requests, artifacts, page } = KindSpecs
export const OPS_BY_SINK: { readonly [kind in SinkKind]: readonly TargetWorkOp[] } = {
  task: opsForPorts(task.offers),
  requests: opsForPorts(requests.offers),
  artifacts: opsForPorts(artifacts.offers),
  page: opsForPorts(page.offers),
}
export const opsForSink = (kind: SinkKind): readonly TargetWorkOp[] => OPS_BY_SINK[kind]

/** Operations without a target need none. No caller yet: for help that says what an agent can do before it is connected. */
export const requiresConnection = (op: WorkOpName): boolean => isTargetWorkOp(op)

/** What a node of this kind can be asked to do. */
export function opsForKind(kind: string | undefined): readonly TargetWorkOp[] {
  return opsForPorts(resolveSpec({ isGroup: false, kind }).offers)
}
