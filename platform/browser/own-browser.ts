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
  const args = isLink ? [address] : []
  // As our child it would ask for the operator's camera in our name.
  const application = /^.+?\.app(?=\/)/.exec(program)?.[0]
  const command = application ? ['open', '-n', '-a', application, '--args', ...args] : [program, ...args]
  const own = spawn(command[0]!, command.slice(1), { stdio: 'ignore', detached: true })
  own.once('error', (error) => console.error('[platform] the system’s browser did not start:', error.message))
  own.unref()
}
