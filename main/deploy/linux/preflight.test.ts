/*
 * Runs the real preflight script in a local shell against a folder that plays an Ubuntu machine,
 * and decodes what it prints. Each test begins with a machine that would pass and changes files or
 * programs in it, so a different answer comes from that change. The last test gives lines straight
 * to the decoder to show how little it accepts.
 */
import { execFileSync } from 'node:child_process'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { compileLinuxRemotePreflightSource, decodeLinuxRemotePreflight } from './preflight.ts'
import { makeUbuntu } from './ubuntu.fixture.ts'
import type { Ubuntu } from './ubuntu.fixture.ts'

/**
 * Has the form of a SHA-256 in hex, 64 lower-case digits. The preflight is given no file to
 * compare it with.
 */
const digest = 'a'.repeat(64)
/**
 * The order is that of runPreflight: bundle size, version, package digest, manifest digest.
 */
const release = ['1000', '1.2.9', digest, digest]
/**
 * Three times the bundle size of 1000 bytes plus 512 MiB: 3,000 + 536,870,912 = 536,873,912.
 * Exactly this much free space passes, and one byte less is refused in the table below.
 */
const NEEDED = 3 * 1000 + 512 * 1024 ** 2

/**
 * The script's errors go to the test output and are not checked here. execFileSync throws on a
 * non-zero exit, so a refusal has to be printed and end with status 0 as well.
 */
