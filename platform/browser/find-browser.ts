import { accessSync, constants, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']
const MAC_APPLICATIONS = ['Google Chrome', 'Chromium']

/** The program named in ORLEND_CHROMIUM, or else the first Chromium or Chrome of this machine. */
export function findBrowser(env = process.env, os = process.platform): string | undefined {
  if (env.ORLEND_CHROMIUM) return isProgram(env.ORLEND_CHROMIUM) ? env.ORLEND_CHROMIUM : undefined
  const folders = (env.PATH ?? '').split(delimiter).filter((folder) => folder !== '')
  const places = NAMES.flatMap((name) => folders.map((folder) => join(folder, name)))
  if (os === 'darwin') {
    for (const root of ['/Applications', join(homedir(), 'Applications')]) {
      places.push(...MAC_APPLICATIONS.map((name) => join(root, `${name}.app/Contents/MacOS/${name}`)))
    }
  }
  return places.find(isProgram)
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}
