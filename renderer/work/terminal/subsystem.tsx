/*
 * Registers terminals and agents with the page: how their nodes open, what clues and titles they
 * carry, and how a terminal's surface is shown and closed. The hooks turn a node or surface id
 * into a key for the shared stores, so what they return changes with those stores. Starting it
 * sets off two subscriptions, and the function it returns ends both.
 */
import { useMemo } from 'react'
import { useStore } from 'zustand'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { nativeBinding } from '../../app/document/terminal-binding.ts'
import { parseTerminalSurfaceId } from '../../app/dock.ts'
import { later } from '../../app/later.tsx'
import type { PageSubsystem } from '../../app/subsystem.ts'
import { useCardTitle } from '../../app/use-card-title.ts'
import type { NodeFacts } from '../../cards/card-contract.ts'
import { agentSeat$, clueFromAgentSeat, subscribeAgentSeatState } from './agent-seats.ts'
import { NewTerminal, openTerminalWizard } from './new-terminal.tsx'
import { leavePrograms, runningPrograms } from './programs.ts'
import { TerminalCard } from './terminal-card.tsx'
import { followTerminals } from './terminal-surfaces.ts'
import { TerminalToolbarActions } from './terminal-toolbar.tsx'
import { closeTerminalSurface, openTerminal, terminal$ } from './terminals.ts'

/**
 * Both kinds of node share this, so an agent opens just as a terminal does; the `terminal` kind
 * adds a card and a way to create one.
 */
const program = { Toolbar: TerminalToolbarActions, open: (node: CanvasNode) => void openTerminal(node) }

/** The terminals of the station, with agents in them and without. */
export const terminals: PageSubsystem = {
  name: 'terminals',
  start() {
    const stops = [followTerminals(), subscribeAgentSeatState()]
    return () => stops.forEach((stop) => stop())
  },
  places: { onField: NewTerminal },
  nodes: {
    terminal: { Card: TerminalCard, create: openTerminalWizard, ...program },
    agent: program,
  },
  useFacts,
  surfaces: {
    terminal: {
      Body: later(async () => (await import('./terminal-slot.tsx')).TerminalSlot),
      useLabel,
      close: (id) => closeTerminalSurface(parseTerminalSurfaceId(id) ?? ''),
    },
  },
  owners: { programs: { runningPrograms, leavePrograms } },
}

function useFacts(node: CanvasNode): NodeFacts | undefined {
  const bindingId = useMemo(() => nativeBinding(node)?.bindingId, [node])
  const seat = useStore(agentSeat$, ({ byBindingId }) => (bindingId ? byBindingId[bindingId] : undefined))
  return { clue: clueFromAgentSeat(seat) }
}

function useLabel(id: string): string {
  const nodeId = parseTerminalSurfaceId(id) ?? ''
  const node = useStore(terminal$, ({ openByNodeId }) => openByNodeId[nodeId])
  // An empty title falls through to the text of the open node, if it is a text node, and an empty
  // text to the plain word.
  return useCardTitle(nodeId) || (node?.type === 'text' && node.text) || 'terminal'
}
