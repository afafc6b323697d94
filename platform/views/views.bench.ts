/*
 * Measures what embedding web pages costs: the pace of a moving page, the delay of a key, the
 * opening of a page and the processor time of idle ones. withViews sets up a local site, a
 * desktop, a partition and a window for one measurement, hands over a setting to open views with,
 * and takes it all down again, also after a failure. The exported list sets each result beside a
 * yardstick, a fixed number except for opening, where a second browser without views loads the
 * same page.
 */
import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, readlinkSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Benchmark, median } from '../../test/benchmark.ts'
import { Browser } from '../browser/browser.ts'
import type { Partition } from '../index.ts'
import { ORIGIN, startDesktop } from '../testing/desktop.ts'
import { unwatchedPage } from '../testing/unwatched-page.ts'
import { View } from './view.ts'

const SIZE = { width: 1280, height: 800 }
const TEXT = '<p>Some words that stand on a page, and more of them in the next line.</p>'.repeat(60)
/**
 * The key is the path of a request without its slash. The first page changes in each animation
 * frame, its offset going up by 5 to 895 and then back to 0; the second changes on a key alone,
 * the third not at all.
 */
const PAGES: Record<string, string> = {
  moving: `<style>body { margin: 0 } div { position: absolute; width: 300px; height: 200px; background: teal }</style>
    <div></div>${TEXT}<script>
    const [box] = document.querySelectorAll('div')
    let at = 0
    const move = () => {
      box.style.translate = (at = (at + 5) % 900) + 'px'
      requestAnimationFrame(move)
    }
    move()</script>`,
  typing: '<body><script>onkeydown = ({ key }) => document.body.append(key)</script>',
  still: TEXT,
}

interface Setting {
  /** A view in the window of the application. */
  open(page: string): Promise<View>
  /** The page of the application. */
  readonly main: Awaited<ReturnType<typeof unwatchedPage>>
  readonly address: string
  readonly partition: Partition
}

async function withViews<Result>(measure: (setting: Setting) => Promise<Result>): Promise<Result> {
  const site = createServer(({ url }, response) => {
    response.setHeader('content-type', 'text/html')
    response.end(`<!doctype html>${PAGES[url!.slice(1)] ?? ''}`)
  }).listen(0, '127.0.0.1')
  await once(site, 'listening')
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
  const { platform, pages, open, end } = startDesktop()
  const partition = platform.views.fromPartition('persist:measured')
  partition.setNetworkPolicy({
    // The judged text is compared with the origin and one slash, without the path of a page.
    // Anything else is denied, so the views load from the local site alone.
    networkDecision: (url) => (url === `${address}/` ? 'allow' : 'deny'),
    allowsAddress: () => false,
  })
  pages.main = '<body>'
  const window = open({ width: 1400, height: 1000 })
  await window.loadUrl(`${ORIGIN}/main`)
  const main = await unwatchedPage(platform.app.userDataPath, '/main')
  try {
    return await measure({
      main,
      address,
      partition,
      async open(page) {
        const view = platform.views.open(partition) as View
        window.contentView.add(view)
        view.setBounds({ x: 0, y: 0, ...SIZE })
        await view.loadUrl(`${address}/${page}`)
        return view
      },
    })
  } finally {
    // The site closes last, since pages may still be loading from it until the desktop has ended.
    main.close()
    await partition.flush()
    await end()
    site.close()
  }
}

/** Calls back whenever the application's page has drawn a picture of the view. */
function onPainted(view: View, listener: () => void): void {
  // The original must still run after the listener, because the view does its own work on a
  // picture there. The wrapper sits on this one view, and a second call would wrap the first.
  const painted = view.taken.bind(view)
  view.taken = () => {
    listener()
    painted()
  }
}

/** The time from one picture to the next, in the best of several seconds. */
const timeOfPicture = () =>
  withViews(async ({ open }) => {
    const view = await open('moving')
    let pictures = 0
    onPainted(view, () => pictures++)
    const seconds: number[] = []
    // The count starts anew each second and the best second decides, so that a short stall does
    // not. With 60 pictures in it the result is 1000 / 60, about 16.7 ms.
    for (let second = 0; second < 6; second++) {
      pictures = 0
      await sleep(1000)
      seconds.push(pictures)
    }
    return 1000 / Math.max(...seconds)
  })

