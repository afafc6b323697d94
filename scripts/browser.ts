import { findBrowser } from '../platform/index.ts'
import { installDebianPackage } from './debian-package.ts'

/** The machine's Chromium; installed from Debian's packages where this process may do that. */
export function ensureBrowser(): void {
  if (findBrowser() !== undefined) return
  if (installDebianPackage('chromium') && findBrowser() !== undefined) return
  console.error(
    'No Chromium or Chrome was found. Install one of them, or name its program in ORLEND_CHROMIUM.',
  )
  process.exit(1)
}
