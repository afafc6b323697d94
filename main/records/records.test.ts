/*
 * Checks the canonical text, the rules of the record format, the content hash and the shortening
 * of refusal messages. The constants hold records that decode, and several are spread from one
 * another, so an edit to createFact reaches the other facts. The table of refusals passes a record
 * through changed, which alters a copy, and then through decodeWorkRecord; a row without a refusal
 * expects the same value back. Homes are plain names such as 'here' and 'there', which the rules
 * compare to tell the sender from the owner.
 */
import { describe, expect, it } from 'vitest'
import { seatOf } from '../../shared/canvas/fixtures.ts'
import { canonicalJson } from './canonical-json.ts'
import { boundedDiagnostic, decodeWorkRecord, workRecordContentSha256 } from './records.ts'
import type { WorkCommand, WorkDisposition, WorkFact, WorkRecord } from './records.ts'
import { newTask, sinkOf } from './work.fixture.ts'

// Members come out in string order, not number order: "10" stands before "9" because "1" sorts
// before "9", although JavaScript itself lists the key 9 first. -0 becomes 0, and the undefined
// member leaves no trace.
it('writes one text for a value, whatever the order of its members', () => {
  // Parsing JSON makes "__proto__" an ordinary own member, where an object literal would set the
  // prototype. The spread below keeps it as a member.
  const value = JSON.parse(
    '{"b":{"10":-0,"9":1e21,"aa":1e-7,"a":100},"a":null,"__proto__":[true],"t":"é/\\u2028\\ud83d\\u0007\\n\\"\\u007f"}',
  )
  // U+2028 and U+007F stand raw in the text, while the lone surrogate, control character 7, the
  // newline and the quote are escaped.
  expect(canonicalJson({ ...value, absent: undefined })).toBe(
    '{"__proto__":[true],"a":null,"b":{"10":0,"9":1e+21,"a":100,"aa":1e-7},"t":"é/\u2028\\ud83d\\u0007\\n\\"\u007f"}',
  )
})

/**
 * Has the form of a SHA-256 in hex, which is all that the decoder asks for. The fixtures decode
 * although this is not the hash of their content.
 */
const hash = 'a'.repeat(64)
/**
 * With one argument both homes are the same, as facts and dispositions need. With two, the record
 * goes from the first home to the second.
 */
const id = (eventHome: string, entityHome = eventHome, seq = '7') => ({
  route: { eventHome, entityHome },
  seq,
})
const head = { protocol: 'orlend/work/v2', contentSha256: hash, originAt: 'now' } as const
const taskItem = { kind: 'task', itemId: 't', sink: sinkOf('queue') } as const
const working = { ...newTask('t'), state: 'working', claimedBy: seatOf('a').seatId } as const

/**
 * Goes from 'here' to 'there', so its predecessor lies on the route of 'there', the owner of the
 * task. The item and the body both name 't', as the identity rule asks.
 */
const describeCommand: WorkCommand = {
  ...head,
  id: id('here', 'there'),
  recordType: 'command',
  item: taskItem,
  operation: 'task.describe',
  predecessor: id('there'),
  body: { operation: 'task.describe', taskId: 't', message: newTask('t').history[0]! },
}
/**
 * The fact that the claim rests on is sourcePredecessor, on the route of the source queue 'here',
 * and the predecessor of the command itself is null. targetHome repeats the entityHome 'there' of
 * the id spread from describeCommand.
 */
const claimCommand: WorkCommand = {
  ...describeCommand,
  operation: 'task.claim',
  predecessor: null,
  body: {
    operation: 'task.claim',
    sourceQueueHome: 'here',
    sourcePredecessor: id('here'),
    sourceTask: newTask('t'),
    sink: sinkOf('queue'),
    actor: seatOf('a'),
    targetHome: 'there',
  },
}
const createFact: WorkFact = {
  ...head,
  id: id('here'),
  recordType: 'fact',
  item: taskItem,
  operation: 'task.create',
  basis: { kind: 'authorial-intent', generation: '0', contentSha256: hash },
  predecessor: null,
  body: { operation: 'task.create', task: newTask('t') },
}
/**
 * previousHome 'there' differs from entityHome 'here', which makes this an adopted task, so the
 * null predecessor inherited from createFact is right. A row below sets previousHome to 'here',
 * and the same null is then refused.
 */
