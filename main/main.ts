import { enableCompileCache } from 'node:module'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { tellFailedStart } from './app/start/failed-start.ts'
import { findPackagedSandboxDisablingSwitch } from './app/start/sandbox-policy.ts'
import { openBlankWindow } from './app/window/blank-window.ts'
import { headless, installation, isolateFocus, platform } from './desktop.ts'
import { STATE_UPDATE_PREFLIGHT_SWITCH } from './update/receipt.ts'

const { app } = platform
const { isPackaged } = installation

// This check takes neither the lock nor the sockets nor the state of the running version.
if (process.argv.includes(STATE_UPDATE_PREFLIGHT_SWITCH)) {
  await (await import('./update/index.ts')).provePreflight(isPackaged)
}

const disabled = findPackagedSandboxDisablingSwitch({
  packaged: isPackaged,
  hasSwitch: (name) => app.hasSwitch(name),
})
if (disabled !== undefined) {
  console.error(`[sandbox] packaged startup rejected --${disabled}`)
  app.exit(1)
} else if (await isOnlyInstance()) {
  // The browser takes longest to start, and our window opens with it. All the rest is read and started meanwhile.
  if (!headless) openAhead()
  // Its process begins within this turn, and reading takes the whole thread.
  await setImmediate()
  // Node.js compiles it at the first start only. Programs that we start do not inherit this.
  enableCompileCache(join(app.userDataPath, 'node-code-cache'))
  await import('./application.ts')
} else {
  const failure = await app.failedHandOver()
  if (process.env.INVOCATION_ID !== undefined) {
    console.error('As a service it does so by itself.')
    // Its manager would try again every other second. This process does not go on: its version may be an old one then.
    await app.instanceEnded()
  }
  const { dialogs } = platform
  app.exit(failure ? await tellFailedStart({ dialogs, headless, error: new Error(failure) }) : 0)
}

/** On a Mac the service manager may take the run over, and the window would come and go. */
function openAhead(): void {
  if (process.platform === 'darwin') platform.warmUp()
  else openBlankWindow(platform, installation.bridgeScript, !isolateFocus)
}

async function isOnlyInstance(): Promise<boolean> {
  try {
    return app.requestSingleInstanceLock()
  } catch (error) {
    console.error('[startup]', (error as Error).message)
    const status = await tellFailedStart({ dialogs: platform.dialogs, headless, error })
    process.exit(status)
  }
}
