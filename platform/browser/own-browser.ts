import { spawn } from 'node:child_process'
import { findBrowser } from './find-browser.ts'

const LINK = /^https?:\/\//
/** A click on the browser's icon opens it. */
const NEW_TAB = 'chrome://newtab/'

/**
 * The system takes any running browser for that of its user, also the one with our windows. What it opens there belongs
 * into his own: the same program, without our profile.
 */
export function openInOwnBrowser(address: string, program = findBrowser()): void {
  const isLink = LINK.test(address)
  if (program === undefined || (!isLink && address !== NEW_TAB)) return
  const own = spawn(program, isLink ? [address] : [], { stdio: 'ignore', detached: true })
  own.once('error', (error) => console.error('[platform] the system’s browser did not start:', error.message))
  own.unref()
}
