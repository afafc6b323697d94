/*
 * Turns a page's requests into router calls and sends session events back to the pages that watch.
 * The attachments map is the shared state: it ties each lease to its page, host and stream, and a
 * lease works only for the page that obtained it. Events from the router go to each stream of
 * their run, and the page reports on the same channel how far it has taken them. Releasing removes
 * the map entry first and then tells the router, whether the page asked, another took over or the
 * page went away.
 */
import type { Channels, PageContents } from '../../platform/index.ts'
import { DEFAULT_STATION_HOST_ID } from '../../shared/canvas/station-hosts.ts'
import { IPC_CHANNELS } from '../../shared/ipc/channels.ts'
import type { TerminalApi } from '../../shared/ipc/page-api.ts'
import type {
  SessionSummary,
  TerminalAttachInput,
  TerminalAttachResult,
  TerminalCreateInput,
  TerminalLease,
} from '../../shared/ipc/records/terminal.ts'
import { type CallsOf, pushTo } from '../ipc/calls.ts'
import { openInputOf } from './open-input.ts'
import type { TermPlane } from './term-plane.ts'
import { TerminalStream } from './terminal-stream.ts'

interface Options {
  readonly messages: Pick<Channels, 'on'>
  readonly plane: Pick<TermPlane, 'router' | 'host'>
  /** The machine that a card's host means here; fails for one that cannot be reached. */
  readonly machineOf?: (hostId: string) => Promise<string>
  /** Messages may wait for somebody to look at the terminal. */
  readonly onAttached?: (bindingId: string) => void
}

interface Attachment {
  readonly lease: TerminalLease
  readonly hostId: string
  readonly page: PageContents
  /** One for all that the page has attached to the same run. */
  readonly stream: TerminalStream
}

type RunKey = Pick<TerminalLease, 'bindingId' | 'epoch'>

