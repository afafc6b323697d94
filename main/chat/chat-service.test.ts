import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ChatEvent, ChatHistory } from '../../shared/ipc/records/chat.ts'
import { agent, canvas } from '../../shared/canvas/fixtures.ts'
import { spawnLocalAgent } from './agent-child.ts'
import { type ChatService, createChatService } from './chat-service.ts'
import { endChatsWithCards } from './chats-of-cards.ts'

// With the stand-in for the agents' program, which is told how to behave by what it is asked.

const KEY = 'local:default'
const folder = mkdtempSync(join(tmpdir(), 'chats-'))
const { PATH } = process.env
// The folder stands first, so its `hermes` wins over one that is installed on the machine.
process.env.PATH = `${join(import.meta.dirname, '../../test/stand-ins')}:${PATH}`
process.env.STAND_IN_SESSIONS = folder
afterAll(() => {
  process.env.PATH = PATH
  delete process.env.STAND_IN_SESSIONS
  rmSync(folder, { recursive: true })
})

let events: ChatEvent[]
let started: number
let chat: ChatService

beforeEach(() => {
  events = []
  started = 0
  // `tell` reads the variable `events` with each call, so a test may put a new array there and
  // look at what follows.
  chat = createChatService({
    startAgent: (target) => {
      started++
      return spawnLocalAgent(target, join(folder, 'running'))
    },
    // Remote agents are programs of this machine here too. What differs is what the service makes
    // of the host: the session ceiling, the idle limit and the working directory.
    isRemote: (host) => host !== 'local',
    workingDirectory: () => folder,
    tell: (event) => events.push(event),
  })
})
afterEach(async () => {
  delete process.env.STAND_IN_CHAT
  // `closeAll` answers the ends that nobody saw, so an empty list means that no program was left
  // behind.
  expect(await chat.closeAll()).toEqual([])
})

const opened = async (resume?: string) => {
  const result = await chat.open(KEY, resume)
  if (!result.ok) throw new Error(result.error)
  return result
}
/**
 * Signal 0 delivers nothing: it asks whether the process exists, and throws when there is none.
 */
const runs = (pid: number) => {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}
const kinds = () => events.map(({ kind }) => kind)
const payloads = <Payload>(kind: string) =>
  events.filter((event) => event.kind === kind).map(({ payload }) => payload as Payload)
const said = () =>
  payloads<{ content: { text?: string } }>('agent_message_chunk')
    .map(({ content }) => content.text ?? '')
    .join('')
/**
 * Reads the latest history. Entries without content, such as 'turn_over', 'status' or 'forgotten',
 * are left out, so tests that need them look at the updates themselves.
 */
const history = () => wordsOf(payloads<ChatHistory>('history').at(-1)!)
const wordsOf = ({ updates }: ChatHistory) =>
  updates
    .filter(({ update }) => update.content)
    .map(({ update }) => [update.sessionUpdate, (update.content as { text: string }).text])
/**
 * Counts the events, not the questions: one that is told again to a reloaded page counts twice.
 * The number must match exactly, and the id of the latest is returned.
 */
const question = async (count: number) => {
  const questions = () => payloads<{ requestId: string }>('permission_request')
  await vi.waitFor(() => expect(questions()).toHaveLength(count), 10_000)
  return questions().at(-1)!.requestId
}

test('a conversation: one program for two who open it at once, an answer, another model', async () => {
  // The first call has set `opening` before it first waits, so the second finds it and gets the
  // very same answer object.
  const [first, second] = await Promise.all([chat.open(KEY), chat.open(KEY)])
  expect(second).toBe(first)
  expect(started).toBe(1)
  const models = [{ modelId: 'model-x', name: 'Model X', description: 'the careful one' }, {}]
  expect(first).toMatchObject({ ok: true, resumed: false, models, currentModelId: 'model-x' })

  expect(await chat.setModel(KEY, 'model-y')).toEqual({ ok: true })
  const turn = chat.prompt(KEY, 'hello', ['the node'])
  // The turn is noted before `prompt` first waits, so a second prompt is refused even though the
  // agent has not yet answered anything.
  expect(await chat.prompt(KEY, 'too early')).toEqual({ ok: false, error: 'turn in flight' })
  expect(await turn).toEqual({ ok: true, stopReason: 'end_turn' })
  expect(said()).toBe('model-y heard: hello')
  expect(await chat.agentMessage(KEY, '/say over and out')).toEqual({ ok: true, reply: 'over and out' })
})

