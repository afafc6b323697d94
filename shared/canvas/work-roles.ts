import type { CanvasDoc, CanvasNode } from './types.ts'

/** The operator's claim-routing role of a node. */
export const workRoleOf = (node: CanvasNode | undefined): string | undefined =>
  node?.devev?.workRole?.trim() || undefined

/** Each role once, in the order of the user's language. */
export function workRolesInDoc(doc: CanvasDoc): readonly string[] {
  const roles = new Set(doc.nodes.map(workRoleOf).filter((role) => role !== undefined))
  return [...roles].sort((a, b) => a.localeCompare(b))
}
