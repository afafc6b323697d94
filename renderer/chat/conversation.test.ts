/*
 * Follows conversations on two levels. The tables fold lists of events with reduceChatEvent and
 * compare the resulting state, without stores or timers. The later tests run the chat actions
 * against a bridge that begins with nothing but onChatEvent; each test adds the calls it needs and
 * plays the agent through push. The stores live as long as their modules, so every test gets an
 * agent key of its own. Pushed events wait to be folded, which is why the tests read through
 * chat() or call foldEvents first.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { ChatEvent } from '../../shared/ipc/records/chat.ts'
import { replaceOrlendApi } from '../app/bridge.ts'
import type { PageBridge } from '../app/bridge.ts'
import {
  answerPermission,
  beginNewChat,
  couldNotGoOn,
  followChats,
  openChat,
  recallChat,
  reconnectChat,
  sendPrompt,
  setModel,
} from './chat-actions.ts'
import { chatCoarse$ } from './chat-coarse.ts'
import { foldEvents, getAgentChatState } from './chat-state.ts'
import { initialAgentChatState } from './conversation.ts'
import type { AgentChatState } from './conversation.ts'
import { beginAgentNodeDelete } from './node-delete.ts'
import { reduceChatEvent } from './reduce-chat-event.ts'

type Events = readonly (readonly [kind: string, payload: unknown])[]

const chunk = (text: string) => ['agent_message_chunk', { content: { type: 'text', text } }] as const
/**
 * A list of contents may mix plain strings with objects that hold text; the pieces are joined, so
 * 'hm' becomes 'hm!'.
 */
const thought = (text: string) => ['agent_thought_chunk', { content: [text, { text: '!' }] }] as const
/**
 * The first line stays and the second goes from 'b' to 'c', so a comparison of the two texts must
 * find 'c' as an added line.
 */
const EDIT = { type: 'diff', path: '/a.ts', oldText: 'a\nb', newText: 'a\nc' }
const PICTURE = { type: 'image', mimeType: 'image/png', data: 'AAEC' }
/**
 * One option with an id is what keeps a question open: the table below shows that a question whose
 * options have no id is over at once.
 */
const DENY = [{ optionId: 'deny' }]
const CHANGE = expect.objectContaining({
  path: '/a.ts',
  lines: expect.arrayContaining([{ kind: 'added', text: 'c' }]),
})
/**
 * The time in “at” is when it was said, and has to come back as the ts of the item instead of the
 * moment of the telling.
 */
const recalled = (sessionUpdate: string, text: string) => ({
  at: 1000,
  update: { sessionUpdate, content: { type: 'text', text } },
})
/**
 * Ends with two messages of the user in a row, which must stay two items, whereas neighbouring
 * chunks of an agent's answer grow together. The tests with a bridge take the kind and the payload
 * from it by position.
 */
const HISTORY = [
  'history',
  {
    updates: [
      recalled('user_message_chunk', 'one question'),
      recalled('agent_message_chunk', 'one answer'),
      recalled('user_message_chunk', 'another'),
      recalled('user_message_chunk', 'and one more'),
    ],
    isCut: true,
  },
] as const
/**
 * Starts from the shared initial state and goes straight through the reducer. The trimming that
 * the store does with latestOf has no part in it.
 */
const after = (events: Events): AgentChatState =>
  events.reduce((state, [kind, payload]) => reduceChatEvent(state, { kind, payload }), initialAgentChatState)