test('an answer never reaches the question of a later program', async () => {
  await opened()
  const abandoned = chat.prompt(KEY, '/ask read the notes')
  const old = await question(1)
  expect(await chat.close(KEY)).toEqual({ ok: true, clean: true })
  expect(await abandoned).toMatchObject({ ok: false })

  await opened()
  const turn = chat.prompt(KEY, '/ask delete everything')
  const current = await question(2)
  // Request ids are counted in the service and not in the session, so the new program's first
  // question gets 2 where the old one had 1.
  expect(current).not.toBe(old)
  expect([...chat.activity()]).toEqual([[KEY, { sessionLive: true, permissionPending: true }]])
  // A page that was loaded anew opens the conversation again and has never seen the question.
  await opened()
  // The third event repeats the second question under its old id, so either page can answer it.
  expect(await question(3)).toBe(current)
  expect(chat.answerPermission(KEY, old, 'allow_once')).toEqual({ ok: false })
  expect(chat.answerPermission(KEY, current, 'deny')).toEqual({ ok: true })
  // The first answer has taken the question out of the waiting ones, so a second answer finds
  // nothing.
  expect(chat.answerPermission(KEY, current, 'allow_once')).toEqual({ ok: false })
  await turn
  expect(said()).toBe('Denied: delete everything')
})

test('a page that comes later hears what was said, and how the turn ends', async () => {
  await opened()
  await chat.prompt(KEY, 'hello', ['the node'])
  const turn = chat.prompt(KEY, '/late 300')
  expect(await opened()).toMatchObject({ isAnswering: true })
  // The context block 'the node' went to the agent, but the history keeps just the text that the
  // operator wrote.
  expect(history()).toEqual([
    ['user_message_chunk', 'hello'],
    ['agent_thought_chunk', 'The operator said something. I repeat it.'],
    ['agent_message_chunk', 'model-x heard: hello'],
    ['user_message_chunk', '/late 300'],
  ])
  expect(chat.workingCount()).toBe(1)
  expect(await chat.turn(KEY)).toEqual({ ok: true, stopReason: 'end_turn' })
  await turn
  expect(await opened()).not.toHaveProperty('isAnswering')
  expect(history().at(-1)).toEqual(['agent_message_chunk', 'Sorry, that took a while.'])
  expect(chat.workingCount()).toBe(0)
})

test('no clock ends a turn, and an agent that has said nothing for 14 minutes may hang', async () => {
  await opened()
  const wait = async (minutes: number) => vi.advanceTimersByTime(minutes * 60_000)
  // Date and setImmediate stay real, and so does the clock of the agent's own process.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const asking = chat.prompt(KEY, '/ask wait for the operator')
  // Yields to the real event loop, so that messages of the program can arrive while the faked
  // clock stands still.
  while (!kinds().includes('permission_request')) await new Promise(setImmediate)
  // The silence timer does go off within this hour, but it tells nothing while a question waits
  // for the operator.
  await wait(60)
  expect(kinds()).not.toContain('silence')
  // The answer starts the silence timer anew, also after it has gone off. The 13 minutes that
  // follow are therefore counted from here and stay below the limit.
  chat.answerPermission(KEY, payloads<{ requestId: string }>('permission_request')[0]!.requestId, 'deny')
  await wait(13)
  expect(kinds()).not.toContain('silence')
  await asking
  const turn = chat.prompt(KEY, '/late 100')
  await wait(15)
  vi.useRealTimers()
  expect(kinds().at(-1)).toBe('silence')
  // A page that was loaded anew hears of it.
  await opened()
  expect(kinds().slice(-2)).toEqual(['history', 'silence'])
  expect(await turn).toMatchObject({ ok: true })
})

