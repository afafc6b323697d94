import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { createPlatform } from '../platform/index.ts'
import { writtenOut } from '../shared/written-out.ts'
import { locateInstallation } from './app/installation.ts'
import { registerTrustedRendererScheme } from './app/window/page-scheme.ts'
import { isDemoMode } from './base/demo-mode.ts'
import { BUNDLE_LABEL, PRODUCT_NAME } from './base/product.ts'

// The browser's start waits until all that is imported here has been read.

export const installation = locateInstallation(import.meta.filename)

export const headless = process.argv.includes('--orlend-headless')

export const e2e = process.env.ORLEND_E2E === '1'
/** In automated runs windows stay out of sight and take no focus. */
export const isolateFocus = e2e && process.env.ORLEND_E2E_SHOW !== '1'

if (isDemoMode()) (await import('./demo/index.ts')).isolateDemo()
export const platform = createPlatform({
  name: PRODUCT_NAME,
  ...installation,
  headless,
  writtenOut,
  ...(installation.isPackaged && { label: BUNDLE_LABEL }),
})
platform.app.appendSwitch('no-proxy-server')
registerTrustedRendererScheme(platform.app)

// A desktop session that systemd runs hands on its own id, also to its terminals. Only a Remote's service has this folder.
const runtimeFolder = join('/', process.env.XDG_RUNTIME_DIR ?? '', 'orlend-remote')
if (!headless || !existsSync(runtimeFolder)) delete process.env.INVOCATION_ID
// The Finder starts applications without a language, and umlauts would break in shells and agents' tools. They hand it on
// to Linux machines, which do not know a plain "UTF-8".
const { LC_ALL, LC_CTYPE, LANG } = process.env
if (process.platform === 'darwin' && !(LC_ALL || LC_CTYPE || LANG)) process.env.LC_CTYPE = 'en_US.UTF-8'
// Whoever read our output may be gone long before we are, and the disk that it goes to may be full.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