// A row names its events and the fields that end up different from the initial state. In the
// endless answer, 100,000 characters fill one item, so 'more' opens a second, which ' and more'
// joins. Open questions form a chain with the newest in front: after 1, 2 and 3, the pending one
// is 3, with 2 and then 1 as earlier. Of the usage, NaN is dropped and tokens becomes totalTokens.
test.each<[string, Events, Partial<AgentChatState>]>([
  [
    'a thought parts an answer',
    [chunk('Hel'), chunk('lo'), thought('hm'), chunk('there')],
    {
      transcript: [
        expect.objectContaining({ kind: 'assistant', text: 'Hello' }),
        expect.objectContaining({ kind: 'thought', text: 'hm!' }),
        expect.objectContaining({ kind: 'assistant', text: 'there' }),
      ],
    },
  ],
  [
    'an endless answer goes on in another item',
    [chunk('x'.repeat(100_000)), chunk('more'), chunk(' and more')],
    {
      transcript: [expect.anything(), expect.objectContaining({ kind: 'assistant', text: 'more and more' })],
    },
  ],
  [
    'a tool keeps what an update leaves out',
    [
      ['tool_call_update', { toolCallId: 't', rawOutput: 'one' }],
      chunk('Reading.'),
      ['tool_call', { toolCallId: 't', title: 'Read', status: 'odd', rawOutput: null, content: 'text' }],
    ],
    {
      transcript: [
        expect.objectContaining({ title: 'Read', status: 'pending', rawOutput: 'one', contentText: 'text' }),
        expect.anything(),
      ],
    },
  ],
  [
    'a permission request waits',
    [
      [
        'permission_request',
        {
          requestId: '7',
          toolCall: { kind: 'execute' },
          options: [{ optionId: 'a', name: 'A' }, { name: 'B' }],
        },
      ],
    ],
    {
      pendingPermission: { requestId: '7' },
      transcript: [
        expect.objectContaining({
          id: '7',
          title: 'permission requested',
          toolKind: 'execute',
          options: [{ optionId: 'a', label: 'A' }],
        }),
      ],
    },
  ],
  [
    'a question shows what was told of its tool, and its input where nothing else says it',
    [
      [
        'tool_call',
        {
          toolCallId: 't',
          title: 'Edit a.ts',
          content: [EDIT, { type: 'content', content: { text: 'why' } }],
        },
      ],
      [
        'permission_request',
        {
          requestId: '1',
          options: DENY,
          toolCall: { toolCallId: 't', rawInput: { path: '/a.ts', old: 'a\nb', all: false } },
        },
      ],
      [
        'permission_request',
        {
          requestId: '2',
          options: DENY,
          toolCall: { title: 'Never run rm', rawInput: { command: 'rm' } },
        },
      ],
      [
        'permission_request',
        {
          requestId: '3',
          options: DENY,
          toolCall: {
            rawInput: { path: '/a.ts', text: 'a\nb\n' },
            content: [{ path: '/a.ts', newText: 'a\nb\n' }],
          },
        },
      ],
    ],
    {
      pendingPermission: { requestId: '3', earlier: { requestId: '2', earlier: { requestId: '1' } } },
      transcript: [
        expect.objectContaining({ contentText: 'why', changes: [CHANGE] }),
        expect.not.objectContaining({ rawInput: expect.anything() }),
        expect.objectContaining({ rawInput: { command: 'rm' } }),
        expect.not.objectContaining({ rawInput: expect.anything() }),
      ],
    },
  ],
  [
    'a lost agent: nothing of it goes on, and nobody is asked any more',
    [
      ['tool_call', { toolCallId: 't', status: 'in_progress' }],
      ['permission_request', { requestId: '1' }],
      ['error', { message: 'gone' }],
      ['status', { status: 'closed' }],
    ],
    {
      status: 'closed',
      error: 'gone',
      transcript: [
        expect.objectContaining({ kind: 'tool', status: 'failed' }),
        expect.objectContaining({ kind: 'permission', isOver: true }),
        expect.objectContaining({ level: 'error', text: 'gone' }),
      ],
    },
  ],
  [
    'an agent that went on without an answer',
    [
      ['permission_request', { requestId: '1', options: DENY }],
      ['questions_over', undefined],
    ],
    { transcript: [expect.objectContaining({ kind: 'permission', isOver: true })] },
  ],
  [
    'a question that offers no answer',
    [['permission_request', { requestId: '1', options: [{ name: 'Yes' }] }]],
    { transcript: [expect.objectContaining({ kind: 'permission', isOver: true })] },
  ],
  [
    'an agent that has stopped half-way',
    [
      ['tool_call', { toolCallId: 't', title: 'npm test', status: 'in_progress' }],
      ['tool_call', { toolCallId: 'u', status: 'completed' }],
      chunk('The answer is'),
      ['turn_over', { stopReason: 'max_tokens' }],
    ],
    {
      transcript: [
        expect.objectContaining({ title: 'npm test', status: 'unfinished' }),
        expect.objectContaining({ status: 'completed' }),
        expect.objectContaining({ text: 'The answer is' }),
        expect.objectContaining({ text: 'The agent never said what became of “npm test”.', level: 'error' }),
        expect.objectContaining({ text: expect.stringContaining('cut off') }),
      ],
    },
  ],
  [
    'an agent that stops for a reason of its own, and one that is done',
    [
      ['turn_over', { stopReason: 'out_of_coffee' }],
      ['turn_over', { stopReason: 'end_turn' }],
    ],
    { transcript: [expect.objectContaining({ text: expect.stringContaining('out_of_coffee') })] },
  ],
  [
    'pictures, files and what nobody knows, in an answer and in what a tool gives',
    [
      ['agent_message_chunk', { content: PICTURE }],
      ['agent_message_chunk', { content: { type: 'resource_link', uri: 'file:///a.ts', name: 'a.ts' } }],
      ['agent_message_chunk', { content: { type: 'resource', resource: { uri: 'file:///b', text: 'b' } } }],
      ['agent_message_chunk', { content: { type: 'smell', of: 'coffee' } }],
      ['tool_call', { toolCallId: 't', content: [{ type: 'content', content: PICTURE }] }],
    ],
    {
      transcript: [
        expect.objectContaining({ part: { kind: 'raw', bytesBase64: 'AAEC', mediaType: 'image/png' } }),
        expect.objectContaining({ part: { kind: 'url', url: 'file:///a.ts' } }),
        expect.objectContaining({ part: { kind: 'url', url: 'file:///b' } }),
        expect.objectContaining({ part: { kind: 'text', text: 'b' } }),
        expect.objectContaining({ part: { kind: 'data', data: { type: 'smell', of: 'coffee' } } }),
        expect.objectContaining({
          parts: [{ kind: 'raw', bytesBase64: 'AAEC', mediaType: 'image/png' }],
        }),
      ],
    },
  ],
  [
    'an agent that has forgotten all that was said, twice',
    [chunk('one'), ['forgotten', undefined], chunk('two'), ['forgotten', undefined], chunk('three')],
    {
      transcript: [
        expect.objectContaining({
          kind: 'earlier',
          items: [
            expect.objectContaining({ text: 'one' }),
            expect.objectContaining({ kind: 'status' }),
            expect.objectContaining({ text: 'two' }),
          ],
        }),
        expect.objectContaining({ text: expect.stringContaining('remembers nothing') }),
        expect.objectContaining({ text: 'three' }),
      ],
    },
  ],
  [
    'a conversation that was told twice, and goes on',
    [chunk('answer'), HISTORY, HISTORY, chunk('Well')],
    {
      transcript: [
        expect.objectContaining({ kind: 'user', text: 'one question', ts: 1000 }),
        expect.objectContaining({ kind: 'assistant', text: 'one answer', ts: 1000 }),
        expect.objectContaining({ kind: 'user', text: 'another' }),
        expect.objectContaining({ kind: 'user', text: 'and one more' }),
        expect.objectContaining({ kind: 'assistant', text: 'Well' }),
      ],
      isCut: true,
    },
  ],
  [
    'a conversation in which the agent has ended, and come back',
    [
      [
        'history',
        {
          sessionId: 's',
          updates: [
            { at: 1000, update: { sessionUpdate: 'tool_call', toolCallId: 't', status: 'in_progress' } },
            { at: 2000, update: { sessionUpdate: 'error', message: 'gone' } },
            { at: 2000, update: { sessionUpdate: 'status', status: 'closed' } },
          ],
          isCut: false,
        },
      ],
    ],
    {
      status: 'idle',
      sessionId: 's',
      error: 'gone',
      transcript: [
        expect.objectContaining({ kind: 'tool', status: 'failed' }),
        expect.objectContaining({ level: 'error', text: 'gone', ts: 2000 }),
      ],
    },
  ],
  ['an agent that says nothing', [['silence', undefined]], { isSilent: true }],
  [
    'an agent that speaks again',
    [
      ['silence', undefined],
      ['from_the_future', {}],
    ],
    {},
  ],
  [
    'the model that answers',
    [['models', { models: [{ modelId: 'a' }, { modelId: 'b' }], currentModelId: 'b' }]],
    { models: [{ modelId: 'a' }, { modelId: 'b' }], selectedModelId: 'b' },
  ],
  [
    'usage by other names',
    [['usage_update', { tokens: 5, prompt_tokens: Number.NaN }]],
    { usage: { totalTokens: 5 } },
  ],
])('%s', (_name, events, expected) => {
  // Compares the whole state, so a field that changes without being named in the row fails it. An
  // empty expectation says that everything is back at its start: after a silence, even an event of
  // unknown kind clears isSilent.
  expect(after(events)).toEqual({ ...initialAgentChatState, ...expected })
})

