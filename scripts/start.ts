import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { ensureBrowser } from './browser.ts'
import { buildPage } from './build.ts'
import { NODE_OPTIONS } from './node-options.ts'
import { operatorEnvironment } from './operator-environment.ts'

const args = process.argv.slice(2)
const headless = args.includes('--orlend-headless')
const needsDisplay = process.platform === 'linux' && !headless && process.env.ORLEND_E2E !== '1'

if (needsDisplay && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
  console.error(
    'There is no display to open a window on. Start it in a desktop session, or with --orlend-headless.',
  )
  process.exit(1)
}
if (!headless) ensureBrowser()
await buildPage()

const project = join(import.meta.dirname, '..')
const app = spawn(process.execPath, [...NODE_OPTIONS, join(project, 'main', 'main.ts'), ...args], {
  stdio: 'inherit',
  env: operatorEnvironment(process.env, project),
})
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.on(signal, () => (signal === 'SIGINT' && process.stdin.isTTY ? undefined : app.kill(signal)))
}
app.on('exit', (code) => process.exit(code ?? 1))
