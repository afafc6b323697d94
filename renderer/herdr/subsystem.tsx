import { useStore } from 'zustand'
import type { CanvasNode } from '../../shared/canvas/types.ts'
import { parseHerdrSurfaceId } from '../app/dock.ts'
import type { PageSubsystem } from '../app/subsystem.ts'
import type { EntityBodyProps } from '../canvas/card-contract.ts'
import { nodeName } from '../canvas/cards/card-body.tsx'
import { PlainCard } from '../canvas/cards/plain-card.tsx'
import { herdrFacts$ } from './herdr-facts.ts'
import { closeHerdrTerminal } from './herdr-surfaces.ts'
import { HerdrToolbarActions } from './herdr-toolbar.tsx'

const LABEL_CHARS = 12

/** The panes of herdr servers. */
export const herdrPanes: PageSubsystem = {
  name: 'herdr panes',
  nodes: { herdr: { Card: HerdrCard, Toolbar: HerdrToolbarActions, open } },
  useFacts: (node) => ({ herdrAgentStatus: useAgentStatus(node) }),
  surfaces: {
    herdr: { useLabel, close: (id) => closeHerdrTerminal(parseHerdrSurfaceId(id) ?? '') },
  },
}

const useAgentStatus = ({ id }: CanvasNode): string | undefined =>
  useStore(herdrFacts$, ({ byNodeId }) => byNodeId[id]?.agentStatus)

function HerdrCard(props: EntityBodyProps) {
  return <PlainCard {...props} state={useAgentStatus(props.node)} />
}

function open(node: CanvasNode): void {
  const binding = node.devev?.herdr
  if (binding) herdrFacts$.getState().actions?.open(node.id, binding, nodeName(node) || 'herdr')
}

function useLabel(id: string): string {
  const nodeId = parseHerdrSurfaceId(id)
  return nodeId ? `herdr · ${nodeId.slice(0, LABEL_CHARS)}` : 'herdr'
}
