import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Benchmark, median } from '../../test/benchmark.ts'
import { Browser } from '../browser/browser.ts'
import type { EmbeddedView } from '../index.ts'
import { ORIGIN, startDesktop } from '../testing/desktop.ts'
import { unwatchedPage } from '../testing/unwatched-page.ts'

const SIZE = { width: 1280, height: 800 }
const TEXT = '<p>Some words that stand on a page, and more of them in the next line.</p>'.repeat(60)
const PAGES: Record<string, string> = {
  moving: `<style>body { margin: 0 } div { position: absolute; width: 300px; height: 200px; background: teal }</style><div></div>${TEXT}
    <script>const [box] = document.querySelectorAll('div'); let at = 0
    const move = () => { box.style.translate = (at = (at + 5) % 900) + 'px'; requestAnimationFrame(move) }; move()</script>`,
  typing: `<style>* { margin: 0 }</style><body><script>onkeydown = () => (document.body.style.background = 'rgb(0, 0, 0)')
    onkeyup = () => (document.body.style.background = 'white')</script>`,
  still: TEXT,
}

interface Setting {
  open(page: string): Promise<EmbeddedView>
  /** The application's page, in whose window the views are. */
  readonly main: Awaited<ReturnType<typeof unwatchedPage>>
  readonly address: string
  readonly pids: () => number[]
}

async function withViews<Result>(measure: (setting: Setting) => Promise<Result>): Promise<Result> {
  const site = createServer(({ url }, response) => {
    response.setHeader('content-type', 'text/html')
    response.end(`<!doctype html>${PAGES[url!.slice(1)] ?? ''}`)
  }).listen(0, '127.0.0.1')
  await once(site, 'listening')
  const { port } = site.address() as AddressInfo
  const { platform, pages, open, end } = startDesktop()
  const { views } = platform
  const partition = views.fromPartition('persist:measured')
  partition.setNetworkPolicy({
    networkDecision: (url) => (url.includes(`127.0.0.1:${port}/`) ? 'allow' : 'deny'),
    allowsAddress: () => false,
  })
  pages.main = '<body>'
  const window = open({ width: 1400, height: 1000 })
  await window.loadUrl(`${ORIGIN}/main`)
  const main = await unwatchedPage(platform.app.userDataPath, '/main')
  const address = `http://127.0.0.1:${port}`
  try {
    return await measure({
      main,
      address,
      async open(page) {
        const view = views.open(partition)
        window.contentView.add(view)
        view.setBounds({ x: 0, y: 0, ...SIZE })
        await view.loadUrl(`${address}/${page}`)
        return view
      },
      pids: () => processesOf(partition.storagePath()!),
    })
  } finally {
    main.close()
    await partition.flush()
    await end()
    site.close()
  }
}

/** Runs in the application's page. Counts the pictures that arrive there, by the calls that draw them. */
function countPictures(ms: number): Promise<number> {
  return new Promise((resolve) => {
    const before = pictures()
    setTimeout(() => resolve(pictures() - before), ms)
  })
}
declare const pictures: () => number