test('an agent that asks and asks has a hundred questions open, and the others refused', async () => {
  await opened()
  // Nothing here answers the questions, and the turn ends all the same. Of 10000 the page is told
  // 100, which leaves 9900 refused.
  expect(await chat.prompt(KEY, '/pester 10000')).toMatchObject({ ok: true })
  expect(payloads('permission_request')).toHaveLength(100)
  expect(said()).toBe('9900 refused: too many questions wait for an answer')
})

test('a question that offers no answer holds up nobody', async () => {
  await opened()
  // The page is still told of the question, but the service cancels it at once. Otherwise this
  // prompt would wait for an answer that nobody can choose.
  expect(await chat.prompt(KEY, '/puzzle what now')).toMatchObject({ ok: true })
  expect(payloads('permission_request')).toMatchObject([{ toolCall: { title: 'what now' } }])
  expect(said()).toBe('The answer was cancelled.')
})

test('a question is over when the agent has gone on without an answer', async () => {
  await opened()
  expect(await chat.prompt(KEY, '/lapse delete everything')).toMatchObject({ ok: true })
  // The end of the turn gives up the open questions, so this comes after 'turn_over'. The id below
  // is still in the events, but no longer waits.
  expect(kinds().at(-1)).toBe('questions_over')
  expect([...chat.activity()]).toEqual([[KEY, { sessionLive: true, permissionPending: false }]])
  expect(chat.answerPermission(KEY, await question(1), 'allow_once')).toEqual({ ok: false })
})

test('an agent that dies in the middle of a turn is missed, and takes up its session again', async () => {
  const { sessionId } = await opened()
  expect(await chat.prompt(KEY, '/die 3')).toEqual({ ok: false, error: 'ACP child exited (code 3)' })
  expect(said()).toBe('I was about to say')
  expect(events.slice(-2)).toEqual([
    { agentKey: KEY, kind: 'error', payload: { message: 'agent process exited (code 3)' } },
    { agentKey: KEY, kind: 'status', payload: { status: 'closed' } },
  ])
  // The session went with its program, and a prompt does not open another one; `agentMessage`
  // would.
  expect(await chat.prompt(KEY, 'hello?')).toMatchObject({ ok: false })
  const words = [
    ['user_message_chunk', '/die 3'],
    ['agent_message_chunk', 'I was about to say'],
  ]
  // A page that was loaded anew is told all of it, and why the agent has ended.
  const recalled = chat.recall(KEY)!
  expect(recalled.sessionId).toBe(sessionId)
  expect(wordsOf(recalled)).toEqual(words)
  // The loss is written down before the session ends, and ending adds the closed status, so the
  // error is the last but one.
  expect(recalled.updates.at(-2)!.update.message).toBe('agent process exited (code 3)')

  events = []
  expect(await opened(sessionId)).toMatchObject({ sessionId, resumed: true })
  // What was said before comes apart from what is said from now on.
  expect(kinds()).toEqual(['history'])
  // The agent tells its session again while it loads, but those words are set aside. The service's
  // own record wins, since it also has the half answer.
  expect(history()).toEqual(words)
  expect(await chat.prompt(KEY, 'go on')).toMatchObject({ ok: true })
  // A session that has come up takes its conversation out of the ended ones.
  expect(chat.recall(KEY)).toBeUndefined()
  // A new session goes on in the same conversation, also for a page that is loaded anew while the agent comes.
  await chat.close(KEY)
  events = []
  // The new session takes over the record of the ended one. The second call waits for the same
  // opening and then has the history told for its page.
  await Promise.all([opened(), opened()])
  expect(history().slice(0, 2)).toEqual(words)
  expect(history().at(-1)).toEqual(['agent_message_chunk', 'model-x heard: go on'])
})

