import { EventEmitter } from 'node:events'
import { beforeEach, expect, test } from 'vitest'
import type { EmbeddedView, ViewHost, Views } from '../../../platform/index.ts'
import type { BrowserViewEvents } from '../types.ts'
import { makeShellBrowserViewAttachmentTarget } from '../view/attachment-target.ts'
import { type BrowserCompositionHost, makeBrowserCompositionHost } from './composition-host.ts'

class Host implements ViewHost {
  readonly held = new Set<unknown>()
  readonly contentView = {
    add: (view: unknown) => void this.held.add(view),
    remove: (view: unknown) => void this.held.delete(view),
  }
  #isDestroyed = false
  isDestroyed = () => this.#isDestroyed
  destroy = () => void (this.#isDestroyed = true)
}

const place = { x: 0, y: 0, width: 100, height: 100 }
const events: BrowserViewEvents = {
  onNavigationStart: () => undefined,
  onNavigationUrl() {},
  onLoadOk() {},
  onLoadFail() {},
  onUnexpectedTermination() {},
}

let hidden: Host[]
let host: BrowserCompositionHost
let openPage: () => ReturnType<ReturnType<typeof makeShellBrowserViewAttachmentTarget>['adapter']>

beforeEach(() => {
  hidden = []
  const views = makeShellBrowserViewAttachmentTarget({
    fromPartition: () => ({ setNetworkPolicy() {} }),
    open: () =>
      Object.assign(new EventEmitter(), {
        setBounds() {},
        close() {},
        isDestroyed: () => false,
      }) as unknown as EmbeddedView,
  } as unknown as Views)
  openPage = () => views.adapter('any', events)
  host = makeBrowserCompositionHost({
    views,
    createHiddenWindow() {
      hidden.push(new Host())
      return hidden.at(-1)!
    },
  })
})

test('the pages that are shown go with the main window and live on without it', () => {
  const shown = openPage()
  shown.attach(place)
  const parked = openPage()
  parked.attach(place)
  parked.detach()
  parked.setBounds(place)
  openPage().setBounds(place)

  expect(host.ensureHeadlessHost()).toBe(host.ensureHeadlessHost())
  expect(hidden.map(({ held }) => held.size)).toEqual([1])

  const main = new Host()
  host.bindVisibleWindow(main)
  host.bindVisibleWindow(main)
  expect([main.held.size, hidden[0]!.held.size, hidden[0]!.isDestroyed()]).toEqual([1, 0, true])
  expect(() => host.ensureHeadlessHost()).toThrow('while a visible host is bound')

  host.releaseVisibleWindow(new Host())
  expect(host.current()).toBe(main)
  main.destroy()
  expect(host.current()).toBeUndefined()
  host.releaseVisibleWindow(main)
  expect(host.current()).toBe(hidden[1])
  expect(hidden[1]!.held.size).toBe(1)

  shown.destroy()
  expect(hidden[1]!.held.size).toBe(0)
})

test('its end leaves the main window alone, but no hidden one', () => {
  host.ensureHeadlessHost()
  host.shutdown()
  expect([host.current(), hidden[0]!.isDestroyed()]).toEqual([undefined, true])
  const main = new Host()
  host.bindVisibleWindow(main)
  host.shutdown()
  expect(main.isDestroyed()).toBe(false)
  main.destroy()
  expect(() => host.bindVisibleWindow(main)).toThrow('cannot bind a destroyed visible composition host')
})
