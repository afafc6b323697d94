import type { Benchmark } from '../../../test/benchmark.ts'
import type { Gesture } from './bench/field-page.tsx'
import { measureFields } from './bench/measure-fields.ts'

const GESTURES: readonly { readonly gesture: Gesture; readonly name: string }[] = [
  { gesture: 'pan', name: 'panning' },
  { gesture: 'zoom', name: 'zooming' },
  { gesture: 'drag', name: 'dragging one node' },
]

/** Where cards are read, and where the whole canvas is looked at. */
const VIEWS = [
  { zoom: 0.8, place: 'among' },
  { zoom: 0.2, place: 'far above' },
] as const

const CASES = VIEWS.flatMap((view) => GESTURES.map((gesture) => ({ ...view, ...gesture })))

let times: ReturnType<typeof measureFields<'ours' | 'bare'>> | undefined

export default CASES.map(({ name, place }, index): Benchmark => ({
  name: `${name} ${place} 1,000 nodes and 1,500 edges takes at most 1.3 times the frame of a bare field`,
  limit: 1.3,
  async measure() {
    const { ours, bare } = (await (times ??= measureFields(['ours', 'bare'], CASES)))[index]!
    // The least disturbed round of each: whatever else runs on the machine only ever adds time.
    return { ours: Math.min(...ours), yardstick: Math.min(...bare), unit: 'ms' }
  },
}))
