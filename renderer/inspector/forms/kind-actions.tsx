/*
 * Chooses the keys that a node's kind adds to the inspector's row. KindActions switches on the
 * kind, and the small components below it decide for themselves whether they have anything to act
 * on, returning null if not. What a key does is handed to other subsystems: chat, the terminal
 * surface, herdr, the work detail or the kernel. The state kept here is small: whether the kill
 * key is armed and whether the task form is open.
 */
import { Eye, Inbox, ListPlus, ListTodo, MessageSquare, Radio, SquareTerminal, SquareX } from 'lucide-react'
import { useState } from 'react'
import type { ReactNode } from 'react'
import { useStore } from 'zustand'
import { nodeKind } from '../../../shared/canvas/kinds.ts'
import { isFullyContained, isGroup } from '../../../shared/canvas/regions.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { nodeTitle } from '../../app/document/node-text.ts'
import { nativeBinding } from '../../app/document/terminal-binding.ts'
import { pulseAtOnce } from '../../app/kernel.ts'
import { nodePart } from '../../app/subsystem-parts.ts'
import { usePageState } from '../../app/state.ts'
import { chatAgentKeyOf, openChatSurface } from '../../chat/index.ts'
import { openWorkDetail } from '../../cards/card-requests.ts'
import { useTwoStep } from '../../cards/two-step.ts'
import { herdrFacts$, killHerdrPane, markHerdrPaneSeen, openHerdrTerminal } from '../../herdr/index.ts'
import { KindKey } from '../kind-key.tsx'
import { AddTask } from './add-task.tsx'

/** The keys that only one kind of node has. */
export function KindActions({ node }: { node: CanvasNode }): ReactNode {
  // The herdr and task keys are mounted with the node id as their React key. Selecting another
  // node of the same kind thus builds them anew; otherwise an armed kill or an open task form
  // would carry over to a node it was not meant for.
  switch (nodeKind(node)) {
    case 'agent':
      return (
        <>
          <ChatKey node={node} />
          <TerminalKey node={node} />
        </>
      )
    case 'terminal':
      return <TerminalKey node={node} />
    case 'herdr':
      return <HerdrKindKeys key={node.id} node={node} />
    case 'task':
      return <TaskKindKeys key={node.id} node={node} />
    case 'requests':
      return (
        <DetailKey node={node} label="Open request inbox" tooltip="open the request inbox">
          <Inbox />
        </DetailKey>
      )
    case 'watcher':
    case 'timer':
      return <SchedulerKindKeys node={node} />
    default:
      return null
  }
}

function ChatKey({ node }: { node: CanvasNode }) {
  if (!chatAgentKeyOf(node)) return null
  return (
    <KindKey label="Open chat" tooltip="talk to this agent" tone="cyan" onClick={() => openChatSurface(node)}>
      <MessageSquare />
    </KindKey>
  )
}

/**
 * Two things must hold: the subsystem for this kind knows how to open a surface, and the node is
 * bound to a native terminal. An agent without a binding therefore shows no terminal key.
 */
function TerminalKey({ node }: { node: CanvasNode }) {
  const { open } = nodePart(nodeKind(node))
  if (!open || !nativeBinding(node)) return null
  return (
    <KindKey label="Open terminal" tooltip="open the terminal surface" tone="cyan" onClick={() => open(node)}>
      <SquareTerminal />
    </KindKey>
  )
}

function HerdrKindKeys({ node }: { node: CanvasNode }) {
  // Taken from the store on its own, since the binding in the document says which pane it is but
  // not how its agent is doing. It decides whether the key for marking as seen appears, which
  // takes the status 'done' and a pane id.
  const status = useStore(herdrFacts$, ({ byNodeId }) => byNodeId[node.id]?.agentStatus)
  // The kill runs through press, never straight from the click, and the label, tooltip and
  // highlight all follow armed. Keep them together, as they are how the operator learns that
  // another click ends the pane.
  const { armed, press } = useTwoStep<'kill'>()
  const binding = node.devev?.herdr
  if (!binding) return null
  return (
    <>
      <KindKey
        label="Open work surface"
        tooltip={`open · ${binding.host}`}
        tone="cyan"
        onClick={() => openHerdrTerminal(node.id, binding, nodeTitle(node))}
      >
        <SquareTerminal />
      </KindKey>
      {binding.paneId && status === 'done' && (
        <KindKey
          label="Mark seen"
          tooltip="mark pane seen (done → idle)"
          tone="amber"
          onClick={() => markHerdrPaneSeen(node.id, binding)}
        >
          <Eye />
        </KindKey>
      )}
      {binding.paneId && (
        <KindKey
          danger
          label={armed ? 'Confirm kill pane' : 'Kill pane'}
          tooltip={armed ? 'click again to kill pane' : 'arm kill pane (3s)'}
          active={armed !== undefined}
          onClick={() => press('kill', () => killHerdrPane(node.id, binding))}
        >
          <SquareX />
        </KindKey>
      )}
    </>
  )
}

function TaskKindKeys({ node }: { node: CanvasNode }) {
  // The key toggles this and the form's onClose resets it. AddTask stays mounted either way and is
  // told through its open prop.
  const [adding, setAdding] = useState(false)
  return (
    <>
      <DetailKey node={node} label="Open task board" tooltip="open the full task board">
        <ListTodo />
      </DetailKey>
      <KindKey
        label={adding ? 'Close add task' : 'Add task'}
        tooltip="submit a task to this sink"
        active={adding}
        tone={adding ? 'cyan' : undefined}
        onClick={() => setAdding(!adding)}
      >
        <ListPlus />
      </KindKey>
      <AddTask nodeId={node.id} open={adding} onClose={() => setAdding(false)} />
    </>
  )
}

interface DetailKeyProps {
  node: CanvasNode
  label: string
  tooltip: string
  children: ReactNode
}

/**
 * Asks the subsystem for a Detail view first, so the key is absent for a kind that has none. The
 * remaining props, label and tooltip, go on to KindKey as they are.
 */
function DetailKey({ node, children, ...names }: DetailKeyProps) {
  if (!nodePart(nodeKind(node)).Detail) return null
  return (
    <KindKey {...names} tone="cyan" onClick={() => openWorkDetail(node.id)}>
      {children}
    </KindKey>
  )
}

/**
 * A timer or watcher is pulsed through the region around it, so without one the key is disabled,
 * and that is what the non-null assertion on regionId relies on. A region that merely overlaps the
 * node does not count. If regions A and B both contain it and A comes first in doc.nodes, A is
 * pulsed, even when B is the smaller one.
 */
function SchedulerKindKeys({ node }: { node: CanvasNode }) {
  // The first in the order of the document.
  const regionId = usePageState(
    ({ doc }) => doc.nodes.find((region) => isGroup(region) && isFullyContained(region, node))?.id,
  )
  return (
    <KindKey
      label="Pulse now"
      tooltip={regionId ? 'manual pulse of the containing region' : 'place inside a region to pulse'}
      disabled={!regionId}
      onClick={() => pulseAtOnce(regionId!, { summary: `manual pulse · ${nodeTitle(node)}` })}
    >
      <Radio />
    </KindKey>
  )
}
