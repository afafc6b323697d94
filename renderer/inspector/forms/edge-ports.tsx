import { readEdgePorts } from '../../../shared/canvas/capability-view.ts'
import { resolveSpec, specOfNode } from '../../../shared/canvas/kinds.ts'
import { ALL_PORTS, portSet } from '../../../shared/canvas/ports.ts'
import type { CanvasEdge, CanvasNode } from '../../../shared/canvas/types.ts'
import { nodeById } from '../../app/document/edit.ts'
import { setEdgePorts } from '../../app/document/edges.ts'
import { nodeTitle } from '../../app/document/node-text.ts'
import { usePageState } from '../../app/state.ts'
import { Button } from '../../ui/button.tsx'
import { Chip } from '../../ui/captions.tsx'
import { effectivePorts } from './effective-ports.ts'
import css from './form.module.css'
import { Section } from './section.tsx'
import { ToggleButton } from './toggle-button.tsx'

const specOf = (node: CanvasNode | undefined) => (node ? specOfNode(node) : resolveSpec({ isGroup: false }))

/** What a relation lets its source do. */
export function EdgeCapabilitySection({ edge }: { edge: CanvasEdge }) {
  const from = usePageState(({ doc }) => nodeById(doc, edge.fromNode))
  const to = usePageState(({ doc }) => nodeById(doc, edge.toNode))
  const ports = effectivePorts(specOf(from), specOf(to), readEdgePorts(edge))
  const [source, target] = [from ? nodeTitle(from) : edge.fromNode, to ? nodeTitle(to) : edge.toNode]
  return (
    <Section label="reach">
      <p>{[`${source} can reach ${target}`, ...ports].join(' · ')}</p>
      {ports.length > 0 && (
        <ul aria-label="Granted ports" className={css.chips}>
          {ports.map((port) => (
            <li key={port}>
              <Chip tone="cyan" title={port}>
                {port}
              </Chip>
            </li>
          ))}
        </ul>
      )}
    </Section>
  )
}

/** Narrows what a relation lets through. */
export function EdgePortsAttenuator({ edge }: { edge: CanvasEdge }) {
  const mask = readEdgePorts(edge)
  const active = mask ?? portSet()
  return (
    <Section label="limit this key">
      <p className={css.note}>
        {mask
          ? 'Explicit allow-list. Toggling off the last port restores full default.'
          : 'Full default — every port the target offers. Toggle a port to start an explicit allow-list.'}
      </p>
      <ul aria-label="Limit edge ports" className={css.chips}>
        {ALL_PORTS.map((port) => (
          <li key={port}>
            <ToggleButton
              tone="cyan"
              pressed={active.has(port)}
              onClick={() => setEdgePorts(edge.id, [...active.symmetricDifference(portSet(port))])}
            >
              {port}
            </ToggleButton>
          </li>
        ))}
      </ul>
      {mask && (
        <Button size="xs" onClick={() => setEdgePorts(edge.id)}>
          restore full default
        </Button>
      )}
    </Section>
  )
}