function preflight({ files }: Ubuntu, input = release) {
  const stdout = execFileSync('/bin/sh', ['-c', compileLinuxRemotePreflightSource(files)], {
    input: input.map((line) => `${line}\n`).join(''),
    env: { HOME: join(files, 'home') },
    encoding: 'utf8',
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  return decodeLinuxRemotePreflight(stdout)
}

it('reports a machine with nothing installed', () => {
  const ubuntu = makeUbuntu()
  ubuntu.write('free', String(NEEDED))
  expect(preflight(ubuntu)).toEqual({
    ok: true,
    availableBytes: NEEDED,
    serviceEnabled: false,
    serviceActive: false,
    lingerEnabled: true,
    helperInstalled: true,
    bridgeInstalled: true,
    currentReady: false,
    uid: 1000,
    gid: 1000,
    host: 'studio',
    libcVersion: '2.39',
    unitState: 'not-found',
  })
})

it('believes that a station is ready when everything says so', async () => {
  const ubuntu = makeUbuntu()
  // Sixteen digits twice, which gives the 32 hex digits that the report's pattern asks for.
  const generation = '0123456789abcdef'.repeat(2)
  const launcher = '/opt/Orlend Ruvoded/resources/systemd/orlend-remote-launch-v1'
  const unit = (pid: string) =>
    `MainPID=${pid}\nActiveState=active\nSubState=running\nInvocationID=${generation}\n`
  // From here on the proofs of readiness are laid down: package, running unit, ready file named
  // after the generation and holding it, command line of the main process, token and control
  // socket.
  ubuntu.write('package', 'install ok installed\t1.2.8')
  ubuntu.write('unit', unit('77'))
  ubuntu.write(`run/user/1000/orlend-remote/ready-${generation}`, `${generation}\n`, 0o600)
  // Arguments in a proc command line end with a zero byte. The launcher's path contains a space,
  // so splitting at spaces would not find it.
  ubuntu.write('proc/77/cmdline', `/bin/sh\0${launcher}\0`)
  ubuntu.write('home/.orlend/work/token', 'secret', 0o600)
  const socket = createServer()
  const path = join(ubuntu.files, 'home/.orlend/work/control.sock')
  // A listening socket is needed, as a plain file at this path would not be one. Its mode is set
  // afterwards because listen creates it with the default one.
  await new Promise<void>((done) => socket.listen(path, done))
  execFileSync('chmod', ['600', path])
  const installed = { ok: true, installedVersion: '1.2.8', serviceActive: true, unitState: 'present' }
  expect(preflight(ubuntu)).toMatchObject({ ...installed, currentReady: true, generation })

  // One space more makes it another argument, and the match must be exact. The service still
  // counts as active; just its readiness is denied.
  ubuntu.write('proc/77/cmdline', `/bin/sh\0${launcher} \0`)
  expect(preflight(ubuntu)).toMatchObject({ ...installed, currentReady: false })
  ubuntu.write('unit', `${unit('77')}MainPID=78\n`)
  expect(preflight(ubuntu)).toMatchObject({ ...installed, currentReady: false })
  socket.close()
})

// The input is left out where the machine is at fault, and the good release is used then. An empty
// list is not replaced by it, so that row really sends nothing. 3221225473 is 3 GiB and one byte.
it.each<[reason: string, change: (ubuntu: Ubuntu) => void, input?: string[]]>([
  ['disk', () => {}, ['0', ...release.slice(1)]],
  ['disk', () => {}, ['3221225473', ...release.slice(1)]],
  ['disk', () => {}, ['+5', ...release.slice(1)]],
  ['disk', () => {}, []],
  ['version', () => {}, ['1000', '1.02.3', digest, digest]],
  ['version', () => {}, ['1000', '1.2', digest, digest]],
  ['version', () => {}, ['1000', '1.2.3.', digest, digest]],
  ['package', () => {}, ['1000', '1.2.3', digest.slice(1), digest]],
  ['package', () => {}, ['1000', '1.2.3', digest, digest.toUpperCase()]],
  ['package', () => {}, ['1000', '1.2.3', digest]],
  ['commands', ({ write }) => write('usr/bin/sudo', '', 0o644)],
  ['os', ({ write }) => write('etc/os-release', 'ID=debian\nVERSION_ID="24.04"\n')],
  ['release', ({ write }) => write('etc/os-release', 'ID=ubuntu\nVERSION_ID="24.10"\n')],
  ['architecture', ({ program }) => program('usr/bin/uname', 'echo aarch64')],
  ['libc', ({ program }) => program('usr/bin/getconf', 'echo glibc 2.38')],
  ['libc', ({ program }) => program('usr/bin/getconf', 'exit 1')],
  ['identity', ({ program }) => program('usr/bin/id', 'echo 0')],
  ['identity', ({ program }) => program('bin/hostname', 'echo Studio')],
  ['systemd-user', ({ program }) => program('usr/bin/systemctl', 'echo no bus >&2; exit 1')],
  ['disk', ({ write }) => write('free', String(NEEDED - 1))],
  ['package', ({ write }) => write('package', 'install ok half-installed\t1.2.8')],
  ['package', ({ write }) => write('package', 'install ok installed\t1.2.8~rc1')],
  ['systemd-user', ({ write }) => write('package', 'deinstall ok config-files\t1.2.8')],
  ['linger', ({ program }) => program('usr/bin/loginctl', 'echo unknown user >&2; exit 1')],
])('refuses a machine or a release for its %s (%#)', (reason, change, input) => {
  const ubuntu = makeUbuntu()
  change(ubuntu)
  expect(preflight(ubuntu, input)).toEqual({ ok: false, reason })
})

it('does not believe in an installer that others can change', () => {
  const ubuntu = makeUbuntu()
  // Mode 775 lets the group write. The preflight still succeeds and reports the helper as not
  // installed, which the provider answers with a request to bootstrap it.
  ubuntu.write('usr/libexec/orlend-release-installer', '', 0o775)
  expect(preflight(ubuntu)).toMatchObject({ ok: true, helperInstalled: false, bridgeInstalled: true })
})

it('takes only the one exact line', () => {
  const line =
    'LINUX_REMOTE_PREFLIGHT_V3 disk=9 current=none enabled=0 active=0 linger=1 helper=1 bridge=1 ready=0 generation=none uid=7 gid=7 host=a libc=2.39 unit=not-found\n'
  expect(decodeLinuxRemotePreflight(line)).toMatchObject({ ok: true, host: 'a' })
  // A missing line end, text before the line and a second line break the pattern. The next three
  // fit it but contradict themselves: a unit without a package, ready without a generation,
  // enabled with nothing installed. Twenty nines fit the pattern too but are no safe integer.
  // `constructor` is a name that objects inherit, so it must not pass as a reason.
  for (const wrong of [
    line.trim(),
    `hello\n${line}`,
    line + line,
    line.replace('not-found', 'present'),
    line.replace('ready=0', 'ready=1'),
    line.replace('enabled=0', 'enabled=1'),
    line.replace('disk=9', `disk=${'9'.repeat(20)}`),
    'LINUX_REMOTE_PREFLIGHT_REFUSED_V3 reason=malformed\n',
    'LINUX_REMOTE_PREFLIGHT_REFUSED_V3 reason=constructor\n',
  ]) {
    expect(decodeLinuxRemotePreflight(wrong)).toEqual({ ok: false, reason: 'malformed' })
  }
})
