import type { AgentActivity } from '../../shared/canvas/region-rollups.ts'
import {
  type AgentMessageResult,
  type ChatEvent,
  type ChatHistory,
  type ChatOpenResult,
  type ChatPromptResult,
  type ChatResult,
  LONGEST_MESSAGE,
  SILENT_MINUTES,
} from '../../shared/ipc/records/chat.ts'
import { messageOf } from '../../shared/message-of.ts'
import { AcpClient, AcpRpcError, type RpcId, type TeardownReceipt } from './acp-client.ts'
import type { AgentChild } from './agent-child.ts'
import { parseAgentKey, type AgentTarget } from './agent-keys.ts'
import { makeNodeDeleteService, type NodeDeleteService } from './node-delete-service.ts'
import {
  authSuffix,
  type ModelChoice,
  modelChoiceOf,
  offersAnswers,
  openedSessionId,
  stopReasonOf,
  updateOf,
} from './acp-answers.ts'
import { Conversation } from './conversation.ts'
import { type Chat, EndedChats } from './ended-chats.ts'
import { createEventFlow } from './event-flow.ts'
import { PermissionQuestions } from './permission-questions.ts'
import { idleMs, remoteSessionCeiling, sweepMs } from './remote-limits.ts'

const CLOSING = 'chat service is closing'
const SUPERSEDED = 'chat open superseded'
const METHOD_NOT_FOUND = -32601
const LOGIN_REQUIRED = -32000
const RESOURCE_NOT_FOUND = -32002

export interface ChatServiceOptions {
  /** Throws when the agent cannot be reached. */
  readonly startAgent: (target: AgentTarget) => AgentChild
  readonly isRemote: (host: string) => boolean
  /** Where an agent of this machine begins to work. */
  readonly workingDirectory: () => string
  readonly tell: (event: ChatEvent) => void
}

/** At most one conversation with each agent. No call throws: a refusal says why in its answer. */
export interface ChatService {
  /** What was said with an agent that has ended, as long as it has not come back. */
  readonly recall: (agentKey: string) => ChatHistory | undefined
  readonly open: (agentKey: string, resumeSessionId?: string) => Promise<ChatOpenResult>
  readonly prompt: (
    agentKey: string,
    text: string,
    contextBlocks?: readonly string[],
  ) => Promise<ChatPromptResult>
  /** How the prompt ends that the agent works on. */
  readonly turn: (agentKey: string) => Promise<ChatPromptResult>
  /** Opens the conversation when there is none, and answers all that the agent replies to the text. */
  readonly agentMessage: (agentKey: string, text: string) => Promise<AgentMessageResult>
  readonly answerPermission: (
    agentKey: string,
    requestId: string,
    optionId: string,
  ) => { readonly ok: boolean }
  readonly setModel: (agentKey: string, modelId: string) => Promise<ChatResult>
  /** Clean: the agent's program was seen to end. */
  readonly close: (agentKey: string) => Promise<{ readonly ok: boolean; readonly clean: boolean }>
  /** Closes the conversations with these agents, and tells the page why. */
  readonly closeOn: (concerns: (host: string, agentKey: string) => boolean, why: string) => void
  /** Whoever hears the events has, or has not, more of this agent to take than he can. */
  readonly hold: (agentKey: string, isHeld: boolean) => void
  /** By agent key. */
  readonly activity: () => ReadonlyMap<string, AgentActivity>
  /** How many agents work on a prompt. */
  readonly workingCount: () => number
  readonly nodeDeletes: NodeDeleteService
  /** From now on everything but closing is refused. Answers the ends that nobody saw. */
  readonly closeAll: () => Promise<readonly TeardownReceipt[]>
}

interface Session extends Chat {
  readonly host: string
  readonly client: AcpClient
  readonly questions: PermissionQuestions
  /** Until it has a session id. */
  opening?: Promise<ChatOpenResult>
  choice: ModelChoice
  /** While the agent takes up an earlier session: what it tells of it. */
  recalled?: Conversation
  /** While the agent works on a prompt. */
  turn?: Promise<ChatPromptResult>
  /** Runs anew with each word of the agent. */
  silence?: NodeJS.Timeout
  isSilent: boolean
  /** All of the answer, for somebody who wants it whole. */
  reply?: string[]
  /** When the operator, or whoever else talks to it, last had to do with it. */
  usedAt: number
}

