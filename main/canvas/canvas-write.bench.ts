/*
 * Compares a write through the canvas service with the plainest way to get the same text into
 * SQLite. Each round builds one large document, stores it on the bare connection and then through
 * the service, and times the two apart. The medians become the yardstick and the result, for a
 * store with 0, 1 and 50 other canvases.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { serializeCanvas } from '../../shared/canvas/canonical-text.ts'
import type { CanvasDoc, CanvasEdge, CanvasNode } from '../../shared/canvas/types.ts'
import { median } from '../../test/benchmark.ts'
import type { Benchmark } from '../../test/benchmark.ts'
import { openCanvases } from './canvases.fixture.ts'

const ROUNDS = 60

/** 500 nodes and 800 edges, as a busy factory has them. */
function bigCanvas(move = 0): CanvasDoc {
  // `move` shifts x and goes into the binding ids, so two different moves give two different
  // documents. Every fifth node is an agent with a terminal, which makes 100 agents and 400 task
  // nodes.
  const nodes = Array.from({ length: 500 }, (_, index): CanvasNode => {
    const place = { id: `node-${index}`, x: index * 40 + move, y: index * 20, width: 260, height: 110 }
    const binding = { bindingId: `binding-${move}-${index}`, harness: 'claude' as const }
    const devev =
      index % 5 === 0
        ? { entity: { kind: 'agent', name: `local:coder-${index}` }, terminal: binding }
        : { entity: { kind: 'task' } }
    return { ...place, type: 'text', devev, text: index % 5 === 0 ? `Coder ${index}` : 'tasks' }
  })
  // Edge 3 runs from node-3 to node-22, as 3 * 7 + 1 = 22. From index 500 on the ends repeat, so
  // edge-500 joins the same nodes as edge-0 under another id.
  const edges = Array.from({ length: 800 }, (_, index): CanvasEdge => ({
    id: `edge-${index}`,
    fromNode: `node-${index % 500}`,
    fromSide: 'right',
    toNode: `node-${(index * 7 + 1) % 500}`,
    toSide: 'left',
    devev: { criteria: { mode: 'tasks' } },
  }))
  return { nodes, edges }
}

/** Serialises once and commits the same bytes on a connection with nothing around it. */
function openBareStore(otherBodies: readonly string[]) {
  const home = mkdtempSync('/tmp/cv-')
  const database = new DatabaseSync(join(home, 'bare.db'))
  database.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; CREATE TABLE bodies (body TEXT)')
  const insert = database.prepare('INSERT INTO bodies VALUES (?)')
  return {
    write: (doc: CanvasDoc) => {
      // One transaction holds all the inserts, so a write costs one commit however many bodies go
      // with it.
      database.exec('BEGIN IMMEDIATE')
      insert.run(serializeCanvas(doc))
      for (const body of otherBodies) insert.run(body)
      database.exec('COMMIT')
    },
    discard: () => {
      database.close()
      rmSync(home, { recursive: true })
    },
  }
}

/** Every generation holds all canvases, so the bare connection writes the others again as well. */
const writeBeside = (others: number): Benchmark => ({
  name: `write a canvas of 500 nodes and 800 edges beside ${others} others`,
  limit: 3,
  measure: async () => {
    const { run, service, discard } = await openCanvases()
    // Starting at 1000 keeps these documents different from each other and from the rounds, which
    // use moves 0 to 59.
    for (let index = 0; index < others; index++)
      await run(service.write(`other-${index}`, bigCanvas(1000 + index)))
    // With a year of work come canvases of its own.
    const bare = openBareStore((await run(service.liveDocuments)).map(({ doc }) => serializeCanvas(doc)))
    const ours: number[] = []
    const yardstick: number[] = []
    const time = async (times: number[], write: () => unknown) => {
      const start = performance.now()
      await write()
      times.push(performance.now() - start)
    }
    try {
      // In turns, so that a busy machine slows both alike.
      for (let round = 0; round < ROUNDS; round++) {
        // The first round creates `plan`; each later one moves the nodes by 1, so no write meets
        // the content that is stored already.
        const doc = bigCanvas(round)
        await time(yardstick, () => bare.write(doc))
        await time(ours, () => run(service.write('plan', doc)))
      }
      return { ours: median(ours), yardstick: median(yardstick), unit: 'ms' }
    } finally {
      // Runs after a failed round as well, so neither temporary directory is left behind.
      bare.discard()
      await discard()
    }
  },
})

export default [writeBeside(0), writeBeside(1), writeBeside(50)]