const timeOfKey = () =>
  withViews(async ({ open, main }) => {
    const view = await open('typing')
    view.focus()
    await sleep(1000)
    // The listener reads this variable when a picture comes, so it settles the promise of the
    // current round. Further pictures in that round settle it again, which does nothing.
    let painted = Promise.withResolvers<void>()
    onPainted(view, () => painted.resolve())
    const times: number[] = []
    for (let round = 0; round < 15; round++) {
      // The new promise has to stand before the key goes out, or the picture could settle the old
      // one and leave this round waiting.
      painted = Promise.withResolvers()
      const start = performance.now()
      await main.evaluate(pressKey)
      await painted.promise
      times.push(performance.now() - start)
      await sleep(100)
    }
    return median(times)
  })

/** Runs in the page. */
function pressKey(): void {
  const key = new KeyboardEvent('keydown', { key: 'a', bubbles: true, cancelable: true })
  document.activeElement.dispatchEvent(key)
}
declare const KeyboardEvent: new (type: string, details: object) => object
declare const document: { readonly activeElement: { dispatchEvent(event: object): void } }

/** A page opened in a view, and in the same browser without one. */
const timesOfOpening = () =>
  withViews(async ({ open, address }) => {
    const profile = mkdtempSync(join(tmpdir(), 'views-'))
    const browser = await Browser.start({ profile, hidden: true, tested: false, switches: [] })
    const ours: number[] = []
    const theirs: number[] = []
    for (let round = 0; round < 12; round++) {
      const start = performance.now()
      const view = await open('still')
      const opened = performance.now()
      // One browser makes ready for its next page, and must not slow the other.
      await sleep(200)
      const between = performance.now()
      const page = await browser.openPage({ address: 'about:blank', ...SIZE })
      await page.session.send('Page.enable')
      // Listens before it navigates, as a quick load could otherwise end unheard.
      const loaded = once(page.session.events, 'Page.loadEventFired')
      await page.session.send('Page.navigate', { url: `${address}/still` })
      await loaded
      const end = performance.now()
      view.close()
      browser.session.post('Target.closeTarget', { targetId: page.id })
      // The first one starts the browser.
      if (round === 0) continue
      ours.push(opened - start)
      theirs.push(end - between)
    }
    await browser.close()
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 })
    return { ours: median(ours), yardstick: median(theirs), unit: 'ms' }
  })

/** The share of a core that ten pages take which nobody touches. */
const costOfIdlePages = () =>
  withViews(async ({ open, partition }) => {
    for (let page = 0; page < 10; page++) await open('still')
    await sleep(5000)
    // The lock is a symbolic link whose target ends in the process number of the browser:
    // name-4711 gives 4711.
    const browser = Number(/\d+$/.exec(readlinkSync(join(partition.storagePath()!, 'SingletonLock'))))
    const before = ticksOf(browser)
    await sleep(5000)
    // A tick is 10 ms, so 50 ticks in these 5000 ms are 500 / 5000, a tenth of a core.
    return ((ticksOf(browser) - before) * 10) / 5000
  })

/** The processor time of a browser and its helpers, in hundredths of a second; they are one process group. */
function ticksOf(browser: number): number {
  const processes = readdirSync('/proc').filter((name) => /^\d+$/.test(name))
  return processes.reduce((sum, pid) => {
    try {
      // The program's name stands in parentheses and may hold spaces, so fields are counted from
      // behind it: 2 is the process group, 11 and 12 are the time in user and in system mode.
      const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ')[1]!.split(' ')
      return Number(fields[2]) === browser ? sum + Number(fields[11]) + Number(fields[12]) : sum
    } catch {
      // It has just ended.
      return sum
    }
  }, 0)
}

export default [
  {
    name: 'the time between two pictures of a moving page of 1280 by 800, shown in a window',
    limit: 1,
    measure: async () => ({ ours: await timeOfPicture(), yardstick: 1000 / 30, unit: 'ms' }),
  },
  {
    name: 'from a key press in the window to its letter in an embedded page',
    limit: 1,
    measure: async () => ({ ours: await timeOfKey(), yardstick: 100, unit: 'ms' }),
  },
  {
    name: 'opening a page in a view, against the same browser by itself',
    limit: 1.5,
    measure: timesOfOpening,
  },
  {
    name: 'ten pages that nobody touches, as a share of a core',
    limit: 1,
    measure: async () => ({ ours: await costOfIdlePages(), yardstick: 0.1, unit: 'cores' }),
  },
] satisfies Benchmark[]
