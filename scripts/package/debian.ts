/*
 * Turns the finished application folder into a .deb. packageForDebian lays out a tree beside it as
 * it will be on the installed machine, derives checksums and size from the files in it, and has
 * dpkg-deb pack it. The list of files must be taken after the last of them is in place and before
 * the DEBIAN folder exists, which is not installed.
 */
import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  cpSync,
  globSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { packageFileName } from '../../main/release/bundle-files.ts'
import { PROGRAM, VERSION } from './application.ts'
import { run } from './run.ts'

const files = join(import.meta.dirname, 'debian')
/** Other machines look for the application there. */
const INSTALLED = 'opt/Orlend Ruvoded'
/**
 * Debian's names for what Node.js reports; one that is not listed goes into the control file
 * unchanged.
 */
const ARCHITECTURES: Readonly<Record<string, string>> = { x64: 'amd64', arm64: 'arm64' }

/** Makes what `apt install` takes of the folder of the application. Needs no rights, but dpkg-deb. */
export function packageForDebian(launcher: string): string | undefined {
  // A missing program gives the status null rather than an exception, so it ends here as well.
  if (spawnSync('dpkg-deb', ['--version']).status !== 0) return undefined
  const folder = dirname(launcher)
  const tree = `${folder}-installed`
  const result = join(dirname(folder), packageFileName(VERSION, process.arch))
  const add = (from: string, to: string) => cpSync(from, join(tree, to), { recursive: true })
  // A run that broke off may have left its tree, and old files in it would be packed too.
  rmSync(tree, { recursive: true, force: true })
  // Only the new package remains beside the folder.
  for (const earlier of globSync('*.deb', { cwd: dirname(folder) })) rmSync(join(dirname(folder), earlier))
  add(folder, INSTALLED)
  add(join(files, 'orlend-remote-launch-v1'), `${INSTALLED}/resources/systemd/orlend-remote-launch-v1`)
  add(join(files, 'orlend-remote.service'), 'usr/lib/systemd/user/orlend-remote.service')
  add(join(files, 'orlend-ruvoded.desktop'), 'usr/share/applications/orlend-ruvoded.desktop')
  add(join(import.meta.dirname, 'icon.svg'), 'usr/share/icons/hicolor/scalable/apps/orlend-ruvoded.svg')
  mkdirSync(join(tree, 'usr/bin'))
  // The link names the place on the installed machine, so it may lead nowhere here. lstatSync
  // below does not follow it, and it gets no checksum.
  symlinkSync(`/${INSTALLED}/${PROGRAM}`, join(tree, 'usr/bin', PROGRAM))

  const installed = globSync('**', { cwd: tree }).filter((path) => lstatSync(join(tree, path)).isFile())
  // Copying the scripts also creates the DEBIAN folder, which the two writes after it need.
  for (const script of ['postinst', 'prerm']) add(join(files, script), `DEBIAN/${script}`)
  writeFileSync(join(tree, 'DEBIAN/md5sums'), installed.map((path) => checksum(tree, path)).join(''))
  writeFileSync(
    join(tree, 'DEBIAN/control'),
    control(installed.map((path) => lstatSync(join(tree, path)).size)),
  )
  // Whoever builds may keep his files to himself; those of a package are for everybody to read.
  run('chmod', ['-R', 'u=rwX,go=rX', tree])
  // The files belong to root in the package though no root builds it. The low compression level
  // trades size for speed.
  run('dpkg-deb', ['--root-owner-group', '-Zxz', '-z1', '--build', tree, result])
  rmSync(tree, { recursive: true })
  return result
}

/**
 * The form that md5sums wants: digest, two spaces, and the path without a leading slash.
 */
const checksum = (tree: string, path: string): string =>
  `${createHash('md5')
    .update(readFileSync(join(tree, path)))
    .digest('hex')}  ${path}\n`

/**
 * Installed-Size counts units of 1024 bytes, rounded up: 1025 bytes give 2. Further lines of the
 * description must begin with a space.
 */
const control = (sizes: readonly number[]): string => `Package: orlend
Version: ${VERSION}
Architecture: ${ARCHITECTURES[process.arch] ?? process.arch}
Maintainer: Orlend Ruvoded
Installed-Size: ${Math.ceil(sizes.reduce((sum, size) => sum + size, 0) / 1024)}
Section: devel
Priority: optional
Depends: libc6 (>= 2.28), libstdc++6, procps, python3, openssh-client
Recommends: chromium | google-chrome-stable | chromium-browser, desktop-file-utils, xdg-utils, lsof
Description: Runs and steers a fleet of command-line coding agents
 One canvas for agents, terminals, web pages and task queues, on this machine
 and on those that it reaches by ssh.
`
