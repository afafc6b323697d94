/*
 * Builds a throwaway folder that looks like the root of an Ubuntu machine, for tests that run
 * scripts against it. Small shell scripts answer in place of the system tools and read their state
 * from files in that folder. A test changes the machine by writing such a file: once `package`
 * exists, the unit counts as enabled and active.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { onTestFinished } from 'vitest'

const BRIDGE = join(import.meta.dirname, '../../../test/stand-ins/release-bridge.mjs')

/** What the tools of an Ubuntu machine say that has nothing installed yet. `$files` is its root folder. */
const TOOLS = {
  'bin/hostname': 'echo studio',
  'usr/bin/df':
    'printf "Filesystem 1-blocks Used Available\\nx 9 9 $(cat $files/free)\\ny 9 9 99999999999999\\n"',
  'usr/bin/dpkg': 'exit 0',
  'usr/bin/dpkg-query': '[ -f $files/package ] && cat $files/package || { echo unknown >&2; exit 1; }',
  'usr/bin/getconf': 'echo glibc 2.39',
  'usr/bin/id': 'echo 1000',
  'usr/bin/loginctl': 'echo yes',
  'usr/bin/sudo': 'exit 1',
  'usr/bin/systemctl': `case $2 in
  show-environment) ;;
  is-enabled) [ -f $files/package ] && echo enabled || { echo not-found; exit 4; } ;;
  is-active) [ -f $files/package ] && echo active || { echo inactive; exit 3; } ;;
  show) cat $files/unit ;;
esac`,
  'usr/bin/uname': 'echo x86_64',
  // Whoever runs the test owns everything here.
  'usr/bin/stat': `case $3 in
  */libexec/*) stat -c 0:0:%a:%h "$3" ;;
  *) stat -c 1000:%a "$3" ;;
esac`,
}
const OWN_TOOLS = ['awk', 'cat', 'cmp', 'grep', 'tr', 'wc']
const OS_RELEASE = 'NAME="Ubuntu"\nVERSION_ID="24.04"\nID=ubuntu\nID_LIKE=debian\n'

export interface Ubuntu {
  /** Stands for the root folder. */
  readonly files: string
  readonly write: (name: string, content: string, mode?: number) => void
  readonly program: (name: string, script: string) => void
}

export function makeUbuntu(): Ubuntu {
  const files = mkdtempSync('/tmp/ou-')
  // Registers with the running test, so `makeUbuntu` has to be called inside one.
  onTestFinished(() => rmSync(files, { recursive: true, force: true }))
  const write = (name: string, content: string, mode = 0o644) => {
    const path = join(files, name)
    mkdirSync(dirname(path), { recursive: true })
    // Some names are links to the real tools. Without removing the link first, writing
    // `usr/bin/awk` would go through it to the machine's own file.
    rmSync(path, { force: true })
    writeFileSync(path, content)
    chmodSync(path, mode)
  }
  // The PATH set here is the real one, so a script's own `cat` or `stat` does not find the
  // replacements.
  const program = (name: string, script: string) =>
    write(name, `#!/bin/sh\nPATH=/usr/bin:/bin\nfiles=${files}\n${script}\n`, 0o755)
  for (const [name, script] of Object.entries(TOOLS)) program(name, script)
  for (const tool of OWN_TOOLS) {
    const path = execFileSync('/bin/sh', ['-c', `command -v ${tool}`], { encoding: 'utf8' }).trim()
    symlinkSync(path, join(files, 'usr/bin', tool))
  }
  write('etc/os-release', OS_RELEASE)
  // What the `df` script reports as available.
  write('free', '99999999999999')
  write('password', 'correct horse')
  program('usr/libexec/orlend-release-bridge', `exec '${process.execPath}' '${BRIDGE}' $files`)
  // Fails until a test puts its own program in this place.
  program('usr/libexec/orlend-release-installer', 'exit 1')
  return { files, write, program }
}
