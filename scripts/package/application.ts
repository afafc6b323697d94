import { cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { build, type Plugin } from 'vite'
import {
  observeRelease,
  packagedPolicyFiles,
  POLICY_FILE,
} from '../../main/browser/authority/release-policy.ts'
import { buildPage } from '../build.ts'
import { buildPrograms } from '../programs.ts'
import { lastChange, versionOf } from '../version.ts'

const root = join(import.meta.dirname, '..', '..')

export const PROGRAM = 'orlend-ruvoded'
export const VERSION = versionOf(lastChange(root))

/** Packages with binaries of their own, which cannot become part of the script. */
const binaryPackages = (system: string) => [
  '@lydell/node-pty',
  `@lydell/node-pty-${system}`,
  'koffi',
  `@koromix/koffi-${system}`,
]

/** Where an installed application finds updates, and who must have signed them. Its own environment has no say in it. */
const RELEASE_SETTINGS = ['ORLEND_SIGNING_AUTHORITY', 'ORLEND_SIGNING_TEAM', 'ORLEND_UPDATE_FEED']

/** Where each system wants the parts of an application. */
interface Places {
  /** The scripts and the page. */
  readonly app: string
  /** What other programs use of it. */
  readonly resources: string
  /** The Node.js that the programs in `resources` run with. */
  readonly node: string
  /** What the binaries are for, as in "linux-x64", and the folder of packages that has them. */
  readonly system: string
  readonly packages: string
}

/** Everything that runs without sources and npm, but for the program that starts it. */
export async function buildApplication({ app, resources, node, system, packages }: Places): Promise<void> {
  await buildPage()
  await buildMain(join(app, 'main'))

  const copy = (from: string, ...to: string[]) =>
    cpSync(join(root, from), join(...to, basename(from)), { recursive: true })
  copy('dist/renderer', app)
  copy('dist/bridge.js', app)
  copy('platform/dialogs/dialog.html', app, 'main')
  copy('platform/dialogs/dialog-page.js', app, 'main')
  copy('platform/views/in-page.js', app, 'main')
  copy('platform/views/in-window.js', app, 'main')
  copy('main/deploy/linux/preflight.sh', app, 'main')
  copy('main/deploy/darwin/install.sh', app, 'main')
  copy('scripts/unix-peer-pid.py', resources, 'bin')
  copy('station', resources)
  packagePolicy(join(resources, 'policy'))
  for (const name of binaryPackages(system)) {
    cpSync(join(packages, name), join(app, 'node_modules', name), { recursive: true })
  }
  const manifest = { name: PROGRAM, version: VERSION, type: 'module' }
  writeFileSync(join(app, 'package.json'), `${JSON.stringify(manifest)}\n`)
  await buildPrograms(join(resources, 'bin'), node)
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
    ssr: { noExternal: true, external: ['@lydell/node-pty', 'koffi'] },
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
