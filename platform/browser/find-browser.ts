import { accessSync, closeSync, constants, openSync, readSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'

const PLACE_OF_SNAPS = /\/snap\/bin\/([\w-]+)/
const LONGEST_SCRIPT = 4096
const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']
/** While one has our window open, a click on its icon shows that. Most operators use Chrome themselves. */
const MAC_APPLICATIONS = ['Chromium', 'Google Chrome']

/** The program named in ORLEND_CHROMIUM, or else this machine's first Chromium or Chrome; one from a snap comes last. */
export function findBrowser(env = process.env, os = process.platform): string | undefined {
  if (env.ORLEND_CHROMIUM) return isProgram(env.ORLEND_CHROMIUM) ? env.ORLEND_CHROMIUM : undefined
  const folders = (env.PATH ?? '').split(delimiter).filter((folder) => folder !== '')
  const inPath = NAMES.flatMap((name) => folders.map((folder) => join(folder, name)))
  const roots = os === 'darwin' ? ['/Applications', join(homedir(), 'Applications')] : []
  const applications = MAC_APPLICATIONS.flatMap((name) =>
    roots.map((root) => join(root, `${name}.app/Contents/MacOS/${name}`)),
  )
  const found = [...applications, ...inPath].filter(isProgram)
  return found.find((program) => snapOf(program) === undefined) ?? found[0]
}

/** The name of the snap that a program comes from. Ubuntu has a script that starts it where others have the program. */
function snapOf(program: string): string | undefined {
  const [, name] = PLACE_OF_SNAPS.exec(program) ?? PLACE_OF_SNAPS.exec(scriptOf(program)) ?? []
  return name
}

function scriptOf(program: string): string {
  const start = Buffer.alloc(LONGEST_SCRIPT)
  try {
    const file = openSync(program, 'r')
    readSync(file, start)
    closeSync(file)
  } catch {
    // Whoever may run a program need not be able to read it.
  }
  return start.toString('latin1', 0, 2) === '#!' ? start.toString('latin1') : ''
}

/**
 * Where browsers keep their profiles. One from a snap may use no folder of its user's whose name begins with a dot, nor
 * the system's for temporary files, but one of its own.
 */
export function browserFolder(userDataPath: string, program = findBrowser()): string {
  const snap = program && snapOf(program)
  if (!snap) return userDataPath
  const home = homedir()
  const place = userDataPath.startsWith(`${home}/`) ? userDataPath.slice(home.length) : userDataPath
  return join(home, 'snap', snap, 'common', place.replaceAll('/.', '/'))
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}
