/*
 * Chooses the application that other Macs get and proves it before handing it out. If the
 * environment names a ZIP and its digest, the archive is checked and unpacked into a temporary
 * folder; otherwise the first local bundle that is found is taken. Either way the bundle passes
 * the same examination: its files on disk, then the verdict of codesign, then a comparison of what
 * the tools print with the expected identity. The first check that fails throws and ends the
 * matter. The caller must call `dispose` when it is done with the artifact.
 */
import { existsSync } from 'node:fs'
import { access, constants, lstat, mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { SHA256_PATTERN } from '../../../shared/work/strict-decoder.ts'
import { runProcess } from '../../process/index.ts'
import {
  BUNDLE_LABEL,
  BUNDLE_NAME,
  designatedRequirement,
  INSTALLED_APP,
  PRODUCT_NAME,
} from '../../base/product.ts'
import type { Maker } from '../../base/product.ts'
import { sha256OfFile } from '../../base/sha256-of-file.ts'

const EXPAND_TIMEOUT_MS = 10 * 60_000
const TOOL_TIMEOUT_MS = 30_000
/**
 * Relative to the bundle. It serves to find a bundle and also as the path that the signature must
 * name.
 */
const EXECUTABLE = join('Contents', 'MacOS', PRODUCT_NAME)

/** An application that was proved to be ours. */
export interface LocalAppBundle {
  readonly appPath: string
  readonly version: string
  /** Tells this very build from all others. */
  readonly cdHash: string
}

export interface DarwinDeployArtifact {
  readonly localApp: LocalAppBundle
  /** Sent in place of the application, when that came out of it. */
  readonly archive?: { readonly zipPath: string; readonly sha256: string }
  /**
   * Removes the unpacked folder and with it the bundle in `localApp`, so it comes after the last
   * use. For a local application it does nothing.
   */
  readonly dispose: () => Promise<void>
}

export interface DarwinArtifactAuthority {
  readonly resolve: () => Promise<DarwinDeployArtifact>
}

interface Options {
  readonly maker: Maker
  readonly environment: Readonly<Record<string, string | undefined>>
  /** Knows the tools of macOS. */
  readonly run?: typeof runProcess
}

/** What other Macs get: a release that the operator names, or else the application that runs here. */
export const makeProductionDarwinArtifactAuthority = ({
  maker,
  environment,
  run = runProcess,
}: Options): DarwinArtifactAuthority => ({
  resolve: async () => {
    const zipPath = environment.ORLEND_REMOTE_RELEASE_ZIP?.trim()
    const sha256 = environment.ORLEND_REMOTE_RELEASE_ZIP_SHA256?.trim()
    // Both values are needed; with only one of them the local application is taken. The digest may
    // be given in capitals.
    if (zipPath && sha256) return admitReleaseZip({ zipPath, sha256: sha256.toLowerCase() }, maker, run)
    const appPath = resolveLocalAppBundle(environment.ORLEND_APP_SRC?.trim())
    if (appPath === undefined) {
      throw new Error(
        'no local Orlend Ruvoded.app found — package/install on Ruvoded Center first (/Applications or release/mac-arm64)',
      )
    }
    return { localApp: await admitLocalAppBundle(appPath, maker, run), dispose: async () => {} }
  },
})

async function admitReleaseZip(
  { zipPath, sha256 }: { readonly zipPath: string; readonly sha256: string },
  maker: Maker,
  run: typeof runProcess,
): Promise<DarwinDeployArtifact> {
  // The text of the path is examined before the disk is touched, and the digest, which reads the
  // whole file, comes last.
  must(zipPath.startsWith('/') && !zipPath.includes('\0'), 'release ZIP path must be an absolute path')
  must(/\.zip$/i.test(zipPath), 'release ZIP path must end in .zip')
  must(SHA256_PATTERN.test(sha256), 'release ZIP sha256 must be 64 lowercase hex characters')
  const path = resolve(zipPath)
  // Links in parent folders count too: on macOS `/tmp/a.zip` is refused, because `/tmp` leads to
  // `/private/tmp`.
  must((await realpath(path)) === path, 'release ZIP may not be a symlink or path alias')
  const file = await lstat(path)
  must(file.isFile(), 'release ZIP must be a regular file')
  must(file.size > 0, 'release ZIP is empty')
  // Compared before the unpacking, so an archive with another digest is never expanded.
  must((await sha256OfFile(path)) === sha256, 'release ZIP digest does not match expected sha256')

  // The temporary folder of macOS lies behind a link. Without `realpath`, `admitLocalAppBundle`
  // would refuse the unpacked bundle as a path alias.
  const staging = await realpath(await mkdtemp(join(tmpdir(), 'orlend-darwin-release-zip-')))
  const dispose = () => rm(staging, { recursive: true, force: true })
  // The folder exists from here on, so a failure must remove it; after a success that duty passes
  // to the caller.
  try {
    const { code, stderr } = await run('/usr/bin/ditto', ['-x', '-k', path, staging], {
      timeoutMs: EXPAND_TIMEOUT_MS,
    })
    must(code === 0, withReason('ditto failed to expand release ZIP', stderr.trim().slice(0, 500)))
    const appPath = join(staging, BUNDLE_NAME)
    // Looked for here so that a ZIP with a folder around the bundle gets a clear message instead
    // of a file system error.
    const isThere = existsSync(join(appPath, EXECUTABLE))
    must(isThere, 'release ZIP must contain Orlend Ruvoded.app at archive root')
    const localApp = await admitLocalAppBundle(appPath, maker, run)
    return { localApp, archive: { zipPath: path, sha256 }, dispose }
  } catch (error) {
    await dispose()
    throw error
  }
}

/**
 * Tries the named bundle, then those around the running program, the installed one and the build
 * folders below the working directory. A candidate without its executable is passed over, even the
 * named one.
 */
function resolveLocalAppBundle(named = ''): string | undefined {
  const around: string[] = []
  // Climbs until a folder is its own parent, which is the root. From
  // `/Applications/X.app/Contents/MacOS` it finds `/Applications/X.app`; of nested bundles the
  // inner one comes first.
  for (let folder = dirname(process.execPath); folder !== dirname(folder); folder = dirname(folder)) {
    if (folder.endsWith('.app')) around.push(folder)
  }
  const built = ['mac-arm64', 'mac', 'mac-x64'].map((folder) => resolve('release', folder, BUNDLE_NAME))
  return [...(named === '' ? [] : [named]), ...around, INSTALLED_APP, ...built].find((path) =>
    existsSync(join(path, EXECUTABLE)),
  )
}

async function admitLocalAppBundle(
  path: string,
  maker: Maker,
  run: typeof runProcess,
): Promise<LocalAppBundle> {
  const appPath = resolve(path)
  must((await realpath(appPath)) === appPath, 'local bundle root may not be a symlink or path alias')
  must((await lstat(appPath)).isDirectory(), 'local bundle root must be a directory')
  must(basename(appPath) === BUNDLE_NAME, 'local bundle must be named Orlend Ruvoded.app')
  const plist = join(appPath, 'Contents', 'Info.plist')
  const programs = [
    EXECUTABLE,
    join('Contents', 'Resources', 'bin', 'orlend-station'),
    join('Contents', 'Resources', 'bin', 'orlend-browser'),
  ].map((program) => join(appPath, program))
  // `lstat` does not follow links, so a link in the place of one of these files is refused.
  for (const file of [plist, ...programs]) {
    must(
      (await lstat(file)).isFile(),
      'local bundle identity and packaged control helpers must be regular files',
    )
  }
  // `access` rejects by itself when a program may not be executed, so no `must` is needed.
  for (const program of programs) await access(program, constants.X_OK)
  // Without a team there is nothing to hold the signature against, so no tool is even started.
  must(maker.teamIdentifier !== '', 'this build does not say who signs its releases')

  // codesign displays a signature on stderr, plutil prints its value on stdout; so the caller gets
  // stdout alone and both together.
  const accepted = async (tool: string, args: readonly string[]) => {
    const { code, stdout, stderr } = await run(`/usr/bin/${tool}`, args, { timeoutMs: TOOL_TIMEOUT_MS })
    const reason = `${stderr.slice(0, 1000)}\n${stdout}`.trim()
    must(code === 0, withReason(`${tool} rejected local bundle`, reason))
    return { stdout, all: `${stdout}\n${stderr}` }
  }
  const requirement = designatedRequirement(maker)
  // Comes before the display, which tells what a signature says but not whether it holds for the
  // files.
  await accepted('codesign', ['--verify', '--deep', '--strict', '--verbose=2', '-R', requirement, appPath])
  // These only read, so they run side by side. `Promise.all` keeps the order of the list, on which
  // the names given to the values depend.
  const [signature, ...values] = await Promise.all([
    accepted('codesign', ['-d', '--verbose=4', appPath]),
    ...['CFBundleIdentifier', 'CFBundleExecutable', 'CFBundleShortVersionString'].map((key) =>
      accepted('plutil', ['-extract', key, 'raw', '-o', '-', plist]),
    ),
  ])
  const [identifier, executable, version] = values.map(({ stdout }) => stdout.trim()) as [
    string,
    string,
    string,
  ]
  return validateLocalBundleProvenance(
    { appPath, identifier, executable, version, signature: signature.all },
    maker,
  )
}

interface Provenance {
  readonly appPath: string
  readonly identifier: string
  readonly executable: string
  readonly version: string
  /** As codesign displays it. */
  readonly signature: string
}

/**
 * Works on texts alone and starts no tool, so it can be tried with any output of codesign. The
 * path must be the one that codesign was given, as the signature's own path is compared with it.
 */
export function validateLocalBundleProvenance(
  { appPath, identifier, executable, version, signature }: Provenance,
  maker: Maker,
): LocalAppBundle {
  const lines = signature.split(/\r?\n/)
  // The key must stand at the start of the line, so `Identifier` does not pick up a
  // `TeamIdentifier=` line. Empty values count as missing.
  const valuesOf = (key: string) =>
    lines
      .filter((line) => line.startsWith(`${key}=`))
      .map((line) => line.slice(key.length + 1).trim())
      .filter((value) => value !== '')
  // A second value is refused even if it equals the first, so no check depends on which line came
  // first.
  const only = (key: string): string => {
    const [value, ...others] = valuesOf(key)
    must(value !== undefined && others.length === 0, `code signature must contain exactly one ${key}`)
    return value
  }
  must(identifier === BUNDLE_LABEL, 'local bundle identifier does not match Orlend')
  must(executable === PRODUCT_NAME, 'local bundle executable identity does not match Orlend')
  // One to 64 characters with a letter or digit in front; a slash or a blank is not possible.
  must(/^[A-Za-z0-9][A-Za-z0-9._+-]{0,63}$/.test(version), 'local bundle version is missing or invalid')
  must(
    only('Executable') === join(appPath, EXECUTABLE),
    'code signature executable path does not match the bundle',
  )
  must(only('Identifier') === BUNDLE_LABEL, 'code signature identifier does not match Orlend')
  must(only('TeamIdentifier') === maker.teamIdentifier, 'code signature team does not match Orlend')
  // This line has a blank after its key and holds several facts, so `valuesOf` does not fit it.
  const [directory, ...otherDirectories] = lines.filter((line) => line.startsWith('CodeDirectory '))
  must(
    directory !== undefined && otherDirectories.length === 0,
    'code signature must contain exactly one CodeDirectory',
  )
  // `flags=0x10000(runtime)` passes, whereas `flags=0x10002(adhoc,runtime)` does not. The word
  // `runtime` counts only within parentheses, `adhoc` anywhere on the line.
  must(
    /\([^)]*\bruntime\b[^)]*\)/.test(directory) && !/\badhoc\b/.test(directory),
    'code signature must use hardened runtime and may not be ad-hoc',
  )
  // codesign lists the chain from the signer upwards, so the first authority is the one that
  // signed; the others are not compared.
  must(
    valuesOf('Authority')[0] === maker.signingAuthority,
    'code signature authority does not match Orlend policy',
  )
  must(/^[1-9]\d*$/.test(only('Signature size')), 'code signature must be a non-empty Developer ID signature')
  // Brought to lower case, so that equal hashes are equal texts. It must have 40 or 64 digits,
  // that is 20 or 32 bytes.
  const cdHash = only('CDHash').toLowerCase()
  must(
    /^(?:[0-9a-f]{40}|[0-9a-f]{64})$/.test(cdHash),
    'code signature must contain one valid code-directory hash',
  )
  return { appPath, version, cdHash }
}

const withReason = (message: string, reason: string) => (reason === '' ? message : `${message}: ${reason}`)

/**
 * After a call the type checker takes the condition as given; so `value` and `directory` above are
 * no longer possibly undefined.
 */
function must(holds: boolean, message: string): asserts holds {
  if (!holds) throw new Error(message)
}