test('an agent that has lost its session begins another one and says so; trouble with it is told', async () => {
  const { sessionId } = await opened('long-gone')
  // No history comes first, because nothing had been said with this agent before.
  expect(kinds()).toEqual(['forgotten'])
  await chat.prompt(KEY, '/say hello')
  await chat.close(KEY)
  process.env.STAND_IN_CHAT = 'locked'
  // The session fails before it has an id, so the kept conversation neither gets another closed
  // status nor is dropped. The next opening still finds it.
  expect(await chat.open(KEY, sessionId)).toEqual({
    ok: false,
    error: 'resume failed: Internal error: the sessions cannot be read',
  })
  delete process.env.STAND_IN_CHAT
  events = []
  await opened('')
  // A page that comes later hears it in its place.
  expect(kinds()).toEqual(['history', 'forgotten'])
  await opened()
  const told = payloads<ChatHistory>('history')
    .at(-1)!
    .updates.map(({ update }) => update.sessionUpdate)
  // The prompt left the first, the close the second, and the new session the third. The failed
  // opening in between has left no entry.
  expect(told.slice(-3)).toEqual(['turn_over', 'status', 'forgotten'])
  await chat.close(KEY)
  expect(await opened(sessionId)).toMatchObject({ sessionId, resumed: true })

  // As after a quit: all that is known comes from the agent, and nothing of it still goes on.
  expect(await chat.open('local:other', sessionId)).toMatchObject({ resumed: true })
  expect(history()).toEqual([
    ['user_message_chunk', '/say hello'],
    ['agent_message_chunk', 'hello'],
  ])
  expect(payloads<ChatHistory>('history').at(-1)!.updates.at(-1)!.update.sessionUpdate).toBe('turn_over')
})

test('what an agent runs ends with it', async () => {
  await opened()
  const turn = chat.prompt(KEY, '/run 600')
  await vi.waitFor(() => expect(said()).toMatch(/\d/), 10_000)
  const isRunning = () => runs(Number(said()))
  expect(isRunning()).toBe(true)
  await chat.close(KEY)
  expect(await turn).toMatchObject({ ok: false })
  await expect.poll(isRunning, { timeout: 10_000 }).toBe(false)
})

test('nonsense is skipped, and too much at once ends the conversation', async () => {
  await opened()
  expect(await chat.prompt(KEY, '/nonsense')).toMatchObject({ ok: true })
  expect(said()).toBe('Never mind.')
  expect(kinds()).not.toContain('status')
  // An error in answer to a prompt refuses that turn alone: the conversation stays open, and the
  // next prompt reaches the same program.
  expect(await chat.prompt(KEY, '/refuse not today')).toEqual({
    ok: false,
    error: 'Internal error: not today',
  })
  const error = 'ACP inbound frame exceeded the 32 MiB limit'
  expect(await chat.prompt(KEY, '/huge')).toEqual({ ok: false, error })
  expect(kinds().slice(-2)).toEqual(['error', 'status'])
})

test('a change in a large file is asked about, and a model may be one setting among others', async () => {
  process.env.STAND_IN_CHAT = 'settings'
  expect(await opened()).toMatchObject({ models: [{ name: 'Model X' }, {}], currentModelId: 'model-x' })
  // The models came with a config id here, so the change goes out as 'session/set_config_option'
  // instead of 'session/set_model'.
  expect(await chat.setModel(KEY, 'model-y')).toEqual({ ok: true })
  // A page that was loaded anew hears of it.
  expect(await opened()).toMatchObject({ currentModelId: 'model-y' })
  const turn = chat.prompt(KEY, '/edit')
  chat.answerPermission(KEY, await question(1), 'allow_once')
  expect(await turn).toEqual({ ok: true, stopReason: 'end_turn' })
  expect(said()).toBe('The edit has completed.')
})

