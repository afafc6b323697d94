/*
 * Keeps terminal sessions in memory and plays their programs through callbacks. Creating a session
 * runs the program's start; writes and resizes reach it through a lease, and the text it returns
 * comes back as output. Output and exits take the session's next number, go into its journal and
 * then to the listeners if someone is attached. A page therefore has to create, then attach, then
 * write or resize with the lease id it was given. Attaching hands over the journal so far, and
 * later entries arrive as events.
 */
import type { OrlendRendererApi } from '../../shared/ipc/page-api.ts'
import type { JournalEntry, SessionSummary, TermHostEvent } from '../../shared/ipc/records/terminal.ts'

type TerminalCalls = Pick<
  OrlendRendererApi,
  | 'terminalAttach'
  | 'terminalCreate'
  | 'terminalGet'
  | 'terminalKill'
  | 'terminalRelease'
  | 'terminalResize'
  | 'terminalWrite'
  | 'onTerminalEvent'
>

interface Session {
  summary: SessionSummary
  seq: number
  cols: number
  rows: number
  leaseId: string
  readonly journal: JournalEntry[]
}

/** What runs in a terminal: its answers go to its screen. */
export interface FakeProgram {
  readonly start?: (size: { cols: number; rows: number }) => string
  readonly typed?: (text: string) => string
  readonly resized?: (size: { cols: number; rows: number }) => string
}

export interface FakeTerminals {
  readonly api: TerminalCalls
  readonly sessions: ReadonlyMap<string, Session>
  /** Everything that reached the programs, and every size. */
  readonly typed: string[]
  readonly sizes: string[]
  /** The program writes this. */
  readonly print: (bindingId: string, text: string) => void
  readonly exit: (bindingId: string) => void
}

/** Terminal sessions without processes, with the leases and numbers of the real ones. */
export function makeFakeTerminals(programOf: (bindingId: string) => FakeProgram): FakeTerminals {
  const sessions = new Map<string, Session>()
  const listeners = new Set<(event: TermHostEvent) => void>()
  const typed: string[] = []
  const sizes: string[] = []
  let count = 0

  // The journal takes the entry even with nobody attached; that is how text printed before the
  // first attach still reaches the page.
  const publish = (session: Session, entry: JournalEntry) => {
    session.journal.push(entry)
    if (!session.leaseId) return
    const { bindingId, epoch } = session.summary
    for (const listener of listeners) listener({ bindingId, epoch, ...entry })
  }
  const print = (bindingId: string, text = '') => {
    const session = sessions.get(bindingId)
    // Empty or missing text uses up no number, so seq has no gaps.
    if (session && text) publish(session, { type: 'output', seq: ++session.seq, data: text })
  }
  // Answers true just once per session, so a second kill gives false and adds no second exit
  // entry.
  const exit = (bindingId: string) => {
    const session = sessions.get(bindingId)
    if (!session || session.summary.status === 'exited') return false
    session.summary = { ...session.summary, status: 'exited' }
    publish(session, { type: 'exit', seq: ++session.seq, code: 0 })
    return true
  }
  const held = (leaseId: string) =>
    Array.from(sessions.values()).find((session) => session.leaseId === leaseId)

  const api: TerminalCalls = {
    // Creating again under the same bindingId puts a fresh session in place of the old one, with
    // an empty journal. The counter also numbers leases: a first create and attach give epoch 1
    // and lease 2.
    terminalCreate: async ({ bindingId, hostId = 'local', nodeId }) => {
      const summary: SessionSummary = {
        bindingId,
        hostId,
        nodeId,
        epoch: `epoch ${++count}`,
        status: 'running',
        cwd: '/',
        detached: false,
        createdAt: 0,
      }
      sessions.set(bindingId, { summary, seq: 0, cols: 80, rows: 24, leaseId: '', journal: [] })
      print(bindingId, programOf(bindingId).start?.({ cols: 80, rows: 24 }))
      return summary
    },
    terminalGet: async (bindingId) => sessions.get(bindingId)?.summary,
    terminalKill: async (bindingId) => exit(bindingId),
    terminalAttach: async ({ bindingId }) => {
      const session = sessions.get(bindingId)
      if (!session) return { ok: false, message: 'session not found' }
      const { summary, cols, rows, journal } = session
      // The new id overwrites the old one, so whoever attached earlier can no longer write, resize
      // or release.
      session.leaseId = `lease ${++count}`
      const lease = { leaseId: session.leaseId, bindingId, epoch: summary.epoch, mode: 'control' } as const
      // A copy, since publish goes on pushing to the session's own array.
      return { ok: true, lease, cols, rows, journal: [...journal], status: summary.status }
    },
    terminalRelease: async (leaseId) => {
      const session = held(leaseId)
      if (session) session.leaseId = ''
      return session !== undefined
    },
    terminalWrite: async (leaseId, text) => {
      const session = held(leaseId)
      if (!session) return false
      const { bindingId } = session.summary
      typed.push(text)
      print(bindingId, programOf(bindingId).typed?.(text))
      return true
    },
    terminalResize: async (leaseId, cols, rows) => {
      const session = held(leaseId)
      if (!session) return false
      // The same size again succeeds without telling the program or adding to sizes.
      if (session.cols === cols && session.rows === rows) return true
      Object.assign(session, { cols, rows })
      sizes.push(`${cols}×${rows}`)
      print(session.summary.bindingId, programOf(session.summary.bindingId).resized?.({ cols, rows }))
      return true
    },
    onTerminalEvent: (listener) => {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
  return { api, sessions, typed, sizes, print, exit }
}
