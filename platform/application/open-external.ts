/*
 * Hands a URL to the system's opener and waits until that exits, or for three seconds at most.
 */
import { spawn } from 'node:child_process'

/** Some systems' helper stays for as long as the browser it has started. */
const STARTED_MS = 3_000

export async function openExternal(
  url: string,
  program = process.platform === 'darwin' ? 'open' : 'xdg-open',
): Promise<void> {
  // Text that is no absolute URL is rejected here, before a process starts.
  const address = new URL(url).href
  await new Promise<void>((resolve, reject) => {
    const child = spawn(program, [address], { stdio: 'ignore', detached: true })
    // Once this has resolved, a later failing exit changes nothing.
    const started = setTimeout(resolve, STARTED_MS)
    child.once('error', (error) => reject(new Error(`${program} could not be run: ${error.message}`)))
    child.once('exit', (code) => {
      clearTimeout(started)
      if (code === 0) resolve()
      else reject(new Error(`${program} found nothing that opens ${address}`))
    })
    child.unref()
  })
}
