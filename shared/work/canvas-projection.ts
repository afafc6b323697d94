import type { CanvasDoc, CanvasNode, DevevNodeExtension } from '../canvas/types.ts'
import { mirrorArtifactsText, mirrorRequestsText, mirrorTasksText } from './item-text.ts'
import type { WorkSnapshot } from './types.ts'

/** The members of a node's `devev` that show its current work. They are laid on when a canvas is read. */
export const WORK_PROJECTION_KEYS = ['tasks', 'requests', 'messages', 'artifacts'] as const

/** Tells a document with work lists, whatever else may be wrong with it. Stored documents have none. */
export function containsWorkProjection(input: unknown): boolean {
  const nodes = isObject(input) ? input['nodes'] : undefined
  return Array.isArray(nodes) && nodes.some(holdsWork)
}

const holdsWork = (node: unknown): boolean =>
  isObject(node) &&
  isObject(node['devev']) &&
  WORK_PROJECTION_KEYS.some((key) => Object.hasOwn(node['devev'] as object, key))

/**
 * The document as it is stored. It may come straight from outside, before any decoding: what is not shaped
 * like a document passes through for the decoder to judge.
 */
export function stripRuntimeWorkProjection<Doc>(doc: Doc): Doc {
  if (!isObject(doc) || !Array.isArray(doc['nodes'])) return doc
  return { ...doc, nodes: doc['nodes'].map((node) => (holdsWork(node) ? withoutWork(node) : node)) }
}

function withoutWork(node: CanvasNode): CanvasNode {
  const { devev, ...bare } = node
  const { tasks, requests, messages, artifacts, ...rest } = devev!
  if ([tasks, requests, messages, artifacts].every((list) => list === undefined)) return node
  const stored = Object.keys(rest).length === 0 ? bare : { ...bare, devev: rest }
  const text = bare.type === 'text' ? mirrorText(rest) : undefined
  return (text === undefined ? stored : { ...stored, text }) as CanvasNode
}

/** Lays the current work of a canvas onto its stored document. */
export function projectWorkSnapshots(doc: CanvasDoc, snapshots: readonly WorkSnapshot[]): CanvasDoc {
  const byNode = new Map(snapshots.map((snapshot) => [snapshot.nodeId, snapshot]))
  return {
    ...doc,
    nodes: doc.nodes.map((node) => {
      const snapshot = byNode.get(node.id)
      return snapshot === undefined ? node : withWork(node, snapshot)
    }),
  }
}

function withWork(node: CanvasNode, snapshot: WorkSnapshot): CanvasNode {
  const { tasks: _, requests: _r, messages: _m, artifacts: _a, ...rest } = node.devev ?? {}
  const kind = rest.entity?.kind
  const devev: DevevNodeExtension = {
    ...rest,
    ...(kind === 'task' && { tasks: snapshot.tasks }),
    ...(kind === 'requests' && { requests: snapshot.requests }),
    ...(kind === 'artifacts' && { artifacts: snapshot.artifacts }),
    ...(snapshot.messages.items.length > 0 && { messages: snapshot.messages }),
  }
  return node.type === 'text' ? { ...node, text: mirrorText(devev) ?? node.text, devev } : { ...node, devev }
}

/** What the text node of a sink shows for its list; nothing for nodes of other kinds. */
function mirrorText({ entity, tasks, requests, artifacts }: DevevNodeExtension): string | undefined {
  if (entity?.kind === 'task') return mirrorTasksText(tasks?.items ?? [])
  if (entity?.kind === 'requests') return mirrorRequestsText(requests?.items ?? [])
  if (entity?.kind === 'artifacts') return mirrorArtifactsText(artifacts?.items ?? [])
  return undefined
}

const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)
