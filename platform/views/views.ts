/*
 * Hands out views and the browsing data behind them, one partition object to a name. Opening a
 * view looks its partition up in a map or creates it there, so views opened under one name share
 * it. Partitions that call `enterShared` live together in one browser, which starts for the first
 * of them and is closed when the last one leaves.
 */
import { mkdirSync, readdirSync, realpathSync } from 'node:fs'
import { join } from 'node:path'
import { findBrowser } from '../browser/find-browser.ts'
import { endHungBrowser } from '../browser/profile.ts'
import { PageBrowser } from './page-browser.ts'
import { HiddenHost } from './hidden-host.ts'
import { PagePartition, type PartitionHome } from './partition.ts'
import type { Partition, Views } from './types.ts'
import { View } from './view.ts'

/** In the user-data directory: a folder for each partition. */
const HOME = 'pages'
/** The browser of the partitions in memory needs a folder as well. No partition's folder begins with a dot. */
const SHARED = '.memory'
const NOWHERE = 'socks5://127.0.0.1:1'

interface Shared {
  readonly browser: Promise<PageBrowser>
  rooms: number
}

export function createViews(userDataPath: string): Views {
  const partitions = new Map<string, PagePartition>()
  let shared: Shared | undefined

  function roots() {
    const sessionDataPath = join(userDataPath, HOME)
    mkdirSync(sessionDataPath, { recursive: true, mode: 0o700 })
    // Both directories must exist before `realpathSync` can resolve them, so the folder is made
    // first; `recursive` lets that succeed when it is already there.
    return { userDataPath: realpathSync(userDataPath), sessionDataPath: realpathSync(sessionDataPath) }
  }

  function startShared(): Shared {
    const browser = PageBrowser.start(join(roots().sessionDataPath, SHARED), NOWHERE)
    const started: Shared = { browser, rooms: 0 }
    // Only the entry that has ended is forgotten. A browser that ends late must not erase a newer
    // one that has taken its place.
    const forget = () => {
      if (shared === started) shared = undefined
    }
    // A failed start is forgotten as well, or every later entry would get the same rejected
    // promise.
    browser.then(({ ended }) => ended.then(forget), forget)
    return started
  }

  const enterShared: PartitionHome['enterShared'] = async () => {
    const entered = (shared ??= startShared())
    // Counted before the browser is awaited, so that nobody who leaves meanwhile closes it: with
    // two rooms the first departure leaves 1 and returns.
    entered.rooms++
    const leave = async () => {
      if (--entered.rooms > 0) return
      // Cleared before the wait for closing. Whoever enters during that wait starts a new browser
      // instead of joining one that is going away.
      if (shared === entered) shared = undefined
      await (await entered.browser).close()
    }
    return { browser: await entered.browser, leave }
  }

  function fromPartition(name: string): PagePartition {
    let partition = partitions.get(name)
    if (!partition) {
      partition = new PagePartition(name, { folder: roots().sessionDataPath, enterShared })
      partitions.set(name, partition)
    }
    return partition
  }

  return {
    open(partition: Partition) {
      if (findBrowser() === undefined)
        throw new Error('No Chromium or Chrome was found; install one of them.')
      return new View(fromPartition(partition.name))
    },
    fromPartition,
    openHiddenHost: () => new HiddenHost(),
    roots,
    endFormer() {
      const { sessionDataPath } = roots()
      for (const name of readdirSync(sessionDataPath)) void endHungBrowser(join(sessionDataPath, name))
    },
    async close() {
      await Promise.all([...partitions.values()].map((partition) => partition.flush()))
    },
  }
}
