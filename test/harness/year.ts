/*
 * Fills a database with a year of finished work, for benchmarks that need an installation with a
 * past. The canvases are written first, as one generation, because the facts about the tasks refer
 * to the generation at the head. Then the tasks of a single canvas go through the operations of
 * the records one by one. Once that connection is closed, SQL copies their rows to the other
 * canvases, which works because those have the same nodes and edges under another name.
 */
import { agent, canvas, edge, inbox, note, queue, region } from '../../shared/canvas/fixtures.ts'
import type { CanvasDoc } from '../../shared/canvas/types.ts'
import { makeItemRef } from '../../shared/work/refs.ts'
import type { ActorRef, Message } from '../../shared/work/types.ts'
import { deriveActorSeatId } from '../../main/canvas/actor-seats.ts'
import { commitFullGeneration, normalizeCanvas, readStoredAuthority } from '../../main/canvas/generations.ts'
import { canonicalLocalWorkAuthority, commitLocalFact } from '../../main/records/local-facts.ts'
import * as changes from '../../main/records/local-operations.ts'
import type { IntentFactBasis } from '../../main/records/records.ts'
import { openWork } from '../../main/records/work.fixture.ts'
import { openConnection } from '../../main/state/connection.ts'
import type { StateWriter } from '../../main/state/state-engine.ts'

const CANVASES = 20
const NODES = 250
const AGENTS = 20
const QUEUES = 5
/**
 * For one canvas: 2,500 on each of twenty make the 50,000.
 */
const TASKS = 2500
const YEAR_MS = 365 * 24 * 3_600_000

const FIRST = 'plant-01'

/** Of ten tasks one brought a question, and one a result. */
const ASKS = 10

/** Makes the database of a Ruvoded Center in which twenty agents have finished 50,000 tasks on twenty canvases. */
function makeYear(path: string): void {
  const { state, run, close } = openWork(path)
  const write = (body: (db: StateWriter) => void) => run(state.transaction('year', body))
  write(writeCanvases)
  write((db) => {
    for (let task = 0; task < TASKS; task++) finishTask(db, task)
  })
  // The copying opens a connection of its own and changes the journal mode, so this one has to be
  // gone first.
  close()
  repeatWork(path)
}

/**
 * Spreads the tasks evenly up to now: task 0 lies a year back, task 1250 half a year, and the last
 * one, 2499, about three and a half hours.
 */
const timeOf = (task: number) => new Date(Date.now() - YEAR_MS * (1 - task / TASKS)).toISOString()

function writeCanvases(db: StateWriter): void {
  const before = readStoredAuthority(db)
  // The first one is as empty as in a new installation.
  const documents = new Map([['factory', normalizeCanvas('factory', canvas([]), timeOf(0), 'write')]])
  for (let index = 1; index <= CANVASES; index++) {
    // Two digits, as `printf` writes them in `repeatWork`; otherwise the copied work would name
    // canvases that do not exist.
    const name = `plant-${String(index).padStart(2, '0')}`
    documents.set(name, normalizeCanvas(name, plant(), timeOf(0), 'write'))
  }
  commitFullGeneration(db, before, documents, 'write')
}

function plant(): CanvasDoc {
  const nodes = Array.from({ length: NODES }, (_, index) => {
    // Ten rows of 25: index 30 is column 5 of row 1, which puts agent `a5` at x 1400, y 200.
    const [column, row] = [index % 25, Math.floor(index / 25)]
    const place = { x: column * 280, y: row * 200, width: 240, height: 100 }
    if (index < QUEUES) return queue(`q${index}`, [], place)
    if (index === QUEUES) return inbox('questions', [], place)
    if (index === QUEUES + 1) return note('results', { entity: { kind: 'artifacts' } }, place)
    // Comes before the test for column 0, so row 1 begins with agent `a0` and the regions begin
    // with `r2`.
    if (row === 1 && column < AGENTS) {
      return agent(`a${column}`, { terminal: { bindingId: `b${column}`, harness: 'claude' } }, place)
    }
    if (column === 0) return region(`r${row}`, { x: -20, y: place.y - 20, width: 7020, height: 160 })
    return note(`n${index}`, undefined, {
      ...place,
      text: `# Note ${index}\n\nWhat has to be known about it.`,
    })
  })
  // Three edges for each agent: to one queue, to the questions and to the results. Agent `a7` gets
  // `q2`, as 7 % 5 is 2.
  const edges = Array.from({ length: AGENTS }, (_, index) =>
    [`q${index % QUEUES}`, 'questions', 'results'].map((sink) => edge(`a${index}`, sink)),
  )
  return canvas(nodes, edges.flat())
}

