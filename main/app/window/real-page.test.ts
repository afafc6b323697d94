/*
 * Drives a real page through the real bridge script, to see which pages can call the main process.
 * The setup builds the bridge into a temporary folder, puts PAGE there as the renderer's
 * index.html and wires the windows to a desktop made for tests. PAGE reports by logging lines that
 * begin with "said ", and listen collects them per window. The tests share the desktop and the
 * readCanvas mock, so the second one clears the mock before it counts calls.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'vite'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { DesktopWindow } from '../../../platform/index.ts'
import { type Desktop, startDesktop } from '../../../platform/testing/desktop.ts'
import { IPC_CHANNELS } from '../../../shared/ipc/channels.ts'
import { trustedRendererIpc } from '../../ipc/trusted-sender.ts'
import { createMainAuthoringGate } from '../../canvas/authoring-gate.ts'
import { createQuitPreparationArbiter } from '../quit/arbiter.ts'
import { createSignalQuitState } from '../quit/signal-state.ts'
import { createCanvasFlushes } from './canvas-flush.ts'
import { makeNodeRefIngress } from './node-refs.ts'
import { createOperatorWindows } from './operator-windows.ts'
import { installTrustedRendererProtocol, registerTrustedRendererScheme } from './page-scheme.ts'
import { resolveTrustedRendererOrigin } from './trusted-origin.ts'

const ROOT = join(import.meta.dirname, '../../..')

/** A page that says what became of one call. */
const PAGE = `<!doctype html><title>page</title><script>
  const say = (text) => console.log('said ' + text)
  if (globalThis.orlend === undefined) say('no bridge')
  else {
    orlend.readCanvas('factory').then((read) => say(read.name), (error) => say(error.message))
    orlend.onNodeRefOpened(async ({ nodeId }) => say('shows ' + nodeId))
    orlend.onCanvasFlushRequested(() => orlend.readCanvas('saved by now'))
    orlend.rendererSurfaceReady()
  }
</script>`

let folder: string
let desktop: Desktop
let windows: ReturnType<typeof createOperatorWindows>
/**
 * Stands in for the lookup of a node: the key is built from the reference itself, so any canvas
 * and node resolve.
 */
const nodeRefs = makeNodeRefIngress(async ({ canvasName, nodeId }) => ({
  key: `orlend://canvas/${canvasName}?node=${nodeId}`,
}))
/**
 * Echoes the name, so a page that says "factory" has had its argument go to the main process and
 * come back.
 */
const readCanvas = vi.fn((_event: unknown, name: unknown) => ({ name }))

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'page-'))
  const renderer = join(folder, 'renderer')
  mkdirSync(renderer)
  writeFileSync(join(renderer, 'index.html'), PAGE)
  // The build writes into the folder that already holds renderer/index.html, so it must leave
  // existing files there alone.
  await build({
    configFile: join(ROOT, 'vite.bridge.config.ts'),
    root: ROOT,
    logLevel: 'error',
    build: { outDir: folder },
  })

  desktop = startDesktop()
  const { platform } = desktop
  registerTrustedRendererScheme(platform.app)
  await platform.app.whenReady()
  await installTrustedRendererProtocol(platform.session.protocol, renderer)
  trustedRendererIpc(platform.channels).handle(IPC_CHANNELS.readCanvas, readCanvas)

  const arbiter = createQuitPreparationArbiter()
  // Resolved as for a packaged build, so exactly one address is trusted and no development server
  // plays a part.
  const origin = resolveTrustedRendererOrigin(true, undefined)
  windows = createOperatorWindows({
    platform: {
      openWindow: (options) => platform.openWindow(options),
      windows: () => [],
      channels: platform.channels,
      app: { isPackaged: true, quit: () => {}, relaunch: () => {} },
    },
    bridgeScript: join(folder, 'bridge.js'),
    origin: () => origin,
    surfaceTimeoutMs: 30_000,
    isolateFocus: true,
    arbiter,
    signalState: createSignalQuitState(),
    teardown: {
      shutdownAdmissionClosed: () => false,
      disposed: () => false,
      exitAfterDetach: async () => {},
    },
    flushes: createCanvasFlushes({
      channels: platform.channels,
      gate: createMainAuthoringGate(),
      onPageQuiesced: arbiter.observeRendererGateQuiesced,
    }),
    nodeRefs,
    productStarted: () => true,
    programsRun: () => false,
    exitWithReason: async () => {},
    browserHost: { bindVisibleWindow: async () => {}, releaseVisibleWindow: async () => {} },
    openLink: async () => {},
  })
  windows.admit()
})

