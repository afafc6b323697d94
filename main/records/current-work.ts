import { deepFreeze } from '../../shared/canvas/deep-freeze.ts'
import type { Artifact, Message, SinkRef, Task, WorkList, WorkSnapshot } from '../../shared/work/types.ts'
import type { StateReader } from '../state/index.ts'
import { countRecords, listArtifacts, listMail, loadTasks, sinksWithWork } from './work-snapshots.ts'
import type { CanvasWorkProjection } from './work-snapshots.ts'

/**
 * The work of the canvases, decoded. With thousands of items that takes long, so it is kept, and the log of records says
 * which items to load again. All readers share it: nobody can change what is given out.
 */
export class CurrentWork {
  readonly #canvases = new Map<string, CanvasWorkProjection>()
  /** Those that are being loaded, each with what is left to do. */
  readonly #loading = new Map<string, Generator<void, CanvasWorkProjection>>()
  /** What was recorded since a canvas was read: an entry for each record. */
  readonly #news = new Map<string, RecordedChange[]>()
  /** How far each route of the log was followed. */
  readonly #followed = new Map<string, string>()
  #dataVersion: unknown

  /** Loads a piece of a canvas that nobody has read yet. Answers whether there is more: others have their turn first. */
  loadPiece(db: StateReader, canvasName: string): boolean {
    this.#forgetWhenWrittenElsewhere(db)
    if (this.#canvases.has(canvasName)) return false
    let pieces = this.#loading.get(canvasName)
    if (!pieces) {
      this.#followLog(db)
      this.#news.delete(canvasName)
      pieces = loadCanvas(db, canvasName)
    }
    // After a failure the next reader begins anew.
    this.#loading.delete(canvasName)
    const { done, value } = pieces.next()
    if (done) this.#canvases.set(canvasName, value)
    else this.#loading.set(canvasName, pieces)
    return !done
  }

  /** The same object as long as nothing has changed. */
  read(db: StateReader, canvasName: string): CanvasWorkProjection {
    while (this.loadPiece(db, canvasName));
    this.#followLog(db)
    const known = this.#canvases.get(canvasName)!
    const news = this.#news.get(canvasName)
    if (!news) return known
    const current = deepFreeze(renewCanvas(db, canvasName, known, news))
    this.#canvases.set(canvasName, current)
    this.#news.delete(canvasName)
    return current
  }

  /** The log does not say that these have changed. */
  changedLate({ canvasName, nodeId }: SinkRef, itemIds: readonly string[]): void {
    for (const itemId of itemIds) this.#addNews({ canvasName, nodeId, itemId })
  }

  #addNews(change: RecordedChange): void {
    const { canvasName } = change
    if (!this.#canvases.has(canvasName) && !this.#loading.has(canvasName)) return
    const news = this.#news.get(canvasName)
    if (news) news.push(change)
    else this.#news.set(canvasName, [change])
  }

  #followLog(db: StateReader): void {
    for (const { eventHome, entityHome, last } of db.all<Route>(SELECT_ROUTES)) {
      const route = `${eventHome} ${entityHome}`
      const after = this.#followed.get(route) ?? '0'
      if (last === after) continue
      this.#followed.set(route, last)
      // A canvas is first read as it stands, whatever was recorded before.
      if (this.#canvases.size + this.#loading.size === 0) continue
      const key = { ':eventHome': eventHome, ':entityHome': entityHome, ':after': after }
      for (const change of db.all<RecordedChange>(SELECT_CHANGES, key)) this.#addNews(change)
    }
  }

  #forgetWhenWrittenElsewhere(db: StateReader): void {
    const dataVersion = db.get<{ data_version: number }>('PRAGMA data_version')?.data_version
    if (dataVersion === this.#dataVersion) return
    this.#dataVersion = dataVersion
    this.#canvases.clear()
    this.#loading.clear()
    this.#news.clear()
  }
}

interface Route {
  readonly eventHome: string
  readonly entityHome: string
  readonly last: string
}

interface RecordedChange extends SinkRef {
  readonly itemId: string
}

/** Stops after each piece that takes some milliseconds. What changes meanwhile is news. */
function* loadCanvas(db: StateReader, canvasName: string): Generator<void, CanvasWorkProjection> {
  const workRevision = countRecords(db, canvasName)
  const snapshots: WorkSnapshot[] = []
  for (const nodeId of sinksWithWork(db, canvasName)) {
    snapshots.push(yield* loadSink(db, { canvasName, nodeId }))
  }
  return deepFreeze({ snapshots, workRevision })
}

function* loadSink(db: StateReader, { canvasName, nodeId }: SinkRef): Generator<void, WorkSnapshot> {
  const sink = { canvasName, nodeId }
  return {
    ...sink,
    tasks: yield* loadList(db, sink, TASKS),
    requests: yield* loadList(db, sink, REQUESTS),
    messages: yield* loadList(db, sink, MESSAGES),
    artifacts: yield* loadList(db, sink, ARTIFACTS),
  }
}

/** A row that no longer decodes fails the read: nothing is skipped or repaired. */
export const loadSnapshot = (db: StateReader, sink: SinkRef): WorkSnapshot => atOnce(loadSink(db, sink))

export const snapshotsForCanvas = (db: StateReader, canvasName: string): readonly WorkSnapshot[] =>
  atOnce(loadCanvas(db, canvasName)).snapshots

function atOnce<Value>(pieces: Generator<void, Value>): Value {
  for (;;) {
    const { done, value } = pieces.next()
    if (done) return value
  }
}

function* loadList<Item>(
  db: StateReader,
  sink: SinkRef,
  { idOf, load, piece, ids, storedIds }: ListReader<Item>,
): Generator<void, WorkList<Item>> {
  const read = (sql: string) =>
    db.all<{ id: string }>(sql, [sink.canvasName, sink.nodeId]).map(({ id }) => id)
  const [order, stored] = [read(ids), read(storedIds)]
  const items = new Map<string, Item>()
  for (let from = 0; from < stored.length; from += piece) {
    const loaded = load(db, sink, stored.slice(from, from + piece))
    for (const item of loaded) items.set(idOf(item), deepFreeze(item))
    yield
  }
  return { items: order.map((id) => items.get(id)!) }
}

function renewCanvas(
  db: StateReader,
  canvasName: string,
  { snapshots, workRevision }: CanvasWorkProjection,
  news: readonly RecordedChange[],
): CanvasWorkProjection {
  const changed = Map.groupBy(news, ({ nodeId }) => nodeId)
  const renewed = Array.from(changed, ([nodeId, changes]) => {
    const known = snapshots.find((snapshot) => snapshot.nodeId === nodeId)
    const itemIds = new Set(changes.map(({ itemId }) => itemId))
    return renewSnapshot(db, known ?? { canvasName, nodeId, ...NO_WORK }, itemIds)
  })
  return {
    snapshots: [...snapshots.filter(({ nodeId }) => !changed.has(nodeId)), ...renewed.filter(holdsWork)],
    workRevision: String(Number(workRevision) + news.length),
  }
}

const NOTHING = { items: [] }
const NO_WORK = { tasks: NOTHING, requests: NOTHING, messages: NOTHING, artifacts: NOTHING }

const renewSnapshot = (db: StateReader, known: WorkSnapshot, changed: ReadonlySet<string>): WorkSnapshot => ({
  ...known,
  tasks: renewList(db, known, changed, known.tasks, TASKS),
  requests: renewList(db, known, changed, known.requests, REQUESTS),
  messages: renewList(db, known, changed, known.messages, MESSAGES),
  artifacts: renewList(db, known, changed, known.artifacts, ARTIFACTS),
})

interface ListReader<Item> {
  readonly idOf: (item: Item) => string
  /** Of ids that follow each other in the table: to look up a large row takes longer than to read the next one. */
  readonly load: (db: StateReader, sink: SinkRef, ids: readonly string[]) => readonly Item[]
  /** So many are loaded at a time. */
  readonly piece: number
  readonly count: string
  readonly ids: string
  /** As they follow each other in the table. */
  readonly storedIds: string
  readonly lastIds: string
}

/** Items are added and changed, and never leave a list. */
function renewList<Item>(
  db: StateReader,
  sink: SinkRef,
  changed: ReadonlySet<string>,
  list: WorkList<Item>,
  { idOf, load, count, ids, lastIds }: ListReader<Item>,
): WorkList<Item> {
  const key = [sink.canvasName, sink.nodeId]
  const { items } = list
  const isChanged = (item: Item) => changed.has(idOf(item))
  const loadOne = (id: string) => load(db, sink, [id])[0]!
  const added = db.get<{ items: number }>(count, key)!.items - items.length
  if (added === 0 && !items.some(isChanged)) return list
  const renewed = items.map((item) => (isChanged(item) ? loadOne(idOf(item)) : item))
  if (added === 0) return { items: renewed }

  const known = new Map(renewed.map((item) => [idOf(item), item]))
  const last = db.all<{ id: string }>(lastIds, [...key, added]).map(({ id }) => id)
  if (!last.some((id) => known.has(id))) return { items: [...renewed, ...last.reverse().map(loadOne)] }
  // Another installation tells of older ones, whose place is further up.
  const order = db.all<{ id: string }>(ids, key)
  return { items: order.map(({ id }) => known.get(id) ?? loadOne(id)) }
}

const listIn = (table: string, id: string, ...order: readonly string[]) => {
  const select = `SELECT ${id} AS id FROM ${table} WHERE canvas_name = ? AND node_id = ? ORDER BY`
  return {
    count: `SELECT count(*) AS items FROM ${table} WHERE canvas_name = ? AND node_id = ?`,
    ids: `${select} ${order.join(', ')}`,
    // Sorted by hand: in the order of the table the database would read the table itself, with all that it holds.
    storedIds: `${select} +${id}`,
    lastIds: `${select} ${order.map((column) => `${column} DESC`).join(', ')} LIMIT ?`,
  }
}
const TASKS: ListReader<Task> = {
  idOf: ({ id }) => id,
  load: (db, sink, ids) => loadTasks(db, 'task', sink, ids),
  piece: 100,
  ...listIn('work_tasks', 'task_id', 'created_at', 'task_id'),
}
const REQUESTS: ListReader<Task> = {
  idOf: ({ id }) => id,
  load: (db, sink, ids) => loadTasks(db, 'request', sink, ids),
  piece: 100,
  ...listIn('work_requests', 'request_id', 'created_at', 'request_id'),
}
const MESSAGES: ListReader<Message> = {
  idOf: ({ messageId }) => messageId,
  load: (db, sink, ids) => listMail(db, sink, ids[0]!, ids.at(-1)!),
  piece: 10,
  ...listIn('work_messages', 'message_id', 'position'),
}
const ARTIFACTS: ListReader<Artifact> = {
  idOf: ({ artifactId }) => artifactId,
  load: (db, sink, ids) => listArtifacts(db, sink, ids[0]!, ids.at(-1)!),
  piece: 10,
  ...listIn('work_artifacts', 'artifact_id', 'artifact_id'),
}

const holdsWork = ({ tasks, requests, messages, artifacts }: WorkSnapshot): boolean =>
  [tasks, requests, messages, artifacts].some(({ items }) => items.length > 0)

const SELECT_ROUTES = `SELECT event_home AS eventHome, entity_home AS entityHome, last_seq AS last
  FROM work_event_sequences`
/**
 * A message in a thread changes the task or request that it belongs to. Sequences sort by their length first, as the index
 * does; by itself the database takes another one, and reads nearly the whole log.
 */
const selectChanges = (newer: string) => `SELECT item_canvas_name AS canvasName, item_node_id AS nodeId,
    coalesce(thread.item_id, event.item_id) AS itemId
  FROM work_events AS event INDEXED BY work_events_route_order LEFT JOIN work_task_messages AS thread ON event.item_kind = 'message'
    AND canvas_name = item_canvas_name AND node_id = item_node_id AND message_id = event.item_id
  WHERE event.event_home = :eventHome AND event.entity_home = :entityHome AND ${newer}`
const SELECT_CHANGES = `${selectChanges('length(seq) = length(:after) AND seq > :after')}
  UNION ALL ${selectChanges('length(seq) > length(:after)')}`