export function createChatService({
  startAgent,
  isRemote,
  workingDirectory,
  tell,
}: ChatServiceOptions): ChatService {
  const events = createEventFlow(tell)
  const sessions = new Map<string, Session>()
  const ended = new EndedChats()
  const closings = new Map<string, Promise<TeardownReceipt>>()
  /** The last program of these agents was not seen to end. */
  const unclean = new Set<string>()
  let lastRequestId = 0
  const nodeDeletes = makeNodeDeleteService({
    refuse: () => (isClosing ? CLOSING : undefined),
    close: (agentKey) => close(agentKey),
  })
  let isClosing = false
  const sweep = setInterval(closeIdle, sweepMs()).unref()

  const isCurrent = (session: Session) => sessions.get(session.agentKey) === session && !isClosing

  /** The conversation that can be spoken in. */
  const liveSession = (agentKey: string): Session | undefined => {
    const session = sessions.get(agentKey)
    return session && !session.client.closed && session.sessionId !== '' ? session : undefined
  }

  const refusalOf = (agentKey: string): string | undefined => {
    if (isClosing) return CLOSING
    return nodeDeletes.isLocked(agentKey) ? 'agent is being deleted' : undefined
  }

  const use = (session: Session) => void (session.usedAt = Date.now())

  async function open(agentKey: string, resumeSessionId?: string): Promise<ChatOpenResult> {
    for (;;) {
      const refusal = refusalOf(agentKey)
      if (refusal) return refused(refusal)
      const closing = closings.get(agentKey)
      if (!closing) break
      await closing
    }
    const session = sessions.get(agentKey)
    if (session?.opening) {
      const opened = await session.opening
      // The page may have been loaded anew while the agent came.
      if (opened.ok) tellHistory(session)
      return opened
    }
    if (session) return goOn(session)
    const target = parseAgentKey(agentKey)
    if (!target) return refused(`invalid agent key: ${agentKey}`)
    const full = makeRoomOn(target.host)
    if (full) return refused(full)
    try {
      const opened = start(agentKey, target)
      opened.opening = begin(opened, resumeSessionId).finally(() => (opened.opening = undefined))
      return await opened.opening
    } catch (error) {
      return refused(messageOf(error))
    }
  }

  /** A page that was loaded anew knows nothing of what was said, nor of the questions that still wait. */
  function goOn(session: Session): ChatOpenResult {
    const { agentKey, sessionId, choice, questions, turn, isSilent } = session
    use(session)
    tellHistory(session)
    for (const request of questions.waiting) askOperator(agentKey, request)
    if (isSilent) events.tell({ agentKey, kind: 'silence', payload: undefined })
    return { ok: true, sessionId, resumed: false, ...offered(choice), ...(turn && { isAnswering: true }) }
  }

  function tellHistory(session: Session): void {
    const history = historyOf(session)
    if (history) events.tell({ agentKey: session.agentKey, kind: 'history', payload: history })
  }

  function start(agentKey: string, target: AgentTarget): Session {
    const client = new AcpClient(startAgent(target), {
      onNotification: (...message) => isCurrent(session) && hear(session, ...message),
      onAgentRequest: (...message) => isCurrent(session) && answer(session, ...message),
      onLost: (reason) => lose(session, reason),
      onDiagnostic: (line) => {
        if (isVerbose()) console.debug(`[acp:${target.host}:${target.profile}]`, line)
      },
    })
    const session: Session = {
      agentKey,
      host: target.host,
      client,
      questions: new PermissionQuestions(() => String(++lastRequestId)),
      sessionId: '',
      choice: { models: [] },
      said: ended.get(agentKey)?.said ?? new Conversation(),
      isSilent: false,
      usedAt: Date.now(),
    }
    sessions.set(agentKey, session)
    return session
  }

  async function begin(session: Session, resumeSessionId: string | undefined): Promise<ChatOpenResult> {
    const { client, host } = session
    let hint = ''
    const give = (error: string) => {
      if (!isCurrent(session)) return refused(SUPERSEDED)
      void end(session)
      return refused(error + hint)
    }
    const take = (sessionId: string, result: unknown, resumed: boolean): ChatOpenResult => {
      if (!isCurrent(session)) return refused(SUPERSEDED)
      use(session)
      session.sessionId = sessionId
      session.choice = modelChoiceOf(result)
      ended.delete(session.agentKey)
      unclean.delete(session.agentKey)
      if (resumed) tellHistory(session)
      return { ok: true, sessionId, resumed, ...offered(session.choice) }
    }
    try {
      hint = authSuffix(await client.initialize())
      // Where its login begins, only the other machine knows.
      const place = { cwd: isRemote(host) ? '.' : workingDirectory(), mcpServers: [] }
      if (resumeSessionId) {
        const params = { sessionId: resumeSessionId, ...place }
        session.recalled = new Conversation()
        const loaded = await client.request('session/load', params).catch((error: unknown) => {
          const code = error instanceof AcpRpcError ? error.code : undefined
          // An agent may also be unable to take up any.
          if (code === RESOURCE_NOT_FOUND || code === METHOD_NOT_FOUND) return undefined
          if (code !== LOGIN_REQUIRED) hint = ''
          throw new Error(`resume failed: ${messageOf(error)}`)
        })
        const { recalled } = session
        session.recalled = undefined
        // Some answer with nothing when all has been told, and others when they know of no such session.
        if (loaded || recalled.history?.updates.some(({ update }) => update.content)) {
          // Who was there knows more of it: half an answer, and when each was said.
          if (!session.said.history) session.said = recalled
          // What a tool was at when the agent ended, nobody will tell.
          session.said.add({ sessionUpdate: 'turn_over' }, 0)
          return take(resumeSessionId, loaded, true)
        }
      }
      const made = await client.request('session/new', place)
      const sessionId = openedSessionId(made)
      if (!sessionId) return give('session/new returned no sessionId')
      const opened = take(sessionId, made, false)
      if (opened.ok && (resumeSessionId || session.said.history)) noteForgotten(session)
      return opened
    } catch (error) {
      return give(messageOf(error))
    }
  }

  /** What was said before stands apart from what the agent knows, for every page. */
  function noteForgotten(session: Session): void {
    tellHistory(session)
    session.said.add({ sessionUpdate: 'forgotten' }, 0)
    events.tell({ agentKey: session.agentKey, kind: 'forgotten', payload: undefined })
  }

  async function prompt(
    agentKey: string,
    text: string,
    contextBlocks: readonly string[] = [],
    reply?: string[],
  ): Promise<ChatPromptResult> {
    if (isClosing) return refused(CLOSING)
    const session = liveSession(agentKey)
    if (!session) return refused('chat session not open — call chatOpen first')
    if (session.turn) return refused('turn in flight')
    session.said.ask(text)
    session.reply = reply
    session.turn = answerTo(session, [text, ...contextBlocks])
    return session.turn
  }

  /** No clock ends it: the agent's answer does, or the end of its program. */
  async function answerTo(session: Session, texts: readonly string[]): Promise<ChatPromptResult> {
    const { agentKey, client, sessionId } = session
    use(session)
    session.silence = setTimeout(() => noteSilence(session), SILENT_MINUTES * 60_000).unref()
    let stopReason: string | undefined
    try {
      const params = { sessionId, prompt: texts.map((text) => ({ type: 'text', text })) }
      stopReason = stopReasonOf(await client.request('session/prompt', params))
      return isCurrent(session) ? { ok: true, stopReason } : refused('chat session closed')
    } catch (error) {
      return refused(messageOf(error))
    } finally {
      // The page hears all of the answer before it hears that it is complete.
      if (isCurrent(session)) {
        session.said.add({ sessionUpdate: 'turn_over', stopReason }, 0)
        events.tell({ agentKey, kind: 'turn_over', payload: { stopReason } })
      }
      endQuestions(session)
      clearTimeout(session.silence)
      session.isSilent = false
      session.turn = undefined
      session.reply = undefined
      use(session)
    }
  }

  const turn = async (agentKey: string): Promise<ChatPromptResult> =>
    sessions.get(agentKey)?.turn ?? { ok: true, stopReason: 'end_turn' }

  /** An agent that waits for the operator's answer has nothing to say. */
  function noteSilence(session: Session): void {
    if (session.questions.waiting.length > 0) return
    session.isSilent = true
    events.tell({ agentKey: session.agentKey, kind: 'silence', payload: undefined })
  }

  function noteWord(session: Session): void {
    session.isSilent = false
    if (session.turn) session.silence?.refresh()
  }

  async function agentMessage(agentKey: string, text: string): Promise<AgentMessageResult> {
    if (isClosing) return refused(CLOSING)
    if (text.trim() === '') return refused('empty message')
    const opened = await open(agentKey)
    if (!opened.ok) return opened
    const reply: string[] = []
    const done = await prompt(agentKey, text, [], reply)
    return done.ok ? { ok: true, reply: reply.join('') } : done
  }

  function answerPermission(agentKey: string, requestId: string, optionId: string): { readonly ok: boolean } {
    const session = isClosing ? undefined : liveSession(agentKey)
    const id = session?.questions.take(requestId)
    if (!session || id === undefined) return { ok: false }
    use(session)
    noteWord(session)
    session.client.respond(id, { outcome: { outcome: 'selected', optionId } })
    return { ok: true }
  }

  async function setModel(agentKey: string, modelId: string): Promise<ChatResult> {
    if (isClosing) return refused(CLOSING)
    const session = liveSession(agentKey)
    if (!session) return refused('chat session not open')
    use(session)
    const { sessionId, choice } = session
    const { configId } = choice
    try {
      if (configId === undefined) await session.client.request('session/set_model', { modelId, sessionId })
      else await session.client.request('session/set_config_option', { configId, value: modelId, sessionId })
      session.choice = { ...session.choice, currentModelId: modelId }
      return isCurrent(session) ? { ok: true } : refused('chat session closed')
    } catch (error) {
      const isUnknown = error instanceof AcpRpcError && error.code === METHOD_NOT_FOUND
      return refused(isUnknown ? 'unsupported' : messageOf(error))
    }
  }

  async function close(agentKey: string): Promise<{ readonly ok: boolean; readonly clean: boolean }> {
    const session = sessions.get(agentKey)
    await (session ? end(session) : closings.get(agentKey))
    const clean = !unclean.has(agentKey)
    return { ok: clean, clean }
  }

  /** From now on everything that the agent still sends is ignored. */
  function end(session: Session): Promise<TeardownReceipt> {
    const { agentKey, client } = session
    if (sessions.get(agentKey) === session) sessions.delete(agentKey)
    if (session.sessionId !== '') {
      session.said.add({ sessionUpdate: 'status', status: 'closed' }, 0)
      ended.add(session)
    }
    const closing = client.close().then((receipt) => {
      if (closings.get(agentKey) === closing) closings.delete(agentKey)
      if (receipt.kind === 'terminal') unclean.delete(agentKey)
      else unclean.add(agentKey)
      return receipt
    })
    closings.set(agentKey, closing)
    return closing
  }

  function hear(session: Session, method: string, params: unknown, length: number): void {
    noteWord(session)
    const update = method === 'session/update' ? updateOf(params, length) : undefined
    if (!update) return
    const { agentKey, recalled } = session
    const said = recalled ?? session.said
    const { kind, payload, spoken } = update
    // What the operator says we know ourselves.
    if (kind === 'user_message_chunk' && !recalled) return
    if (kind === 'config_option_update') {
      const choice = modelChoiceOf(payload)
      if (choice.models.length === 0) return
      session.choice = choice
      events.tell({ agentKey, kind: 'models', payload: offered(choice) })
    } else if (spoken === undefined) {
      said.add(payload, update.length)
      if (!recalled) events.tell({ agentKey, kind, payload })
    } else {
      for (const words of piecesOf(spoken)) {
        said.say(kind, words)
        if (!recalled) events.say(agentKey, kind, words)
      }
      if (kind === 'agent_message_chunk') session.reply?.push(spoken)
    }
  }

  function answer(session: Session, method: string, id: RpcId, params: unknown, length: number): void {
    const { agentKey, client, questions } = session
    if (method !== 'session/request_permission') {
      client.respondError(id, METHOD_NOT_FOUND, `method not found: ${method}`)
      return
    }
    use(session)
    noteWord(session)
    const request = questions.ask(id, params, length)
    askOperator(agentKey, request)
    if (!offersAnswers(params)) passOver(session, questions.take(request.requestId)!)
  }

  /** An agent that has ended its turn went on without an answer. */
  function endQuestions(session: Session): void {
    const { agentKey, questions } = session
    const unanswered = questions.giveUp()
    for (const id of unanswered) passOver(session, id)
    if (unanswered.length > 0 && isCurrent(session)) {
      events.tell({ agentKey, kind: 'questions_over', payload: undefined })
    }
  }

  const passOver = ({ client }: Session, id: RpcId) =>
    client.respond(id, { outcome: { outcome: 'cancelled' } })

  const askOperator = (agentKey: string, payload: unknown) =>
    events.tell({ agentKey, kind: 'permission_request', payload })

  function lose(session: Session, reason: string): void {
    // While the session opens, the reason is the answer to that call.
    if (!isCurrent(session) || session.opening) return
    const { agentKey, said } = session
    said.add({ sessionUpdate: 'error', message: reason }, reason.length)
    void end(session)
    events.tell({ agentKey, kind: 'error', payload: { message: reason } })
    events.tell({ agentKey, kind: 'status', payload: { status: 'closed' } })
  }

  function closeOn(concerns: (host: string, agentKey: string) => boolean, why: string): void {
    const concerned = [...sessions.values()].filter(({ host, agentKey }) => concerns(host, agentKey))
    for (const session of concerned) dismiss(session, why)
  }

  function dismiss(session: Session, why: string): void {
    session.said.add({ sessionUpdate: 'status', text: why }, why.length)
    void end(session)
    events.tell({ agentKey: session.agentKey, kind: 'status', payload: { status: 'closed', text: why } })
  }

  const remoteSessions = () => [...sessions.values()].filter(({ host }) => isRemote(host))

  const isIdle = ({ sessionId, turn, questions }: Session) =>
    sessionId !== '' && !turn && questions.waiting.length === 0

  /** An agent of another machine keeps a connection open, and a program over there. */
  function closeIdle(): void {
    const limit = idleMs()
    if (limit === 0) return
    for (const session of remoteSessions()) {
      if (isIdle(session) && Date.now() - session.usedAt >= limit)
        dismiss(session, `remote chat closed after ${limit}ms idle`)
    }
  }

  /** Answers why there is none. */
  function makeRoomOn(host: string): string | undefined {
    if (!isRemote(host)) return undefined
    closeIdle()
    const ceiling = remoteSessionCeiling()
    const open = remoteSessions().filter((session) => session.host === host)
    if (open.length < ceiling) return undefined
    const [oldest] = open.filter(isIdle).toSorted((a, b) => a.usedAt - b.usedAt)
    if (!oldest) {
      return `remote ACP session ceiling reached for host ${host} (${ceiling} live; all busy) — close a chat or wait for a turn to finish`
    }
    dismiss(oldest, `remote chat closed to enforce the ${host} session ceiling (${ceiling})`)
    return undefined
  }

  const activity = () =>
    new Map(
      [...sessions].map(([agentKey, { questions }]) => {
        const sessionLive = liveSession(agentKey) !== undefined
        return [agentKey, { sessionLive, permissionPending: questions.waiting.length > 0 }]
      }),
    )

  const workingCount = () => [...sessions.values()].filter((session) => session.turn).length

  async function closeAll(): Promise<readonly TeardownReceipt[]> {
    isClosing = true
    clearInterval(sweep)
    for (const session of sessions.values()) void end(session)
    const receipts = await Promise.all(closings.values())
    return receipts.filter(({ kind }) => kind !== 'terminal')
  }

  return {
    recall: (agentKey) => historyOf(ended.get(agentKey)),
    open,
    prompt: (agentKey, text, contextBlocks) => prompt(agentKey, text, contextBlocks),
    turn,
    agentMessage,
    answerPermission,
    setModel,
    close,
    closeOn,
    hold: (agentKey, isHeld) => sessions.get(agentKey)?.client.hold(isHeld),
    activity,
    workingCount,
    nodeDeletes,
    closeAll,
  }
}

function historyOf(chat: Chat | undefined): ChatHistory | undefined {
  const history = chat?.said.history
  return history && { ...history, sessionId: chat!.sessionId }
}

const offered = ({ models, currentModelId }: ModelChoice) => ({
  models,
  ...(currentModelId !== undefined && { currentModelId }),
})

/** The page would stand still while it draws ten megabytes in one piece. */
function* piecesOf(text: string): Iterable<string> {
  for (let start = 0; start < text.length; start += LONGEST_MESSAGE)
    yield text.slice(start, start + LONGEST_MESSAGE)
}

const refused = (error: string) => ({ ok: false, error }) as const

const isVerbose = (): boolean =>
  ['1', 'true'].includes((process.env.ORLEND_ACP_VERBOSE ?? process.env.ORLEND_DEBUG ?? '').toLowerCase())
