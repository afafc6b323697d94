/*
 * Checks that two stations with databases of their own come to the same view of their shared work,
 * through claims, late commands, lost or reordered answers, a restored backup and random traffic.
 * What a station does stays with it until a report is accepted by the other. `exchange` delivers a
 * report and its answer, while tests that need one of them lost, repeated or delayed call `accept`
 * with `reportOf` themselves. Results are then read from snapshots, from the answers to pending
 * commands and from the stored records. Each test opens stations in a temporary home of its own,
 * so none depends on another.
 */
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, it, onTestFinished } from 'vitest'
import { seatOf } from '../../shared/canvas/fixtures.ts'
import { makeItemRef } from '../../shared/work/refs.ts'
import type { Message, Task } from '../../shared/work/types.ts'
import { temporaryHome } from '../state/home.fixture.ts'
import { CurrentWork } from './current-work.ts'
import type { WorkRecord } from './records.ts'
import { accept, exchange, openStations, reportOf } from './replication.fixture.ts'
import type { Station } from './replication.fixture.ts'
import { simulate, workOfRemote, workSideBySide } from './replication-simulation.fixture.ts'
import { CENTER, isWhole, newTask, openWork, REMOTE, sinkOf, storedRecords } from './work.fixture.ts'

const [queue, studioQueue, desk, library] = [
  sinkOf('queue'),
  sinkOf('studio-queue'),
  sinkOf('desk'),
  sinkOf('library'),
]
const [ada, bob] = [seatOf('ada'), seatOf('bob')]

/**
 * Closing is registered before the stations are handed out, so it also happens when the test
 * fails. It has to be called from within a running test, as onTestFinished belongs to that test.
 */
function openPair() {
  const stations = openStations(temporaryHome())
  onTestFinished(() => Object.values(stations).forEach(({ close }) => close()))
  return stations
}

const create = ({ work, run, basis }: Station, taskId: string, sink = queue) =>
  run(work.createTask({ sink, basis: basis(), task: newTask(taskId) }))

/**
 * Run on the station that holds the task in `queue`. It returns the command that goes to the
 * Remote, so a test can deliver that very record again.
 */
const offer = ({ work, run }: Station, taskId: string) =>
  run(work.reserveRemoteTaskClaim({ sink: queue, taskId, actor: ada, targetInstallationId: REMOTE }))

/**
 * `taskId` is left out altogether when not given, rather than set to undefined, so that
 * comparisons and stored JSON see no such key.
 */
const message = (messageId: string, text = 'Hello', taskId?: string): Message => ({
  messageId,
  role: 'user',
  parts: [{ kind: 'text', text }],
  ...(taskId !== undefined && { taskId }),
})

/** From a seat of the Remote to one of its Ruvoded Center. */
const mail = ({ work, run, peer }: Station, messageId: string) =>
  run(
    work.enqueueRemoteCommand({
      sink: desk,
      targetInstallationId: peer,
      item: makeItemRef('message', messageId, desk),
      action: {
        operation: 'message.append',
        message: message(messageId),
        sentBy: ada,
        destination: { kind: 'mailbox' },
      },
    }),
  )

/**
 * One entry per command, in the order in which the station lists them; undefined stands for a
 * command still without an answer.
 */
const answersTo = ({ work, run }: Station) =>
  run(work.pendingCommands).map(({ resolution }) => resolution?.status)
const inbox = ({ work, run }: Station) =>
  run(work.readSnapshot('factory', 'desk')).messages.items.map(({ messageId }) => messageId)
/** As a backup is made. */
function copy({ state }: Station, path: string): void {
  // A second connection to the same file, so the station stays open and goes on working. VACUUM
  // INTO writes a consistent copy and refuses a target that already has content.
  const database = new DatabaseSync(state.info.path)
  database.exec(`VACUUM INTO '${path}'`)
  database.close()
}
const only = (records: readonly WorkRecord[]) => ({ records, acknowledge: [], hasMore: false })

