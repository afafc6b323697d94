import { chmodSync, cpSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { basename, dirname, join, relative } from 'node:path'
import { build, type Plugin } from 'vite'
import { observeRelease, packagedPolicyFiles, POLICY_FILE } from '../main/browser/authority/release-policy.ts'
import { buildPage } from './build.ts'
import { NODE_OPTIONS } from './node-options.ts'
import { buildPrograms } from './programs.ts'

const root = join(import.meta.dirname, '..')
const name = 'orlend-ruvoded'

/** Packages with binaries of their own, which cannot become part of the script. */
const BINARY_PACKAGES = [
  '@lydell/node-pty',
  `@lydell/node-pty-${process.platform}-${process.arch}`,
  'koffi',
  `@koromix/koffi-${process.platform}-${process.arch}`,
]

/** Where an installed application finds updates, and who must have signed them. Its own environment has no say in it. */
const RELEASE_SETTINGS = ['ORLEND_SIGNING_AUTHORITY', 'ORLEND_SIGNING_TEAM', 'ORLEND_UPDATE_FEED']

/** Starts the program from wherever its folder is, also through a link. */
const LAUNCHER = `#!/bin/sh
self=$0
while [ -L "$self" ]; do
  link=$(readlink "$self")
  case $link in
    /*) self=$link ;;
    *) self=$(dirname "$self")/$link ;;
  esac
done
folder=$(cd "$(dirname "$self")" && pwd)
exec "$folder/node" ${NODE_OPTIONS.join(' ')} "$folder/app/main/main.js" "$@"
`

/** Makes one folder that runs by itself on this kind of machine: no sources, no npm. Answers its launcher. */
export async function packageApplication(): Promise<string> {
  const folder = join(root, 'dist', `${name}-${process.platform}-${process.arch}`)
  const app = join(folder, 'app')
  rmSync(folder, { recursive: true, force: true })
  await buildPage()
  await buildMain(join(app, 'main'))

  const copy = (from: string, to: string) => cpSync(join(root, from), join(folder, to), { recursive: true })
  copy('dist/renderer', 'app/renderer')
  copy('dist/bridge.js', 'app/bridge.js')
  copy('platform/dialogs/dialog.html', 'app/main/dialog.html')
  copy('platform/dialogs/dialog-page.js', 'app/main/dialog-page.js')
  copy('platform/views/in-page.js', 'app/main/in-page.js')
  copy('platform/views/in-window.js', 'app/main/in-window.js')
  copy('main/deploy/linux/preflight.sh', 'app/main/preflight.sh')
  copy('main/deploy/darwin/install.sh', 'app/main/install.sh')
  copy('scripts/unix-peer-pid.py', 'resources/bin/unix-peer-pid.py')
  copy('station', 'resources/station')
  packagePolicy(join(folder, 'resources', 'policy'))
  for (const binary of BINARY_PACKAGES) copy(`node_modules/${binary}`, `app/node_modules/${binary}`)

  const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')) as { version: string }
  writeFileSync(join(app, 'package.json'), `${JSON.stringify({ name, version, type: 'module' })}\n`)
  cpSync(process.execPath, join(folder, 'node'))
  await buildPrograms(join(folder, 'resources', 'bin'), join(folder, 'node'))
  const launcher = join(folder, name)
  writeFileSync(launcher, LAUNCHER)
  chmodSync(launcher, 0o755)
  return launcher
}

/** Without it, no agent may drive a web page. */
function packagePolicy(folder: string): void {
  const files = packagedPolicyFiles(folder)
  const policy = readFileSync(join(root, 'scripts', POLICY_FILE), 'utf8')
  const observation = observeRelease(policy, new Date())
  mkdirSync(folder, { recursive: true })
  writeFileSync(files.policyPath, policy)
  writeFileSync(files.observationPath, observation)
  writeFileSync(files.observationHighWaterPath, observation)
}

/** Each file that a worker runs becomes a script of its own, beside the one that starts it. */
const workers: Plugin = {
  name: 'workers',
  enforce: 'pre',
  transform(code, id) {
    if (id.includes('node_modules')) return undefined
    return code.replace(/new URL\('(\.[\w./-]+)\.ts', import\.meta\.url\)/g, (_, path: string) => {
      const fileName = `${basename(path)}.js`
      this.emitFile({ type: 'chunk', id: join(dirname(id), `${path}.ts`), fileName })
      return `new URL('./${fileName}', import.meta.url)`
    })
  },
}

/** One script for the main process and one for each worker, with everything they need in them. */
async function buildMain(outDir: string): Promise<void> {
  mkdirSync(outDir, { recursive: true })
  await build({
    root,
    configFile: false,
    logLevel: 'warn',
    publicDir: false,
    define: Object.fromEntries(
      RELEASE_SETTINGS.map((name) => [`process.env.${name}`, JSON.stringify(process.env[name] ?? '')]),
    ),
    plugins: [workers],
    ssr: { noExternal: true, external: BINARY_PACKAGES },
    build: {
      ssr: true,
      outDir,
      emptyOutDir: true,
      target: 'node24',
      minify: false,
      rollupOptions: {
        input: 'main/main.ts',
        output: { entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js' },
      },
    },
  })
}

if (process.argv[1] === import.meta.filename) {
  const launcher = relative(root, await packageApplication())
  console.log(`Ready in ${dirname(launcher)}. Start it with ${launcher}`)
}
