import { resolveSpec } from './kinds.ts'
import type { SinkKind } from './kinds.ts'
import type { Port } from './types.ts'

/** Each operation that names a target, with the port that it needs there. */
export const PortForWorkOp = {
  'tasks.list': 'tasks.list',
  'tasks.claim': 'tasks.claim',
  'tasks.update': 'tasks.update',
  'msg.list': 'msg.list',
  'msg.send': 'msg.send',
  'request.create': 'request.create',
  'request.escalate': 'request.create',
  'artifact.publish': 'artifact.publish',
} as const satisfies { readonly [op: string]: Port }

export type TargetWorkOp = keyof typeof PortForWorkOp
export type WorkOpName = 'ping' | 'doctor' | 'capabilities' | 'onboard' | TargetWorkOp

export const OPS_BY_SINK: { readonly [kind in SinkKind]: readonly TargetWorkOp[] } = {
  task: ['tasks.list', 'tasks.claim', 'tasks.update', 'msg.list', 'msg.send'],
  requests: ['request.create', 'request.escalate', 'msg.list', 'msg.send'],
  artifacts: ['artifact.publish'],
  page: [],
}

export const portForWorkOp = (op: TargetWorkOp): Port => PortForWorkOp[op]
export const isTargetWorkOp = (op: string): op is TargetWorkOp => Object.hasOwn(PortForWorkOp, op)
export const opsForSink = (kind: SinkKind): readonly TargetWorkOp[] => OPS_BY_SINK[kind]

/** Operations without a target need none. No caller yet: for help that says what an agent can do before it is connected. */
export const requiresConnection = (op: WorkOpName): boolean => isTargetWorkOp(op)

/** What a node of this kind can be asked to do. */
export function opsForKind(kind: string | undefined): readonly TargetWorkOp[] {
  const spec = resolveSpec({ isGroup: false, kind })
  if (spec._tag === 'Actor') return ['msg.list', 'msg.send']
  return spec._tag === 'Sink' ? opsForSink(spec.kind) : []
}
