/*
 * Puts two stations through random but seeded work while their reports travel over an unreliable
 * line, then exchanges reports until nothing waits or the rounds run out. The choice of each
 * operation starts from rows read anew out of the station's database, so it builds on what earlier
 * rounds and arrived reports left there. Reports wait in one array, from which they are taken in
 * random order, lost or kept for another arrival. All draws of a run come from one generator, so
 * adding or removing a single draw changes everything after it for the same seed.
 */
import { Effect } from 'effect'
import { seatOf } from '../../shared/canvas/fixtures.ts'
import type { InstallationId, Message, SinkRef, TaskState } from '../../shared/work/types.ts'
import type { WorkAuthorityError, WorkRepositoryError } from './failures.ts'
import type { WorkAction } from './record-bodies.ts'
import { RECORD_TOO_LARGE } from './records.ts'
import { accept, exchange, reportOf } from './replication.fixture.ts'
import type { openStations, Station } from './replication.fixture.ts'
import type { ReportBatch } from './report-limits.ts'
import type { Lane } from './work-snapshots.ts'
import { CENTER, newTask, REMOTE, sinkOf } from './work.fixture.ts'

/** A report under way, or the answer to one. */
interface Letter {
  readonly to: Station
  readonly batch: ReportBatch
  /**
   * An answer is not answered in its turn, so a report sets off one further letter per arrival and
   * no endless chain.
   */
  readonly isAnswer: boolean
}

interface Item {
  readonly lane: Lane
  readonly id: string
  readonly nodeId: string
  readonly home: InstallationId
  readonly state: TaskState
  readonly seat: string | null
}

const SEATS = new Map([
  [CENTER, [seatOf('desk-1'), seatOf('desk-2')]],
  [REMOTE, [seatOf('studio-1'), seatOf('studio-2'), seatOf('studio-3')]],
])
const QUEUES = new Map([
  [CENTER, sinkOf('desk-queue')],
  [REMOTE, sinkOf('studio-queue')],
])
const STATES: readonly TaskState[] = ['working', 'input-required', 'auth-required', 'completed', 'canceled']
/**
 * The last text is picked by its index in `text`, so it has to stay fourth. The second holds half
 * a surrogate pair, which JSON.stringify writes as an escape.
 */
const TEXTS = ['Well done', 'half \ud83d a face', '"quoted"\n\u0000', 'x'.repeat(90_000)]

type Stations = ReturnType<typeof openStations>

/**
 * Both stations do whatever they may at random, while their reports get lost, overtake each other and arrive twice. No
 * report may ever be refused. At last the line is good again and everything has to settle.
 */
export function simulate(stations: Stations, seed: number, rounds: number): void {
  workSideBySide(stations, seed, rounds, true)
  settle(stations, rounds)
}

/**
 * Each round picks one station, which acts with a chance of 0.7 and may post a report; then a
 * letter may be taken from the line. With `areJoined` false nothing is ever posted, as answers
 * arise only from letters that arrived.
 */
