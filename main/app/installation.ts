import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Installation } from '../base/subsystem.ts'

export function locateInstallation(mainScript: string): Installation {
  const isPackaged = mainScript.endsWith('.js')
  const appPath = join(mainScript, '..', '..')
  const built = isPackaged ? appPath : join(appPath, 'dist')
  const resourcesPath = isPackaged ? join(appPath, '..', 'resources') : undefined
  const { version } = JSON.parse(readFileSync(join(appPath, 'package.json'), 'utf8')) as { version: string }
  return {
    isPackaged,
    version,
    appPath,
    resourcesPath,
    rendererRoot: join(built, 'renderer'),
    bridgeScript: join(built, 'bridge.js'),
    peerHelperRoots: [resourcesPath === undefined ? join(appPath, 'scripts') : join(resourcesPath, 'bin')],
  }
}