test.each([
  ['agent_message_chunk', { content: { nested: { text: 'deep' } } }],
  ['agent_message_chunk', null],
  ['tool_call', { title: 'without an id' }],
  ['plan', { entries: [{ status: 'pending' }, null] }],
  ['usage_update', 'many'],
  ['permission_request', { requestId: '' }],
  ['status', { status: 'asleep' }],
  ['from_the_future', { text: 'hello' }],
])('%s %j changes nothing', (kind, payload) => {
  // Asks for the same object, not an equal one. The store compares by identity, and a copy would
  // wake its subscribers for nothing.
  expect(reduceChatEvent(initialAgentChatState, { kind, payload })).toBe(initialAgentChatState)
})

// Each test talks to an agent of its own.
let count = 0
let key: string
/**
 * The listener that followChats registers in beforeEach. What it is given takes the way of a real
 * event: into the waiting list, then into the store at the next fold.
 */
let push: (event: ChatEvent) => void
let api: PageBridge

beforeEach(() => {
  // The counter is not set back between tests, so no key meets the state that an earlier test has
  // left in the stores.
  key = `local:agent-${++count}`
  api = {
    onChatEvent: (listener) => {
      push = listener
      return () => undefined
    },
  }
  replaceOrlendApi(api)
  // followChats reads the bridge at once, so the bridge has to be replaced before. Vitest calls
  // the returned function after the test, which ends the subscription.
  return followChats()
})