export function workSideBySide(
  { center, remote }: Stations,
  seed: number,
  rounds: number,
  areJoined: boolean,
) {
  const random = randomFrom(seed)
  const chance = (share: number) => random() < share
  // An empty list gives undefined in spite of the `!`, which is why the operations check what they
  // picked.
  const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)]!
  let made = 0
  // The counter starts anew with each call, so a second run on the same stations needs another
  // seed, or `item-9-1` would come up twice.
  const newId = () => `item-${seed}-${++made}`
  const text = () => (chance(0.03) ? TEXTS[3]! : pick(TEXTS.slice(0, 3)))
  // The data are values whose JSON text is easy to get wrong: -0 is written as 0, 1e21 with an
  // exponent, and the keys 10 and 9 are enumerated as 9, 10 though they sort as text the other way
  // round.
  const message = (taskId?: string): Message => ({
    messageId: newId(),
    role: pick(['user', 'agent']),
    parts: [
      { kind: 'text', text: text() },
      { kind: 'data', data: pick([null, -0, 1e21, { 10: 1, 9: 2 }]) },
    ],
    contextId: pick(['factory', 'half \ud83d']),
    ...(taskId !== undefined && { taskId }),
  })

  /** A refusal is an answer like any other here. */
  const attempt = (operation: Effect.Effect<unknown, WorkAuthorityError | WorkRepositoryError>) => {
    // `match` turns the failure into a value, so that runSync returns it instead of throwing. An
    // authority error is passed over, and so is a record that grew too large; another repository
    // error ends the run.
    const refusal = Effect.runSync(
      Effect.match(operation, { onFailure: (error) => error, onSuccess: () => undefined }),
    )
    if (refusal?._tag === 'WorkRepositoryError' && refusal.message !== RECORD_TOO_LARGE) throw refusal
  }

  const operate = (station: Station) => {
    const { id: local, peer, work } = station
    const basis = station.basis()
    const items = itemsOf(station)
    const open = items.filter(({ state }) => !['completed', 'canceled', 'rejected'].includes(state))
    const actor = pick(SEATS.get(local)!)
    const command = (
      sink: SinkRef,
      kind: 'task' | 'request' | 'message',
      itemId: string,
      action: WorkAction,
    ) =>
      attempt(
        work.enqueueRemoteCommand({ sink, targetInstallationId: peer, item: { kind, itemId, sink }, action }),
      )

    const operations = {
      create: () => {
        const task = { ...newTask(newId(), text()), reason: text() }
        // The Remote creates tasks for itself alone, since `admitsMail` lets nothing but
        // message.append through to the other side.
        const owner = local === REMOTE ? REMOTE : pick([CENTER, REMOTE])
        const sink = QUEUES.get(owner)!
        if (owner === local) attempt(work.createTask({ sink, basis, task }))
        else command(sink, 'task', task.id, { operation: 'task.create', task })
      },
      describe: () => {
        const item = pick(open)
        if (item?.lane !== 'task') return
        const [sink, taskId, brief] = [sinkOf(item.nodeId), item.id, message(item.id)]
        if (item.home === local) attempt(work.describeTask({ sink, basis, taskId, message: brief }))
        else command(sink, 'task', taskId, { operation: 'task.describe', taskId, message: brief })
      },
      transition: () => {
        // A chance of 0.1 is drawn for each unclaimed task separately; claimed tasks and requests
        // use up no draw.
        const item = pick(open.filter(({ lane, seat }) => lane === 'task' && (seat !== null || chance(0.1))))
        if (item === undefined) return
        const [sink, taskId, state] = [sinkOf(item.nodeId), item.id, pick(STATES)]
        const note = chance(0.5) ? { message: message(taskId) } : {}
        if (item.home === local) attempt(work.transitionTask({ sink, basis, taskId, state, ...note }))
        else command(sink, 'task', taskId, { operation: 'task.transition', taskId, state, ...note })
      },
      claim: () => {
        const item = pick(open.filter(({ state, home }) => state === 'submitted' && home === local))
        if (item === undefined) return
        const claim = { sink: sinkOf(item.nodeId), taskId: item.id }
        // The Remote takes its own tasks without a draw. The other station does so in 30 of 100
        // cases and otherwise offers the task to a studio seat.
        if (local === REMOTE || chance(0.3)) return attempt(work.claimLocalTask({ ...claim, basis, actor }))
        const distant = { actor: pick(SEATS.get(REMOTE)!), targetInstallationId: REMOTE }
        attempt(work.reserveRemoteTaskClaim({ ...claim, ...distant }))
      },
      raise: () => {
        const request = { ...newTask(newId()), state: 'input-required', claimedBy: actor.seatId } as const
        attempt(work.createRequest({ sink: sinkOf('requests'), basis, request, raisedBy: actor }))
      },
      resolve: () => {
        const item = pick(open.filter(({ lane }) => lane === 'request'))
        if (item === undefined) return
        const [sink, requestId] = [sinkOf(item.nodeId), item.id]
        const answer = { response: pick(['', 'Yes']), disposition: pick(['completed', 'rejected'] as const) }
        const reply = chance(0.5) ? { message: message(requestId) } : {}
        if (item.home === local) attempt(work.resolveRequest({ sink, basis, requestId, ...answer, ...reply }))
        else
          command(sink, 'request', requestId, {
            operation: 'request.resolve',
            requestId,
            ...answer,
            ...reply,
          })
      },
      write: () => {
        // Also to items of which the station holds no copy.
        const item = pick([undefined, ...itemsOf(center), ...items])
        const sink = sinkOf(item?.nodeId ?? 'desk-1')
        const destination =
          item === undefined ? ({ kind: 'mailbox' } as const) : { kind: item.lane, itemId: item.id }
        const mail = { message: message(item?.id), sentBy: actor, destination }
        // An item that only the other station holds is not found in `items`, so it counts as the
        // property of CENTER and the message goes there as a command.
        const owner = item === undefined ? CENTER : (items.find(({ id }) => id === item.id)?.home ?? CENTER)
        if (owner === local) attempt(work.appendMessage({ sink, basis, ...mail }))
        else command(sink, 'message', mail.message.messageId, { operation: 'message.append', ...mail })
      },
      publish: () => {
        // The fixed names make artifacts of both stations collide, also with a name of the form
        // that a renamed one gets. `newId()` runs on every call, whether its id is picked or not.
        const artifactId = pick(['report', 'plan', 'report (2)', newId()])
        const claimed = pick([
          undefined,
          ...items.filter(({ lane, home, seat }) => lane === 'task' && home === local && seat),
        ])
        const task = claimed && ({ kind: 'task', itemId: claimed.id, sink: sinkOf(claimed.nodeId) } as const)
        const artifact = { artifactId, parts: [{ kind: 'text', text: text() }] as const, task }
        attempt(work.publishArtifact({ sink: sinkOf('library'), basis, artifact, publishedBy: actor }))
      },
      deliver: () => {
        const item = pick(items.filter(({ home, seat }) => home === local && seat))
        if (item === undefined) return
        const sink = sinkOf(item.nodeId)
        const deliveredItem = { kind: item.lane, itemId: item.id, sink }
        // The id is made of item and seat, so a repeated delivery to the same seat carries the
        // same id, and one to another seat a new one.
        const receipt = { deliveryId: `${item.id} ${item.seat}`, deliveredItem, actor, acceptedAt: 'now' }
        attempt(work.acceptDelivery({ sink, basis, receipt }))
      },
    }
    const { claim, transition } = operations
    // Nine operations and four extra entries make 13, so claim and transition come up 3 times in
    // 13 each, the others once.
    pick([...Object.values(operations), claim, claim, transition, transition])()
  }

  const line: Letter[] = []
  // The batch is built when it is posted, so it may be out of date on arrival. The small limits of
  // 2 and 20 leave records over for later reports.
  const post = (from: Station, to: Station, answering?: Parameters<typeof reportOf>[1]) =>
    line.push({ to, batch: reportOf(from, answering, pick([2, 20, 256])), isAnswer: answering !== undefined })

  for (let round = 0; round < rounds; round++) {
    const [one, other] = pick([
      [center, remote],
      [remote, center],
    ] as const)
    if (chance(0.7)) operate(one)
    if (areJoined && chance(0.2)) post(one, other)
    if (line.length === 0 || chance(0.6)) continue
    const letter = pick(line)
    // Staying on the line and getting lost are drawn separately: 0.8 × 0.3 = 24 of 100 picked
    // letters are gone for good, and 0.2 × 0.7 = 14 arrive and can arrive again.
    if (!chance(0.2)) line.splice(line.indexOf(letter), 1)
    if (chance(0.3)) continue
    const { to, batch, isAnswer } = letter
    // Not wrapped in `attempt`: a report that fails to be accepted makes runSync throw and ends
    // the simulation.
    const accepted = Effect.runSync(accept(to, batch))
    if (!isAnswer) post(to, to === center ? remote : center, accepted)
  }
}