test('of what a tool prints the page gets the beginning, and what was said before stays', async () => {
  await opened()
  await chat.prompt(KEY, 'hello')
  expect(await chat.prompt(KEY, '/print 5000000')).toMatchObject({ ok: true })
  const printed = payloads<Record<string, any>>('tool_call_update')
  expect(printed.map(({ rawOutput }) => typeof rawOutput)).toEqual(['string', 'string'])
  for (const { rawOutput, content, rawInput } of printed) {
    for (const text of [rawOutput, content[1].text]) {
      expect(text.length).toBeLessThanOrEqual(50_000)
      // At most 50,000 of the 5,000,000 characters are kept, so at least 4,950,000 are reported as
      // left out: the number begins with a 4 or a 5.
      expect(text).toMatch(/The cart.*\n⋯ [45],\d{3},\d{3} more characters$/s)
    }
    // About these the operator may be asked.
    expect(rawInput.words).toHaveLength(120_000)
    expect(content[0].newText).toHaveLength(120_000)
  }
  await opened()
  // The large output has not pushed the earlier words out of the history.
  expect(history()[0]).toEqual(['user_message_chunk', 'hello'])
})

test('a flood of letters reaches the page whole, in a few pieces', async () => {
  await opened()
  const reply = await chat.agentMessage(KEY, '/flood 50000')
  // The reply is gathered before the words go through the event flow, so equality shows that
  // nothing was lost or reordered on the way to the page.
  expect(reply).toEqual({ ok: true, reply: said() })
  expect(said().length).toBeGreaterThan(50_000)
  expect(events.length).toBeLessThan(1000)
})

test('refusals say why', async () => {
  expect(await chat.open('nobody')).toEqual({ ok: false, error: 'invalid agent key: nobody' })
  process.env.STAND_IN_CHAT = 'mute'
  expect(await opened()).toMatchObject({ models: [] })
  // The agent does not know the method, and that error code is turned into this one word.
  expect(await chat.setModel(KEY, 'model-y')).toEqual({ ok: false, error: 'unsupported' })
  expect(await chat.agentMessage(KEY, ' ')).toEqual({ ok: false, error: 'empty message' })
  await chat.closeAll()
  const error = 'chat service is closing'
  expect(await chat.open(KEY)).toEqual({ ok: false, error })
  expect(await chat.nodeDeletes.beginNodeDelete([{ kind: 'agent', agentKey: KEY }])).toEqual({
    ok: false,
    error,
  })
})

test('closing while it opens leaves no program behind', async () => {
  process.env.STAND_IN_CHAT = 'deaf'
  // The program is started within this call, before the variable is removed below, so it is the
  // deaf one. Closing then removes the session at once, and the opening finds itself superseded.
  const opening = chat.open(KEY)
  const closing = chat.close(KEY)
  expect(await opening).toEqual({ ok: false, error: 'chat open superseded' })
  // Nothing is started before the old program is gone.
  delete process.env.STAND_IN_CHAT
  // This opening waits until the old program's end is settled, although nobody has awaited
  // `closing` yet.
  await opened()
  expect(await closing).toEqual({ ok: true, clean: true })
  expect(started).toBe(2)
})

test('nobody talks to an agent while its node is being deleted', async () => {
  await opened()
  // Three spellings lead to one close result: the key with a space in front counts as the same
  // agent, and the blank one is dropped.
  const resources = [KEY, ` ${KEY}`, ''].map((agentKey) => ({ kind: 'agent' as const, agentKey }))
  const lease = await chat.nodeDeletes.beginNodeDelete(resources)
  expect(lease).toMatchObject({ ok: true, closeResults: [{ agentKey: KEY, ok: true, clean: true }] })
  expect(await chat.open(KEY)).toEqual({ ok: false, error: 'agent is being deleted' })
  expect(await chat.nodeDeletes.beginNodeDelete(resources)).toMatchObject({ ok: false })
  expect(await chat.nodeDeletes.beginNodeDelete([])).toEqual({
    ok: false,
    error: 'no agent resources to delete',
  })

  expect(chat.nodeDeletes.finishNodeDelete(' ')).toEqual({ ok: false, error: 'invalid lease id' })
  expect(chat.nodeDeletes.finishNodeDelete(lease.ok ? lease.leaseId : '')).toEqual({ ok: true })
  await opened()
  // A page that was closed meanwhile never says what became of the node.
  await chat.nodeDeletes.beginNodeDelete(resources)
  // One millisecond more than a minute has passed for the service, and the lock that nobody lifted
  // no longer holds.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_001 })
  const again = await chat.open(KEY)
  vi.useRealTimers()
  expect(again).toMatchObject({ ok: true })
})

