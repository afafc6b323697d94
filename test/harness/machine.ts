import { spawn, spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

/** Everything that is changed stands in memory; devices, processes and /tmp are those of this machine. */
const SCRIPT = `set -e
mount -t tmpfs tmpfs "$1"
mkdir "$1/changed" "$1/work" "$1/root"
mount -t overlay overlay -o "lowerdir=/,upperdir=$1/changed,workdir=$1/work" "$1/root"
for folder in dev proc sys run tmp; do mount --rbind "/$folder" "$1/root/$folder"; done
echo ready
exec sleep infinity`

const mayMakeOne = () =>
  process.platform === 'linux' &&
  process.getuid?.() === 0 &&
  spawnSync('unshare', ['--mount', 'true']).status === 0

/** Says why the test that needs one is left out, if it has to be. */
export const noMachine = mayMakeOne() ? undefined : 'only root can make a copy of this machine to install on'

/** A copy of this machine on which anything may be installed. It leaves nothing behind. */
export async function startMachine() {
  const folder = mkdtempSync('/tmp/om-')
  const holder = spawn('unshare', ['--mount', '--fork', '--kill-child', 'sh', '-c', SCRIPT, 'sh', folder])
  const ended = new Promise((done) => holder.once('exit', done))
  let complaint = ''
  holder.stderr.on('data', (text) => (complaint += text))
  const ready = new Promise((done) => holder.stdout.once('data', done))
  await Promise.race([ready, ended])
  if (holder.exitCode !== null) throw new Error(`There is no copy of this machine: ${complaint}`)
  const { stdout } = spawnSync('pgrep', ['--parent', String(holder.pid)], { encoding: 'utf8' })
  const command = ['nsenter', `--target=${stdout.trim()}`, '--mount', 'chroot', join(folder, 'root')]
  return {
    /** Runs a program there and answers what it printed, also when it failed. */
    run(...program: string[]): { readonly status: number | null; readonly output: string } {
      const [enter, ...args] = [...command, ...program] as [string, ...string[]]
      const { status, stdout, stderr } = spawnSync(enter, args, { encoding: 'utf8' })
      return { status, output: stdout + stderr }
    },
    /** A program of this machine that becomes one of the other. */
    programFor(path: string): string {
      const program = join(folder, path.replaceAll(/\W+/g, '-'))
      const words = [...command, path].map((word) => `'${word}'`).join(' ')
      writeFileSync(program, `#!/bin/sh\nexec ${words} "$@"\n`, { mode: 0o755 })
      return program
    },
    async [Symbol.asyncDispose]() {
      holder.kill('SIGKILL')
      await ended
      rmSync(folder, { recursive: true, force: true })
    },
  }
}

export type Machine = Awaited<ReturnType<typeof startMachine>>