/**
 * A call carries at most 15 commands each way, so 40 waiting ones need at least three. Running out
 * of rounds raises nothing; the caller has to check the outcome.
 */
export function settle({ center, remote }: Stations, rounds: number): void {
  for (let calls = 0; calls < rounds && !isSettled(center, remote); calls++) {
    exchange(remote, center)
    exchange(center, remote)
  }
}

/**
 * Both databases have to return no row. Where a route has no cursor yet, the LEFT JOIN gives NULL,
 * which IS NOT still counts as different from a number; `<>` would drop that row.
 */
const isSettled = (...stations: readonly Station[]): boolean =>
  stations.every(({ run, state }) => run(state.read('open', (db) => db.get(SELECT_UNSETTLED) === undefined)))

/** A command without an answer, or a record of a Remote of which it does not know that it arrived. */
const SELECT_UNSETTLED = `SELECT 1 FROM work_pending_commands WHERE resolution_event_home IS NULL
  UNION ALL
  SELECT 1 FROM work_event_sequences AS route LEFT JOIN station_peer_ack_cursors AS peer USING (event_home, entity_home)
  WHERE event_home = '${REMOTE}' AND event_home = (SELECT installation_id FROM station_installation)
    AND last_seq IS NOT through_sequence`

const itemsOf = ({ run, state }: Station): readonly Item[] =>
  run(state.read('items', (db) => db.all<Item>(SELECT_ITEMS)))