it('a task moves to the machine of the agent who takes it', () => {
  const { center, remote } = openPair()
  create(center, 'paint')
  const command = offer(center, 'paint')
  // One exchange is enough: the report takes the offer to the Remote, and the answer brings back
  // what the Remote recorded on accepting it.
  exchange(center, remote)
  for (const { work, run } of [center, remote]) {
    const { items } = run(work.readSnapshot('factory', 'queue')).tasks
    expect(items).toEqual([{ ...newTask('paint'), state: 'working', claimedBy: ada.seatId }])
    expect(run(work.itemHome('task', 'factory', 'queue', 'paint'))).toBe(REMOTE)
  }
  expect(answersTo(center)).toEqual(['applied'])

  // The same command once more gets the same answer, and changes nothing.
  const before = storedRecords(remote)
  // `before` has to be read first, as it serves twice: the repeated answer must equal all that the
  // Remote had stored besides the command, and the store itself must not have grown.
  const again = remote.run(accept(remote, only([command])))
  expect(again).toMatchObject({ accepted: 0, idempotent: 1 })
  expect(again.emitted).toEqual(before.filter(({ recordType }) => recordType !== 'command'))
  expect(storedRecords(remote)).toEqual(before)
})

it('what comes too late for a task is refused with a reason, and told once, also when a clock was ahead', () => {
  const { center, remote } = openPair()
  // Without an argument the checks expect the commands that still wait for an answer; with a list
  // of keys they expect the refused ones whose key is not in that list.
  const sent = (told?: readonly string[]) => center.run(center.work.sentCommands(told))
  const refuseCancelOf = (taskId: string, receivedAt: string) => {
    create(remote, taskId, studioQueue)
    exchange(remote, center)
    const action = { operation: 'task.transition', taskId, state: 'canceled' } as const
    const item = makeItemRef('task', taskId, studioQueue)
    const to = { sink: studioQueue, targetInstallationId: REMOTE }
    const command = center.run(center.work.enqueueRemoteCommand({ ...to, item, action }))
    expect(sent()).toMatchObject([{ command }])
    // The Remote cancels the task itself before the command to cancel it arrives, so the command
    // meets a task that is already over and is refused.
    remote.run(remote.work.transitionTask({ ...action, sink: studioQueue, basis: remote.basis() }))
    remote.run(accept(remote, reportOf(center)))
    // The second refusal is received with an earlier time than the first, 2026 after 2099.
    // Remembering only the latest time told would hide it; remembering keys does not.
    center.run(accept(center, reportOf(remote), { receivedAt }))
    expect(sent()).toEqual([])
    return { command, refusal: { reason: 'causal-conflict' } }
  }
  const first = refuseCancelOf('dig', '2099-01-01T00:00:00.000Z')
  expect(sent([])).toMatchObject([first])
  const told = sent([]).map(({ key }) => key)
  const second = refuseCancelOf('fill', '2026-01-01T00:00:00.000Z')
  expect(sent(told)).toMatchObject([second])
  expect(sent([...told, ...sent(told).map(({ key }) => key)])).toEqual([])
})

it('a seat that took other work meanwhile turns the offer down', () => {
  const { center, remote } = openPair()
  create(center, 'paint')
  offer(center, 'paint')
  create(remote, 'dig', studioQueue)
  const at = { sink: studioQueue, basis: remote.basis(), taskId: 'dig' }
  remote.run(remote.work.claimLocalTask({ ...at, actor: ada }))
  // The offer does not travel with this answer, because `reportOf` adds commands only when it
  // answers nothing. The Remote therefore learns of it in the next exchange, when ada is already
  // busy with 'dig'.
  exchange(remote, center)
  exchange(center, remote)
  expect(answersTo(center)).toEqual(['rejected'])
  expect(center.run(center.work.readSnapshot('factory', 'queue')).tasks.items).toEqual([newTask('paint')])
  remote.run(remote.work.transitionTask({ ...at, state: 'completed' }))
  exchange(remote, center)
  // No expectation is needed: `run` would throw if ada still counted as taken. The exchange before
  // it matters, since the other station learns only from it that 'dig' is completed.
  offer(center, 'paint')
})

it('a Remote gets the answers to its mail out of all that its Ruvoded Center does', () => {
  const { center, remote } = openPair()
  create(center, 'one')
  mail(remote, 'first')
  const first = center.run(accept(center, reportOf(remote)))
  create(center, 'two')
  mail(remote, 'second')
  const both = center.run(accept(center, reportOf(remote)))
  // Numbers 1 and 4 belong to the tasks created in between and are not sent. The first answer
  // never reached the Remote, so its second report holds both commands, and 2 and 3 are sent again
  // along with 5 and 6.
  expect(first.emitted.map(({ id }) => id.seq)).toEqual(['2', '3'])
  expect(both.emitted.map(({ id }) => id.seq)).toEqual(['2', '3', '5', '6'])

  // They may also come in another order.
  const late = remote.run(accept(remote, only(both.emitted.slice(2))))
  // The acknowledgement rises to 6 although 2 and 3 have not arrived. A cursor thus says how far
  // the numbers reached, not that there are no gaps below it.
  expect(late.acknowledge).toMatchObject([{ through: '6' }])
  expect(answersTo(remote)).toEqual([undefined, 'applied'])
  // Records below the cursor must still be accepted as new; dropping them as already known would
  // leave the first mail without its answer.
  const early = remote.run(accept(remote, only(first.emitted)))
  expect(early).toMatchObject({ accepted: 2, acknowledge: [{ through: '6' }] })
  expect(answersTo(remote)).toEqual(['applied', 'applied'])
  expect(inbox(center)).toEqual(['first', 'second'])
})

