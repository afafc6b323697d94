import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { cpSync, existsSync, globSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { BUNDLE_NAME, PRODUCT_NAME } from '../../main/base/product.ts'
import { installDebianPackage } from '../debian-package.ts'
import { NODE_OPTIONS } from '../node-options.ts'
import { buildApplication, VERSION } from './application.ts'
import { macIcon } from './mac-icon.ts'
import { run } from './run.ts'

const root = join(import.meta.dirname, '..', '..')
const files = join(import.meta.dirname, 'macos')
/** It brings no types. */
const { inject } = createRequire(import.meta.url)('postject') as {
  readonly inject: (program: string, name: string, content: Buffer, options: object) => Promise<void>
}

/**
 * Makes the application as a Mac has it, on any machine: a folder "Orlend Ruvoded.app", the ZIP that others get, and what
 * the release feed says of it. Answers the ZIP.
 */
export async function packageForMac(system: string, folder: string): Promise<string> {
  rmSync(folder, { recursive: true, force: true })
  const packages = fetchPackages(system, join(folder, 'packages'))
  const contents = join(folder, BUNDLE_NAME, 'Contents')
  const resources = join(contents, 'Resources')
  const app = join(resources, 'app')
  const programs = join(contents, 'MacOS')
  const program = join(programs, PRODUCT_NAME)
  const node = join(programs, 'node')
  await buildApplication({ app, resources, node, system, packages })
  cpSync(join(files, 'orlend-browser'), join(resources, 'bin', 'orlend-browser'))
  writeFileSync(join(app, 'start.cjs'), "import('./main/main.js')\n")
  writeFileSync(join(resources, 'icon.icns'), await macIcon())
  const info = readFileSync(join(files, 'Info.plist'), 'utf8').replaceAll('VERSION', VERSION)
  writeFileSync(join(contents, 'Info.plist'), info)

  mkdirSync(programs)
  cpSync(join(packages, nodePackage(system), 'bin', 'node'), node)
  cpSync(node, program)
  await makeStartByItself(program, folder)
  rmSync(join(folder, 'packages'), { recursive: true })
  sign(join(folder, BUNDLE_NAME))

  const zip = `${PRODUCT_NAME}-${VERSION}-${system.split('-')[1]}-mac.zip`
  if (!existsSync('/usr/bin/zip')) installDebianPackage('zip')
  run('zip', ['--quiet', '--recurse-paths', '--symlinks', zip, BUNDLE_NAME], folder)
  const sha256 = createHash('sha256')
    .update(readFileSync(join(folder, zip)))
    .digest('hex')
  writeFileSync(join(folder, 'latest.json'), `${JSON.stringify({ version: VERSION, file: zip, sha256 })}\n`)
  return join(folder, zip)
}

/** Those with binaries of their own, as npm has them for that kind of Mac. */
function fetchPackages(system: string, folder: string): string {
  const { dependencies } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')) as {
    dependencies: Readonly<Record<string, string>>
  }
  const [os, cpu] = system.split('-')
  const names = ['@lydell/node-pty', 'koffi'].map((name) => `${name}@${dependencies[name]}`)
  mkdirSync(folder, { recursive: true })
  run('npm', [
    'install',
    `--prefix=${folder}`,
    `--os=${os}`,
    `--cpu=${cpu}`,
    // For another kind of machine than this one.
    '--force',
    '--ignore-scripts',
    '--no-audit',
    ...names,
    `${nodePackage(system)}@${dependencies.node}`,
  ])
  return join(folder, 'node_modules')
}

const nodePackage = (system: string) => (system === 'darwin-arm64' ? `node-bin-${system}` : `node-${system}`)

/** macOS gives it no arguments, and knows a running application by the program that it has started. */
async function makeStartByItself(program: string, folder: string): Promise<void> {
  const [config, output] = [join(folder, 'main.json'), join(folder, 'main.blob')]
  const main = { main: join(files, 'main.cjs'), output, disableExperimentalSEAWarning: true }
  writeFileSync(config, JSON.stringify({ ...main, execArgv: NODE_OPTIONS }))
  run(process.execPath, ['--experimental-sea-config', config])
  await inject(program, 'NODE_SEA_BLOB', readFileSync(output), {
    sentinelFuse: 'NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2',
    machoSegmentName: 'NODE_SEA',
  })
  rmSync(config)
  rmSync(output)
}

export const canSign = () => spawnSync('codesign', ['--version']).error === undefined

/** Macs run only what is signed. Without the maker's certificate the application is good for the Mac that made it. */
function sign(bundle: string): void {
  if (!canSign()) return
  const maker = process.env.ORLEND_SIGNING_AUTHORITY
  const signature = ['--force', '--options=runtime', `--entitlements=${join(files, 'entitlements.plist')}`]
  const identity = maker ? ['--timestamp', '--sign', maker] : ['--sign', '-']
  const inner = globSync('Contents/**/{*.node,spawn-helper,MacOS/node}', { cwd: bundle })
  for (const path of [...inner, '']) run('codesign', [...signature, ...identity, join(bundle, path)])
}
