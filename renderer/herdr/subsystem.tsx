/*
 * Registers the panes with the page: their cards, toolbar, dock surfaces, the wizard and the
 * deletion of their nodes. The pieces share the herdr store, where an open view is an entry in
 * terminals under its node's id. Opening a node writes that entry, the surface label reads it, and
 * closing the surface removes it.
 */
import { useStore } from 'zustand'
import type { CanvasNode } from '../../shared/canvas/types.ts'
import { parseHerdrSurfaceId } from '../app/dock.ts'
import { nodeById } from '../app/document/edit.ts'
import { later } from '../app/later.tsx'
import { usePageState } from '../app/state.ts'
import type { PageSubsystem } from '../app/subsystem.ts'
import { nodeName } from '../cards/card-body.tsx'
import { followPanes } from './follow-panes.ts'
import { HerdrCard } from './herdr-card.tsx'
import { herdrFacts$ } from './herdr-facts.ts'
import { herdr$ } from './herdr-store.ts'
import { HerdrTerminalModal } from './herdr-terminal-modal.tsx'
import { HerdrToast } from './herdr-toast.tsx'
import { HerdrToolbarActions } from './herdr-toolbar.tsx'
import { handleHerdrNodeDelete } from './pane-actions.ts'
import { usePaneTitle } from './pane-title.ts'
import { closeHerdrTerminal, openHerdrTerminal, openHerdrWizard } from './pane-views.ts'

const LABEL_CHARS = 12

/** The panes of herdr servers. */
export const herdrPanes: PageSubsystem = {
  name: 'herdr panes',
  start: followPanes,
  places: { stage: OverStage },
  nodes: { herdr: { Card: HerdrCard, Toolbar: HerdrToolbarActions, open, create: openHerdrWizard } },
  useFacts: (node) => ({ herdrAgentStatus: useAgentStatus(node), title: usePaneTitle(node) }),
  surfaces: {
    herdr: {
      Body: later(async () => (await import('./terminal/herdr-surface-slot.tsx')).HerdrSurfaceSlot),
      useLabel,
      // An id that does not parse must not arrive as undefined, because closeHerdrTerminal would
      // then close the focused view.
      close: (id) => closeHerdrTerminal(parseHerdrSurfaceId(id) ?? ''),
    },
  },
  owners: { herdr: { handleHerdrNodeDelete } },
}

const HerdrWizard = later(async () => (await import('./wizard/herdr-wizard.tsx')).HerdrWizard)

function OverStage() {
  // False while the wizard is closed, else the number of its opening. As the key it mounts a fresh
  // wizard for each opening, even when one opening follows another directly: going from 4 to 5
  // drops all that was entered in 4.
  const epoch = useStore(herdr$, ({ wizardOpen, wizardEpoch }) => wizardOpen && wizardEpoch)
  return (
    <>
      <HerdrTerminalModal />
      <HerdrToast />
      {epoch !== false && <HerdrWizard key={epoch} />}
    </>
  )
}

/**
 * Selects the bare string, so other changes to the facts do not render the card again.
 */
const useAgentStatus = ({ id }: CanvasNode): string | undefined =>
  useStore(herdrFacts$, ({ byNodeId }) => byNodeId[id]?.agentStatus)

function open(node: CanvasNode): void {
  const herdr = node.devev?.herdr
  if (herdr) openHerdrTerminal(node.id, herdr, nodeName(node) || 'herdr')
}

/**
 * An open view is named after its card, or by the title it was opened with. Without a view the
 * label shows the start of the node's id: "abcdefghijklmnop" gives "herdr · abcdefghijkl".
 */
function useLabel(id: string): string {
  const nodeId = parseHerdrSurfaceId(id) ?? ''
  const view = useStore(herdr$, ({ terminals }) => terminals[nodeId])
  const title = usePaneTitle(usePageState(({ doc }) => nodeById(doc, nodeId))) || view?.title
  if (!nodeId || view) return title || 'herdr'
  return `herdr · ${nodeId.slice(0, LABEL_CHARS)}`
}
