/*
 * Shows the host that a node resolves to and writes a picked host back to that node through the
 * document setter. It keeps no state of its own, so what is shown follows from the node it is
 * given.
 */
import { resolveNodeHostId } from '../../../shared/canvas/station-hosts.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { setNodeHost } from '../../app/document/setters.ts'
import css from './form.module.css'
import { HostSelect } from './host-select.tsx'
import { Section } from './section.tsx'

/** Which installation keeps the tasks that are made here from now on. */
export function TaskQueueHomeControl({ node }: { node: CanvasNode }) {
  return (
    <Section label="task queue">
      <HostSelect
        caption="home for new tasks"
        aria-label="Task queue home host"
        host={resolveNodeHostId(node)}
        onPick={(host) => setNodeHost(node.id, host)}
      />
      <p className={css.note}>Existing tasks keep their current authority home.</p>
    </Section>
  )
}