const chat = () => {
  // Without this, events pushed a moment ago would still wait for a frame or a timer, and the
  // state read would be the old one.
  foldEvents()
  return getAgentChatState(key)
}
/**
 * Items without a text of their own appear by their kind, such as 'permission', 'plan' or 'tool'.
 */
const lines = () => chat().transcript.map((item) => ('text' in item ? item.text : item.kind))
/**
 * Changes the bridge that is already in place. The actions look a call up when they make it, so a
 * new answer counts from the next call on.
 */
const answering = <Name extends keyof PageBridge>(name: Name, call: NonNullable<PageBridge[Name]>) =>
  Object.assign(api, { [name]: call })

test('a text comes back when the agent never got it, and only then', async () => {
  // A blank prompt is done without a call and leaves no item. The second one finds no chatPrompt:
  // its trimmed text stays in the transcript, and false tells the caller to give the text back.
  expect(await sendPrompt(key, '  ')).toBe(true)
  expect(await sendPrompt(key, ' hello ')).toBe(false)
  expect(lines()).toEqual(['hello', 'chat unavailable'])

  const first = Promise.withResolvers<{ ok: true; stopReason: string }>()
  answering('chatPrompt', () => first.promise)
  // Not awaited, so that the turn stays open. sendPrompt calls chatPrompt before it first waits,
  // so this prompt already holds first.promise when the next line puts another answer in.
  const running = sendPrompt(key, 'first')
  answering('chatPrompt', async () => {
    push({ agentKey: key, kind: 'agent_message_chunk', payload: { content: 'about the first' } })
    return { ok: false, error: 'turn in flight' }
  })
  // A chunk has arrived after 'second', but one turn was already running when it was sent. The
  // words may belong to that one, so they do not prove that this prompt was heard.
  expect(await sendPrompt(key, 'second')).toBe(false)
  // The first one still runs.
  expect(chatCoarse$.getState()[key]?.turnBusy).toBe(true)
  first.resolve({ ok: true, stopReason: 'end_turn' })
  expect(await running).toBe(true)
  expect(chat().turnBusy).toBe(false)

  const chatPrompt = vi.fn(async () => ({ ok: true, stopReason: 'end_turn' }) as const)
  answering('chatPrompt', chatPrompt)
  const node = [{ label: 'Selected node', text: 'scout' }]
  for (const text of ['look', '/plan']) await sendPrompt(key, text, node)
  // A command does not work with more than itself.
  expect(chatPrompt.mock.calls).toEqual([
    [key, 'look', ['Selected node: scout']],
    [key, '/plan', []],
  ])

  answering('chatPrompt', async () => {
    push({ agentKey: key, kind: 'agent_message_chunk', payload: { content: 'I was about' } })
    throw new Error('ACP child exited (code 1)')
  })
  // The call has thrown, yet this was the only turn and words came after the prompt, so it counts
  // as heard. The error takes its place behind those words because a status is written after the
  // waiting events are folded.
  expect(await sendPrompt(key, 'third')).toBe(true)
  expect(lines().slice(-3)).toEqual(['third', 'I was about', 'ACP child exited (code 1)'])
})