const claimFact: WorkFact = {
  ...createFact,
  operation: 'task.claim',
  body: { operation: 'task.claim', task: working, claimedBy: seatOf('a'), previousHome: 'there' },
}
const publishFact: WorkFact = {
  ...createFact,
  item: { kind: 'artifact', itemId: 'a', sink: sinkOf('library') },
  operation: 'artifact.publish',
  body: { operation: 'artifact.publish', artifact: { artifactId: 'a', parts: [] }, publishedBy: seatOf('a') },
}
/**
 * message.taskId and destination.itemId are both 't'. Without the first, a message to a task is
 * refused.
 */
const appendFact: WorkFact = {
  ...createFact,
  item: { kind: 'message', itemId: 'm', sink: sinkOf('queue') },
  operation: 'message.append',
  body: {
    operation: 'message.append',
    message: { messageId: 'm', role: 'agent', parts: [], taskId: 't' },
    sentBy: seatOf('a'),
    destination: { kind: 'task', itemId: 't' },
  },
}
/**
 * The command went to 'there', so the answer and the fact that it names must both come from there.
 */
const applied: WorkDisposition = {
  ...head,
  id: id('there'),
  recordType: 'disposition',
  item: taskItem,
  operation: 'task.describe',
  body: {
    status: 'applied',
    command: id('here', 'there'),
    commandSha256: hash,
    fact: id('there'),
    factSha256: hash,
  },
}

/** The record with some members changed, each named by its path. */
function changed(record: WorkRecord, changes: Readonly<Record<string, unknown>>): unknown {
  // The clone keeps the shared constants unchanged for the rows that follow.
  const copy = structuredClone(record) as unknown as Record<string, unknown>
  for (const [path, value] of Object.entries(changes)) {
    const steps = path.split('.')
    const last = steps.pop()!
    // For 'id.route.entityHome' the remaining steps are id and route, so the holder is
    // copy.id.route. A path of one step, such as 'protocol', leaves no steps, and the holder is
    // the copy itself. A last step that does not exist yet is added, as with 'body.task.owner'.
    const holder = steps.reduce((inner, step) => inner[step] as Record<string, unknown>, copy)
    holder[last] = value
  }
  return copy
}

/**
 * A literal, so a change of the limit (256 × 1024 = 262144) or of its wording fails the test.
 */
const tooLarge = 'Work record exceeds 262144 encoded bytes'

