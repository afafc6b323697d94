import { deepFreeze } from '../../shared/canvas/deep-freeze.ts'
import type { SinkRef, Task, WorkSnapshot } from '../../shared/work/types.ts'
import type { StateReader } from '../state/state-engine.ts'
import { countRecords, loadLaneTasks, loadSnapshot, loadTask, snapshotsForCanvas } from './work-snapshots.ts'
import type { CanvasWorkProjection, Lane } from './work-snapshots.ts'

/**
 * The work of the canvases, decoded. With thousands of tasks that takes long, so it is kept until it changes, and then
 * only what changed is loaded. All readers share it: nobody can change what is given out.
 */
export class CurrentWork {
  readonly #canvases = new Map<string, CanvasWorkProjection>()
  readonly #changedNodes = new Map<string, Set<string>>()
  readonly #tasks = new Map<string, ReadonlyMap<string, VersionedTask>>()
  #dataVersion: unknown

  /** Tell it of every commit, before anyone else hears of it. */
  changed(canvasName: string, nodeId: string): void {
    const nodes = this.#changedNodes.get(canvasName) ?? new Set()
    this.#changedNodes.set(canvasName, nodes.add(nodeId))
  }

  /** The same object as long as nothing has changed. */
  read(db: StateReader, canvasName: string): CanvasWorkProjection {
    this.#forgetWhenWrittenElsewhere(db)
    const known = this.#canvases.get(canvasName)
    const changed = this.#changedNodes.get(canvasName)
    if (known && !changed) return known
    const snapshots = known
      ? this.#renew(db, canvasName, known.snapshots, changed!)
      : snapshotsForCanvas(db, canvasName, this.#loadTasks)
    const current = deepFreeze({ snapshots, workRevision: countRecords(db, canvasName) })
    this.#canvases.set(canvasName, current)
    this.#changedNodes.delete(canvasName)
    return current
  }

  #renew(
    db: StateReader,
    canvasName: string,
    known: readonly WorkSnapshot[],
    changed: ReadonlySet<string>,
  ): readonly WorkSnapshot[] {
    const renewed = [...changed].map((nodeId) => loadSnapshot(db, { canvasName, nodeId }, this.#loadTasks))
    return [...known.filter(({ nodeId }) => !changed.has(nodeId)), ...renewed.filter(holdsWork)]
  }

  readonly #loadTasks = (db: StateReader, sink: SinkRef, lane: Lane): readonly Task[] => {
    const place = JSON.stringify([sink.canvasName, sink.nodeId, lane])
    const known = this.#tasks.get(place)
    const versions = db.all<TaskVersion>(SELECT_VERSIONS[lane], [sink.canvasName, sink.nodeId])
    const renew = ({ id, version }: TaskVersion) => {
      const before = known!.get(id)
      return before?.version === version ? before.task : loadTask(db, lane, sink, id)!.task
    }
    const tasks = known ? versions.map(renew) : loadLaneTasks(db, sink, lane)
    this.#tasks.set(
      place,
      new Map(versions.map(({ id, version }, index) => [id, { version, task: tasks[index]! }])),
    )
    return tasks
  }

  #forgetWhenWrittenElsewhere(db: StateReader): void {
    const dataVersion = db.get<{ data_version: number }>('PRAGMA data_version')?.data_version
    if (dataVersion === this.#dataVersion) return
    this.#dataVersion = dataVersion
    this.#canvases.clear()
    this.#tasks.clear()
  }
}

interface TaskVersion {
  readonly id: string
  readonly version: string
}

interface VersionedTask {
  readonly version: string
  readonly task: Task
}

/** Each change of a task is a new fact, but for messages, which make its thread longer. */
const selectVersions = (lane: Lane) => `SELECT ${lane}_id AS id,
  json_array(fact_event_home, fact_entity_home, fact_seq, (
    SELECT count(*) FROM work_task_messages AS message
    WHERE message.canvas_name = item.canvas_name AND message.node_id = item.node_id
      AND parent_lane = '${lane}' AND item_id = ${lane}_id
  )) AS version
  FROM work_${lane}s AS item WHERE canvas_name = ? AND node_id = ? ORDER BY created_at, ${lane}_id`
const SELECT_VERSIONS = { task: selectVersions('task'), request: selectVersions('request') }

const holdsWork = ({ tasks, requests, messages, artifacts }: WorkSnapshot): boolean =>
  [tasks, requests, messages, artifacts].some(({ items }) => items.length > 0)
