import { open, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

const EVERY_MS = 1000

/**
 * The browser only hands to the system what its pages keep, and that may hold it in memory for minutes: a power failure
 * would take all of it. This brings it to the disk as long as the browser runs.
 */
export async function bringStorageToDisk(profile: string, ended: Promise<void>): Promise<void> {
  const folder = join(profile, 'Default', 'Local Storage', 'leveldb')
  const synced = new Map<string, number>()
  let runs = true
  void ended.then(() => (runs = false))
  while (runs) {
    await sleep(EVERY_MS, undefined, { ref: false })
    // It is made for the first page that keeps anything.
    const names = await readdir(folder).catch(() => [])
    for (const name of names.filter((one) => one.endsWith('.log'))) {
      try {
        await using log = await open(join(folder, name))
        const { mtimeMs } = await log.stat()
        if (synced.get(name) === mtimeMs) continue
        await log.datasync()
        synced.set(name, mtimeMs)
      } catch {
        // The browser has begun another one, or the disk fails, which others tell.
      }
    }
  }
}
