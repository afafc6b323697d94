/*
 * Shows and flips the flag that makes a region hold its contents, read from the document and
 * written back through setRegionHold.
 */
import type { GroupNode } from '../../../shared/canvas/types.ts'
import { setRegionHold } from '../../app/document/setters.ts'
import { Section } from './section.tsx'
import { ToggleButton } from './toggle-button.tsx'

/** Whether dragging the region takes along what lies in it. */
export function RegionHoldControl({ node }: { node: GroupNode }) {
  // Only an explicit true counts, so a region without the flag shows as not held, and the first
  // press stores true.
  const holds = node.devev?.region?.hold === true
  return (
    <Section label="region">
      <ToggleButton
        tone="amber"
        aria-label="Hold contents"
        pressed={holds}
        onClick={() => setRegionHold(node.id, !holds)}
      >
        hold contents
      </ToggleButton>
    </Section>
  )
}
