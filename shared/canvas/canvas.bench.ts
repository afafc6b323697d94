/*
 * Measures graph derivation, decoding and serialisation on one large canvas. Each entry returns
 * its own time beside a yardstick, and carries a limit for the comparison.
 */
import { timeOf } from '../../test/benchmark.ts'
import type { Benchmark } from '../../test/benchmark.ts'
import { serializeCanvas } from './canonical-text.ts'
import { decodeCanvasDoc } from './decode-canvas.ts'
import { executionGraphContextFromActorRefs } from './edge-criteria.ts'
import { deriveExecutionGraph } from './execution-graph.ts'
import { largeCanvas, seatOf } from './fixtures.ts'

/**
 * Built once at load, so that making the document, its text and its seats is not part of any
 * timing.
 */
const doc = largeCanvas()
const text = serializeCanvas(doc)
const actorRefs = doc.nodes.map(({ id }) => seatOf(id))

export default [
  {
    name: 'execution graph of 500 nodes and 800 edges within 5 ms',
    limit: 1,
    // The yardstick is a fixed 5 ms here, not a second measurement. Building the context from the
    // seats is timed along with the graph.
    measure: async () => ({
      ours: await timeOf(() =>
        deriveExecutionGraph(doc, executionGraphContextFromActorRefs('factory', actorRefs)),
      ),
      yardstick: 5,
      unit: 'ms',
    }),
  },
  {
    name: 'decoding a canvas against parsing its text',
    limit: 1,
    // Parsing happens before the first timing, so `ours` covers decoding alone.
    measure: async () => {
      const parsed: unknown = JSON.parse(text)
      return {
        ours: await timeOf(() => decodeCanvasDoc(parsed)),
        yardstick: await timeOf(() => JSON.parse(text)),
        unit: 'ms',
      }
    },
  },
  {
    name: 'canonical text against plain JSON of the same document',
    limit: 2,
    // Both sides indent by two spaces, which leaves the reordering of keys as the main difference.
    measure: async () => ({
      ours: await timeOf(() => serializeCanvas(doc)),
      yardstick: await timeOf(() => JSON.stringify(doc, null, 2)),
      unit: 'ms',
    }),
  },
] satisfies readonly Benchmark[]