afterAll(async () => {
  await desktop.end()
  rmSync(folder, { recursive: true })
})

function listen(window: DesktopWindow): string[] {
  const said: string[] = []
  window.contents.on('console-message', ({ message }) => {
    // Other console output of the page is skipped. The prefix has five characters, so "said
    // factory" is kept as "factory".
    if (message.startsWith('said ')) said.push(message.slice(5))
  })
  return said
}

test('the trusted page reaches the main process, also after its process was killed', async () => {
  const window = windows.createWindow()!
  const said = listen(window)
  await expect.poll(() => said).toEqual(['factory'])

  // Keeps whatever is logged about the killed page out of the test output.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // The listener stays on the same window, so a second "factory" means that the page was loaded
  // again there and that its call was answered again.
  for (const pid of ownPageProcesses()) process.kill(pid, 'SIGKILL')
  await expect.poll(() => said).toEqual(['factory', 'factory'])

  nodeRefs.open()
  nodeRefs.queueNodeRefUri('orlend://canvas/factory?node=a')
  await expect.poll(() => said.at(-1)).toBe('shows a')

  // The window must outlive the call to close, because the page still has to save. Its flush
  // listener reads "saved by now", and finding that name in the last call proves that the page was
  // asked before the window went.
  window.close()
  expect(window.isDestroyed()).toBe(false)
  await expect.poll(() => window.isDestroyed()).toBe(true)
  expect(readCanvas.mock.lastCall?.[1]).toBe('saved by now')
})

test('a page from elsewhere reaches nothing', async () => {
  const server = createServer((_request, response) => {
    // Every request gets the very same page, so only the address it comes from differs from the
    // trusted one.
    response.setHeader('Content-Type', 'text/html').end(PAGE)
  }).listen(0, '127.0.0.1')
  // With port 0 the system picks a free port, which is known only once the server listens.
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  readCanvas.mockClear()
  try {
    // The page from the server does have the bridge, but its call is refused. The data page finds
    // no bridge at all.
    for (const [url, answer] of [
      [`http://127.0.0.1:${port}/`, 'renderer IPC refused'],
      [`data:text/html,${encodeURIComponent(PAGE)}`, 'no bridge'],
    ] as const) {
      // Opened directly on the desktop and not through windows, yet with the same bridge script.
      const window = desktop.open({ bridgeScript: join(folder, 'bridge.js') })
      const said = listen(window)
      await window.loadUrl(url)
      await expect.poll(() => said[0]).toContain(answer)
    }
    expect(readCanvas).not.toHaveBeenCalled()
  } finally {
    server.close()
  }
})

/** The processes behind the pages of this test's own browser. */
function ownPageProcesses(): number[] {
  // The "ww" keeps ps from cutting long command lines, which would lose the user data path that
  // tells this browser from others on the machine. The empty column titles drop the header. A row
  // such as " 4242 /path --type=renderer" parses to 4242, as parsing stops at the first character
  // that is no digit.
  const rows = execFileSync('ps', ['-axwwo', 'pid=,command='], { encoding: 'utf8' }).split('\n')
  return rows
    .filter((row) => row.includes('--type=renderer') && row.includes(desktop.platform.app.userDataPath))
    .map((row) => Number.parseInt(row, 10))
}
