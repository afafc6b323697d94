import type { SessionRecoveryCode } from '../../../shared/herdr/recovery.ts'
import type {
  HerdrRetainedFrames,
  HerdrScrollPoint,
  HerdrStreamEvent,
} from '../../../shared/ipc/records/herdr.ts'
import { messageOf } from '../../../shared/message-of.ts'
import type { PageBridge } from '../../app/bridge.ts'
import type { HerdrConnectionEvent } from '../connection.ts'
import { canAutoReconnect, herdr$, setConnectionEvent } from '../herdr-store.ts'
import { onHerdrMirrorChange } from '../mirror.ts'
import { getHerdrTerminal, setTerminalStreamId } from '../pane-views.ts'
import { base64ToBytes, utf8ToBase64 } from './base64.ts'
import type { HerdrClipboardImage } from './clipboard-image.ts'

/** What a stream draws on. */
export interface PaneScreen {
  /** How the pane looked before: to be seen until it draws itself. */
  readonly remember: (frames: HerdrRetainedFrames) => void
  /** With `isWhole` this text in UTF-8 takes the place of all that is there. */
  readonly draw: (bytes: Uint8Array, isWhole: boolean) => void
  /** The grid for which the pane is to draw. */
  readonly fit: () => Promise<Grid>
  /** The pane is there and has to learn its size, which may still change. */
  readonly settle: () => void
  /** Settles when there is room for more; nothing while there is. */
  readonly room: () => Promise<void> | undefined
}

interface Grid {
  readonly cols: number
  readonly rows: number
}

export interface PaneStreamOptions {
  readonly api: PageBridge | undefined
  readonly nodeId: string
  readonly screen: PaneScreen
  readonly onStatus: (status: string) => void
  readonly onPhase: (phase: PanePhase) => void
}

/** A pane that is "lost" or "gone" is taken up again if its host has it once more; one that has "ended" is not. */
export type PanePhase = 'opening' | 'open' | 'lost' | 'gone' | 'ended'

export interface PaneStream {
  readonly isOpen: () => boolean
  readonly input: (text: string) => void
  readonly pasteImage: (image: Extract<HerdrClipboardImage, { extension: string }>) => Promise<string>
  readonly resize: (grid: Grid) => void
  readonly scroll: (lines: number, at: HerdrScrollPoint) => void
  readonly release: () => void
}

/** After these the pane is probably still there. */
const RECONNECTS: ReadonlySet<SessionRecoveryCode> = new Set([
  'pipe_broken',
  'child_error',
  'stdin_error',
  'stdout_error',
  'stderr_error',
  'overflow',
  'unknown',
  'exit',
])

export const sessionRecoveryShouldAutoReconnect = (code: SessionRecoveryCode): boolean => RECONNECTS.has(code)

/**
 * How often a stream opens again by itself before the pane draws anything. The connection of the node counts too, but
 * begins anew whenever the card hears from the host.
 */
const MOST_REOPENS = 5

