/*
 * Shows what a relation grants and lets the operator narrow it. The first section computes the
 * grants from the two end nodes and this edge alone; the second edits the edge's allow-list of
 * ports. They share no state: a toggle writes to the document, and both are drawn again from the
 * changed edge.
 */
import { Fragment } from 'react'
import { readEdgePorts } from '../../../shared/canvas/capability-view.ts'
import { nodeKind } from '../../../shared/canvas/kinds.ts'
import { ALL_PORTS, portSet } from '../../../shared/canvas/ports.ts'
import type { CanvasEdge } from '../../../shared/canvas/types.ts'
import { nodeById } from '../../app/document/edit.ts'
import { grantsBetween, wakeLabel } from '../../app/document/edge-grants.ts'
import { setEdgePorts } from '../../app/document/edges.ts'
import { nodeTitle } from '../../app/document/node-text.ts'
import { usePageState } from '../../app/state.ts'
import { Button } from '../../ui/button.tsx'
import { Chip } from '../../ui/captions.tsx'
import css from './form.module.css'
import { Section } from './section.tsx'
import { ToggleButton } from './toggle-button.tsx'

/** What a relation lets its ends do. Others between the two may let them do more. */
export function EdgeCapabilitySection({ edge }: { edge: CanvasEdge }) {
  const from = usePageState(({ doc }) => nodeById(doc, edge.fromNode))
  const to = usePageState(({ doc }) => nodeById(doc, edge.toNode))
  // An edge may outlive a node it names, and without both ends there are no grants to work out.
  // The check follows the hooks, which must run on every render.
  if (!from || !to) return null
  const wakes = wakeLabel(from, to)
  return (
    <Section label="reach">
      {grantsBetween(from, to, [edge]).map(({ caller, target, ports }) => (
        <Fragment key={caller.id}>
          <p>{[`${nodeTitle(caller)} can reach ${nodeTitle(target)}`, ...ports].join(' · ')}</p>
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
        </Fragment>
      ))}
      {wakes && <p>{wakes}</p>}
    </Section>
  )
}

/**
 * The first text is for an edge with an allow-list, the second for one without. The pair below
 * keeps the same order, because the component takes both apart by position.
 */
const TO_WORK = [
  'Explicit allow-list. Toggling off the last port restores full default.',
  'Full default — every port the target offers. Toggle a port to start an explicit allow-list.',
]
const BETWEEN_AGENTS = [
  'Explicit allow-list, for both. Toggling off the last port leaves them nothing.',
  'Between agents nothing is granted by default. Toggle a port to start an explicit allow-list.',
]

/** Narrows what a relation lets through. */
export function EdgePortsAttenuator({ edge }: { edge: CanvasEdge }) {
  // Undefined means that there is no allow-list, which is not the same as allowing nothing. What
  // it stands for depends on the ends: everything the target offers, or nothing between two
  // agents.
  const mask = readEdgePorts(edge)
  // Without a list no port appears pressed, even where the full default applies. Toggling msg.send
  // then starts a list of just that port, and toggling it again yields an empty list. The
  // symmetric difference adds a port that is missing and removes one that is there.
  const active = mask ?? portSet()
  // Both ends have to be agents. One agent and a queue follow the rules for work, where the button
  // for the full default is offered as well.
  const isBetweenAgents = usePageState(({ doc }) =>
    [edge.fromNode, edge.toNode].every((id) => nodeKind(nodeById(doc, id)) === 'agent'),
  )
  const [limited, open] = isBetweenAgents ? BETWEEN_AGENTS : TO_WORK
  return (
    <Section label="limit this key">
      <p className={css.note}>{mask ? limited : open}</p>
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
      {mask && !isBetweenAgents && (
        <Button size="xs" onClick={() => setEdgePorts(edge.id)}>
          restore full default
        </Button>
      )}
    </Section>
  )
}
