/*
 * Turns the state of a canvas node into a small set of signals for display. Task and request nodes
 * are judged by their work items, artifact nodes by whether they hold anything, and other nodes by
 * their flags, their role and, if given, the blocked set of the execution graph.
 */
import { isAttentionState, isTerminalTaskState } from '../work/task-states.ts'
import type { Task } from '../work/types.ts'
import { workItemsOn } from './edge-criteria.ts'
import type { ExecutionGraph } from './execution-graph.ts'
import { nodeKind, roleOfNode } from './kinds.ts'
import type { CanvasNode } from './types.ts'

export type AttentionClass = 'empty' | 'fire' | 'ice' | 'idle'

/**
 * `total` counts every item, also those whose state falls under none of the other counts.
 */
export function sinkGlance(items: readonly Task[]) {
  const count = (matches: (task: Task) => boolean) => items.filter(matches).length
  return {
    queued: count(({ state }) => state === 'submitted'),
    inFlight: count(({ state }) => state === 'working'),
    needsInput: count(({ state }) => isAttentionState(state)),
    total: items.length,
  }
}

/** How urgently a node asks for the operator's eye. */
export function attentionOf(node: CanvasNode, graph?: Pick<ExecutionGraph, 'blocked'>): AttentionClass {
  const kind = nodeKind(node)
  if (kind === 'task' || kind === 'requests') {
    const items = workItemsOn(node)
    // Has to come before the `every` below, which is true for an empty list and would make an
    // empty task node "ice".
    if (items.length === 0) return 'empty'
    if (items.some(({ state }) => isAttentionState(state))) return 'fire'
    // Requests that need no attention are "ice" at once. A task node gets there only when all its
    // tasks are terminal: two ended and one working give "idle".
    return kind === 'requests' || items.every(({ state }) => isTerminalTaskState(state)) ? 'ice' : 'idle'
  }
  if (kind === 'artifacts') return (node.devev?.artifacts?.items.length ?? 0) === 0 ? 'empty' : 'idle'

  const flags = node.devev?.flags ?? []
  const isActor = roleOfNode(node) === 'actor'
  // Without a graph, only the flags can raise "fire". Either way "fire" is settled before "parked"
  // is looked at.
  if (isActor && graph?.blocked.has(node.id)) return 'fire'
  if (flags.includes('blocker') || flags.includes('attention')) return 'fire'
  return isActor && !flags.includes('parked') ? 'ice' : 'idle'
}
