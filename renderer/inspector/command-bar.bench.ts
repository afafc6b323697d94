import type { Benchmark } from '../../test/benchmark.ts'
import type { Gesture } from '../canvas/field/bench/field-page.tsx'
import { measureFields } from '../canvas/field/bench/measure-fields.ts'

const CASES: readonly {
  readonly gesture: Gesture
  readonly zoom: number
  readonly name: string
  readonly limit: number
}[] = [
  { gesture: 'pan', zoom: 0.8, limit: 1.1, name: 'panning' },
  { gesture: 'zoom', zoom: 0.8, limit: 1.1, name: 'zooming' },
  { gesture: 'drag', zoom: 0.8, limit: 1.1, name: 'dragging one node' },
  // Here the bar has work to do, and it has to be done by the next frame.
  { gesture: 'select', zoom: 0.8, limit: 1.5, name: 'selecting another node in every frame' },
]

let times: ReturnType<typeof measureFields<'regions' | 'regionsWithoutBar'>> | undefined

export default CASES.map(({ name, limit }, index): Benchmark => ({
  name: `${name} among 1,000 nodes takes at most ${limit} times the frame without the command bar`,
  limit,
  async measure() {
    times ??= measureFields(['regions', 'regionsWithoutBar'], CASES, { takeTurns: true })
    const { regions, regionsWithoutBar } = (await times)[index]!
    // The least disturbed round of each: whatever else runs on the machine only ever adds time.
    return { ours: Math.min(...regions), yardstick: Math.min(...regionsWithoutBar), unit: 'ms' }
  },
}))
