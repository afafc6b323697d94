import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, readlinkSync, rmSync, statfsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { noRoom, notWritable } from '../application/folders.ts'

/** The browser writes its debugging port there. */
export const PORT_FILE = 'DevToolsActivePort'
const ROOM_NEEDED = 32 * 2 ** 20
const FORMER_BROWSER_MS = 10_000
/** A browser that ends in good order is gone long before. */
const HUNG_MS = 5_000

/** What a browser for one application has no use for, and would otherwise ask its user about. */
const PREFERENCES = {
  browser: { custom_chrome_frame: false, has_seen_welcome_page: true },
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  // A file that is saved without a word shows as an empty box at the window's edge, and nobody knows where it went.
  download: { prompt_for_download: true },
  download_bubble: { partial_view_enabled: false },
}

/** Makes the folder ready for a browser to start in. The caller is the only one who starts browsers there. */
export async function prepareProfile(folder: string, more: object = {}): Promise<void> {
  const profile = join(folder, 'Default')
  try {
    mkdirSync(profile, { recursive: true, mode: 0o700 })
  } catch (error) {
    throw notWritable(folder, error)
  }
  const { bavail, bsize } = statfsSync(folder)
  if (bavail * bsize < ROOM_NEEDED) throw noRoom(folder)
  await formerBrowserGone(folder)
  try {
    setPreferences(join(profile, 'Preferences'), { ...PREFERENCES, ...more })
  } catch (error) {
    throw notWritable(folder, error)
  }
}

/** The browser keeps its own in the same file. */
function setPreferences(file: string, wanted: object): void {
  const before = existsSync(file) ? readFileSync(file, 'utf8') : ''
  const after = JSON.stringify(merged(parsed(before), wanted))
  if (after !== before) writeFileSync(file, after)
}

function merged(present: unknown, wanted: unknown): unknown {
  if (!isRecord(wanted)) return wanted
  const all = isRecord(present) ? { ...present } : {}
  for (const [name, value] of Object.entries(wanted)) all[name] = merged(all[name], value)
  return all
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null

/** The browser, too, begins anew where the file is damaged. */
function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/**
 * A browser outlives a killed main process by a moment; one that hangs would do so for ever, and is ended. A killed
 * browser leaves its lock behind: under a new host name the next one would take that for another machine's.
 */
async function formerBrowserGone(folder: string): Promise<void> {
  const began = Date.now()
  for (
    let owner = lockOwner(folder);
    owner !== undefined && runsIn(folder, owner);
    owner = lockOwner(folder)
  ) {
    const waited = Date.now() - began
    if (waited > FORMER_BROWSER_MS) {
      throw new Error(
        `Another browser (process ${owner}) still uses ${folder}; end that process and start again.`,
      )
    }
    if (waited > HUNG_MS) killWithHelpers(owner)
    await sleep(50)
  }
  for (const name of ['SingletonLock', 'SingletonSocket', 'SingletonCookie', PORT_FILE]) {
    rmSync(join(folder, name), { force: true })
  }
}

/**
 * Ends what a killed application has left in a folder of its own. It may still write its files for a moment; whoever
 * starts a browser there meanwhile waits for the same end.
 */
export async function endHungBrowser(folder: string): Promise<void> {
  const owner = lockOwner(folder)
  if (owner === undefined || !runsIn(folder, owner)) return
  await sleep(HUNG_MS, undefined, { ref: false })
  if (runsIn(folder, owner)) killWithHelpers(owner)
}

/** A browser leads a process group of its own. */
export function killWithHelpers(browser: number): void {
  try {
    process.kill(-browser, 'SIGKILL')
  } catch {
    // It has ended by itself, or is another user's.
  }
}

function lockOwner(folder: string): number | undefined {
  try {
    return Number(/-(\d+)$/.exec(readlinkSync(join(folder, 'SingletonLock')))?.[1])
  } catch {
    return undefined
  }
}

function runsIn(folder: string, pid: number): boolean {
  try {
    const args = execFileSync('ps', ['-ww', '-o', 'args=', '-p', String(pid)], { encoding: 'utf8' })
    // The name of another folder may begin with the name of this one.
    return `${args.trim()} `.includes(`--user-data-dir=${folder} `)
  } catch {
    return false
  }
}
