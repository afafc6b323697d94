import { setImmediate } from 'node:timers/promises'
import { tellFailedStart } from './app/start/failed-start.ts'
import { findPackagedSandboxDisablingSwitch } from './app/start/sandbox-policy.ts'
import { headless, installation, platform } from './desktop.ts'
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
  // The browser takes longest to start. All the rest is read and started meanwhile.
  if (!headless) platform.warmUp()
  // Its process begins within this turn, and reading takes the whole thread.
  await setImmediate()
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

async function isOnlyInstance(): Promise<boolean> {
  try {
    return app.requestSingleInstanceLock()
  } catch (error) {
    console.error('[startup]', (error as Error).message)
    const status = await tellFailedStart({ dialogs: platform.dialogs, headless, error })
    process.exit(status)
  }
}