/** From the operator's wish to the agent's report, with all the records that it takes. */
function finishTask(db: StateWriter, task: number): void {
  const at = timeOf(task)
  const authority = canonicalLocalWorkAuthority(db)
  const basis = db.get<IntentFactBasis>(SELECT_BASIS)!
  // Queue and agent fit together because AGENTS is a multiple of QUEUES: task 47 lies in `q2` and
  // goes to `a7`, which has an edge to it. With other counts agents would take tasks from queues
  // they are not joined to.
  const sink = { canvasName: FIRST, nodeId: `q${task % QUEUES}` }
  const seatId = deriveActorSeatId(authority.installationId, `b${task % AGENTS}`)
  const actor: ActorRef = { canvasName: FIRST, nodeId: `a${task % AGENTS}`, seatId }
  const taskId = `${FIRST}-${task}`
  const said = (part: string, role: Message['role'], text: string): Message => ({
    messageId: `${taskId}-${part}`,
    role,
    parts: [{ kind: 'text', text }],
    taskId,
  })
  // Each decision is made on what the commits before it have left in the database, so the steps
  // below have to stay in the order of a task's life.
  const commit = <Value>(decide: changes.Decide<Value>) => {
    const { value: _, ...decision } = decide(db, authority)
    commitLocalFact(db, authority, { ...decision, basis, originAt: at, receivedAt: at })
  }

  const brief = said('brief', 'user', `Mend the sign-in page, case ${task}.\n${ADVICE}`)
  commit(changes.createTask({ sink, task: { id: taskId, state: 'submitted', history: [brief] } }))
  commit(changes.claimLocalTask({ sink, taskId, actor }))
  const deliveredItem = makeItemRef('task', taskId, sink)
  const receipt = { deliveryId: `${taskId}-told`, deliveredItem, actor, acceptedAt: at }
  commit(changes.acceptDelivery({ sink, receipt }))
  const message = said('half', 'agent', 'Half of the tests pass.')
  const destination = { kind: 'task', itemId: taskId } as const
  commit(changes.appendMessage({ sink, message, sentBy: actor, destination }))
  const report = said('report', 'agent', `Case ${task} is mended.\n${ADVICE}`)
  commit(changes.transitionTask({ sink, taskId, state: 'completed', message: report }))
  // Tasks 0, 10, 20 and so on go further, which makes 250 questions and 250 results for the
  // canvas.
  if (task % ASKS > 0) return

  const questions = { canvasName: FIRST, nodeId: 'questions' }
  const requestId = `${taskId}-ask`
  const asked = {
    ...said('asked', 'agent', `May I change the form for case ${task}?\n${ADVICE}`),
    taskId: requestId,
  }
  const request = { id: requestId, state: 'input-required', claimedBy: seatId, history: [asked] } as const
  commit(changes.createRequest({ sink: questions, request, raisedBy: actor }))
  const response = 'Yes, with a test.'
  const reply = { ...said('answer', 'user', response), taskId: requestId }
  const answer = { requestId, response, disposition: 'completed', message: reply } as const
  commit(changes.resolveRequest({ sink: questions, ...answer }))
  const results = { canvasName: FIRST, nodeId: 'results' }
  const parts = [{ kind: 'text', text: `What was found out about case ${task}.\n${ADVICE}` }] as const
  const artifact = { artifactId: `${taskId}-result`, name: `Case ${task}`, parts }
  commit(changes.publishArtifact({ sink: results, artifact, publishedBy: actor }))
}

/** Gives the other canvases the same work, much faster than so many changes would. Only the hashes are not theirs. */
function repeatWork(path: string): void {
  const database = openConnection(path)
  const all = (sql: string, ...values: string[]) =>
    database.prepare(sql).all(...values) as Record<string, string>[]
  database.exec('PRAGMA foreign_keys = OFF; PRAGMA journal_mode = OFF; PRAGMA cache_size = -500000; BEGIN')
  const triggers = all("SELECT name, sql FROM sqlite_schema WHERE type = 'trigger'")
  // The copied rows must not set them off. Their SQL was read beforehand, to create them again at
  // the end.
  for (const { name } of triggers) database.exec(`DROP TRIGGER ${name}`)
  const [{ last }] = all('SELECT last_seq AS last FROM work_event_sequences') as [{ last: string }]
  for (const table of TABLES) {
    const columns = all('SELECT name FROM pragma_table_info(?)', table).map(({ name }) =>
      name!.endsWith('seq')
        ? `CAST(${name} + n * ${last} AS TEXT)`
        : `replace(${name}, '${FIRST}', printf('plant-%02d', n + 1))`,
    )
    // Here n runs from 1 to 19, for `plant-02` to `plant-20`. If the last number were 100, event 7
    // would become 107 on the second canvas and 1907 on the twentieth, so no two canvases share a
    // number.
    database.exec(`WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${CANVASES - 1})
      INSERT INTO ${table} SELECT ${columns.join(', ')} FROM numbers, ${table}`)
  }
  database.exec(`UPDATE work_event_sequences SET last_seq = ${Number(last) * CANVASES}`)
  // No machine could show it.
  database.exec('DELETE FROM station_projection_versions')
  for (const { sql } of triggers) database.exec(sql!)
  database.exec('COMMIT')
  database.close()
}

/**
 * A table that is missing here keeps the work of the first canvas only.
 */
const TABLES = [
  'work_events',
  'work_facts',
  'work_tasks',
  'work_requests',
  'work_artifacts',
  'work_task_messages',
  'work_task_transitions',
  'work_delivery_receipts',
]

const ADVICE = `The page refuses a right password when the clock of the machine is ahead. Look at how the session is made,
write a test that shows the fault, and mend it there and not in the form. Run all tests before you report.`
const SELECT_BASIS = `SELECT 'authorial-intent' AS kind, generation, intent_sha256 AS contentSha256
  FROM canvas_head JOIN canvas_generations USING (generation)`

// Has to stay below the constants, which the functions read as soon as they run.
makeYear(process.argv[2]!)
