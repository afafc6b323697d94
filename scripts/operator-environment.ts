import { delimiter, dirname, join } from 'node:path'

/** Beside all that begins with "npm_". */
const ADDED_BY_NPM = ['INIT_CWD', 'NODE', 'COLOR']

type Environment = { readonly [name: string]: string | undefined }

/** What npm was started with: agents and terminals in the application are the operator's, not a script's. */
export function operatorEnvironment(env: Environment, project: string): Environment {
  const kept = Object.entries(env).filter(
    ([name, value]) =>
      !name.startsWith('npm_') &&
      !ADDED_BY_NPM.includes(name) &&
      // The editor that npm names for those who have none.
      !(name === 'EDITOR' && value === 'vi'),
  )
  const own = binFolders(project)
  const path = (env.PATH ?? '')
    .split(delimiter)
    .filter((folder) => !own.includes(folder) && !folder.endsWith('/node-gyp-bin'))
  return { ...Object.fromEntries(kept), PATH: path.join(delimiter) }
}

/** npm puts those of all folders above the project on the PATH as well. */
function binFolders(folder: string): string[] {
  const own = join(folder, 'node_modules', '.bin')
  const parent = dirname(folder)
  return parent === folder ? [own] : [own, ...binFolders(parent)]
}
