/*
 * Overfills conversations and the store of ended ones, then checks what is left. Sizes passed to
 * `add` are merely claimed, so a tiny object can stand for millions of characters. The expected
 * counts follow from the shared chat limits and change with them.
 */
import { expect, test } from 'vitest'
import { updateOf } from './acp-answers.ts'
import { Conversation } from './conversation.ts'
import { EndedChats } from './ended-chats.ts'

const tool = (update: object) => ({ sessionUpdate: 'tool_call_update', toolCallId: 't', ...update })

test('of an endless conversation the latest is kept, and that there was more', () => {
  const said = new Conversation()
  expect(said.history).toBeUndefined()
  said.ask('tell me everything')
  for (let count = 0; count < 3_000_000; count++) said.say('agent_message_chunk', String(count % 10))
  const { updates, isCut } = said.history!
  const texts = updates.map(({ update }) => (update.content as { text: string }).text)
  expect(isCut).toBe(true)
  // Whole messages are dropped from the front, so the rest can fall short of the limit by up to
  // one message.
  expect(texts.join('').length).toBeGreaterThan(800_000)
  expect(texts.join('').length).toBeLessThanOrEqual(1_000_000)
  expect(texts.at(-1)).toMatch(/789$/)

  // Empty messages come to an end as well, and a question about a large file is still understood later.
  for (let count = 0; count < 20_000; count++) said.add({ sessionUpdate: 'plan' }, 0)
  // Even at length 0 each message costs `MESSAGE_CHARACTERS`, which bounds their number.
  expect(said.history!.updates).toHaveLength(10_000)
  const large = { sessionUpdate: 'tool_call', content: 'x' }
  said.add(large, 30_000_000)
  expect(said.history!.updates.map(({ update }) => update)).toEqual([large])
})

test.each([
  ['many pictures leave room for what was said', 1_000_000, 39],
  ['many large ones do not fill the memory', 30_000_000, 3],
])('%s', (_name, length, kept) => {
  const said = new Conversation()
  const update = { sessionUpdate: 'agent_message_chunk', content: { type: 'image' } }
  for (let count = 0; count < 50; count++) {
    const picture = updateOf({ update }, length)!
    // The length counted must be far below the raw one: at 1,000,000 each, only the last picture
    // would stay.
    said.add(picture.payload, picture.length)
  }
  expect(said.history!.updates).toHaveLength(kept)
})

test('what the operator has sent in several blocks is told again in as many lines', () => {
  const said = new Conversation()
  for (const block of ['look', 'Selected node: scout']) said.say('user_message_chunk', block)
  expect(said.history!.updates).toMatchObject([
    { update: { content: { text: 'look\nSelected node: scout' } } },
  ])
})

test('what a tool tells again takes the place of what it told before', () => {
  const said = new Conversation()
  said.add(tool({ title: 'npm test' }), 10)
  // Each replaces the one before, so 400,000 is counted once; added up, 1,200,000 would cut the
  // history. The title update stays because these lack its `title`.
  for (const content of ['one', 'one two', 'one two three']) said.add(tool({ content }), 400_000)
  said.add(tool({ toolCallId: 'other' }), 10)
  expect(said.history).toMatchObject({
    isCut: false,
    updates: [
      { update: { title: 'npm test' } },
      { update: { content: 'one two three' } },
      { update: { toolCallId: 'other' } },
    ],
  })
})

test('of agents that have ended the latest 20 million characters are kept', () => {
  const ended = new EndedChats()
  const end = (agentKey: string, length: number) => {
    const said = new Conversation()
    for (let rest = length; rest > 0; rest -= 90_000) said.say('agent_message_chunk', 'x'.repeat(90_000))
    ended.add({ agentKey, sessionId: 's', said })
  }
  for (let count = 0; count < 30; count++) end(`short ${count}`, 90_000)
  // Ending again moves it behind `short 29`, so it outlives `short 1`.
  end('short 0', 90_000)
  // These take 17,820,000 of the 20 million, leaving room for about 24 short ones: `short 0` and
  // the latest of the others, down to about `short 7`.
  for (let count = 0; count < 18; count++) end(`long ${count}`, 990_000)
  const keys = ['long 17', 'long 0', 'short 29', 'short 0', 'short 1', 'short 2']
  expect(keys.map((key) => ended.get(key)?.agentKey)).toEqual([...keys.slice(0, 4), undefined, undefined])
})
