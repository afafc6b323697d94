import type { ComponentType } from 'react'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { EntityCard } from './entity-card.tsx'
import { PlainCard } from './plain-card.tsx'
import { TimerCard, WatcherCard } from './scheduler-cards.tsx'
import { TerminalCard } from './terminal-card.tsx'

export interface EntityBodyProps {
  node: CanvasNode
  selected: boolean
  /** The node's own rename is open; only herdr cards have one. */
  renaming: boolean
  onRequestRename: () => void
  onRenameDone: () => void
}

/** Who draws the nodes of each kind. A subsystem that has a card for one puts it here. */
export const entityBodies: { readonly [kind: string]: ComponentType<EntityBodyProps> | undefined } = {
  agent: ({ node }) => <EntityCard node={node} kind="agent" />,
  terminal: TerminalCard,
  watcher: WatcherCard,
  timer: TimerCard,
  task: PlainCard,
  requests: PlainCard,
  artifacts: PlainCard,
  herdr: PlainCard,
}

export interface WorkDetailProps {
  node: CanvasNode
  onClose: () => void
}

/** What opens over the page for the work that a node keeps. */
export const workDetails: { readonly [kind: string]: ComponentType<WorkDetailProps> | undefined } = {}