it('an answer that got lost comes again, though the command is known to have arrived', () => {
  const { center, remote } = openPair()
  mail(remote, 'first')
  center.run(accept(center, reportOf(remote)))
  // This report holds no records, only the acknowledgement that the mail arrived. The Remote has
  // to keep waiting, as arrival says nothing about the outcome.
  exchange(center, remote)
  expect(answersTo(remote)).toEqual([undefined])
  exchange(remote, center)
  expect(answersTo(remote)).toEqual(['applied'])
  // The message is there once, although its answer had to be fetched a second time.
  expect(inbox(center)).toEqual(['first'])
  expect(reportOf(remote).records).toEqual([])
})

it('counts all its commands, and shows those that wait longest and those that were turned down last', () => {
  const { center, remote } = openPair()
  const send = (times: number) => Array.from({ length: times }, () => mail(remote, 'same'))
  send(102)
  // A report takes at most 15 commands, so 102 of them need at least seven exchanges.
  while (answersTo(remote).includes(undefined)) exchange(remote, center)
  send(101)
  const { counts, truncated, ...lists } = remote.run(remote.work.commandStatus)
  expect(counts).toEqual({ pending: 101, applied: 1, rejected: 101 })
  expect(truncated).toEqual({ pending: true, rejections: true })
  // Commands 1 to 102 were answered: the first applied, 2 to 102 refused because of the same
  // message id. The next 101 start at 103. Pending ones are listed from the oldest, refusals from
  // the newest, and both lists stop at 100.
  const shown = [lists.pending, lists.rejections].map((list) => [list.length, list[0]!.command.id.seq])
  expect(shown).toEqual([
    [100, '103'],
    [100, '102'],
  ])
  expect(lists.rejections[0]!.resolution).toMatchObject({
    message: 'message "same" already exists at the sink',
  })
})

it('a change that its task has no room for is turned down', () => {
  const { center, remote } = openPair()
  create(remote, 'dig', studioQueue)
  const at = { sink: studioQueue, basis: remote.basis() }
  remote.run(remote.work.claimLocalTask({ ...at, taskId: 'dig', actor: ada }))
  const long = message('long', 'x'.repeat(250_000), 'dig')
  const thread = { kind: 'task', itemId: 'dig' } as const
  remote.run(remote.work.appendMessage({ ...at, message: long, sentBy: ada, destination: thread }))
  exchange(remote, center)
  const to = {
    sink: studioQueue,
    targetInstallationId: REMOTE,
    item: makeItemRef('task', 'dig', studioQueue),
  }
  const cancel = { operation: 'task.transition', taskId: 'dig', state: 'canceled' } as const
  // With the 250,000 characters already in the thread these 20,000 make 270,000, above the limit
  // of 262,144 bytes. The same cancel without a message fits, which is why the second command is
  // applied.
  const why = message('why', 'y'.repeat(20_000), 'dig')
  center.run(center.work.enqueueRemoteCommand({ ...to, action: { ...cancel, message: why } }))
  center.run(center.work.enqueueRemoteCommand({ ...to, action: cancel }))
  exchange(center, remote)
  expect(answersTo(center)).toEqual(['rejected', 'applied'])
  const [rejection] = storedRecords(center).filter(({ recordType }) => recordType === 'disposition')
  expect(rejection!.body).toMatchObject({
    reason: 'invalid-transition',
    message: 'Work record exceeds 262144 encoded bytes',
  })
})

