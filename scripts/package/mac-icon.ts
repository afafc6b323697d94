import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { findBrowser } from '../../platform/index.ts'

/** What macOS calls the picture of each width. */
const PICTURES = { 32: 'ic11', 64: 'ic12', 128: 'ic07', 256: 'ic08', 512: 'ic09', 1024: 'ic10' }

/** Our icon in the form that macOS shows. The machine's Chromium draws it. */
export async function macIcon(): Promise<Buffer> {
  const svg = readFileSync(join(import.meta.dirname, 'icon.svg'))
  const browser = await chromium.launch({ executablePath: findBrowser()!, args: ['--no-sandbox'] })
  try {
    const page = await browser.newPage()
    const parts: Buffer[] = []
    for (const [width, name] of Object.entries(PICTURES)) {
      await page.setViewportSize({ width: Number(width), height: Number(width) })
      const source = `data:image/svg+xml;base64,${svg.toString('base64')}`
      await page.setContent(
        `<body style="margin: 0"><img src="${source}" style="display: block; width: 100%">`,
      )
      parts.push(part(name, await page.screenshot({ omitBackground: true })))
    }
    return part('icns', Buffer.concat(parts))
  } finally {
    await browser.close()
  }
}

function part(name: string, content: Buffer): Buffer {
  const head = Buffer.alloc(8)
  head.write(name, 'latin1')
  head.writeUInt32BE(head.length + content.length, 4)
  return Buffer.concat([head, content])
}
