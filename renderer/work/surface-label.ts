import { surfacePart } from '../app/subsystem-parts.ts'
import type { Surface } from '../app/workbench.ts'

/** A surface never changes its kind, so the hook behind this stays the same. */
export function useSurfaceLabel({ id, kind }: Surface): string {
  return surfacePart(kind)?.useLabel(id) ?? kind
}
