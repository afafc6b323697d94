/*
 * Turns opening at login on and off by writing or removing one property list among the user's
 * launch agents. That file is the only state: reading looks for it anew, so one deleted by hand
 * counts as off. Reading and setting both throw on systems other than macOS.
 */
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { LoginItems } from '../types.ts'
import { launchAgent } from './launch-agent.ts'
import { ownCommand } from './own-command.ts'

interface Options {
  readonly name: string
  /** What the system knows the installed application by. */
  readonly label?: string
  readonly os?: string
  readonly library?: string
}

/** macOS starts what stands in the user's launch agents; no permission is asked for a file there. */
export function createLoginItems({
  name,
  label = name.toLowerCase().replace(/[^a-z0-9]+/g, '-'),
  os = process.platform,
  library = join(homedir(), 'Library'),
}: Options): LoginItems {
  const agents = join(library, 'LaunchAgents')
  // With no label given, the name My App 2 leads to my-app-2.plist.
  const file = join(agents, `${label}.plist`)
  const logs = join(library, 'Logs', name)
  const onlyMac = () => {
    if (os !== 'darwin') throw new Error('Only macOS starts applications at login by itself.')
  }
  return {
    get() {
      onlyMac()
      // launchd gives a job its label in XPC_SERVICE_NAME.
      return {
        openAtLogin: existsSync(file),
        openAsHidden: false,
        wasOpenedAtLogin: process.env.XPC_SERVICE_NAME === label,
        wasOpenedAsHidden: false,
      }
    },
    set({ openAtLogin }) {
      onlyMac()
      if (!openAtLogin) return rmSync(file, { force: true })
      for (const folder of [agents, logs]) mkdirSync(folder, { recursive: true })
      // The empty list keeps arguments of the present run, such as a link, from being repeated at
      // each login.
      writeFileSync(file, launchAgent({ label, command: ownCommand([]), logs }))
    },
  }
}
