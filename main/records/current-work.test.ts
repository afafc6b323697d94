/*
 * Checks the kept work of a canvas against the database. A `CurrentWork` that lives through
 * changes is compared with a new one that has to load everything, so whatever the first fails to
 * renew shows as a difference. The tests also hold that lists carry shortened contents while
 * single reads give them whole, and that unchanged items stay the same objects.
 */
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { seatOf } from '../../shared/canvas/fixtures.ts'
import { makeItemRef } from '../../shared/work/refs.ts'
import type { Message, Task, WorkSnapshot } from '../../shared/work/types.ts'
import { tamper, temporaryHome } from '../state/home.fixture.ts'
import { CurrentWork } from './current-work.ts'
import { newTask, openWork, sinkOf } from './work.fixture.ts'

const [queue, desk, library] = [sinkOf('queue'), sinkOf('desk'), sinkOf('library')]
const ada = seatOf('ada')
const message = (messageId: string, taskId?: string): Message => ({
  messageId,
  role: 'agent',
  parts: [{ kind: 'text', text: 'Well?' }],
  ...(taskId !== undefined && { taskId }),
})

const picture = { kind: 'raw', bytesBase64: 'AAEC', mediaType: 'image/png' } as const

test('a canvas is loaded in pieces, and misses nothing that happens meanwhile', () => {
  const { state, work, run, basis, close } = openWork(join(temporaryHome(), 'state', 'orlend.db'))
  onTestFinished(close)
  const at = { sink: queue, basis: basis() }
  // Tasks are loaded 100 at a time, so 150 of them take two pieces and the loading can be
  // interrupted between them.
  for (let task = 0; task < 150; task++) run(work.createTask({ ...at, task: newTask(`task-${task}`) }))
  const current = new CurrentWork()
  const loadPiece = () => run(state.read('load', (db) => current.loadPiece(db, 'factory')))
  expect(loadPiece()).toBe(true)
  // These three reach the loading at different points. The first task is already loaded and now
  // outdated, the late one is missing from the ids that were read at the start, and the artifact's
  // list has not been begun. The news from the log has to make up for the first two, and must not
  // repeat the third.
  run(work.transitionTask({ ...at, taskId: 'task-0', state: 'canceled' }))
  run(work.createTask({ ...at, task: newTask('late') }))
  run(work.publishArtifact({ ...at, artifact: { artifactId: 'a', parts: [picture] }, publishedBy: ada }))
  while (loadPiece());
  const read = (from: CurrentWork) => run(state.read('read', (db) => from.read(db, 'factory')))
  // This covers the revision too: one side counts the records when loading starts and adds one for
  // each piece of news, the other counts them all now.
  expect(read(current)).toEqual(read(new CurrentWork()))
  const [{ tasks, artifacts }] = read(current).snapshots as [WorkSnapshot]
  expect(tasks.items).toHaveLength(151)
  expect(tasks.items[0]!.state).toBe('canceled')
  expect(artifacts.items[0]!.parts).toEqual([{ ...picture, bytesBase64: '' }])
  expect(run(work.readArtifact(queue, 'a'))!.parts).toEqual([picture])
})

test('a canvas lists results and long letters, and holds none of their contents', () => {
  const { state, work, run, basis, close } = openWork(join(temporaryHome(), 'state', 'orlend.db'))
  onTestFinished(close)
  const at = { sink: desk, basis: basis() }
  // Each round is three characters, so this makes 3000. Quotes, line breaks and the accented
  // letter all take more room once they are encoded, which would show a cut made by encoded
  // length.
  const text = 'é"\n'.repeat(1000)
  const parts = [picture, { kind: 'text', text }, { kind: 'data', data: [text] }] as const
  const url = { kind: 'url', url: 'https://a.example/a.png' } as const
  const metadata = { commit: '4f2a91c' }
  const artifact = { artifactId: 'a', name: 'Plan', parts: [...parts, url], metadata }
  run(work.publishArtifact({ ...at, artifact, publishedBy: ada }))
  // Too much in two ways: the list keeps 100 of the 500 parts, and leaves out the long `log`
  // although the short `commit` of the other artifact stays.
  const noted = { artifactId: 'b', parts: Array(500).fill(url), metadata: { log: text } }
  run(work.publishArtifact({ ...at, artifact: noted, publishedBy: ada }))
  const long: Message = { ...message('long'), parts: [{ kind: 'text', text }], metadata }
  const mail = { ...at, sentBy: ada, destination: { kind: 'mailbox' } } as const
  run(work.appendMessage({ ...mail, message: long }))
  run(work.appendMessage({ ...mail, message: message('a short one') }))

  const read = run(state.read('read', (db) => new CurrentWork().read(db, 'factory')))
  const [{ artifacts, messages }] = read.snapshots as [WorkSnapshot]
  // Each part keeps its place and kind, so a reader still sees what there is. Only the contents
  // go, and a link stays as it is.
  const emptied = [
    { ...picture, bytesBase64: '' },
    { kind: 'text', text: '' },
    { kind: 'data', data: null },
  ]
  const handedInAt = expect.any(Number)
  expect(artifacts.items).toEqual([
    { ...artifact, parts: [...emptied, url], metadata: { ...metadata, handedInAt } },
    { artifactId: 'b', parts: Array(100).fill(url), metadata: { handedInAt } },
  ])
  // Read by itself, the artifact has all its parts and its long metadata again.
  expect(run(work.readArtifact(desk, 'b'))).toEqual({ ...noted, metadata: { log: text, handedInAt } })
  // 500 characters are 166 whole rounds and two characters more, so the cut falls within a round.
  const beginning = [{ kind: 'text', text: text.slice(0, 500) }]
  // The mark is set only where something was cut: the short letter comes back just as it was sent.
  expect(messages.items).toEqual([
    { ...long, parts: beginning, metadata: { ...metadata, onlyBeginning: true } },
    message('a short one'),
  ])
  expect(run(work.readMail(desk, 'long'))).toEqual(long)
})