/**
 * The names come from the first SELECT and have to match `Item`; the second fits by position
 * alone, so both need the same column order.
 */
const SELECT_ITEMS = `SELECT 'task' AS lane, task_id AS id, node_id AS nodeId, entity_home AS home, state, actor_seat_id AS seat
  FROM work_tasks UNION ALL
  SELECT 'request', request_id, node_id, entity_home, state, actor_seat_id FROM work_requests`

/** The same numbers for the same seed. */
export function randomFrom(seed: number): () => number {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    // `>>> 0` makes the number unsigned, and dividing by 2 ** 32 keeps it below 1: the highest is
    // 4294967295 / 4294967296. `pick` relies on this to stay inside its list.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}

/** All that a station holds of the work of the Remote, apart from the times at which it heard of it. */
export const workOfRemote = ({ run, state }: Station) =>
  run(
    state.read('work', (db) => ({
      tasks: db.all(`SELECT ${ITEM}, task_id FROM work_tasks ${OF_REMOTE}`),
      requests: db.all(`SELECT ${ITEM}, request_id FROM work_requests ${OF_REMOTE}`),
      threads: db.all(`SELECT ${MESSAGE} FROM work_task_messages ${OF_REMOTE}, position`),
      // The Ruvoded Center may show one under another id.
      artifacts: db.all(`SELECT node_id, fact_seq, parts_json, task_id FROM work_artifacts ${OF_REMOTE}`),
      deliveries: db.all(
        `SELECT fact_seq, delivery_id, accepted_at FROM work_delivery_receipts ${OF_REMOTE}`,
      ),
      records: db.all(`SELECT seq, content_sha256 FROM work_events
        WHERE event_home = '${REMOTE}' ORDER BY entity_home, length(seq), seq`),
    })),
  )

const ITEM = 'node_id, fact_seq, state, actor_seat_id, reason, response, metadata_json, updated_at'
const MESSAGE = 'node_id, item_id, fact_seq, position, message_kind, message_id, role, parts_json, context_id'
/**
 * Sorting by length before text puts '9' ahead of '10'. The clause ends in its sort terms, so a
 * query can append another one, as that for the threads does with position.
 */
const OF_REMOTE = `WHERE entity_home = '${REMOTE}' ORDER BY length(fact_seq), fact_seq`