describe('a record is refused with the first rule that it breaks', () => {
  // Some changes break several rules at once: the command to oneself also lacks its predecessor,
  // yet the message must be the one about the homes.
  it.each<[what: string, record: WorkRecord, changes: Record<string, unknown>, refusal?: string]>([
    ['a command', describeCommand, {}],
    ['a claim', claimCommand, {}],
    ['a new task', createFact, {}],
    ['an adopted task', claimFact, {}],
    ['an artifact', publishFact, {}],
    ['a thread message', appendFact, {}],
    ['an answer', applied, {}],
    ['another protocol', createFact, { protocol: 'orlend/work/v1' }, 'protocol: expected "orlend/work/v2"'],
    ['a strange member', createFact, { 'body.task.owner': 'me' }, 'body.task.owner: is not a known key'],
    ['a number before the first', createFact, { 'id.seq': '0' }, 'id.seq: expected a sequence'],
    ['a leading zero', createFact, { 'id.seq': '07' }, 'id.seq: expected a sequence'],
    [
      'half a character in an id',
      createFact,
      { 'item.itemId': 'report \ud83d' },
      'item.itemId: is not well-formed Unicode',
    ],
    [
      'a command to oneself, whatever else is wrong',
      describeCommand,
      { 'id.route.entityHome': 'here', predecessor: null },
      'Work command event and entity homes must be different',
    ],
    [
      'another operation than that of the body',
      describeCommand,
      { operation: 'task.create' },
      'Work command operation must match its action',
    ],
    [
      'a command about another item',
      describeCommand,
      { 'body.taskId': 'u' },
      'Work command item must match its action identity',
    ],
    [
      'a change without predecessor',
      describeCommand,
      { predecessor: null },
      'Mutation command must name its predecessor',
    ],
    [
      'a claim with a predecessor of its own',
      claimCommand,
      { predecessor: id('there') },
      'Cross-home task.claim command predecessor must be null',
    ],
    [
      'a claim for another home',
      claimCommand,
      { 'body.targetHome': 'elsewhere' },
      'task.claim targetHome must match command entityHome',
    ],
    [
      'a claim that stays at home',
      claimCommand,
      { 'body.targetHome': 'here' },
      'task.claim command must cross authority installations',
    ],
    [
      'a claim that rests on the fact of another queue',
      claimCommand,
      { 'body.sourcePredecessor': id('there') },
      'task.claim source predecessor must belong to the source queue authority lane',
    ],
    [
      'a fact about the items of others',
      createFact,
      { 'id.route.entityHome': 'there' },
      'Work fact must be emitted by its entity authority home',
    ],
    [
      'a fact that answers a command to others',
      createFact,
      { basis: { kind: 'command', command: id('here', 'there'), commandSha256: hash } },
      'Ruvoded fact basis must address the fact authority lane',
    ],
    [
      'a new item with a predecessor',
      createFact,
      { predecessor: id('here') },
      'Create fact predecessor must be null',
    ],
    [
      'an adopted task with a predecessor',
      claimFact,
      { predecessor: id('here') },
      'First cross-home task.claim fact predecessor must be null',
    ],
    [
      'a started task without predecessor',
      claimFact,
      { 'body.previousHome': 'here' },
      'Same-home task.claim fact must name its submitted predecessor',
    ],
    [
      'a claim for another seat than the claimant',
      claimFact,
      { 'body.claimedBy': seatOf('b') },
      'task.claim result requires a working task claimed by the exact actor seat',
    ],
    [
      'an artifact from another canvas',
      publishFact,
      { 'body.publishedBy': seatOf('a', 'elsewhere') },
      'Work fact item must match its result identity',
    ],
    [
      'a thread message that does not name its task',
      appendFact,
      { 'body.message.taskId': undefined },
      'task/request message destination must equal Message.taskId',
    ],
    [
      'an answer to a command to others',
      applied,
      { 'body.command': id('here', 'elsewhere') },
      'Work disposition must address the command entity authority lane',
    ],
    [
      'an answer with the fact of others',
      applied,
      { 'body.fact': id('here') },
      'Applied disposition fact must belong to the disposition authority lane',
    ],
  ])('%s', (_, record, changes, refusal) => {
    const value = changed(record, changes)
    const decoded = decodeWorkRecord(value)
    // The refusal is matched as a part of the message, since some rows give only its beginning.
    if (refusal === undefined) expect(decoded).toEqual({ ok: true, value })
    else expect(decoded).toEqual({ ok: false, message: expect.stringContaining(refusal) })
  })

  it('a record of one byte too many', () => {
    const ofBytes = (bytes: number) => {
      // Measures the record with an empty reason and fills up the rest: 'é' takes two bytes in
      // UTF-8 and each 'x' one, hence room - 2. The record has fewer characters than bytes, so a
      // limit counted in characters would let the second one through.
      const room = bytes - Buffer.byteLength(JSON.stringify(changed(createFact, { 'body.task.reason': '' })))
      return decodeWorkRecord(changed(createFact, { 'body.task.reason': `é${'x'.repeat(room - 2)}` }))
    }
    expect(ofBytes(262_144)).toMatchObject({ ok: true })
    expect(ofBytes(262_145)).toEqual({ ok: false, message: tooLarge })
  })
})

it('hashes everything but the time and the hash', () => {
  // Takes out the same two members that ContentOf omits. The fixed digest guards canonicalJson
  // too, because another member order or number text would change it.
  const { contentSha256: _, originAt: __, ...content } = createFact
  // Of the same content, written and hashed by another program.
  expect(workRecordContentSha256(content)).toBe(
    'a20543e6f764762e0ba09b42841c3d93ccc985cd7e527570ad1e92d95dc77147',
  )
})

// The limit is 2048, so 3000 characters become 2045 and three dots. In the last row the cut after
// 2045 falls between the two halves of the emoji; the half that stays becomes U+FFFD, and 2044 + 1
// + 3 is again 2048.
it.each([
  [' \n ', 'Ruvoded rejected'],
  [' no ', 'no'],
  ['x'.repeat(3000), `${'x'.repeat(2045)}...`],
  [`${'x'.repeat(2044)}😀${'x'.repeat(9)}`, `${'x'.repeat(2044)}\ufffd...`],
])('bounds the message of a refusal', (message, bounded) => {
  expect(boundedDiagnostic(message)).toBe(bounded)
})