test('follows every change, loads only what changed, and is safe from its readers', () => {
  const path = join(temporaryHome(), 'state', 'orlend.db')
  const { state, work, run, basis, close } = openWork(path)
  onTestFinished(close)
  const current = new CurrentWork()
  const read = (from = current) => run(state.read('read', (db) => from.read(db, 'factory')))
  // Reads anew at each call, so it gives the item as it stands now and not one from an earlier
  // snapshot.
  const task = (id: string) =>
    read()
      .snapshots.find(({ nodeId }) => nodeId === 'queue')!
      .tasks.items.find((item) => item.id === id)!

  const at = { sink: queue, basis: basis() }
  run(work.createTask({ ...at, task: newTask('quiet') }))
  run(work.createTask({ ...at, task: newTask('busy') }))
  const quiet = task('quiet')

  // A message sent here is recorded under its own id, yet it changes the task `busy`. The log
  // query has to lead from one to the other.
  const thread = { kind: 'task', itemId: 'busy' } as const
  const deliveredItem = makeItemRef('message', 'mail', desk)
  const receipt = { deliveryId: 'mail', deliveredItem, actor: ada, acceptedAt: 'today' }
  const request: Task = { ...newTask('r'), state: 'input-required', claimedBy: ada.seatId }
  const answer = { response: 'Yes', disposition: 'completed' } as const
  // The order matters: the task is claimed before it is completed, the request raised before it is
  // resolved, and the mail sent before its receipt. The artifacts come as b, c, a because their
  // list is sorted by id. While c can be appended, the last id after adding a is still c, which is
  // known, so the whole order has to be read again.
  const changes = [
    work.describeTask({ ...at, taskId: 'busy', message: message('brief', 'busy') }),
    work.appendMessage({ ...at, message: message('hint', 'busy'), sentBy: ada, destination: thread }),
    work.claimLocalTask({ ...at, taskId: 'busy', actor: ada }),
    ...['b', 'c', 'a'].map((artifactId) =>
      work.publishArtifact({ ...at, sink: library, artifact: { artifactId, parts: [] }, publishedBy: ada }),
    ),
    work.createRequest({ ...at, request, raisedBy: ada }),
    work.resolveRequest({ ...at, requestId: 'r', ...answer }),
    work.appendMessage({
      ...at,
      sink: desk,
      message: message('mail'),
      sentBy: ada,
      destination: { kind: 'mailbox' },
    }),
    work.acceptDelivery({ ...at, sink: desk, receipt }),
    work.transitionTask({ ...at, taskId: 'busy', state: 'completed' }),
  ]
  for (const change of changes) {
    const before = read()
    // Without a change, reading gives the same object and not merely an equal one.
    expect(read()).toBe(before)
    run<unknown, unknown>(change)
    const { snapshots, workRevision } = read()
    const anew = read(new CurrentWork())
    // The kept revision grows by the number of news, the new one is counted from the log. A record
    // that was missed or taken twice sets them apart.
    expect(workRevision).toBe(anew.workRevision)
    expect(snapshots).toHaveLength(anew.snapshots.length)
    // Renewed snapshots move to the end, so their order may differ from that of a new reader. With
    // the equal length above, this compares them regardless of order.
    expect(snapshots).toEqual(expect.arrayContaining([...anew.snapshots]))
    // Had it been loaded again, it would be another object with the same contents.
    expect(task('quiet')).toBe(quiet)
  }

  // What is given out is frozen to its depth, and in a module writing to a frozen object throws.
  expect(() => ((quiet.history as Message[])[0] = message('forged'))).toThrow(TypeError)
  expect(() => ((task('busy') as { state: string }).state = 'submitted')).toThrow(TypeError)

  // No record tells of this change, so following the log would miss it. The changed `data_version`
  // makes the reader forget the canvas and load it again.
  tamper(path, (database) => database.exec(`UPDATE work_tasks SET reason = 'by hand'`))
  expect(task('quiet').reason).toBe('by hand')
})
