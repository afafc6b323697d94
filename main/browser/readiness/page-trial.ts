/*
 * Opens a real page in a tiny view, served from a local server, to learn whether pages load, run
 * scripts and can be captured. A trial is used once, in a fixed order: open, then works if open
 * said true, and end in every case, even after a failure. Each stage runs through one helper that
 * turns errors, time-outs and an abort into undefined, so the callers test results and catch
 * nothing.
 */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { createServer } from '../../base/http.ts'
import type { BrowserViewAdapter, BrowserViewEvents, BrowserViewHandle } from '../types.ts'
import { makeBrowserExactOriginGrant } from '../view/origins.ts'

const TITLE = 'Orlend readiness'
const PAGE = `<!doctype html><title>${TITLE}</title><main>ready</main>`
const PNG_SIGNATURE = Buffer.of(137, 80, 78, 71, 13, 10, 26, 10)

const EVENTS: BrowserViewEvents = {
  onNavigationStart: ({ expectedSessionId }) => expectedSessionId ?? 'readiness',
  onNavigationUrl: () => {},
  onLoadOk: () => {},
  onLoadFail: () => {},
  onUnexpectedTermination: () => {},
}

/** One page from a server of our own, which only this page can reach. Both are gone afterwards. */
export class PageTrial {
  readonly #adapter: BrowserViewAdapter
  readonly #timeoutMs: number
  readonly #signal: AbortSignal | undefined
  readonly #server = createServer((_request, response) =>
    response
      .writeHead(200, {
        'content-type': 'text/html; charset=utf-8',
        'cache-control': 'no-store',
        'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'",
      })
      .end(PAGE),
  )
  #view: BrowserViewHandle | undefined
  #url = ''

  constructor(adapter: BrowserViewAdapter, timeoutMs: number, signal?: AbortSignal) {
    this.#adapter = adapter
    this.#timeoutMs = timeoutMs
    this.#signal = signal
  }

  /** False when there is no place for a page. */
  async open(): Promise<boolean> {
    const isOpen = await this.#step(async () => {
      // Port 0 lets the system choose a free port, which is why the origin can be built only after
      // the server listens.
      this.#server.listen({ host: '127.0.0.1', port: 0, exclusive: true })
      await once(this.#server, 'listening')
      const origin = `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`
      this.#url = `${origin}/orlend-readiness?nonce=${randomUUID()}`
      this.#view = this.#adapter(`orlend-readiness-${randomUUID()}`, EVENTS, {
        exactTopLevelOrigin: origin,
        exactOriginGrant: makeBrowserExactOriginGrant(origin),
      })
      this.#view.attach({ x: 0, y: 0, width: 1, height: 1 })
      return true
    })
    return isOpen === true
  }

  async works(): Promise<boolean> {
    const view = this.#view!
    // The result is not looked at: a page that failed to load does not have the expected title,
    // and the script below shows that.
    await this.#step(() => view.loadUrl(this.#url, 'readiness'))
    const script = `document.title === ${JSON.stringify(TITLE)}`
    const envelope = await this.#step(() => view.executeScript(script))
    // The script's value arrives as JSON text, hence the comparison with the string 'true'.
    if (envelope?.status !== 'ok' || envelope.json !== 'true') return false
    const png = await this.#step(() => view.capturePagePng())
    return png !== undefined && PNG_SIGNATURE.equals(png.subarray(0, PNG_SIGNATURE.length))
  }

  async end(): Promise<void> {
    const view = this.#view
    view?.destroy()
    // A browser that hangs never says so.
    await this.#step(async () => view?.whenDestroyed())
    if (!this.#server.listening) return
    // Open keep-alive connections would otherwise hold back the close event awaited below.
    this.#server.close().closeAllConnections()
    await once(this.#server, 'close')
  }

  /** Nothing when the step fails or takes too long. */
  async #step<Value>(run: () => Promise<Value>): Promise<Value | undefined> {
    const late = AbortSignal.any([
      AbortSignal.timeout(this.#timeoutMs),
      ...(this.#signal ? [this.#signal] : []),
    ])
    // A signal that has already aborted fires no further event, so the listener below would never
    // be called.
    if (late.aborted) return undefined
    const isLate = new Promise<undefined>((resolve) =>
      late.addEventListener('abort', () => resolve(undefined), { once: true }),
    )
    // The loser of the race is not cancelled. Its catch stays attached, so a failure after the
    // deadline does not become an unhandled rejection.
    return Promise.race([run().catch(() => undefined), isLate])
  }
}
