/*
 * Checks how refused work is told to the operator and how his text returns to the drafts. Each
 * test sets `sent`, lets `lookForSentWork` ask the stubbed bridge, then reads the page's error
 * text and the stubbed storage. What has been told is remembered in that storage, so its content
 * before a look decides which refusals are news.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { SentWork } from '../../shared/ipc/records/canvas.ts'
import { replaceOrlendApi } from './bridge.ts'
import { isOnItsWay, lookForSentWork } from './sent-work.ts'
import { state$ } from './state.ts'

let sent: readonly SentWork[]
const stored = new Map<string, string>()

beforeEach(() => {
  stored.clear()
  vi.stubGlobal('localStorage', {
    getItem: (name: string) => stored.get(name) ?? null,
    setItem: (name: string, text: string) => stored.set(name, text),
  })
  replaceOrlendApi({
    // Waiting work comes with each answer, refused work only when a list of told ids is passed
    // that lacks its id.
    workSent: async (told) => sent.filter(({ id, refusal }) => !refusal || (told && !told.includes(id))),
  })
  // The open canvas differs from the `factory` of the changes, and the link gives host `box` the
  // label that the messages begin with.
  state$.setState({
    error: '',
    canvasName: 'another',
    machineLinks: [{ hostId: 'box', label: 'Box', state: 'connected' }],
  })
})

const message = { messageId: 'm', role: 'user', parts: [{ kind: 'text', text: 'Oak.' }] } as const
const change = (of: Partial<SentWork>): SentWork => ({
  id: 'one',
  canvasName: 'factory',
  nodeId: 'q',
  itemId: 'door',
  hostId: 'box',
  ...of,
})

const refusedAt = (time: Date) => ({
  at: time.toISOString(),
  title: 'Paint the door',
  why: 'it had changed there in the meantime',
})

// `state` and `message` decide the wording: no state is a new title even with a message, and a
// message with a state other than `canceled` is an answer.
test.each<[string, Partial<SentWork>, string, isPutBack: boolean]>([
  ['a decision', { state: 'canceled' }, 'decision on', false],
  ['an answer', { state: 'working', message }, 'answer to', true],
  // The field of the answer is no place for it.
  ['a new title', { message }, 'new title for', false],
])('%s that was refused is told once, whatever canvas is open', async (_, given, what, isPutBack) => {
  // The first look finds no refusal but stores an empty told list. Without that list the later
  // refusal would pass as long known and stay untold.
  sent = [change(given)]
  await lookForSentWork()
  expect(isOnItsWay('door')).toBe(given.state !== undefined)
  const refusal = refusedAt(new Date())
  sent = [change({ ...given, refusal })]
  await lookForSentWork()
  expect(isOnItsWay('door')).toBe(false)
  const text = `Box did not take your ${what} “Paint the door”: it had changed there in the meantime.`
  expect(state$.getState().error).toContain(text)
  expect(stored.get('drafts')?.includes('Oak.') ?? false).toBe(isPutBack)
  // An earlier version that is installed again would tell it, too, and put the answer back a second time.
  expect(stored.get('refusals told until')! >= refusal.at).toBe(true)

  // The id is in the told list by now, so the bridge holds the refusal back and the error stays
  // empty.
  state$.setState({ error: '' })
  await lookForSentWork()
  expect(state$.getState().error).toBe('')
})

test('new tasks that were refused can be sent again as they were written', async () => {
  const task = (title: string, details: string) =>
    ({
      id: title,
      state: 'submitted',
      history: [{ ...message, parts: [{ kind: 'text', text: title }] }],
      metadata: { title, details },
    }) as const
  const refusal = refusedAt(new Date())
  // The first task takes the free title field. The second finds it taken, so its title and details
  // go into the description, ahead of the first one's details.
  const tasks = [task('Paint the door', 'Red.\nTwice.'), task('Mend the gate', 'Oak.')]
  const there = task('Sweep the yard', 'All of it.')
  stored.set('refusals told', '[]')
  sent = [
    ...tasks.map((one) => change({ id: one.id, task: one, refusal })),
    change({ id: 'there', task: there, refusal: { ...refusal, isThere: true } }),
  ]
  await lookForSentWork()
  expect(JSON.parse(stored.get('drafts')!)).toMatchObject({
    'title of a new task for q': 'Paint the door',
    'description of a new task for q': 'Mend the gate\nOak.\n\nRed.\nTwice.',
  })
  expect(stored.get('drafts')).not.toContain('yard')
  // All three refusals are told, but the one marked `isThere` has nothing put back and lacks this
  // sentence.
  expect(state$.getState().error.match(/stands in the form for a new task on its board again/g)).toHaveLength(
    2,
  )

  // Nobody is sent to a board that was deleted. If it comes back, so does the text.
  sent = [change({ id: 'late', nodeId: 'gone', task: tasks[0]!, refusal, isWithoutCard: true })]
  await lookForSentWork()
  expect(state$.getState().error).not.toContain('stands in')
  expect(stored.get('drafts')).toContain('title of a new task for gone')
})

// With no told list stored, the time decides: against 11:00, a refusal at 10:00 is old and one at
// 12:00 is news.
test.each([
  ['told by the earlier version', '2027-01-02T10:00:00Z', false],
  ['refused as this one started', '2027-01-02T12:00:00Z', true],
])('at the first start after an update, what was %s', async (_, time, isTold) => {
  stored.set('refusals told until', '2027-01-02T11:00:00.000Z')
  sent = [change({ state: 'canceled', refusal: refusedAt(new Date(time)) })]
  await lookForSentWork()
  expect(state$.getState().error !== '').toBe(isTold)
})
