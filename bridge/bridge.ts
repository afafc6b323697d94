import type { BridgeContext } from '../shared/ipc/bridge-context.ts'
import { PUSHES, type PushKey } from '../shared/ipc/channel-uses.ts'
import { IPC_CHANNELS } from '../shared/ipc/channels.ts'
import type { ChatEvent } from '../shared/ipc/records/chat.ts'
import type { FramletApi, Listener, OrlendRendererApi, Unsubscribe } from '../shared/ipc/page-api.ts'
import { isLoopbackAuthority, parseAddress, TRUSTED_RENDERER_URL } from '../shared/ipc/trusted-page.ts'
import { createCalls } from './calls.ts'
import { answerCanvasFlushes } from './canvas-flush.ts'
import { answerCanvasQuiesces } from './canvas-quiesce.ts'
import { answerNodeRefs } from './node-refs.ts'
import { answerSurfaceChallenges } from './surface-receipt.ts'
import { passOn, passOnTerminalEvents } from './terminal-events.ts'

/** Runs in every document of the window. Only our own page gets the globals, and through them can answer what is asked. */
export function startBridge(context: BridgeContext): void {
  const { finalWriteMetadata, onCanvasQuiesceAndFlushRequested } = answerCanvasQuiesces(context)
  const { doctor, selectFolder, readDirectory, probeCodex, tavikDryRun, ...calls } = createCalls(context)

  const framletApi: Members<FramletApi> = { doctor, selectFolder, readDirectory, probeCodex, tavikDryRun }
  const orlendApi: Members<OrlendRendererApi> = {
    ...calls,
    ...subscriptions(context),
    ...passOnTerminalEvents(context),
    // An agent is read on once the page has taken what it said.
    onChatEvent: passOn<ChatEvent>(context, IPC_CHANNELS.chatEvent, ({ agentKey }) => ({ agentKey })),
    ...answerSurfaceChallenges(context),
    ...answerNodeRefs(context),
    ...answerCanvasFlushes(context),
    onCanvasQuiesceAndFlushRequested,
    platform: context.platform,
    writeCanvas: (name, doc, expectedRevision) =>
      calls.writeCanvas(name, doc, expectedRevision, ...finalWriteMetadata('canvas.write')),
    createCanvas: (name) => calls.createCanvas(name, ...finalWriteMetadata('canvas.create')),
  }

  if (!mayHaveGlobals(context.documentUrl)) return
  context.exposeToPage('framlet', framletApi)
  context.exposeToPage('orlend', orlendApi)
}

/** What the page sees as typed methods are here plain roads for whatever it passes. */
type Members<Api> = {
  readonly [Member in keyof Api]: Api[Member] extends (...args: never) => unknown
    ? (...args: any[]) => unknown
    : Api[Member]
}

type Subscriptions = {
  readonly [Key in PushKey as `on${Capitalize<Key>}`]: (listener: Listener<unknown>) => Unsubscribe
}

function subscriptions(context: Pick<BridgeContext, 'on'>): Subscriptions {
  const methods = PUSHES.map((key) => [
    `on${key[0]!.toUpperCase()}${key.slice(1)}`,
    (listener: Listener<unknown>) => context.on(IPC_CHANNELS[key], (payload) => listener(payload)),
  ])
  return Object.fromEntries(methods) as Subscriptions
}

function mayHaveGlobals(documentUrl: string | undefined): boolean {
  if (documentUrl === TRUSTED_RENDERER_URL) return true
  const url = parseAddress(documentUrl)
  return url !== undefined && isLoopbackAuthority(url)
}
