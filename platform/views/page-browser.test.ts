/*
 * Measures the processor time that the browser's main process spends while one page logs a huge
 * text, and expects it to stay under three seconds.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { PageBrowser } from './page-browser.ts'

test('what a page writes to its console holds up no other page', { timeout: 120_000 }, async () => {
  const folder = mkdtempSync(join(tmpdir(), 'pages-'))
  const browser = await PageBrowser.start(folder, 'socks5://127.0.0.1:9')
  onTestFinished(async () => {
    await browser.close()
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
  })
  const { session } = await browser.openPage({ allows: () => true, crashed() {}, gone() {} })
  /** Seconds of the one process that all pages need. */
  const used = async () => {
    const { processInfo } = await browser.session.send('SystemInfo.getProcessInfo')
    return processInfo.find(({ type }) => type === 'browser')!.cpuTime
  }
  const before = await used()
  // 50 million characters, which take two bytes each in UTF-8: about 100 MB in one message.
  await session.send('Runtime.evaluate', { expression: 'console.log("é".repeat(5e7))' })
  // cpuTime adds up from the start of the process, so only the difference counts.
  expect((await used()) - before).toBeLessThan(3)
})