it('two agents may give their artifacts the same name', () => {
  const { center, remote } = openPair()
  const publish = ({ work, run, basis }: Station, artifactId: string, text: string) => {
    const artifact = { artifactId, parts: [{ kind: 'text', text }] } as const
    run(work.publishArtifact({ sink: library, basis: basis(), artifact, publishedBy: bob }))
  }
  publish(center, 'report', 'from the desk')
  publish(remote, 'report', 'from the studio')
  publish(remote, 'report (2)', 'from the studio again')
  exchange(remote, center)
  const { items } = center.run(center.work.readSnapshot('factory', 'library')).artifacts
  const textOf = (id: string) => center.run(center.work.readArtifact(library, id))!.parts[0]
  // Names are given in order of arrival. The Remote's 'report' finds that name taken and becomes
  // 'report (2)', so its own 'report (2)', coming next, has to move on to 'report (2) (2)'.
  expect(items.map(({ artifactId }) => [artifactId, textOf(artifactId)])).toEqual([
    ['report', { kind: 'text', text: 'from the desk' }],
    ['report (2)', { kind: 'text', text: 'from the studio' }],
    ['report (2) (2)', { kind: 'text', text: 'from the studio again' }],
  ])
})

it('what does not count is kept in the log with all that follows on it, and shown nowhere', () => {
  const { center, remote } = openPair()
  const { work, run } = remote
  const at = { sink: studioQueue, basis: remote.basis() }
  const note = message('note', 'Nearly done', 'dig')
  const question = { ...newTask('ask'), state: 'input-required', claimedBy: ada.seatId } as const
  create(remote, 'dig', studioQueue)
  run(work.createRequest({ ...at, sink: desk, request: question, raisedBy: ada }))
  // Only this first report is merely noted. The later exchange admits every fact, so whatever
  // stays hidden afterwards does so because it follows on a noted task or request.
  center.run(accept(center, reportOf(remote), { authorizeFact: () => ({ _tag: 'noted' }) }))

  run(work.claimLocalTask({ ...at, taskId: 'dig', actor: ada }))
  run(work.describeTask({ ...at, taskId: 'dig', message: message('brief', 'Dig deep', 'dig') }))
  run(work.appendMessage({ ...at, message: note, sentBy: ada, destination: { kind: 'task', itemId: 'dig' } }))
  const task = { kind: 'task', itemId: 'dig', sink: studioQueue } as const
  const artifact = { artifactId: 'hole', parts: [{ kind: 'text', text: 'Deep' }], task } as const
  // `sink` has to come after `...at`, which brings the studio queue along and would otherwise win.
  run(work.publishArtifact({ ...at, sink: library, artifact, publishedBy: ada }))
  run(work.transitionTask({ ...at, taskId: 'dig', state: 'completed' }))
  const resolution = { requestId: 'ask', response: 'Yes', disposition: 'completed' } as const
  run(work.resolveRequest({ ...at, sink: desk, ...resolution }))
  exchange(remote, center)

  const [shown] = center.run(center.work.snapshotsForCanvas('factory'))
  // The artifact is a thing of its own and is shown, but without its link to the hidden task. The
  // queue and the desk give no snapshot at all.
  expect(shown).toMatchObject({ nodeId: 'library', artifacts: { items: [{ artifactId: 'hole' }] } })
  expect(shown!.artifacts.items[0]).not.toHaveProperty('task')
  expect(center.run(center.work.snapshotsForCanvas('factory'))).toHaveLength(1)
})

it.each([1, 2])('what an installation leaves behind that is gone for good can be ended (seed %i)', (seed) => {
  const { center, remote } = openPair()
  workSideBySide({ center, remote }, seed, 200, true)
  // Makes sure that something is open, whatever the random work left behind. ada is none of its
  // seats, so she is free to be offered the task.
  create(center, 'offered')
  offer(center, 'offered')
  expect(center.run(center.work.openItemsOf(REMOTE))).not.toEqual([])
  center.run(center.work.giveUpItemsOf(REMOTE))
  expect(center.run(center.work.openItemsOf(REMOTE))).toEqual([])
  expect(answersTo(center)).not.toContain(undefined)
  expect(storedRecords(center).every(isWhole)).toBe(true)
  // The same task can be offered to the same seat again, so giving up has released both; a refusal
  // would throw here.
  offer(center, 'offered')
})

/** Whoever reads the work after every change, and loads only what is new, sees what a first reader sees. */
function followedBy({ work, run, state }: Station) {
  const read = (current: CurrentWork) => {
    const { snapshots, workRevision } = run(state.read('follow', (db) => current.read(db, 'factory')))
    // Keyed by node, so that the comparison does not depend on the order in which the two readers
    // list their snapshots.
    return { workRevision, snapshots: new Map(snapshots.map((snapshot) => [snapshot.nodeId, snapshot])) }
  }
  // This reader lives through the whole test and carries over what it loaded, whereas `anew`
  // starts from nothing each time. A change that it fails to notice shows up as a difference
  // between the two.
  const current = new CurrentWork()
  work.subscribeChanges(() => void read(current))
  return { known: () => read(current), anew: () => read(new CurrentWork()) }
}

