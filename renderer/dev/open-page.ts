/*
 * Bundles one page in memory with Vite, launches Chromium and answers the page's requests from
 * that bundle through Playwright's routing. The order matters: the route and the error listener
 * are set before the page is opened, so the first request is served and errors during loading are
 * kept. The caller gets the page, the growing list of errors and a close function that it has to
 * call to end the browser.
 */
import { chromium } from 'playwright-core'
import type { Page } from 'playwright-core'
import { build } from 'vite'

/**
 * No server listens here; requests to this origin are answered by the route below.
 */
const ORIGIN = 'http://page.localhost'
const TYPES: Record<string, string> = {
  html: 'text/html',
  js: 'text/javascript',
  css: 'text/css',
  woff2: 'font/woff2',
}

interface OpenOptions {
  /** A page of this folder, without ".html". */
  readonly name: 'gallery' | 'shell' | 'cards' | 'chat' | 'fleet' | 'workbench' | 'work'
  /** What the page shows, for those that show several things. */
  readonly hash?: string
  readonly executablePath: string | undefined
  /** Of the browser. */
  readonly args?: readonly string[]
  readonly viewport?: { readonly width: number; readonly height: number }
  readonly reducedMotion?: 'reduce' | 'no-preference'
}

/** Builds one of the development pages and shows it in a headless browser, without a server. */
export async function openDevPage({
  name,
  hash = '',
  executablePath,
  args = [],
  viewport,
  reducedMotion,
}: OpenOptions) {
  // The folder above this one, with its closing slash, which the input path below relies on.
  const root = new URL('..', import.meta.url).pathname
  const result = await build({
    root,
    base: './',
    configFile: false,
    logLevel: 'error',
    build: {
      write: false,
      minify: false,
      target: 'chrome140',
      rolldownOptions: { input: `${root}dev/${name}.html` },
    },
  })
  // A build may give one result or several; both become one map from file name to content, with
  // names such as dev/fleet.html.
  const files = new Map(
    [result]
      .flat()
      .flatMap((bundle) =>
        'output' in bundle
          ? bundle.output.map(
              (file) => [file.fileName, file.type === 'chunk' ? file.code : file.source] as const,
            )
          : [],
      ),
  )
  const browser = await chromium.launch({ executablePath, args: ['--no-sandbox', '--disable-gpu', ...args] })
  const page: Page = await browser.newPage({
    viewport: viewport ?? { width: 1320, height: 900 },
    reducedMotion: reducedMotion ?? 'no-preference',
  })
  await page.route(`${ORIGIN}/**`, async (route) => {
    const path = new URL(route.request().url()).pathname.slice(1)
    const body = files.get(path)
    if (body === undefined) return route.fulfill({ status: 404 })
    const contentType = TYPES[path.split('.').at(-1)!] ?? 'application/octet-stream'
    await route.fulfill({ contentType, body: typeof body === 'string' ? body : (body as Buffer) })
  })
  const errors: string[] = []
  page.on('pageerror', (error) => errors.push(error.message))
  await page.goto(`${ORIGIN}/dev/${name}.html${hash}`)
  return { page, errors, close: () => browser.close() }
}