test('an earlier session is asked for until the operator begins a new one', async () => {
  const chatOpen = vi.fn<NonNullable<PageBridge['chatOpen']>>(async () => ({
    ok: true,
    sessionId: 's1',
    resumed: false,
    models: [{ modelId: 'm' }],
  }))
  answering('chatOpen', chatOpen)
  await openChat(key)
  expect(chat()).toMatchObject({ status: 'live', sessionId: 's1', selectedModelId: 'm' })
  // Holds for the next call alone; after it the mock succeeds again. The prefix 'resume failed: '
  // is what openChat turns into the sentence that couldNotGoOn looks for.
  chatOpen.mockResolvedValueOnce({ ok: false, error: 'resume failed: The disk is full' })
  await openChat(key)
  const error = 'The earlier conversation cannot be taken up: The disk is full'
  expect(chat()).toMatchObject({ status: 'error', error })
  expect(couldNotGoOn(chat())).toBe(true)
  // It may have been a moment's trouble. A new one that fails as well leaves the earlier one.
  chatOpen.mockResolvedValueOnce({ ok: false, error: 'no credit left' })
  await beginNewChat(key)
  await openChat(key)
  // At first no session is known, then s1 from the successful open. beginNewChat passes its own
  // argument instead, and since that open fails, s1 has not been replaced and is asked for again.
  expect(chatOpen.mock.calls.map(([, sessionId]) => sessionId)).toEqual([undefined, 's1', '', 's1'])
})

test('after a quit an agent is asked for the session that it had', async () => {
  // Stands outside the loop, so it outlasts both starts, as the storage of a page outlasts a quit.
  const kept = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (name: string) => kept.get(name) ?? null,
    setItem: (name: string, text: string) => kept.set(name, text),
  })
  const chatOpen = vi.fn(async () => ({ ok: true, sessionId: 's1', resumed: true, models: [] }) as const)
  for (let start = 0; start < 2; start++) {
    // Throws away the loaded modules and their stores. The second start can therefore know s1 from
    // localStorage alone.
    vi.resetModules()
    // Has to be loaded anew as well: the new chat-actions.ts reads the bridge of the new module,
    // not the one that beforeEach has filled.
    const bridge = await import('../app/bridge.ts')
    const page = await import('./chat-actions.ts')
    bridge.replaceOrlendApi({ chatOpen })
    await page.openChat(key)
  }
  vi.unstubAllGlobals()
  expect(chatOpen.mock.calls).toEqual([
    [key, undefined],
    [key, 's1'],
  ])
})

test('a new page is told what was said while the agent works, and waits for the end of the turn', async () => {
  const turn = Promise.withResolvers<{ ok: false; error: string }>()
  answering('chatOpen', async () => {
    // Told before the open has answered. openChat folds waiting events before it writes 'live', so
    // the history is in place when the call returns.
    push({ agentKey: key, kind: HISTORY[0], payload: HISTORY[1] })
    return { ok: true, sessionId: 's', resumed: false, models: [], isAnswering: true }
  })
  answering('chatTurn', () => turn.promise)
  // Returns while the turn is still open: isAnswering makes openChat follow it through chatTurn
  // without waiting for its end.
  await openChat(key)
  expect(chat()).toMatchObject({ status: 'live', turnBusy: true })
  expect(lines().at(-1)).toBe('and one more')
  turn.resolve({ ok: false, error: 'no credit left' })
  // Nobody hands out the promise of the followed turn, so its end can only be watched for in the
  // state.
  await vi.waitFor(() => expect(chat().turnBusy).toBe(false))
  expect(lines().at(-1)).toBe('no credit left')
  // Who was there knows more than is told.
  await openChat(key)
  // The history has been told a second time by now, and the error that this page saw itself is
  // still the last line.
  expect(lines().at(-1)).toBe('no credit left')
})

