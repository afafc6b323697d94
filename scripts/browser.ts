import { spawnSync } from 'node:child_process'
import { findBrowser } from '../platform/index.ts'

/** The machine's Chromium; installed from Debian's packages where this process may do that. */
export function ensureBrowser(): void {
  if (findBrowser() !== undefined) return
  if (process.getuid?.() === 0 && spawnSync('apt-get', ['--version']).status === 0) {
    console.log('Installing Chromium ...')
    spawnSync('apt-get', ['update'], { stdio: 'ignore' })
    const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' }
    const installed = spawnSync('apt-get', ['install', '-y', 'chromium'], { stdio: 'ignore', env })
    if (installed.status === 0 && findBrowser() !== undefined) return
  }
  console.error(
    'No Chromium or Chrome was found. Install one of them, or name its program in ORLEND_CHROMIUM.',
  )
  process.exit(1)
}
