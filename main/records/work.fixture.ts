/*
 * Opens a work repository over a real database file for tests, and reads back what it has stored.
 * The first opening of a file seeds it as Center or Remote in one transaction; later openings find
 * the installation and leave it. The handle that comes back carries the repository, the state
 * beneath it and a runner for effects, and whoever opened it has to close it.
 */
import { Effect } from 'effect'
import { canvas, note } from '../../shared/canvas/fixtures.ts'
import type { InstallationId, SinkRef, Task } from '../../shared/work/types.ts'
import { givePast } from '../../test/harness/past.ts'
import { commitFullGeneration, normalizeCanvas, readStoredAuthority } from '../canvas/generations.ts'
import { openStateEngine } from '../state/state-engine.ts'
import type { StateWriter } from '../state/state-engine.ts'
import { writeStationConfiguration } from '../state/station-configuration.ts'
import type { WorkRoute } from './record-ids.ts'
import { workRecordContentSha256 } from './records.ts'
import type { IntentFactBasis, WorkRecord } from './records.ts'
import { makeWorkRepository } from './work-repository.ts'

export const CENTER = 'center'
export const REMOTE = 'remote'

export const sinkOf = (nodeId: string, canvasName = 'factory'): SinkRef => ({ canvasName, nodeId })

/**
 * The brief points back to its task: id t1 gives a message t1-brief that says "Do t1".
 */
export const newTask = (id: string, text = `Do ${id}`): Task => ({
  id,
  state: 'submitted',
  history: [{ messageId: `${id}-brief`, role: 'user', parts: [{ kind: 'text', text }], taskId: id }],
})

/**
 * The work of one installation over a real database: the Ruvoded Center with a canvas "factory", or a Remote that shows
 * its projection. Each knows the other.
 */
export function openWork(path: string, local: typeof CENTER | typeof REMOTE = CENTER) {
  if (local === CENTER) givePast(path)
  const { engine: state, close } = Effect.runSync(openStateEngine(path))
  // Tells a reopened file from a new one, so that the plain inserts of configure do not run twice.
  // A reopened file keeps its first role, so local has to be the same again for basis to read the
  // right tables.
  const isKnown = Effect.runSync(
    state.read('known', (db) => db.get('SELECT 1 FROM station_installation') !== undefined),
  )
  Effect.runSync(
    state.transaction('configure', (db) => {
      // Runs at each opening, which OR IGNORE allows. It stands before configure, whose head row
      // for a Remote names this same projection.
      db.run(INSERT_PROJECTION, [...PROJECTION, PROJECTION[1]!, NOW, NOW])
      if (!isKnown) configure(db, local)
    }),
  )
  return {
    state,
    close,
    work: makeWorkRepository(state),
    run: Effect.runSync,
    /** The canvases as they are now. */
    basis: (): IntentFactBasis =>
      Effect.runSync(state.read('basis', (db) => db.get<IntentFactBasis>(SELECT_BASIS[local])!)),
    saveCanvas: () => Effect.runSync(state.transaction('save', saveCanvas)),
  }
}

export type OpenWork = ReturnType<typeof openWork>

/** Every record of every route, read page by page as a peer would get them. */
export function storedRecords({ work, state, run }: OpenWork): readonly WorkRecord[] {
  const routes = run(state.read('routes', (db) => db.all<WorkRoute>(SELECT_ROUTES)))
  return routes.flatMap((route) => {
    const records: WorkRecord[] = []
    // The first page has no record to follow and starts at the beginning; each later one starts
    // after the last seq received. An empty page ends the route.
    for (;;) {
      const page = run(work.recordsAfter({ route, after: records.at(-1)?.id.seq }))
      if (page.length === 0) return records
      records.push(...page)
    }
  })
}

/** The record hashes to what it says. */
export function isWhole(record: WorkRecord): boolean {
  // The hash covers neither itself nor originAt, so both are taken out before hashing. A record
  // that differs in originAt alone still counts as whole.
  const { contentSha256, originAt: _, ...content } = record
  return workRecordContentSha256(content) === contentSha256
}

/**
 * Taken once at load, so the rows seeded by one test process share one time.
 */
const NOW = new Date().toISOString()
const PROJECTION = ['1', 'a'.repeat(64)]

/**
 * Leaves each role with what its basis query reads: the Center gets a saved canvas, the Remote a
 * projection head.
 */
function configure(db: StateWriter, local: InstallationId): void {
  for (const id of [CENTER, REMOTE])
    db.run('INSERT INTO station_known_installations VALUES (?, ?)', [id, NOW])
  db.run('INSERT INTO station_installation VALUES (1, ?, ?)', [local, NOW])
  if (local === CENTER) {
    writeStationConfiguration(
      db,
      { role: 'command-center', hostId: 'local', supervisedPreferred: false },
      NOW,
    )
    saveCanvas(db)
  } else {
    db.run('INSERT INTO station_projection_head VALUES (1, ?, ?)', PROJECTION)
    const remote = { role: 'remote', hostId: 'studio', agentHostId: 'studio' } as const
    const configuration = { ...remote, commandCenterInstallationId: CENTER, supervisedPreferred: false }
    writeStationConfiguration(db, configuration, NOW)
  }
}

/**
 * The note is named after the generation read just before, so that the saved document differs from
 * the last one: at generation 3 it holds note-3.
 */
function saveCanvas(db: StateWriter): void {
  const before = readStoredAuthority(db)
  const doc = canvas([note(`note-${before.generation}`)])
  const documents = new Map([['factory', normalizeCanvas('factory', doc, NOW, 'write')]])
  commitFullGeneration(db, before, documents, 'write')
}

const INSERT_PROJECTION = `INSERT OR IGNORE INTO station_projection_versions VALUES (?, ?, '1', ?, '{}', ?, ?)`
const SELECT_ROUTES = 'SELECT event_home AS eventHome, entity_home AS entityHome FROM work_event_sequences'
/**
 * Both queries return the same three column names, so basis can treat either role alike.
 */
const SELECT_BASIS = {
  [CENTER]: `SELECT 'authorial-intent' AS kind, generation, intent_sha256 AS contentSha256
    FROM canvas_head JOIN canvas_generations USING (generation)`,
  [REMOTE]: `SELECT 'projected-intent' AS kind, generation, content_sha256 AS contentSha256
    FROM station_projection_head`,
}