test('a new page is told what was said with an agent that has ended, unless it is on its way back', async () => {
  const chatRecall = vi.fn(async () => ({ ...HISTORY[1], sessionId: 's' }))
  answering('chatRecall', chatRecall)
  // Left running on purpose: openChat sets 'connecting' before the recalled payload is there.
  // recallChat looks at the state again after its wait and drops the payload.
  const recalling = recallChat(key)
  await openChat(key)
  await recalling
  // The status is an error because the bridge has no chatOpen. The empty transcript shows that
  // nothing of the history came through.
  expect(chat()).toMatchObject({ status: 'error', transcript: [] })

  // Another key means a conversation without a past, within the same test and with the same mock.
  key += ' again'
  // One of its cards was deleted before anybody looked at the conversation.
  await beginAgentNodeDelete([key])
  await recallChat(key)
  expect(chat()).toMatchObject({ status: 'closed', sessionId: 's' })
  expect(lines().at(-1)).toBe('and one more')
  // Who was there knows more.
  await recallChat(key)
  // One call for each of the two keys. The last recall made none, since the history has brought a
  // sessionId and the conversation is no longer unknown.
  expect(chatRecall).toHaveBeenCalledTimes(2)
})

test('an agent that hangs is ended, and goes on where it was', async () => {
  const calls: unknown[][] = []
  answering('chatOpen', async (...args) => {
    calls.push(['open', ...args])
    return { ok: true, sessionId: 's', resumed: false, models: [] }
  })
  answering('chatClose', async (...args) => {
    calls.push(['close', ...args])
    return { ok: true, clean: true }
  })
  await openChat(key)
  push({ agentKey: key, kind: 'silence', payload: undefined })
  expect(chat().isSilent).toBe(true)
  await reconnectChat(key)
  // Leaves out the first open. Closing must come before opening, and the session asked for is the
  // one in the state, which reconnectChat does not clear.
  expect(calls.slice(1)).toEqual([
    ['close', key],
    ['open', key, 's'],
  ])
  expect(chat()).toMatchObject({ status: 'live', isSilent: false })
})

test('an agent that talks without end leaves its latest words, and what it asks', () => {
  push({
    agentKey: key,
    kind: 'permission_request',
    payload: { requestId: '1', options: DENY },
  })
  for (let page = 0; page < 30; page++) {
    // Padded to 100,000 characters, a page fills an item, so the next page begins another one
    // instead of growing onto it.
    push({ agentKey: key, kind: 'agent_message_chunk', payload: { content: `${page}`.padEnd(100_000) } })
  }
  // Of the pages 0 to 29, the nine from 21 to 29 remain. The question is older than all of them
  // and stays because it still waits for an answer.
  const pages = Array.from({ length: 9 }, (_, at) => `${at + 21}`)
  expect(lines().map((line) => line.trim())).toEqual(['permission', ...pages])
  expect(chat().isCut).toBe(true)
  // Empty messages come to an end as well.
  for (let count = 0; count < 7000; count++) {
    push({ agentKey: key, kind: 'plan', payload: { entries: [{ content: '' }] } })
  }
  // Items without any text have pushed out the long pages: the length of a transcript is bounded
  // by the number of its items too, not by characters alone. The open question has outlasted this
  // as well.
  expect(lines().slice(0, 2)).toEqual(['permission', 'plan'])
  expect(lines().length).toBeLessThan(5000)
})

