import type { JournalEntry, TermHostEvent, TerminalLease } from '../../../shared/ipc/records/terminal.ts'
import { messageOf } from '../../../shared/message-of.ts'
import type { PageBridge } from '../../app/bridge.ts'
import type { TerminalView, ViewedSession } from './terminal-view.ts'

export const ATTACHING = 'attaching…'
export const OUT_OF_REACH = 'out of reach'

const FIRST_RETRY_MS = 1000
const LONGEST_RETRY_MS = 10_000

export interface AttachmentOptions {
  readonly api: PageBridge | undefined
  readonly view: Pick<TerminalView, 'replay' | 'session'> & {
    readonly output: Pick<TerminalView['output'], 'write' | 'room'>
  }
  readonly bindingId: string
  readonly hostId: string
  readonly onStatus: (status: string) => void
  /** After every successful attach. */
  readonly onAttached: () => void
  /** The run with this epoch is over. */
  readonly onExit: (epoch: string) => void
  /** The binding has no run to attach to. */
  readonly onMissing: () => void
}

export interface Attachment {
  /** Attaches again if the binding runs in another epoch than the one that is shown. */
  readonly follow: (epoch: string) => void
  readonly release: () => void
}

/** Shows a session in a view and gives the view its keyboard, until it is released. The session runs on. */
export function attachTerminal(options: AttachmentOptions): Attachment {
  const { api, view, bindingId, hostId, onStatus, onAttached, onExit, onMissing } = options
  if (!api?.terminalAttach || !api.onTerminalEvent || !bindingId) {
    onStatus('terminal unavailable')
    return { follow: () => undefined, release: () => undefined }
  }
  const { terminalAttach } = api

  let lease: TerminalLease | undefined
  /** The newest output that the view has. */
  let lastSeq = -1
  /** What arrives while an attach is being answered. */
  let early: TermHostEvent[] = []
  let ended = false
  /** What the run in view has not got yet. A run that replaces it starts with a new one. */
  let typed = { text: '', sending: false }
  let attempt = 0
  let attaching = false
  /** Its host does not answer. */
  let isAway = false
  let retry: ReturnType<typeof setTimeout> | undefined
  let retryDelay = FIRST_RETRY_MS

  const session: ViewedSession = {
    input: (text) => {
      typed.text += text
      void sendTyped()
    },
    resize: ({ cols, rows }) => {
      if (lease) void api.terminalResize?.(lease.leaseId, cols, rows).catch(ignore)
    },
  }

  const unsubscribe = api.onTerminalEvent((event) => {
    if (event.bindingId !== bindingId) return
    if (lease) show(event)
    else if (attaching) early.push(event)
    // The session's further output waits for this.
    return view.output.room
  })
  void attach()

  return {
    follow: (epoch) => {
      if (attaching || lease?.epoch === epoch) return
      typed = { text: '', sending: false }
      void attach(isAway)
    },
    release: () => {
      attempt++
      clearTimeout(retry)
      // Written at once: it arrives after what was sent before.
      if (typed.text && !ended) void write(typed.text)
      typed = { text: '', sending: false }
      unsubscribe()
      letGo()
    },
  }

  /** What is typed meanwhile waits for the answer, unless there may be none for long. */
  async function attach(isRetry = false): Promise<void> {
    const mine = ++attempt
    clearTimeout(retry)
    letGo()
    early = []
    attaching = true
    ended = false
    if (!isRetry) {
      view.session = session
      onStatus(ATTACHING)
    }
    try {
      const answer = await terminalAttach({ bindingId, mode: 'control', takeover: true, hostId })
      if (mine !== attempt) {
        if (answer.ok) release(answer.lease)
        return
      }
      isAway = false
      if (!answer.ok) {
        if (answer.unreachable) return waitForHost()
        onMissing()
        return onStatus(answer.message || 'not running')
      }

      const { screen, journal, status } = answer
      lease = answer.lease
      view.session = session
      retryDelay = FIRST_RETRY_MS
      if (screen && screen.lines.length > 0) {
        lastSeq = screen.seq
        view.replay(screen.lines.join('\r\n'))
      } else {
        lastSeq = journal.at(-1)?.seq ?? -1
        view.replay(journal.map(outputOf).join(''))
      }
      onStatus('control')
      if (status === 'exited' || journal.some(({ type }) => type === 'exit')) exited()
      for (const event of early.splice(0)) show(event)
      onAttached()
    } catch (cause) {
      if (mine === attempt) onStatus(messageOf(cause))
    } finally {
      if (mine === attempt) {
        attaching = false
        void sendTyped()
      }
    }
  }

  /** The session may run on there. What is typed has nowhere to go, and is not kept for a moment that nobody knows. */
  function waitForHost(): void {
    letGo()
    isAway = true
    typed = { text: '', sending: false }
    onStatus(OUT_OF_REACH)
    retry = setTimeout(() => void attach(true), retryDelay)
    retryDelay = Math.min(2 * retryDelay, LONGEST_RETRY_MS)
  }

  function show(event: TermHostEvent): void {
    if (event.epoch !== lease?.epoch) return
    if (event.type === 'lost' && event.leaseId === lease.leaseId) return waitForHost()
    if (event.type === 'exit') exited()
    if (event.type !== 'output' || event.seq <= lastSeq) return
    lastSeq = event.seq
    view.output.write(event.data)
  }

  /** Typing takes control back from another client. */
  async function sendTyped(): Promise<void> {
    const mine = typed
    if (mine.sending || attaching) return
    mine.sending = true
    while (mine.text && mine === typed && lease && !ended) {
      const { epoch } = lease
      const next = mine.text
      mine.text = ''
      if ((await write(next)) || mine !== typed || ended) continue
      await attach()
      if (lease?.epoch === epoch) await write(next)
      else mine.text = ''
    }
    mine.text = ''
    mine.sending = false
  }

  /** False when somebody else has control. */
  async function write(text: string): Promise<boolean> {
    return !lease || (await api!.terminalWrite?.(lease.leaseId, text).catch(ignore)) !== false
  }

  function exited(): void {
    ended = true
    onStatus('exited')
    onExit(lease!.epoch)
  }

  function letGo(): void {
    view.session = undefined
    if (lease) release(lease)
    lease = undefined
  }

  function release({ leaseId }: TerminalLease): void {
    api!.terminalRelease?.(leaseId).catch(ignore)
  }
}

const ignore = () => undefined

const outputOf = (entry: JournalEntry): string => (entry.type === 'output' ? entry.data : '')