it.each([1, 2, 3])('two stations agree in the end, whatever happens on the way (seed %i)', (seed) => {
  const { center, remote } = openPair()
  // The followers have to subscribe before the work starts, or they would load the finished state
  // at once and prove nothing about reading step by step.
  const followers = [center, remote].map(followedBy)
  simulate({ center, remote }, seed, 400)
  // Agreement is checked on what the Remote did, as that is what it reports in full; the other
  // station sends back only answers and commands.
  expect(workOfRemote(center)).toEqual(workOfRemote(remote))
  for (const { known, anew } of followers) expect(known()).toEqual(anew())
  for (const station of [center, remote]) {
    expect(answersTo(station)).not.toContain(undefined)
    expect(storedRecords(station).every(isWhole)).toBe(true)
  }
})

it.each([9, 11, 20])(
  'a Ruvoded Center that comes back from a backup agrees with its Remote again (seed %i)',
  (seed) => {
    const home = temporaryHome()
    const before = openStations(home)
    const { remote } = before
    workSideBySide(before, seed, 200, true)
    const backup = join(home, 'backup.db')
    copy(before.center, backup)
    // All of this is lost to the backup, but the Remote keeps its part. The seeds 100 apart give
    // each phase ids of its own, such as item-9-1 and item-109-1.
    workSideBySide(before, seed + 100, 200, true)
    before.center.close()
    const center = { id: CENTER, peer: REMOTE, ...openWork(backup) }
    onTestFinished(() => [center, remote].forEach(({ close }) => close()))

    // It is at work again before it meets the Remote.
    workSideBySide({ center, remote }, seed + 200, 60, false)
    // Must come before the first exchange. The Remote tells how far it has received, and the
    // restored station counts on from there instead of giving out numbers that the Remote already
    // knows.
    center.run(center.work.countOnFrom(REMOTE, reportOf(remote).acknowledge))
    exchange(center, remote)
    simulate({ center, remote }, seed + 300, 200)
    for (const station of [center, remote]) expect(answersTo(station)).not.toContain(undefined)

    // A task of which it had forgotten that the Remote has it, and which it gave to somebody else, goes on there.
    const { tasks } = center.run(center.work.readSnapshot('factory', 'desk-queue'))
    const isKept = ({ id }: Task) =>
      center.run(center.work.itemHome('task', 'factory', 'desk-queue', id)) === CENTER
    // Tasks that the restored station holds as its own, although the Remote may have them as well.
    // They are the one permitted difference in the comparison below.
    const kept = new Set(tasks.items.filter(isKept).map(({ id }) => id))
    const { tasks: done, threads, artifacts, ...others } = workOfRemote(remote)
    // For a kept task the Remote's row and thread are absent here, and its artifacts appear
    // without the link. Requests, deliveries and the log of records have to agree in full.
    expect(workOfRemote(center)).toEqual({
      ...others,
      tasks: done.filter(({ task_id: id }) => !kept.has(String(id))),
      threads: threads.filter(({ item_id: id }) => !kept.has(String(id))),
      artifacts: artifacts.map((one) => (kept.has(String(one['task_id'])) ? { ...one, task_id: null } : one)),
    })
  },
)

it('a Remote has no say about the numbers of what another one gets', () => {
  const { center } = openPair()
  const { run, state, work } = center
  // Registers a third installation directly in the database, so that a task can be offered to it
  // without a station being opened for it.
  run(
    state.transaction('know', (db) =>
      db.run("INSERT INTO station_known_installations VALUES ('other', 'now')"),
    ),
  )
  const offerToOther = () =>
    run(work.reserveRemoteTaskClaim({ sink: queue, taskId: 't1', actor: ada, targetInstallationId: 'other' }))
  create(center, 't1')
  // The Remote claims to have received up to 7 on a route that leads to 'other', not to itself.
  const forgedCursor = { eventHome: CENTER, entityHome: 'other', through: '7' }
  expect(() => run(work.countOnFrom(REMOTE, [forgedCursor]))).toThrow('sent to another installation')
  // The offer is the first record on the route to 'other', so it gets 1. Had the refused cursor
  // left a trace, the count would go on after 7. Creating 't1' does not matter, since that record
  // belongs to another route.
  expect(offerToOther()).toMatchObject({ id: { seq: '1' } })
})
