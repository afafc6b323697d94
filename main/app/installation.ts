/*
 * Derives from the path of the main script where the application's files lie and which version
 * runs, reading the disk synchronously and failing when package.json is missing.
 */
import { existsSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { Installation } from '../base/subsystem.ts'

export function locateInstallation(mainScript: string): Installation {
  const isPackaged = mainScript.endsWith('.js')
  // The first '..' drops the script's own name, the second its folder: /x/dist/main.js gives /x.
  const appPath = join(mainScript, '..', '..')
  const built = isPackaged ? appPath : join(appPath, 'dist')
  const resourcesPath = isPackaged ? resourcesBeside(appPath) : undefined
  const manifest = JSON.parse(readFileSync(join(appPath, 'package.json'), 'utf8')) as { version: string }
  const ofSources = join(built, 'version')
  // Only a run from sources looks at dist/version, which wins over the manifest and is taken
  // whole, untrimmed.
  const version = !isPackaged && existsSync(ofSources) ? readFileSync(ofSources, 'utf8') : manifest.version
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

/** A Mac has all of an application in its resources; elsewhere they stand beside it. */
function resourcesBeside(appPath: string): string {
  const around = join(appPath, '..')
  return basename(around) === 'Resources' ? around : join(around, 'resources')
}
