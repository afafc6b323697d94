/*
 * Runs the whole application against a fake bridge whose agent plays a fixed conversation. A
 * prompt calls talk, which sends its events through say to each registered listener. The canvas
 * and the bridge must be in place before App is rendered. The helpers put on window open and close
 * the chat or send further events by hand.
 */
import '../ui/theme.css'
import { createRoot } from 'react-dom/client'
import type { CanvasNode } from '../../shared/canvas/types.ts'
import type { ChatEvent } from '../../shared/ipc/records/chat.ts'
import { App } from '../app/app.tsx'
import { replaceOrlendApi } from '../app/bridge.ts'
import type { PageBridge } from '../app/bridge.ts'
import { closeWorkbenchSurface } from '../app/dock.ts'
import { openChatSurface } from '../chat/index.ts'
import { makeFakeBridge, makeFakeStation } from './fake-bridge.ts'

// The whole page with an agent that talks.

const AGENT = 'local:default'
const listeners = new Set<(event: ChatEvent) => void>()
/**
 * Events go to those listening at this moment and are not kept: with no listener they are lost.
 */
const say = (kind: string, payload: unknown) =>
  listeners.forEach((listener) => listener({ agentKey: AGENT, kind, payload }))
/**
 * Answers and thoughts have the same payload and differ in kind alone.
 */
const chunk = (text: string, kind = 'agent_message_chunk') => say(kind, { content: { type: 'text', text } })

const call = (toolCallId: string, title: string, status: string, rest = {}) =>
  say('tool_call', { toolCallId, title, status, ...rest })

/**
 * Sends everything in one go, without waiting. The talk ends with an open question and a call
 * still in progress, and nothing later in it settles either.
 */
function talk(): void {
  chunk('The totals are floats today. I look at where they are made.', 'agent_thought_chunk')
  call('t1', 'Read src/cart/totals.ts', 'completed', {
    rawInput: { path: 'src/cart/totals.ts' },
    rawOutput: 'ok',
  })
  call('t2', 'grep "toFixed" src', 'completed')
  call('t3', 'npm test -- cart', 'failed', { rawOutput: '2 failing: order 311, order 1207' })
  chunk(
    'Rounding happens twice: once per line, and once more for the basket. Two orders differ by a cent because of that.\n\nI would keep every amount in integer cents and round only where a percentage is applied:\n\n  const tax = Math.round(cents * rate)\n\nThe stored orders have to be ported along.',
  )
  say('plan', {
    entries: [
      { content: 'Port the cart totals to integer cents', status: 'completed' },
      { content: 'Port the two failing orders', status: 'in_progress' },
      { content: 'Run the whole suite', status: 'pending' },
    ],
  })
  // The reply goes to chatPermission, which accepts any choice and sends no further event, so "t4"
  // stays in progress.
  say('permission_request', {
    requestId: '1',
    toolCall: { title: 'npm run migrate -- --orders', kind: 'execute' },
    options: [
      { optionId: 'allow_once', name: 'Allow once' },
      { optionId: 'allow_always', name: 'Always allow' },
      { optionId: 'deny', name: 'Deny' },
    ],
  })
  call('t4', 'Wait for the migration', 'in_progress')
  say('usage_update', { totalTokens: 18_412 })
}

/**
 * Each round sends four events, so count is rounded up to a multiple of four: talkOn(10) runs for
 * 0, 4 and 8 and sends twelve. The call ids start again at "call 0" each time.
 */
function talkOn(count: number): void {
  for (let item = 0; item < count; item += 4) {
    chunk(`Thought ${item}`, 'agent_thought_chunk')
    chunk(`Answer ${item}: ${'The cart keeps its totals in cents, and every line rounds once. '.repeat(4)}`)
    call(`call ${item}`, `Read src/cart/part-${item}.ts`, 'completed', { rawOutput: 'export {}' })
    say('status', { text: `step ${item} done` })
  }
}

const chat: PageBridge = {
  chatOpen: async () => ({
    ok: true,
    sessionId: '01K5A1-session',
    resumed: false,
    models: [
      { modelId: 'model-x', description: 'Model X, the careful one' },
      { modelId: 'model-y', description: 'Model Y' },
    ],
  }),
  // The prompt itself is not looked at: each one plays the same talk with the same call ids. All
  // events are out before the promise settles with the end of the turn.
  chatPrompt: async () => {
    talk()
    return { ok: true, stopReason: 'end_turn' }
  },
  chatPermission: async () => ({ ok: true }),
  chatSetModel: async () => ({ ok: true }),
  // The returned function takes the listener out again. As the listeners form a set, adding the
  // same one twice still delivers each event once.
  onChatEvent: (listener) => {
    listeners.add(listener)
    return () => listeners.delete(listener)
  },
}

/**
 * The agent's name is the AGENT that say sends as agentKey; the two must stay equal for the events
 * to belong to this card.
 */
const node: CanvasNode = {
  id: 'scout',
  type: 'text',
  text: 'Scout',
  x: 40,
  y: 80,
  width: 220,
  height: 110,
  devev: { entity: { kind: 'agent', name: AGENT } },
}
const station = makeFakeStation()
station.canvases.set('factory', { doc: { nodes: [node], edges: [] }, revision: 1 })
// Spread last, so the chat methods replace those of the same name in the fake bridge.
replaceOrlendApi({ ...makeFakeBridge(station), ...chat })
Object.assign(window, {
  chat,
  chunk,
  say,
  talkOn,
  openChat: () => openChatSurface(node),
  // Built from the node id, which gives "chat:scout"; it has to match the id under which the chat
  // surface was opened.
  closeChat: () => closeWorkbenchSurface(`chat:${node.id}`),
})
createRoot(document.getElementById('root')!).render(<App />)