test('agents of other machines are not kept for ever, nor too many of them', async () => {
  process.env.ORLEND_ACP_MAX_REMOTE_SESSIONS_PER_HOST = '2'
  const closed = () => payloads<{ text?: string }>('status').map(({ text }) => text)
  await opened()
  await Promise.all([chat.open('far:a'), chat.open('far:b')])
  // This makes 'far:b' the one that was used longest ago, so it has to go when 'far:c' needs room
  // under the ceiling of 2.
  await chat.prompt('far:a', '/say I am still needed')
  expect(await chat.open('far:c')).toMatchObject({ ok: true })
  expect(closed()).toEqual(['remote chat closed to enforce the far session ceiling (2)'])
  expect(await chat.prompt('far:b', 'hello?')).toMatchObject({ ok: false })

  const turns = ['far:a', 'far:c'].map((key) => chat.prompt(key, '/late 500'))
  const error = expect.stringMatching(/^remote ACP session ceiling reached for host far \(2 live; all busy\)/)
  expect(await chat.open('far:d')).toEqual({ ok: false, error })
  // The ceiling counts for each host by itself, so the busy agents of 'far' do not keep out one of
  // 'near'.
  expect(await chat.open('near:d')).toMatchObject({ ok: true })
  await Promise.all(turns)
  delete process.env.ORLEND_ACP_MAX_REMOTE_SESSIONS_PER_HOST

  const waiting = chat.prompt('near:d', '/ask whether anybody is there')
  await question(1)
  // Fifteen minutes are 900000 ms, the idle limit itself, which is already enough. Opening 'far:d'
  // closes the idle agents first: 'far:a' and 'far:c' go, 'near:d' stays because its turn is open,
  // and the local agent is not counted as remote.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 15 * 60_000 })
  const again = await chat.open('far:d')
  vi.useRealTimers()
  expect(again).toMatchObject({ ok: true })
  expect(closed().slice(1)).toEqual(Array(2).fill('remote chat closed after 900000ms idle'))
  expect(await chat.prompt(KEY, 'hello')).toMatchObject({ ok: true })
  await chat.close('near:d')
  await waiting
})

test('a conversation ends with the last card of its agent, also when somebody else deletes it', async () => {
  const card = canvas([agent('default')])
  let kept = [{ canvasName: 'other', doc: card }]
  const canvases = vi.fn(async () => kept)
  const changed = endChatsWithCards(chat, canvases)
  await opened()

  // The agent's card is there before and after, so there is no reason to look through the other
  // canvases.
  changed('factory', { previous: card, next: card })
  expect(canvases).not.toHaveBeenCalled()
  changed('factory', { previous: card, next: canvas([]) })
  // Waits for the look at the canvases, so the prompt below would find the conversation gone if
  // the card on 'other' had not counted.
  await canvases.mock.results[0]!.value
  await chat.agentMessage(KEY, 'still there')
  expect(said()).toContain('still there')

  kept = []
  // Without a `next` the whole canvas is gone, and with it the last card of this agent.
  changed('other', { previous: card })
  await vi.waitFor(() => expect(chat.activity().size).toBe(0), 10_000)
  expect(events.at(-1)).toMatchObject({ agentKey: KEY, kind: 'status', payload: { status: 'closed' } })
  // Closing an agent that has already ended succeeds, and still reports how its last program went.
  expect(await chat.close(KEY)).toEqual({ ok: true, clean: true })
})
