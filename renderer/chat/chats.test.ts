/*
 * Checks what the rest of the page learns from chats: the occupancy that a coarse record leads to,
 * the clues for the nodes of a document, and the dock forgetting a chat when its surface is
 * evicted.
 */
import { expect, test } from 'vitest'
import { agent, note } from '../../shared/canvas/fixtures.ts'
import { applyTransition, dock$ } from '../app/dock.ts'
import { listSubsystems } from '../app/subsystem-parts.ts'
import { initialWorkbenchState } from '../app/workbench.ts'
import { deriveOccupancy } from '../cards/occupancy.ts'
import { chatActivityFeed, clueFromChatCoarse } from './chat-coarse.ts'
import type { ChatCoarse } from './chat-coarse.ts'
import { openDockChat } from './chat-surfaces.ts'
import { chats } from './subsystem.tsx'

test.each<[string, Partial<ChatCoarse>]>([
  ['empty', { status: 'error' }],
  ['working', { status: 'error', turnBusy: true }],
  ['attention', { status: 'live', pendingPermissionId: '1' }],
  ['idle', { status: 'live' }],
  ['working', { status: 'live', hasBusyTools: true }],
])('of a chat: %s', (expected, chat) => {
  // Each row changes a quiet idle chat in a few fields. An error alone leaves the card empty, but
  // with turnBusy there is an occupant again, and it is working.
  const clue = clueFromChatCoarse({ status: 'idle', turnBusy: false, hasBusyTools: false, ...chat })
  expect(deriveOccupancy({ ...clue, nowMs: 0 })).toBe(expected)
})

test('the feed knows agents by their key and other nodes by their flags', () => {
  const doc = { nodes: [agent('a'), note('b', { flags: ['parked'] }), note('c')], edges: [] }
  const feed = chatActivityFeed(doc, {
    'local:a': { status: 'live', turnBusy: true, hasBusyTools: false },
  })
  // A note without flags and an id that is not in the document both give undefined; neither
  // throws.
  expect(['a', 'b', 'c', 'gone'].map(feed.clueFor)).toEqual([
    { hasOccupant: true, activity: { harness: 'working' } },
    { hasOccupant: false, flags: { parked: true, attention: false } },
    undefined,
    undefined,
  ])
})

test('a closed chat drops what it showed', () => {
  listSubsystems([chats])
  openDockChat({ agentKey: 'local:codex', title: 'Codex', nodeId: 'n' })
  expect(dock$.getState().chatById['chat:n']?.title).toBe('Codex')
  const { registry } = dock$.getState()
  // Evicting the surfaces of the registry must also remove the entry that openDockChat wrote under
  // 'chat:n', or its payload would outlive the surface.
  applyTransition({ state: initialWorkbenchState(), evicted: registry.surfaces })
  expect(dock$.getState().chatById).toEqual({})
})