/** Takes over the pane of a node for as long as its view is open. The pane itself runs on. */
export function attachPane({ api, nodeId, screen, onStatus, onPhase }: PaneStreamOptions): PaneStream {
  let streamId: string | undefined
  let attempt = 0
  /** What arrives before the page knows the stream. */
  let early: HerdrStreamEvent[] | undefined
  let hasDrawn = false
  let reopens = 0
  let phase: PanePhase = 'opening'
  /** What was typed on the way to the pane: half a command would be worse than none. */
  let typed = ''
  let lastTerminalId = ''

  const bindingNow = () => getHerdrTerminal(nodeId)?.herdr
  const tell = (type: HerdrConnectionEvent['type']) => void setConnectionEvent(nodeId, { type })
  const enter = (next: PanePhase, status: string) => {
    phase = next
    if (next !== 'opening') typed = ''
    onPhase(next)
    onStatus(status)
  }

  const stops = [
    api?.onHerdrStreamEvent?.((event) => {
      if (event.streamId !== streamId) return void early?.push(event)
      show(event)
      // The pane's further output waits for this.
      return screen.room()
    }),
    onHerdrMirrorChange(({ hostId, kind, fresh }) => {
      if (kind === 'state' && fresh && hostId === bindingNow()?.host) tryAgain()
    }),
    herdr$.subscribe((now, before) => {
      const isBack = now.connectionByNodeId[nodeId]?.state === 'connected'
      if (isBack && before.connectionByNodeId[nodeId]?.state !== 'connected') tryAgain()
    }),
  ]
  if (api?.herdrStreamOpen && api.onHerdrStreamEvent) {
    void open()
    void remember()
  } else {
    enter('ended', 'herdr stream API unavailable')
  }

  return {
    isOpen: () => streamId !== undefined,
    input: (text) => {
      if (streamId) void send(streamId, text)
      else if (phase === 'opening') typed += text
      else onStatus('input dropped · stream not ready')
    },
    pasteImage: async ({ extension, dataBase64, byteLength }) => {
      const answer = await api!.herdrStreamPasteImage!(streamId!, extension, dataBase64)
      if (!answer.ok) throw new Error(answer.error)
      return answer.path || `${extension} · ${byteLength} B`
    },
    resize: ({ cols, rows }) => {
      if (streamId) void api?.herdrStreamResize?.(streamId, cols, rows).catch(ignore)
    },
    scroll: (lines, at) => {
      if (streamId) void api?.herdrStreamScroll?.(streamId, lines, at).catch(ignore)
    },
    release: () => {
      attempt++
      stops.forEach((stop) => stop?.())
      if (!streamId) return
      close(streamId)
      if (getHerdrTerminal(nodeId)?.streamId === streamId) setTerminalStreamId(nodeId)
      streamId = undefined
    },
  }

  /** The host may have watched the pane already. */
  async function remember(): Promise<void> {
    const mine = attempt
    const terminalId = bindingNow()?.terminalId
    const retained = terminalId && (await api!.herdrObserveRetained?.(terminalId).catch(ignore))
    if (retained && mine === attempt && !hasDrawn) screen.remember(retained)
  }

  async function open({ isAgain = false } = {}): Promise<void> {
    const mine = ++attempt
    const isOver = () => mine !== attempt
    const progress = (status: string) => enter('opening', isAgain ? 'reconnecting…' : status)
    const fail = (status: string, type: HerdrConnectionEvent['type']) => {
      tell(type)
      enter(type === 'pane_missing' ? 'gone' : lostOrEnded(), status)
    }
    progress('ensuring server…')
    try {
      const terminal = await findTerminal(isOver)
      if (isOver() || !terminal) return
      if (terminal.failure !== undefined) return fail(terminal.failure, terminal.type)
      const { cols, rows } = await screen.fit()
      if (isOver()) return
      progress(`attaching ${cols}×${rows}…`)
      const arrived: HerdrStreamEvent[] = (early = [])
      const answer = await api!.herdrStreamOpen!({ ...terminal, cols, rows, takeover: true }).finally(
        () => (early = undefined),
      )
      if (isOver()) return answer.ok ? close(answer.streamId) : undefined
      if (!answer.ok) return fail(answer.message || 'stream open failed', 'stream_drop')

      screen.remember(answer.retained)
      streamId = answer.streamId
      setTerminalStreamId(nodeId, answer.streamId)
      hasDrawn = false
      sendTyped(answer.streamId, terminal.terminalId)
      // A client that ends at once would otherwise count as a success, and be started again without end.
      if (!isAgain) opened()
      screen.settle()
      for (const event of arrived) if (event.streamId === streamId) show(event)
    } catch (cause) {
      if (!isOver()) fail(messageOf(cause), 'host_unreachable')
    }
  }

  /** A server that was started again gives its panes new terminals. Nothing once the view is closed. */
  async function findTerminal(isOver: () => boolean) {
    let binding = bindingNow()
    if (!binding) return undefined
    const server = await api!.herdrEnsureServer?.(binding.host, binding.session ?? null)
    if (server && !server.ok) {
      return { failure: server.message || 'ensure failed', type: 'host_unreachable' } as const
    }
    binding = bindingNow()
    if (isOver() || !binding) return undefined
    const { host: hostId, session = null, paneId } = binding
    const meta = paneId ? await api!.herdrGetMeta?.(hostId, session, paneId) : undefined
    const terminalId = (meta?.ok && meta.data.terminalId) || bindingNow()?.terminalId || binding.terminalId
    if (!terminalId) return { failure: 'no terminal id on bound pane', type: 'pane_missing' } as const
    return { hostId, session, terminalId }
  }

  async function send(id: string, text: string): Promise<void> {
    const answer = await api!.herdrStreamInput?.(id, utf8ToBase64(text)).catch(ignore)
    if (answer && !answer.ok) onStatus(`input failed: ${answer.error}`)
  }

  /** Not to another program, which a pane has after its server was started again. */
  function sendTyped(id: string, terminalId: string): void {
    if (typed && (!lastTerminalId || lastTerminalId === terminalId)) void send(id, typed)
    typed = ''
    lastTerminalId = terminalId
  }

  function opened(): void {
    tell('ok')
    enter('open', 'connected')
  }

  function show(event: HerdrStreamEvent): void {
    if (event.type === 'error') onStatus(event.message || 'stream error')
    if (event.type === 'closed') closed(event.code as SessionRecoveryCode)
    if (event.type !== 'frame') return
    const isFirst = !hasDrawn
    hasDrawn = true
    screen.draw(base64ToBytes(event.bytes), isFirst || event.full === true)
    if (!isFirst) return
    reopens = 0
    opened()
  }

  function closed(code: SessionRecoveryCode): void {
    streamId = undefined
    setTerminalStreamId(nodeId)
    tell('stream_drop')
    if (code === 'pane_gone') {
      tell('pane_closed')
      enter('gone', 'pane closed')
    } else if (!sessionRecoveryShouldAutoReconnect(code)) {
      enter('ended', code === 'client_close' ? 'detached' : `closed · ${code}`)
    } else if (canAutoReconnect(nodeId) && reopens < MOST_REOPENS) {
      reopen()
    } else {
      tell('reconnect_exhausted')
      enter(lostOrEnded(), `closed · ${code}`)
    }
  }

  function lostOrEnded(): PanePhase {
    return reopens < MOST_REOPENS ? 'lost' : 'ended'
  }

  /** The host answers again. */
  function tryAgain(): void {
    if ((phase === 'lost' || phase === 'gone') && reopens < MOST_REOPENS) reopen()
  }

  function reopen(): void {
    reopens++
    tell('reconnect_start')
    void open({ isAgain: true })
  }

  function close(id: string): void {
    void api!.herdrStreamClose?.(id).catch(ignore)
  }
}

const ignore = () => undefined
