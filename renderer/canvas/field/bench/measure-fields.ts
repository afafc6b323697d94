import { chromium } from 'playwright-core'
import type { Page } from 'playwright-core'
import { build } from 'vite'
import { findBrowser } from '../../../../platform/browser/find-browser.ts'
import type { FieldName, Gesture } from './field-page.tsx'

const ROUNDS = 4
const FRAMES = 120

export interface FieldCase {
  readonly gesture: Gesture
  readonly zoom: number
}

/** For each case the mean frame of each round, for each of the fields. */
export type Times<Name extends FieldName> = readonly { readonly [Field in Name]: readonly number[] }[]

/**
 * The first field comes on a page that has just opened: its first gestures are felt too. Where that would be unfair,
 * the fields take turns.
 */
export async function measureFields<Name extends FieldName>(
  fields: readonly Name[],
  cases: readonly FieldCase[],
  { takeTurns = false } = {},
): Promise<Times<Name>> {
  const files = await buildFieldPage()
  const result = cases.map(() => Object.fromEntries(fields.map((field) => [field, []])))
  for (let round = 0; round < ROUNDS; round++) {
    const order = takeTurns && round % 2 === 1 ? fields.toReversed() : fields
    await measureRound(files, order, cases, result)
  }
  return result as unknown as Times<Name>
}

async function measureRound(
  files: PageFiles,
  fields: readonly FieldName[],
  cases: readonly FieldCase[],
  result: readonly { readonly [field: string]: number[] }[],
): Promise<void> {
  const browser = await chromium.launch({
    executablePath: findBrowser(),
    // A frame takes as long as it takes, instead of the next tick of a screen.
    args: ['--no-sandbox', '--disable-gpu', '--disable-frame-rate-limit', '--disable-gpu-vsync'],
  })
  try {
    const page = await browser.newPage({ viewport: { width: 1320, height: 900 } })
    await loadFieldPage(page, files)
    for (const field of fields) {
      await page.evaluate((name) => window.show(name), field)
      for (const [index, { gesture, zoom }] of cases.entries()) {
        const frames = await page.evaluate(([name, at, count]) => window.measure(name, at, count), [
          gesture,
          zoom,
          FRAMES,
        ] as const)
        // The mean, because a single long frame is felt as well.
        result[index]![field]!.push(frames.reduce((sum, frame) => sum + frame, 0) / frames.length)
      }
    }
  } finally {
    await browser.close()
  }
}

type PageFiles = Awaited<ReturnType<typeof buildFieldPage>>

async function buildFieldPage() {
  const result = await build({
    root: new URL('../../..', import.meta.url).pathname,
    configFile: false,
    logLevel: 'error',
    build: {
      write: false,
      cssCodeSplit: false,
      target: 'chrome140',
      rolldownOptions: {
        input: new URL('./field-page.tsx', import.meta.url).pathname,
        output: { format: 'iife' },
      },
    },
  })
  return [result].flat().flatMap((bundle) => ('output' in bundle ? bundle.output : []))
}

/** Built like the real page, at an address like it, but without a server. */
async function loadFieldPage(page: Page, files: PageFiles): Promise<void> {
  const address = 'http://localhost/'
  const tags = files.map(({ type, fileName }) => {
    if (type === 'chunk') return `<script src="${fileName}"></script>`
    return fileName.endsWith('.css') ? `<link rel="stylesheet" href="${fileName}">` : ''
  })
  const html = `<!doctype html><div id="root" style="position: fixed; inset: 0"></div>${tags.join('')}`
  await page.route(`${address}**`, async (route) => {
    const url = route.request().url()
    if (url === address) return route.fulfill({ contentType: 'text/html', body: html })
    const file = files.find(({ fileName }) => url === address + fileName)
    if (!file) return route.fulfill({ status: 404 })
    return route.fulfill({ body: file.type === 'chunk' ? file.code : Buffer.from(file.source) })
  })
  await page.goto(address)
}
