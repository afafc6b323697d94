/*
 * Follows a stopped node along what it waits on and lists the hops as buttons that focus the node
 * concerned. The graph is built from the document, the kernel's execution and the actors on the
 * canvas; the path found in it is then put into words, one line for a hop.
 */
import { useMemo } from 'react'
import { useStore } from 'zustand'
import { executionGraphContextFromActorRefs } from '../../../shared/canvas/edge-criteria.ts'
import {
  executionGraphForImpact,
  formatWaitingOnLines,
  waitingOnPath,
} from '../../../shared/canvas/selection-impact.ts'
import { kernel$ } from '../../app/kernel.ts'
import { focusNode } from '../../app/selection.ts'
import { usePageState } from '../../app/state.ts'
import css from './form.module.css'
import { Section } from './section.tsx'

/** The way from a stopped node to what stops it. */
export function WaitingOnSection({ nodeId }: { nodeId: string }) {
  const doc = usePageState((state) => state.doc)
  const canvasName = usePageState((state) => state.canvasName)
  const actorRefs = usePageState((state) => state.actorRefs)
  const execution = useStore(kernel$, (kernel) => kernel.execution)
  const hops = useMemo(() => {
    const context = executionGraphContextFromActorRefs(canvasName, actorRefs)
    const graph = executionGraphForImpact(doc, execution ?? undefined, context)
    const path = waitingOnPath(doc, graph, nodeId)
    const lines = formatWaitingOnLines(path, doc)
    // Lines are matched to hops by index, so formatWaitingOnLines has to give one for each hop in
    // the same order; the non-null assertion rests on that.
    return path.hops.map((hop, index) => ({ ...hop, line: lines[index]! }))
  }, [doc, canvasName, actorRefs, execution, nodeId])
  // A node that waits on nothing gets no section, not even its caption.
  if (hops.length === 0) return null
  return (
    <Section alarming label="Waiting on…">
      <ol className={css.waiting}>
        {hops.map(({ nodeId: id, role, line }) => (
          <li key={id}>
            <button
              type="button"
              className={role === 'blocked' ? undefined : css.crimson}
              data-tooltip={`Focus ${id}`}
              onClick={() => focusNode(id)}
            >
              {line}
            </button>
          </li>
        ))}
      </ol>
    </Section>
  )
}
