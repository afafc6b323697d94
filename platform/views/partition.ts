import { mkdirSync, realpathSync } from 'node:fs'
import { mkdir, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { OpenPage } from '../browser/browser.ts'
import { Destinations } from './destinations.ts'
import { PageBrowser, type PageHolder } from './page-browser.ts'
import { proxyAddress, startProxy } from './proxy.ts'
import type { NetworkPolicy, Partition } from './types.ts'

const ON_DISK = 'persist:'

/** Where the pages of a partition live while there are any. */
interface Room {
  readonly browser: PageBrowser
  /** Of a room in memory. */
  readonly contextId?: string
  close(): Promise<void>
}

export interface PartitionHome {
  readonly folder: string
  /** The browser of all rooms in memory; it ends when the last of them has left. */
  enterShared(): Promise<{ readonly browser: PageBrowser; leave(): Promise<void> }>
}

export class PagePartition implements Partition {
  readonly name: string
  readonly #home: PartitionHome
  readonly #folder: string | undefined
  readonly #destinations = new Destinations()
  readonly #views = new Set<PageHolder>()
  #room: Promise<Room> | undefined
  /** No page opens while the partition is being ended. */
  #ended: Promise<void> = Promise.resolve()

  constructor(name: string, home: PartitionHome) {
    this.name = name
    this.#home = home
    if (!name.startsWith(ON_DISK)) return
    const folder = join(home.folder, folderName(name.slice(ON_DISK.length)))
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    this.#folder = realpathSync(folder)
  }

  isPersistent(): boolean {
    return this.#folder !== undefined
  }

  storagePath(): string | undefined {
    return this.#folder
  }

  setNetworkPolicy(policy: NetworkPolicy): void {
    this.#destinations.policy = policy
  }

  async openPage(view: PageHolder): Promise<OpenPage & { readonly browser: PageBrowser }> {
    this.#views.add(view)
    await this.#ended
    this.#room ??= this.#open()
    const { browser, contextId } = await this.#room
    return { ...(await browser.openPage(view, contextId)), browser }
  }

  async endIfHung(): Promise<void> {
    const room = await this.#room?.catch(() => undefined)
    await room?.browser.endIfHung()
  }

  /** A browser on the disk stays, and with it the logins that last for a session. */
  closed(view: PageHolder): void {
    this.#views.delete(view)
    if (!this.#folder && this.#views.size === 0) void this.flush()
  }

  #open(): Promise<Room> {
    const opening = this.#folder ? this.#openOnDisk(this.#folder) : this.#openInMemory()
    const forget = () => {
      if (this.#room === opening) this.#room = undefined
    }
    opening.then(({ browser }) => void browser.ended.then(forget), forget)
    return opening
  }

  async #openOnDisk(folder: string): Promise<Room> {
    const proxy = await startProxy(this.#destinations)
    try {
      const browser = await PageBrowser.start(folder, proxyAddress(proxy))
      void browser.ended.then(() => proxy.close())
      return { browser, close: () => browser.close() }
    } catch (error) {
      proxy.close()
      throw error
    }
  }

  async #openInMemory(): Promise<Room> {
    const { browser, leave } = await this.#home.enterShared()
    const proxy = await startProxy(this.#destinations)
    const contextId = await browser.openRoom(proxyAddress(proxy))
    const close = async () => {
      await browser.closeRoom(contextId)
      proxy.close()
      await leave()
    }
    return { browser, contextId, close }
  }

  flush(): Promise<void> {
    return this.#end(async () => {})
  }

  clear(): Promise<void> {
    return this.#end(async (folder) => {
      await mkdir(folder, { recursive: true, mode: 0o700 })
      for (const name of await readdir(folder)) {
        await rm(join(folder, name), { recursive: true, force: true, maxRetries: 5 })
      }
    })
  }

  #end(afterwards: (folder: string) => Promise<void>): Promise<void> {
    const room = this.#room
    this.#room = undefined
    const ended = this.#ended.then(async () => {
      const open = await room?.catch(() => undefined)
      await open?.close()
      if (this.#folder) await afterwards(this.#folder)
    })
    // The caller gets the failure; the next page does not.
    this.#ended = ended.catch(() => {})
    return ended
  }
}

/** Any name gives a folder of its own inside the home, never a path. */
const folderName = (name: string) => encodeURIComponent(name).replaceAll('.', '%2E') || '%'