/** The page's operations on terminals. What a page has attached to is released when the page goes away. */
export function terminalCalls({
  messages,
  plane: { router, host },
  machineOf = async (hostId) => hostId,
  onAttached,
}: Options): CallsOf<TerminalApi> {
  const attachments = new Map<string, Attachment>()
  const watchedPages = new WeakSet<PageContents>()

  // A lease id of another page gives undefined, just like an unknown one, so callers refuse both
  // alike.
  const ownAttachment = (page: PageContents, leaseId: string) => {
    const attachment = attachments.get(leaseId)
    return attachment?.page === page ? attachment : undefined
  }

  // The set matters because several leases of a page can share a stream: with control and observe
  // on one run, an event is still added once. Without a page, the streams of all viewers are
  // meant. The epoch keeps a former run of the same binding apart.
  const streamsOf = ({ bindingId, epoch }: RunKey, page?: PageContents) => {
    const streams = new Set<TerminalStream>()
    for (const { lease, page: viewer, stream } of attachments.values()) {
      const isMeant = lease.bindingId === bindingId && lease.epoch === epoch
      if (isMeant && (page === undefined || page === viewer)) streams.add(stream)
    }
    return streams
  }

  router.subscribe((event) => {
    for (const stream of streamsOf(event)) stream.add(event)
  })
  messages.on(IPC_CHANNELS.terminalEvent, ({ sender }, taken) => {
    // Only the sender's own streams hear of this, so one page cannot report progress for another.
    const { seq, ...run } = taken as RunKey & { readonly seq: number }
    for (const stream of streamsOf(run, sender)) stream.taken(seq)
  })

  const machine = async (hostId: unknown) => {
    // Missing, blank or non-string hosts mean the default station and skip machineOf; " x " is
    // looked up as "x".
    const id = textOf(hostId)?.trim()
    return id ? machineOf(id) : DEFAULT_STATION_HOST_ID
  }

  return {
    // Both words mean every host, so they must not be looked up as a machine.
    terminalList: async (_page, hostId) =>
      hostId === '*' || hostId === 'all' ? router.listAll() : router.list(await machine(hostId)),
    terminalGet: async (_page, id, hostId) => router.get(String(id), await machine(hostId)),
    terminalKill: async (_page, id, hostId) => router.kill(String(id), await machine(hostId)),
    terminalBindCanvas: async (_page, id, place, hostId) =>
      router.bindCanvas(String(id), place, await machine(hostId)),
    terminalCreate: (_page, input) => create(input),
    terminalAttach: (page, input) => attach(page, input),
    terminalRelease: (page, leaseId) => {
      const own = ownAttachment(page, leaseId)
      // With no attachment of its own, nothing in the map equals undefined, so nothing is released
      // and the answer is false.
      releaseWhere((attachment) => attachment === own)
      return own !== undefined
    },
    terminalWrite: (page, leaseId, data, encoding) => {
      const attachment = ownAttachment(page, leaseId)
      if (!attachment) return false
      const text = encoding === 'base64' ? Buffer.from(String(data), 'base64').toString() : String(data)
      // The stream hears of the input before the router does, and so before any output that
      // answers it.
      attachment.stream.typed(text)
      return router.write(attachment.lease, text, attachment.hostId)
    },
    terminalResize: (page, leaseId, cols, rows) => {
      const attachment = ownAttachment(page, leaseId)
      if (!attachment) return false
      return router.resize(attachment.lease, Number(cols), Number(rows), attachment.hostId)
    },
  }

  async function create(given: TerminalCreateInput): Promise<SessionSummary> {
    const open = openInputOf(given)
    const input = { ...open, hostId: await machine(open.hostId) }
    // A blank harness counts as none and makes a plain session through the router. Any other goes
    // to the seats of the local host, with the agent key.
    const harness = textOf(given?.harness)?.trim()
    if (!harness) return router.create(input)
    return host.seats.start({ ...input, harness, agentKey: textOf(given.agentKey) })
  }

  async function attach(page: PageContents, input: TerminalAttachInput): Promise<TerminalAttachResult> {
    const { bindingId, mode, takeover } = input
    const hostId = await machine(input.hostId)
    // Drops control of this binding whichever page holds it, while observers stay. The router is
    // asked to release before it is asked to attach, though the releases are not awaited.
    if (mode === 'control' && takeover) {
      releaseWhere(({ lease }) => lease.bindingId === bindingId && lease.mode === 'control')
    }
    const result = await router.attach({ bindingId, mode, takeover, hostId })
    if (!result.ok) return result
    // The page may have gone during the waits above. Its end events would then no longer come, so
    // the new lease is handed back here.
    if (page.isDestroyed()) {
      void router.release(result.lease, hostId)
      return { ok: false, message: 'renderer gone' }
    }
    // The default is evaluated only when the set is empty, so a stream is opened for the page's
    // first lease on a run and reused after that.
    const [stream = openStream(page, result.lease, hostId)] = streamsOf(result.lease, page)
    attachments.set(result.lease.leaseId, { lease: result.lease, hostId, page, stream })
    watch(page)
    onAttached?.(bindingId)
    return result
  }

  function openStream(page: PageContents, { bindingId }: RunKey, hostId: string): TerminalStream {
    return new TerminalStream({
      send: (event) => {
        try {
          pushTo(page, 'terminalEvent', event)
        } catch {
          // A page that cannot be sent to loses all its attachments, not only those of this
          // stream.
          releaseWhere((attachment) => attachment.page === page)
        }
      },
      attachAnew: async () => {
        // The observing lease is wanted only for the result that comes with it. It is returned at
        // once and never enters the attachments.
        const result = await router.attach({ bindingId, mode: 'observe', hostId })
        if (result.ok) void router.release(result.lease, hostId)
        return result
      },
    })
  }

  /** The document that attached may go while the page's contents stay. */
  function watch(page: PageContents): void {
    // One set of listeners per page is enough, as they look up the attachments when they fire.
    // They stay after a reload and serve the next document too.
    if (watchedPages.has(page)) return
    watchedPages.add(page)
    for (const end of ['destroyed', 'render-process-gone', 'did-start-loading'] as const) {
      page.on(end, () => releaseWhere((attachment) => attachment.page === page))
    }
  }

  function releaseWhere(isMeant: (attachment: Attachment) => boolean): void {
    // A Map may lose entries while it is iterated, so no copy is needed.
    for (const [leaseId, attachment] of attachments) {
      if (!isMeant(attachment)) continue
      // Removed before the router answers, so the lease is dead for the page at once, even if the
      // release fails.
      attachments.delete(leaseId)
      router.release(attachment.lease, attachment.hostId).catch(() => {})
    }
  }
}

const textOf = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined)
