import type { Benchmark } from '../../test/benchmark.ts'
import { measureFields } from '../canvas/field/bench/measure-fields.ts'

const benchmarks: readonly Benchmark[] = [
  {
    name: 'panning among 40 herdr cards whose panes change all the time takes at most 1.1 times the frame at rest',
    limit: 1.1,
    async measure() {
      const fields = ['changingPanes', 'restingPanes'] as const
      const [times] = await measureFields(fields, [{ gesture: 'pan', zoom: 0.8 }], { takeTurns: true })
      // The least disturbed round of each: whatever else runs on the machine only ever adds time.
      return {
        ours: Math.min(...times!.changingPanes),
        yardstick: Math.min(...times!.restingPanes),
        unit: 'ms',
      }
    },
  },
]

export default benchmarks
