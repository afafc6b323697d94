/*
 * Shows the views from the herdr store that have no surface in the dock's registry, and closes
 * them through the same call that other views use.
 */
import { useStore } from 'zustand'
import { dock$, herdrSurfaceId } from '../app/dock.ts'
import { later } from '../app/later.tsx'
import { surfaceById } from '../app/workbench.ts'
import { FocusSurface } from '../ui/focus-surface.tsx'
import { herdr$ } from './herdr-store.ts'
import { closeHerdrTerminal } from './pane-views.ts'

const HerdrTerminalPanel = later(
  async () => (await import('./terminal/herdr-terminal-panel.tsx')).HerdrTerminalPanel,
)

/** Open views that have no place in the workbench stand over the whole window. */
export function HerdrTerminalModal() {
  // Both stores are watched, so a view leaves this layer as soon as it gets a surface. Keyed by
  // node id, its panel stays mounted when the title or stream changes.
  const terminals = useStore(herdr$, (state) => state.terminals)
  const registry = useStore(dock$, (state) => state.registry)
  return Object.values(terminals)
    .filter(({ nodeId }) => !surfaceById(registry, herdrSurfaceId(nodeId)))
    .map((view) => (
      <FocusSurface
        key={view.nodeId}
        label="Herdr terminal"
        measure="terminal"
        closeOnEscape={false}
        onClose={() => closeHerdrTerminal(view.nodeId)}
      >
        <HerdrTerminalPanel view={view} />
      </FocusSurface>
    ))
}
