import { deepFreeze } from '../../shared/canvas/deep-freeze.ts'
import type { Artifact, Message, SinkRef, Task, WorkList, WorkSnapshot } from '../../shared/work/types.ts'
import type { StateReader } from '../state/index.ts'
import {
  countRecords,
  loadArtifact,
  loadMail,
  loadSnapshot,
  loadTask,
  snapshotsForCanvas,
} from './work-snapshots.ts'
import type { CanvasWorkProjection } from './work-snapshots.ts'

/**
 * The work of the canvases, decoded. With thousands of items that takes long, so it is kept, and the log of records says
 * which items to load again. All readers share it: nobody can change what is given out.
 */
export class CurrentWork {
  readonly #canvases = new Map<string, CanvasWorkProjection>()
  /** What was recorded since a canvas was read: an entry for each record. */
  readonly #news = new Map<string, RecordedChange[]>()
  /** How far each route of the log was followed. */
  readonly #followed = new Map<string, string>()
  #dataVersion: unknown

  /** The same object as long as nothing has changed. */
  read(db: StateReader, canvasName: string): CanvasWorkProjection {
    this.#forgetWhenWrittenElsewhere(db)
    this.#followLog(db)
    const known = this.#canvases.get(canvasName)
    const news = this.#news.get(canvasName)
    if (known && !news) return known
    const current = deepFreeze(
      known
        ? renewCanvas(db, canvasName, known, news!)
        : { snapshots: snapshotsForCanvas(db, canvasName), workRevision: countRecords(db, canvasName) },
    )
    this.#canvases.set(canvasName, current)
    this.#news.delete(canvasName)
    return current
  }

  #followLog(db: StateReader): void {
    for (const { eventHome, entityHome, last } of db.all<Route>(SELECT_ROUTES)) {
      const route = `${eventHome} ${entityHome}`
      const after = this.#followed.get(route) ?? '0'
      if (last === after) continue
      this.#followed.set(route, last)
      // A canvas is first read as it stands, whatever was recorded before.
      if (this.#canvases.size === 0) continue
      const key = { ':eventHome': eventHome, ':entityHome': entityHome, ':after': after }
      for (const change of db.all<RecordedChange>(SELECT_CHANGES, key)) {
        if (!this.#canvases.has(change.canvasName)) continue
        this.#news.set(change.canvasName, [...(this.#news.get(change.canvasName) ?? []), change])
      }
    }
  }

  #forgetWhenWrittenElsewhere(db: StateReader): void {
    const dataVersion = db.get<{ data_version: number }>('PRAGMA data_version')?.data_version
    if (dataVersion === this.#dataVersion) return
    this.#dataVersion = dataVersion
    this.#canvases.clear()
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

function renewCanvas(
  db: StateReader,
  canvasName: string,
  { snapshots, workRevision }: CanvasWorkProjection,
  news: readonly RecordedChange[],
): CanvasWorkProjection {
  const changed = Map.groupBy(news, ({ nodeId }) => nodeId)
  const renewed = Array.from(changed, ([nodeId, changes]) => {
    const known = snapshots.find((snapshot) => snapshot.nodeId === nodeId)
    if (!known) return loadSnapshot(db, { canvasName, nodeId })
    return renewSnapshot(db, known, new Set(changes.map(({ itemId }) => itemId)))
  })
  return {
    snapshots: [...snapshots.filter(({ nodeId }) => !changed.has(nodeId)), ...renewed.filter(holdsWork)],
    workRevision: String(Number(workRevision) + news.length),
  }
}

const renewSnapshot = (db: StateReader, known: WorkSnapshot, changed: ReadonlySet<string>): WorkSnapshot => ({
  ...known,
  tasks: renewList(db, known, changed, known.tasks, TASKS),
  requests: renewList(db, known, changed, known.requests, REQUESTS),
  messages: renewList(db, known, changed, known.messages, MESSAGES),
  artifacts: renewList(db, known, changed, known.artifacts, ARTIFACTS),
})

interface ListReader<Item> {
  readonly idOf: (item: Item) => string
  readonly load: (db: StateReader, sink: SinkRef, id: string) => Item
  readonly count: string
  readonly ids: string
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
  const added = db.get<{ items: number }>(count, key)!.items - items.length
  if (added === 0 && !items.some(isChanged)) return list
  const loadById = ({ id }: { readonly id: string }) => load(db, sink, id)
  const renewed = items.map((item) => (isChanged(item) ? load(db, sink, idOf(item)) : item))
  if (added === 0) return { items: renewed }

  const last = db.all<{ id: string }>(lastIds, [...key, added]).toReversed()
  const known = new Map(renewed.map((item) => [idOf(item), item]))
  if (!last.some(({ id }) => known.has(id))) return { items: [...renewed, ...last.map(loadById)] }
  // Another installation tells of older ones, whose place is further up.
  return { items: db.all<{ id: string }>(ids, key).map((row) => known.get(row.id) ?? loadById(row)) }
}

const listIn = (table: string, id: string, ...order: readonly string[]) => {
  const select = `SELECT ${id} AS id FROM ${table} WHERE canvas_name = ? AND node_id = ? ORDER BY`
  return {
    count: `SELECT count(*) AS items FROM ${table} WHERE canvas_name = ? AND node_id = ?`,
    ids: `${select} ${order.join(', ')}`,
    lastIds: `${select} ${order.map((column) => `${column} DESC`).join(', ')} LIMIT ?`,
  }
}
const TASKS: ListReader<Task> = {
  idOf: ({ id }) => id,
  load: (db, sink, id) => loadTask(db, 'task', sink, id)!.task,
  ...listIn('work_tasks', 'task_id', 'created_at', 'task_id'),
}
const REQUESTS: ListReader<Task> = {
  idOf: ({ id }) => id,
  load: (db, sink, id) => loadTask(db, 'request', sink, id)!.task,
  ...listIn('work_requests', 'request_id', 'created_at', 'request_id'),
}
const MESSAGES: ListReader<Message> = {
  idOf: ({ messageId }) => messageId,
  load: loadMail,
  ...listIn('work_messages', 'message_id', 'position'),
}
const ARTIFACTS: ListReader<Artifact> = {
  idOf: ({ artifactId }) => artifactId,
  load: loadArtifact,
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
