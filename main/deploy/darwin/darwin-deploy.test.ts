/*
 * Runs the installer script under a local bash against a simulated Mac, then drives a whole deploy
 * through an SSH server whose home lies in such a simulated folder. The installer tests change
 * tools or files first, then judge by exit status, printed words and what is left on disk.
 * Signature checks and the decoding of the home directory need no machine. A single letter such as
 * 'b' or 'c' in an expectation is the first character of the installed build's hash.
 */
import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { createHash } from 'node:crypto'
import { basename } from 'node:path'
import { describe, expect, it, onTestFinished } from 'vitest'
import type { RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import { startSshServer } from '../../../test/harness/ssh-server.ts'
import { createAppProcessPlane } from '../../process/app-process-plane.ts'
import { runProcess } from '../../process/run-process.ts'
import { SshTimeoutError } from '../../ssh/failures.ts'
import { parseHostSshRoute } from '../../ssh/route.ts'
import { SshTransport } from '../../ssh/ssh-transport.ts'
import type { TerminalRoutes } from '../terminal-hold.ts'
import { makeProductionDarwinArtifactAuthority, validateLocalBundleProvenance } from './artifact.ts'
import { makeMac, makeMacBundle, MAKER } from './mac.fixture.ts'
import { decodeRemoteHomeDirectoryOutput, makeDarwinRemoteDeploymentProvider } from './provider.ts'

type Mac = ReturnType<typeof makeMac>

/** What a run must not leave behind. */
const leftovers = (mac: Mac) =>
  [...readdirSync(mac.file('Applications')), ...readdirSync(mac.file('home/Library/LaunchAgents'))].filter(
    (name) => !['Orlend Ruvoded.app', 'brannoc.orlendcommand.plist'].includes(name),
  )

describe('the installer', () => {
  it('brings a Mac its first version', async () => {
    const mac = makeMac('')
    // The simulated launchd numbers a process 4000 plus the count of starts so far. Nothing ran on
    // this Mac before, so the installed program is start 1 and gets pid 4001.
    expect(await mac.install()).toEqual({
      status: 0,
      stdout: 'STATE_PREFLIGHT_READY\nSTATION_READY pid=4001 term=1 browser=1\n',
      stderr: '',
    })
    expect([mac.installed(), leftovers(mac)]).toEqual(['c', []])
  })

  it('puts the next version in the place of the one before', async () => {
    const mac = makeMac()
    // makeMac has already started build b as pid 4001, so 4002 proves that a new process answered
    // and not the one from before.
    expect(await mac.install()).toEqual({
      status: 0,
      stdout: 'STATE_PREFLIGHT_READY\nSTATION_READY pid=4002 term=1 browser=1\n',
      stderr: '',
    })
    expect([mac.installed(), leftovers(mac)]).toEqual(['c', []])
  })

  // Every row breaks one thing on a Mac that runs build b. The second unpacks properly and then
  // overwrites the hash file, so codesign reports another build than the announced one. The third
  // removes the launchd job but leaves the pid, so lsof still shows program 4001 running.
  it.each<[what: string, word: string, change: (mac: Mac) => void]>([
    ['a broken transfer', 'DEPLOY_NOT_STARTED', (mac) => mac.tool('TAR', 'exit 2')],
    [
      'another build than was proved',
      'REMOTE_SIGNATURE_GENERATION_MISMATCH',
      (mac) => mac.tool('TAR', 'tar "$@"; echo other >"$2/Contents/cdhash"'),
    ],
    [
      'a program that nobody supervises',
      'UNSUPERVISED_INCUMBENT_REQUIRES_LAUNCHAGENT exe_pids=4001',
      (mac) => rmSync(mac.file('job')),
    ],
    [
      'a state that the new version cannot read',
      'STATE_PREFLIGHT_FAILED status=1',
      (mac) => mac.tool('ENV', 'exit 1'),
    ],
    [
      'a path that is not ours',
      'UNBOUND_DEPLOY_PATH_PRESENT',
      (mac) => mac.write('Applications/Orlend Ruvoded.app.previous', ''),
    ],
  ])('leaves the version before at work after %s', async (_what, word, change) => {
    const mac = makeMac()
    change(mac)
    const { status, stderr } = await mac.install()
    // The provider turns status 12 into the disposition not-started, which is a true report only
    // if build b is still installed and running, as the next lines check.
    expect(status).toBe(12)
    expect(stderr).toContain(word)
    expect(mac.installed()).toBe('b')
    expect(mac.has('pid')).toBe(true)
    expect(mac.has('Applications/.orlend-command-deploy.lock')).toBe(false)
  })

  it('gives way to a run that is alive', async () => {
    const mac = makeMac()
    // The first run waits inside its tar until the file go appears. Paths are written into the
    // command because a tool set through mac.tool gets no mac variable.
    const wait = `while [ ! -f '${mac.file('go')}' ]; do sleep 0.1; done`
    mac.tool('TAR', `: >'${mac.file('receives')}'; ${wait}; exec tar "$@"`)
    const first = mac.install()
    await expect.poll(() => mac.has('receives')).toBe(true)
    expect(await mac.install()).toMatchObject({
      status: 8,
      stderr: expect.stringContaining('DEPLOY_ALREADY_IN_PROGRESS'),
    })
    mac.write('go', '')
    expect(await first).toMatchObject({ status: 0 })
    expect(mac.installed()).toBe('c')
  })

  it('is finished by the next run when the new version does not come up', async () => {
    const mac = makeMac()
    // The OSASCRIPT tool serves as a hook during the run: it creates the file sick, after which
    // kickstart exits with 113 and no process appears. The status is 13 and not 12, so the
    // provider would call the outcome indeterminate.
    mac.tool('OSASCRIPT', `: >'${mac.file('sick')}'`)
    expect(await mac.install()).toMatchObject({
      status: 13,
      stderr: expect.stringContaining('NEW_LAUNCHD_PID_NOT_PROVEN\nDEPLOY_FORWARD_REPAIR_REQUIRED'),
    })
    // That version never comes up: only the next one does.
    mac.tool('OSASCRIPT', `rm '${mac.file('sick')}'`)
    expect(await mac.install({ cdHash: 'd'.repeat(40) })).toMatchObject({ status: 0 })
    expect([mac.installed(), leftovers(mac)]).toEqual(['d', []])
  })

  it('can be killed at any time: even a next run that fails makes the machine work again', async () => {
    // SIGKILL lets no trap tidy up, and the status is then null. The second run gets bytes that
    // are no archive and fails with 12, yet it must leave a running program and no stray files.
    // Either build is right, since the kill may come before or after the switch from b to c.
    const killed = async (killAt: string) => {
      const mac = makeMac()
      expect(await mac.install({ killAt }), killAt).toMatchObject({ status: null })
      const failing = await mac.install({ input: Buffer.from('nonsense') })
      expect(failing, killAt).toMatchObject({ status: 12 })
      expect(mac.installed(), killAt).toMatch(/[bc]/)
      expect([mac.has('pid'), leftovers(mac)], killAt).toEqual([true, []])
    }
    // Each point gets a Mac of its own, so the runs can go side by side. A string must occur
    // literally in the script or install throws; the newline after load_job makes it match only
    // where the name ends its line.
    await Promise.all(
      [
        'trap finish EXIT',
        '"$TAR" -C',
        'within 30 is_down || stop',
        '/bin/rmdir "$app" || stop',
        'move "$incoming_plist"',
        'load_job\n',
        '/bin/rm -rf "$incoming" "$incoming_plist" "$lock/retired-app"',
        '/bin/mv "$lock"',
      ].map(killed),
    )
  })
})

describe('a deploy to a Mac', () => {
  const host: RemoteHost = {
    id: 'mini',
    label: 'Mini',
    kind: 'remote',
    sshEndpoint: 'box',
    capabilities: ['terminal'],
  }
  const target = {
    host,
    endpoint: 'box',
    sshTarget: parseHostSshRoute(host),
    platform: { platform: 'darwin', kernelName: 'Darwin' },
    progress: ['endpoint ok'],
  } as const

  it('sends a proved release, and holds the terminals closed meanwhile', async () => {
    const mac = makeMac('')
    const processes = createAppProcessPlane({ termGraceMs: 300 })
    const server = await startSshServer({ home: mac.file('home') })
    onTestFinished(async () => {
      await processes.drainOnQuit()
      await server[Symbol.asyncDispose]()
    })
    const ssh = new SshTransport({
      controlDir: mac.file('ssh'),
      sshExecutable: server.program,
      environment: () => Promise.resolve(process.env),
      processes,
    })
    const roads: string[] = []
    // There are two ways to a hold. The ordinary one refuses with three active sessions, while the
    // bootstrap one is granted once its proof says that the package is absent. The roads list
    // records the way taken and the release.
    const terminals: TerminalRoutes = {
      acquireRemoteHostMaintenance: async () => {
        roads.push('asked')
        const evidence = { activeTerminalSessions: 3, observationId: 'tm_0123456789abcdef' }
        return { acquired: false, reason: 'active_sessions', evidence }
      },
      acquireRemoteHostBootstrapMaintenance: async (hostId, { prove }) => {
        expect(await prove({ hostId, endpoint: 'box' })).toMatchObject({ packageState: 'absent' })
        roads.push('proved')
        return { release: () => roads.push('released') > 0 }
      },
    }
    makeMacBundle(mac.file('release'), 'b'.repeat(40))
    const zip = mac.file('release.zip')
    // The archive is a tar in spite of its name, because the DITTO tool of the simulated Mac
    // unpacks with tar.
    execFileSync('tar', ['-cf', zip, '-C', mac.file('release'), '.'])
    const sha256 = createHash('sha256').update(readFileSync(zip)).digest('hex')
    const toolNames: Record<string, string> = { ditto: 'DITTO', codesign: 'CODESIGN', plutil: 'PLUTIL' }
    const artifacts = (digest: string) =>
      makeProductionDarwinArtifactAuthority({
        maker: MAKER,
        environment: { ORLEND_REMOTE_RELEASE_ZIP: zip, ORLEND_REMOTE_RELEASE_ZIP_SHA256: digest },
        run: (tool, args, options) =>
          runProcess(mac.file(`tools/${toolNames[basename(tool)]}`), args, options),
      })
    const provider = (digest = sha256) =>
      makeDarwinRemoteDeploymentProvider({
        artifacts: artifacts(digest),
        terminals,
        maker: MAKER,
        runtime: mac.runtime,
      })

    // A wrong digest ends the deploy while the artifact is resolved, before the Mac is asked
    // anything. That roads later holds just proved and released confirms it.
    expect(await provider('a'.repeat(64)).deploy({ ssh, target })).toMatchObject({
      code: 'not_found',
      message: 'deploy artifact unavailable — release ZIP digest does not match expected sha256',
    })
    expect(await provider().deploy({ ssh, target })).toMatchObject({
      ok: true,
      detail: 'Mini (box): app installed; term + browser control sockets ready',
      disposition: 'ready',
      version: '1.2.9',
    })
    expect([mac.installed(), roads]).toEqual(['b', ['proved', 'released']])

    const busy = { message: expect.stringContaining('3 Orlend terminal session(s) active.') }
    expect(await provider().deploy({ ssh, target })).toMatchObject({ ok: false, ...busy })
    // A machine that does not answer in time may have terminals, too.
    rmSync(mac.file('Applications'), { recursive: true })
    // Only the probe with /bin/test times out; the home lookup still reaches the server. With the
    // Applications folder gone an answered probe would say absent, so the refusal comes from the
    // timeout.
    const run: SshTransport['run'] = (program) =>
      program.text.includes('/bin/test')
        ? Promise.reject(new SshTimeoutError({ endpoint: 'box', operation: 'one-shot', timeoutMs: 6000 }))
        : ssh.run(program)
    const slow = Object.assign(Object.create(ssh) as SshTransport, { run })
    expect(await provider().deploy({ ssh: slow, target })).toMatchObject({ ok: false, ...busy })
  })

  it('takes only an application that was signed by its maker', () => {
    const appPath = '/x/Orlend Ruvoded.app'
    const signature = `Executable=${appPath}/Contents/MacOS/Orlend Ruvoded
Identifier=brannoc.orlendcommand
CodeDirectory v=20500 size=99 flags=0x10000(runtime) hashes=9
Signature size=8999
Authority=${MAKER.signingAuthority}
Authority=Apple Root CA
TeamIdentifier=${MAKER.teamIdentifier}
CDHash=${'AB'.repeat(20)}
`
    // replace changes the first match only, and the empty defaults change nothing. So 'Authority='
    // puts Somebody in front of the chain, and '=ABCDE' hits the TeamIdentifier line, since in the
    // authority line that text follows a bracket.
    const validate = (from = '', to = '') =>
      validateLocalBundleProvenance(
        {
          appPath,
          identifier: 'brannoc.orlendcommand',
          executable: 'Orlend Ruvoded',
          version: '1.2.9',
          signature: signature.replace(from, to),
        },
        MAKER,
      )
    expect(validate()).toEqual({ appPath, version: '1.2.9', cdHash: 'ab'.repeat(20) })
    for (const [from, to, message] of [
      ['(runtime)', '(adhoc,runtime)', 'code signature must use hardened runtime and may not be ad-hoc'],
      ['(runtime)', '(none)', 'code signature must use hardened runtime and may not be ad-hoc'],
      ['CDHash=', `CDHash=1\nCDHash=`, 'code signature must contain exactly one CDHash'],
      [
        'Authority=',
        'Authority=Somebody\nAuthority=',
        'code signature authority does not match Orlend policy',
      ],
      ['=ABCDE', '=XBCDE', 'code signature team does not match Orlend'],
      ['=8999', '=0', 'code signature must be a non-empty Developer ID signature'],
    ] as const) {
      expect(() => validate(from, to)).toThrow(message)
    }
  })

  // One final line break is required and just one is removed, so a second break makes the output
  // invalid. The root '/' fails because at least one named part is needed.
  it.each([
    ['/Users/a\n', '/Users/a'],
    ['/Users/a', undefined],
    ['/Users/a/\n', undefined],
    ['/Users//a\n', undefined],
    ['/Users/./a\n', undefined],
    [' /Users/a\n', undefined],
    ['/Users/a\n\n', undefined],
    ['/\n', undefined],
  ])('reads the home %j', (output, home) => {
    expect(decodeRemoteHomeDirectoryOutput(output)).toBe(home)
  })
})
