import { readFileSync } from 'node:fs'
import { join } from 'node:path'

/** Where this application's own files are. An installed one runs its built script, a working copy its sources. */
export interface Installation {
  readonly isPackaged: boolean
  readonly version: string
  readonly appPath: string
  readonly resourcesPath: string | undefined
  /** The built page. */
  readonly rendererRoot: string
  readonly bridgeScript: string
  /** Folders that may hold the helper which names the process behind a socket. */
  readonly peerHelperRoots: readonly string[]
}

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
