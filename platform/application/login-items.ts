import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { LoginItems } from '../types.ts'

const OPENED_AT_LOGIN = '--opened-at-login'

/** macOS starts what stands in the user's launch agents; no permission is asked for a file there. */
export function createLoginItems(
  name: string,
  os = process.platform,
  folder = join(homedir(), 'Library', 'LaunchAgents'),
): LoginItems {
  const label = name.toLowerCase().replace(/[^a-z0-9]+/g, '-')
  const file = join(folder, `${label}.plist`)
  const onlyMac = () => {
    if (os !== 'darwin') throw new Error('Only macOS starts applications at login by itself.')
  }
  return {
    get() {
      onlyMac()
      return {
        openAtLogin: existsSync(file),
        openAsHidden: false,
        wasOpenedAtLogin: process.argv.includes(OPENED_AT_LOGIN),
        wasOpenedAsHidden: false,
      }
    },
    set({ openAtLogin }) {
      onlyMac()
      if (!openAtLogin) return rmSync(file, { force: true })
      mkdirSync(folder, { recursive: true })
      const args = process.argv.slice(1).filter((arg) => arg !== OPENED_AT_LOGIN)
      writeFileSync(
        file,
        launchAgent(label, [process.execPath, ...process.execArgv, ...args, OPENED_AT_LOGIN]),
      )
    },
  }
}

function launchAgent(label: string, command: readonly string[]): string {
  const text = (value: string) =>
    `<string>${value.replace(/[&<>]/g, (sign) => `&#${sign.charCodeAt(0)};`)}</string>`
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
  <key>Label</key>${text(label)}
  <key>ProgramArguments</key><array>${command.map(text).join('')}</array>
  <key>RunAtLoad</key><true/>
  <key>ProcessType</key><string>Interactive</string>
</dict>
</plist>
`
}
