import { randomUUID } from 'node:crypto'
import type { Channels, ChannelListener, DesktopWindow, MessageBoxOptions } from '../../../platform/index.ts'
import { parseNodeRef } from '../../../shared/canvas/node-ref.ts'
import type { NodeRef } from '../../../shared/canvas/types.ts'
import { IPC_CHANNELS } from '../../../shared/ipc/channels.ts'
import { isTrustedMainWebContents } from '../../ipc/trusted-sender.ts'

/** What the page is told. It answers with the delivery id once it shows the node. */
export interface NodeRefOpened extends NodeRef {
  readonly ref: string
  readonly deliveryId: string
}

/** Throws when the page cannot be reached; the reference then waits. */
type Sink = (opened: NodeRefOpened) => void

export type NodeRefIngress = ReturnType<typeof makeNodeRefIngress>

/**
 * Takes references to nodes that come from outside and holds the newest until the page has shown it. `resolve` finds
 * the node among the stored canvases and fails when there is none; whoever followed the reference is told then.
 */
export function makeNodeRefIngress(
  resolve: (ref: NodeRef) => Promise<{ readonly key: string }>,
  tell: (message: MessageBoxOptions) => void = () => {},
) {
  let ready = false
  let sink: Sink | undefined
  /** Not yet acknowledged. */
  let active: { readonly uri: string; readonly id: string } | undefined
  /** Resolved and not yet sent. */
  let unsent: NodeRefOpened | undefined

  const send = () => {
    if (sink === undefined || unsent === undefined) return
    try {
      sink(unsent)
      unsent = undefined
    } catch {
      // The next page to connect gets it.
    }
  }

  const activate = async (uri: string) => {
    const delivery = { uri, id: randomUUID() }
    active = delivery
    unsent = undefined
    const parsed = parseNodeRef(uri)
    if (!ready || !parsed.ok) return
    const key = await resolve(parsed.value).then(
      (resolved) => resolved.key,
      () => undefined,
    )
    if (active !== delivery) return
    if (key === uri) {
      unsent = { ref: uri, ...parsed.value, deliveryId: delivery.id }
      send()
    } else {
      active = undefined
      reject('unresolved')
      tell(NOT_FOUND)
    }
  }

  const retryActiveNodeRef = () => {
    if (active !== undefined) void activate(active.uri)
  }

  return {
    queueNodeRefUri(uri: string): void {
      if (parseNodeRef(uri).ok) void activate(uri)
      else {
        active = unsent = undefined
        reject('invalid')
      }
    },
    /** The canvases can be read from now on. */
    open(): void {
      ready = true
      retryActiveNodeRef()
    },
    /** Sends the reference again, under a new id, unless the page has acknowledged it. */
    retryActiveNodeRef,
    acknowledge(deliveryId: unknown): void {
      if (active?.id === deliveryId) active = undefined
    },
    connect(next: Sink): () => void {
      sink = next
      send()
      return () => {
        if (sink === next) sink = undefined
      }
    },
    /** Nothing is delivered any more. */
    close(): void {
      ready = false
      sink = active = unsent = undefined
    },
  }
}

const NOT_FOUND: MessageBoxOptions = {
  type: 'info',
  title: 'Orlend Ruvoded',
  message: 'The card behind this link is not there.',
  detail: 'It was deleted, or its canvas was.',
  buttons: ['OK'],
  defaultId: 0,
  cancelId: 0,
}

export function latestNodeRefUri(commandLine: readonly string[]): string | undefined {
  return commandLine.findLast((argument) => parseNodeRef(argument).ok)
}

function reject(code: 'invalid' | 'unresolved'): void {
  console.error(`[node-ref] locator rejected (${code})`)
}

/** Connects the window's page whenever it has loaded, and brings the window forward for each reference. */
export function deliverNodeRefs(
  window: DesktopWindow,
  ingress: NodeRefIngress,
  channels: Pick<Channels, 'on' | 'removeListener'>,
  present: () => void,
): void {
  const { contents } = window
  let disconnect = () => {}

  contents.on('did-start-loading', () => {
    disconnect()
    ingress.retryActiveNodeRef()
  })
  contents.on('did-finish-load', () => {
    if (!isTrustedMainWebContents(contents)) return
    disconnect()
    disconnect = ingress.connect((opened) => {
      contents.send(IPC_CHANNELS.nodeRefOpened, opened)
      present()
    })
  })

  const onAcknowledged: ChannelListener = ({ sender }, deliveryId) => {
    if (isTrustedMainWebContents(sender)) ingress.acknowledge(deliveryId)
  }
  channels.on(IPC_CHANNELS.nodeRefOpenedAck, onAcknowledged)
  window.once('closed', () => {
    channels.removeListener(IPC_CHANNELS.nodeRefOpenedAck, onAcknowledged)
    disconnect()
  })
}