test('an agent that asks two things at once waits until both are answered', async () => {
  answering('chatPermission', async () => ({ ok: true }))
  for (const requestId of ['1', '2']) {
    push({
      agentKey: key,
      kind: 'permission_request',
      payload: { requestId, options: DENY },
    })
  }
  const waitsFor = () => chatCoarse$.getState()[key]?.pendingPermissionId
  // Answers the newer question first. The older one sits behind it in the chain and must come to
  // the front instead of getting lost with it.
  await answerPermission(key, '2', 'allow')
  expect(waitsFor()).toBe('1')
  // The agent came back, and what it had asked went with its program.
  answering('chatOpen', async () => ({ ok: true, sessionId: 's', resumed: true, models: [] }))
  await openChat(key)
  // openChat clears the open questions before it calls the agent, and this time nothing has asked
  // them again.
  expect(waitsFor()).toBeUndefined()
  // It was there all the time, and its question is told again.
  answering('chatOpen', async () => {
    // Pushed during the call, so it comes after openChat has cleared the open questions and is not
    // swept away with them.
    push({
      agentKey: key,
      kind: 'permission_request',
      payload: { requestId: '1', options: DENY },
    })
    return { ok: true, sessionId: 's', resumed: false, models: [] }
  })
  await openChat(key)
  expect(waitsFor()).toBe('1')
  // Two questions, two items: the one told again has not been added a third time.
  expect(lines()).toEqual(['permission', 'permission'])
})

test('answers and choices', async () => {
  for (const requestId of ['1', '2']) {
    push({
      agentKey: key,
      kind: 'permission_request',
      payload: { requestId, options: DENY },
    })
  }
  // The bridge has no chatPermission yet. The answer is marked in the transcript before the call
  // is made, so it stays marked although the call fails.
  await answerPermission(key, '1', 'allow')
  expect(chat().pendingPermission).toEqual({ requestId: '2' })
  // The two false values are the question still open and the status about the failed call; neither
  // carries an answer.
  expect(chat().transcript.map((item) => 'answeredOptionId' in item && item.answeredOptionId)).toEqual([
    'allow',
    false,
    false,
  ])
  expect(lines().at(-1)).toBe('permission response unavailable')
  // A refusal without a reason, which makes answerPermission fall back on its own words.
  answering('chatPermission', async () => ({ ok: false }))
  await answerPermission(key, '2', 'deny')
  expect(lines().at(-1)).toBe('permission response failed')

  answering('chatSetModel', async () => ({ ok: false, error: 'unsupported' }))
  await setModel(key, 'other')
  // setModel writes the choice after the agent has agreed, so a refusal leaves no trace here
  // except the status.
  expect(chat().selectedModelId).toBeUndefined()
  expect(lines().at(-1)).toBe('unsupported')
})

test('deleting the nodes of agents asks for each agent once', async () => {
  const begin = vi.fn(async () => ({
    ok: true as const,
    leaseId: 'l',
    closeResults: [{ agentKey: key, ok: false, clean: false }],
  }))
  // Without a lease the deletion is refused, and the reason also goes into the agent's
  // conversation.
  expect(await beginAgentNodeDelete([key])).toEqual({ ok: false, error: 'delete lease unavailable' })
  expect(lines()).toEqual(['delete lease unavailable — refuse agent delete'])
  answering('chatBeginNodeDelete', begin)
  expect(await beginAgentNodeDelete([key, ` ${key}`, ''])).toMatchObject({ leaseId: 'l' })
  // Three entries come down to one target: the key with a space in front is the same agent, and
  // the blank one is none.
  expect(begin).toHaveBeenCalledWith([{ kind: 'agent', agentKey: key }])
  // Closed even though the close result says that it was neither ok nor clean; that shows up as a
  // line in the conversation.
  expect(chat().status).toBe('closed')
  expect(lines().at(-1)).toBe('agent process teardown was not clean')
})

test('who watches all agents is not disturbed by every word', () => {
  push({ agentKey: key, kind: 'tool_call', payload: { toolCallId: 't', status: 'in_progress' } })
  // Folds before anybody subscribes, so that the start of the tool is not counted as a
  // disturbance.
  foldEvents()
  expect(chatCoarse$.getState()[key]).toEqual({ status: 'idle', turnBusy: false, hasBusyTools: true })
  const disturbed = vi.fn()
  const stop = chatCoarse$.subscribe(disturbed)
  push({ agentKey: key, kind: 'agent_message_chunk', payload: { content: 'word' } })
  // An event whose key is not a string is dropped by the listener of followChats and does not
  // reach the waiting list.
  push({ agentKey: 7 } as unknown as ChatEvent)
  foldEvents()
  stop()
  expect(lines()).toEqual(['tool', 'word'])
  // The word has changed the transcript, but status, turn, busy tools and open question are as
  // before, so the coarse store was not written.
  expect(disturbed).not.toHaveBeenCalled()
})
