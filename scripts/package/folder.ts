import { cpSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { NODE_OPTIONS } from '../node-options.ts'
import { buildApplication, PROGRAM } from './application.ts'

const root = join(import.meta.dirname, '..', '..')

/** Starts the program from wherever its folder is, also through a link. Each program that it asks delays the start. */
const LAUNCHER = `#!/bin/sh
case $0 in
  /*) self=$0 ;;
  *) self=$PWD/$0 ;;
esac
while [ -L "$self" ]; do
  link=$(readlink "$self")
  case $link in
    /*) self=$link ;;
    *) self=\${self%/*}/$link ;;
  esac
done
folder=\${self%/*}
exec "$folder/node" ${NODE_OPTIONS.join(' ')} "$folder/app/main/main.js" "$@"
`

/** Makes one folder that runs by itself on this kind of machine: no sources, no npm. Answers its launcher. */
export async function packageApplication(): Promise<string> {
  const system = `${process.platform}-${process.arch}`
  const folder = join(root, 'dist', `${PROGRAM}-${system}`)
  rmSync(folder, { recursive: true, force: true })
  const node = join(folder, 'node')
  await buildApplication({
    app: join(folder, 'app'),
    resources: join(folder, 'resources'),
    node,
    system,
    packages: join(root, 'node_modules'),
  })
  cpSync(process.execPath, node)
  const launcher = join(folder, PROGRAM)
  writeFileSync(launcher, LAUNCHER, { mode: 0o755 })
  return launcher
}
