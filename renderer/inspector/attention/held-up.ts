/*
 * Merges the held-up work that the kernel reports with the chats and panes on the page that wait
 * for an answer, and publishes it as one sorted list. A change in any of the sources asks for a
 * new derivation, which reads all stores afresh once things are quiet. Agents on canvases that
 * were left are remembered in a map at module level, filled at the moment of the switch, so that
 * their questions can still be given a place.
 */
import { createStore } from 'zustand/vanilla'
import { cardTitle } from '../../../shared/canvas/node-title.ts'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import type { HeldUp } from '../../../shared/ipc/records/factory.ts'
import { sameValue } from '../../app/document/values.ts'
import { kernel$ } from '../../app/kernel.ts'
import { type PageState, state$ } from '../../app/state.ts'
import { chatAgentKeyOf, chatCoarse$ } from '../../chat/index.ts'
import type { ChatCoarseByKey } from '../../chat/index.ts'
import { herdrFacts$ } from '../../herdr/index.ts'
import type { HerdrFacts } from '../../herdr/index.ts'
import { whenQuiet } from './when-quiet.ts'

/** All work that does not go on by itself; nothing as long as that is not known. */
export const heldUp$ = createStore<readonly HeldUp[] | undefined>()(() => undefined)

/** Changes that belong together are one. */
const GATHER_MS = 50

/**
 * The node as it was when its canvas was left; later changes to that canvas do not reach it.
 */
interface Place {
  readonly canvasName: string
  readonly node: CanvasNode
}

/** Who chats on the canvases that the operator has left: his agents go on there, and may ask him. */
const left = new Map<string, Place>()

/**
 * Old entries of this canvas go first, so an agent deleted since the last visit does not linger.
 */
function leave({ canvasName, doc }: Pick<PageState, 'canvasName' | 'doc'>): void {
  for (const [key, place] of left) if (place.canvasName === canvasName) left.delete(key)
  for (const node of doc.nodes) {
    const key = chatAgentKeyOf(node)
    if (key) left.set(key, { canvasName, node })
  }
}

/** Keeps it up to date; answers how to stop. */
export function followHeldUp(): () => void {
  const publish = () => {
    const { heldUp } = kernel$.getState()
    // While the kernel's list is undefined the result is too, even if a chat is asking.
    const next = heldUp && questionsFirst([...heldUp, ...heldUpOnPage()])
    // The list is built anew each time, so without a comparison by value every derivation would
    // notify the subscribers.
    if (!sameValue(next, heldUp$.getState())) heldUp$.setState(next, true)
  }
  const derivation = whenQuiet(GATHER_MS, publish)
  const stops = [
    kernel$.subscribe((now, before) => now.heldUp !== before.heldUp && derivation.ask()),
    chatCoarse$.subscribe(derivation.ask),
    herdrFacts$.subscribe(derivation.ask),
    state$.subscribe((now, before) => {
      // Must happen right here with the state before: by the time the derivation runs, the store
      // holds the new document.
      if (now.canvasName !== before.canvasName) leave(before)
      if (now.docVersion !== before.docVersion) derivation.ask()
    }),
    derivation.stop,
  ]
  publish()
  return () => stops.forEach((stop) => stop())
}

/** Those of the open canvas before the others. */
function questionsFirst(all: readonly HeldUp[]): readonly HeldUp[] {
  const { canvasName } = state$.getState()
  // The sort is stable, so within a rank the kernel's entries stay ahead of those from the page.
  const rank = (one: HeldUp) => (one.kind !== 'asks' ? 2 : one.canvasName === canvasName ? 0 : 1)
  return all.toSorted((a, b) => rank(a) - rank(b))
}

function heldUpOnPage(): readonly HeldUp[] {
  const { canvasName, doc } = state$.getState()
  return [
    ...askingChats(canvasName, doc.nodes, chatCoarse$.getState()),
    ...blockedPanes(canvasName, doc.nodes, herdrFacts$.getState().byNodeId),
  ]
}

// The main process does not read what these two show.

function askingChats(
  canvasName: string,
  nodes: readonly CanvasNode[],
  chats: ChatCoarseByKey,
): readonly HeldUp[] {
  const asking = Object.entries(chats).filter(([, chat]) => chat?.pendingPermissionId !== undefined)
  return asking.map(([key]) => {
    // The open canvas comes before the remembered ones, whose node may be out of date. A key found
    // in neither is put on the open canvas with an empty `nodeId` and its key as `who`, which the
    // alert signals then use as the subject.
    const here = nodes.find((one) => chatAgentKeyOf(one) === key)
    const place = here ? { canvasName, node: here } : left.get(key)
    return {
      id: `chat:${key}`,
      kind: 'asks',
      canvasName: place?.canvasName ?? canvasName,
      nodeId: place?.node.id ?? '',
      agentId: place?.node.id,
      who: place ? cardTitle(place.node) : key,
      what: 'asks for permission in its chat',
      todo: 'Answer there.',
    }
  })
}

/**
 * Looks at the nodes of the open canvas alone; unlike chats, panes are not remembered after a
 * switch.
 */
const blockedPanes = (
  canvasName: string,
  nodes: readonly CanvasNode[],
  panes: HerdrFacts['byNodeId'],
): readonly HeldUp[] =>
  nodes
    .filter(({ id }) => panes[id]?.agentStatus?.toLowerCase() === 'blocked')
    .map((node) => ({
      id: `pane:${node.id}`,
      kind: 'stands',
      canvasName,
      nodeId: node.id,
      agentId: node.id,
      who: cardTitle(node),
      what: 'is blocked in its pane',
      todo: 'See there what it needs.',
    }))
