import { chromium } from 'playwright-core'
import type { Page } from 'playwright-core'
import { build } from 'vite'
import type { Benchmark } from '../../../test/benchmark.ts'
import type { FieldName, Gesture } from './bench/field-page.tsx'

const ROUNDS = 4
const FRAMES = 120

const GESTURES = { pan: 'panning', zoom: 'zooming', drag: 'dragging one node' } as const

/** Where cards are read, and where the whole canvas is looked at. */
const VIEWS = [
  { zoom: 0.8, place: 'among' },
  { zoom: 0.2, place: 'far above' },
] as const

const CASES = VIEWS.flatMap((view) =>
  (Object.keys(GESTURES) as Gesture[]).map((gesture) => ({ ...view, gesture })),
)

/** For each case the mean frame of each round, for our field and a bare one. */
type Times = readonly { readonly [Field in FieldName]: number[] }[]

let times: Promise<Times> | undefined

async function measureAll(): Promise<Times> {
  const files = await buildFieldPage()
  const result: Times = CASES.map(() => ({ ours: [], bare: [] }))
  for (let round = 0; round < ROUNDS; round++) await measureRound(files, result)
  return result
}

/** Ours comes first on a page that has just opened: its first gestures are felt too. */
async function measureRound(files: PageFiles, result: Times): Promise<void> {
  const browser = await chromium.launch({
    executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium',
    // A frame takes as long as it takes, instead of the next tick of a screen.
    args: ['--no-sandbox', '--disable-gpu', '--disable-frame-rate-limit', '--disable-gpu-vsync'],
  })
  try {
    const page = await browser.newPage({ viewport: { width: 1320, height: 900 } })
    await loadFieldPage(page, files)
    for (const field of ['ours', 'bare'] as const) {
      await page.evaluate((name) => window.show(name), field)
      for (const [index, { gesture, zoom }] of CASES.entries()) {
        const frames = await page.evaluate(([name, at, count]) => window.measure(name, at, count), [
          gesture,
          zoom,
          FRAMES,
        ] as const)
        // The mean, because a single long frame is felt as well.
        result[index]![field].push(frames.reduce((sum, frame) => sum + frame, 0) / frames.length)
      }
    }
  } finally {
    await browser.close()
  }
}

type PageFiles = Awaited<ReturnType<typeof buildFieldPage>>

async function buildFieldPage() {
  const result = await build({
    root: new URL('../..', import.meta.url).pathname,
    configFile: false,
    logLevel: 'error',
    build: {
      write: false,
      cssCodeSplit: false,
      target: 'chrome140',
      rolldownOptions: {
        input: new URL('./bench/field-page.tsx', import.meta.url).pathname,
        output: { format: 'iife' },
      },
    },
  })
  return [result].flat().flatMap((bundle) => ('output' in bundle ? bundle.output : []))
}

/** Built like the real page, but loaded without a server. */
async function loadFieldPage(page: Page, files: PageFiles): Promise<void> {
  await page.setContent('<!doctype html><div id="root" style="position: fixed; inset: 0"></div>')
  for (const file of files) {
    if (file.type === 'chunk') await page.addScriptTag({ content: file.code })
    else if (file.fileName.endsWith('.css')) await page.addStyleTag({ content: String(file.source) })
  }
}

export default CASES.map(({ gesture, place }, index): Benchmark => ({
  name: `${GESTURES[gesture]} ${place} 1,000 nodes and 1,500 edges takes at most 1.3 times the frame of a bare field`,
  limit: 1.3,
  async measure() {
    const { ours, bare } = (await (times ??= measureAll()))[index]!
    // The least disturbed round of each: whatever else runs on the machine only ever adds time.
    return { ours: Math.min(...ours), yardstick: Math.min(...bare), unit: 'ms' }
  },
}))
