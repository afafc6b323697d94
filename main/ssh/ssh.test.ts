/*
 * Tests the ssh code from its pure parts up to whole connections. The first group feeds routes,
 * words and platform answers to functions that need no server. The second runs commands against a
 * server on this same machine, so its tests can look at remote files and processes directly; they
 * share one transport, one process plane and one folder, which is also the remote home. What a
 * test leaves in that folder is there for the tests after it.
 */
import { once } from 'node:events'
import {
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { connect, createServer } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { startSshServer } from '../../test/harness/ssh-server.ts'
import type { SshServer } from '../../test/harness/ssh-server.ts'
import { createAppProcessPlane } from '../process/app-process-plane.ts'
import { makeMarker, runningWith, until } from '../process/testing/running.ts'
import { DialPermits } from './dial-permits.ts'
import { SshExitError } from './failures.ts'
import { RemotePackagedPlatform, resolveRemotePackagedPlatform } from './packaged-platform.ts'
import { daemonHandoff, homeDirectoryLookup, oneShot, dedicatedStream, unixForward } from './programs.ts'
import { makeRemoteCommand, makeRemoteStdin, parseRemoteUnixSocketPath } from './remote-command.ts'
import { remoteCat, remoteHerdrCli, remoteHostProbe, remoteProductVersion } from './remote-commands.ts'
import { parseSshRoute } from './route.ts'
import type { SshLease } from './ssh-lease.ts'
import { SshTransport } from './ssh-transport.ts'
import { allowedSshEnvironment, commandWords } from './ssh-words.ts'

describe('what is let into the words of ssh', () => {
  const endpointRefused = 'SSH endpoint must be a bounded option-safe host or SSH config alias'
  it.each([
    ['a'.repeat(255), undefined],
    ['me@[fe80::1%en0]', undefined],
    ['a'.repeat(256), endpointRefused],
    ['-oProxyCommand=x', endpointRefused],
    ['a b', endpointRefused],
    ['a/b', endpointRefused],
    ['', endpointRefused],
    [undefined, endpointRefused],
  ])('endpoint %s', (endpoint, refusal) => {
    // A refused endpoint comes with a bad identity file as well. The expected message is still the
    // one about the endpoint, which fixes the order of the two checks.
    const parse = () => parseSshRoute({ endpoint, identityFile: refusal && 'relative' })
    if (refusal === undefined) expect(parse().endpoint).toBe(endpoint)
    else expect(parse).toThrow(refusal)
  })

  // The second path is absolute and still refused: its line break could start a setting of its
  // own.
  it.each([
    ['relative', {}, 'SSH identity file must be a bounded absolute path'],
    ['/k\nProxyCommand x', {}, 'SSH identity file must be a bounded absolute path'],
    ['/k', { hostKeyPolicy: 'no' }, 'SSH host-key policy is invalid'],
  ])('identity %s', (identityFile, more, refusal) => {
    expect(() => parseSshRoute({ endpoint: 'box', identityFile, ...more })).toThrow(refusal)
  })

  it('every word has its place, and a path with blanks stays one', () => {
    const route = parseSshRoute({ endpoint: 'box', identityFile: '/keys/a"b c', hostKeyPolicy: 'accept-new' })
    // The base settings come first, twelve of them with two words each, so 24 words are skipped. A
    // setting added to or taken from that list shifts this number.
    expect(commandWords(route, 'true').slice(24)).toEqual([
      '-o',
      String.raw`IdentityFile="/keys/a\"b c"`,
      '-o',
      'IdentitiesOnly=yes',
      '-o',
      'StrictHostKeyChecking=accept-new',
      '-o',
      'ClearAllForwardings=yes',
      '-o',
      'ControlMaster=no',
      '-o',
      'ControlPath=none',
      '-o',
      'Compression=yes',
      'box',
      'true',
    ])
    // As homes are named on machines that a company looks after.
    expect(remoteCat('/home/ada@corp.example/key').render()).toBe(`'/bin/cat' '/home/ada@corp.example/key'`)
    // HOME is on the list of names and LC_ALL fits the pattern for locales. The token matches
    // neither, and USER is on the list but has no value, so both drop out.
    const environment = { HOME: '/h', LC_ALL: 'C', ORLEND_TOKEN: 'secret', USER: undefined }
    expect(allowedSshEnvironment(environment)).toEqual(['HOME=/h', 'LC_ALL=C'])
  })

  // Each row is a function, so that it throws inside the expectation and not while the table is
  // built. Several rows lie one past a round number, such as 257 arguments, 65,537 characters or
  // 16 MiB and one byte.
  it.each([
    () => makeRemoteCommand('-rf'),
    () => makeRemoteCommand('a\nb'),
    () => makeRemoteCommand('a', ['\0']),
    () => makeRemoteCommand('a', Array(257).fill('')),
    () => makeRemoteCommand('a', ['a'.repeat(65_537)]),
    () => makeRemoteCommand('a', ['a'.repeat(65_536), 'b'.repeat(65_536)]),
    () => makeRemoteStdin(Buffer.alloc(16 * 1024 * 1024 + 1)),
    () => parseRemoteUnixSocketPath('/a:b'),
    () => parseRemoteUnixSocketPath(`/${'a'.repeat(103)}`),
    () => remoteCat('/etc/../shadow'),
    () => remoteCat('relative'),
    () => remoteHerdrCli(['']),
    () => remoteHostProbe(['tailscale', 'serve', 'reset']),
    () => remoteHostProbe(['lsof', '-nP', '-iTCP', '-sTCP:LISTEN', '-a', '-p', '1,,2']),
  ])('refuses %s', (make) => {
    expect(make).toThrow(expect.objectContaining({ _tag: 'SshInputError' }))
  })

  // The line end is part of a good answer: Linux without it is malformed, as are two lines.
  // FreeBSD is well formed and fails for another reason.
  it.each([
    ['Darwin\n', 'darwin'],
    ['Linux\n', 'linux'],
    ['FreeBSD\n', 'unsupported'],
    ['Linux\nLinux\n', 'malformed'],
    ['Linux', 'malformed'],
  ])('a machine that says %j', (output, outcome) => {
    const decode = () => RemotePackagedPlatform.decode('box', output)
    if (outcome === 'darwin' || outcome === 'linux') expect(decode().name).toBe(outcome)
    else expect(decode).toThrow(expect.objectContaining({ reason: outcome }))
  })
})

describe('another machine', () => {
  const folder = mkdtempSync('/tmp/ot-')
  // Serves as the argument of sleep in remote scripts, by which runningWith can find those
  // processes again.
  const marker = makeMarker()
  const processes = createAppProcessPlane({ termGraceMs: 300 })
  const route = parseSshRoute({ endpoint: 'box' })
  let server: SshServer
  let ssh: SshTransport

  beforeAll(async () => {
    // Settings an operator may have that would spoil a plain command. The words given to ssh set
    // all three otherwise, and ssh prefers its command line to its settings file. With a
    // RemoteCommand in force it would refuse to take another command at all.
    const clientSettings = { RemoteCommand: 'tmux attach', RequestTTY: 'force', ForwardAgent: 'yes' }
    server = await startSshServer({ home: folder, clientSettings })
    ssh = new SshTransport({
      controlDir: join(folder, 'ssh'),
      sshExecutable: server.program,
      environment: () => Promise.resolve(process.env),
      processes,
    })
  })
  afterAll(async () => {
    // The drain comes while the server still runs, and the folder goes last because the server has
    // its home there. A drain that is not clean fails the group.
    expect(await processes.drainOnQuit()).toMatchObject({ clean: true })
    await server[Symbol.asyncDispose]()
    rmSync(folder, { recursive: true, force: true })
  })

  // The word after the script becomes $0, so the first of the args is $1.
  const sh = (script: string, ...args: string[]) =>
    makeRemoteCommand('/bin/sh', ['-c', script, 'sh', ...args])

  it('runs a command with exactly its words and its input', async () => {
    // Each word would change if a shell read it once more: the empty one would vanish, the two
    // blanks would shrink to one, the star would become file names. The brackets in the output
    // show where each word begins and ends.
    const words = ['', "it's", 'a  b', '$HOME `id` \\ "x"', 'line\nbreak', '--', '*']
    const command = sh('for word; do printf "[%s]" "$word"; done; cat', ...words)
    const output = await ssh.run(oneShot(route, command, { input: makeRemoteStdin('déjà vu') }))
    expect(output.stdout).toBe(`${words.map((word) => `[${word}]`).join('')}déjà vu`)
    expect(await ssh.run(homeDirectoryLookup(route))).toMatchObject({ stdout: `${folder}\n` })
    expect((await resolveRemotePackagedPlatform(ssh, route)).name).toBe(process.platform)
    await ssh.warm(route)
  })

  it('finds the tools that the account finds at a login', async () => {
    mkdirSync(join(folder, 'tools'))
    writeFileSync(join(folder, 'tools/herdr'), '#!/bin/sh\necho "$@"', { mode: 0o755 })
    // The profile also prints a greeting. The output expected below lacks it, so what a login
    // prints must not mix with what the tool prints.
    writeFileSync(join(folder, '.profile'), `echo welcome; PATH='${folder}/tools':$PATH`)
    expect(await ssh.run(oneShot(route, remoteHerdrCli(['pane', 'a b'])))).toMatchObject({
      stdout: 'pane a b\n',
    })
    // 127 is the code by which a shell says that it found no such command.
    await expect(ssh.run(oneShot(route, remoteProductVersion('hermes')))).rejects.toMatchObject({ code: 127 })
  })

  // The second script writes one byte more than 8 MiB, which is 8,388,608.
  it.each([
    ['what it complained about', 'echo no >&2; exit 3', { _tag: 'SshExitError', code: 3, stderr: 'no\n' }],
    ['too much output', 'head -c 8388609 /dev/zero', { _tag: 'SshOutputLimitError', stream: 'stdout' }],
    ['that it took too long', `sleep ${marker}`, { _tag: 'SshTimeoutError', timeoutMs: 1500 }],
  ])('says %s', async (_what, script, failure) => {
    // The row about time gives its 1500 ms both as the limit of the run and as a field of the
    // expected error. The other rows get 20 seconds.
    const { timeoutMs = 20_000 } = failure as { readonly timeoutMs?: number }
    await expect(ssh.run({ ...oneShot(route, sh(script)), timeoutMs })).rejects.toMatchObject(failure)
  })

  it('that is not there is told from a command that failed', async () => {
    const nowhere = parseSshRoute({ endpoint: 'nobody@127.0.0.1' })
    // ssh keeps 255 for its own failures; otherwise it passes on the code of the remote command.
    await expect(ssh.run(oneShot(nowhere, sh('true')))).rejects.toMatchObject({ code: 255 })
  })

  it('that refuses a key is left alone until a key has changed, or the operator wants to know', async () => {
    const file = (name: string) => join(server.program, '..', name)
    const [own, key] = [parseSshRoute({ endpoint: 'box', identityFile: file('user') }), file('user.pub')]
    const knock = (way = own) => ssh.run(oneShot(way, sh('true')))
    // Counts the connections that reached the server and ended before a login. A refusal the
    // transport gives from memory leaves no such line, which is how the two are told apart.
    const knocks = () => server.log().match(/authenticating user .* \[preauth\]/g)?.length ?? 0
    const allowed = readFileSync(key)
    writeFileSync(key, '')
    const refusal = { code: 255, stderr: expect.stringContaining('Permission denied (publickey') }
    for (let attempt = 0; attempt < 2; attempt++) await expect(knock()).rejects.toMatchObject(refusal)
    // The operator logs in elsewhere, over a connection that others can share.
    mkdirSync(join(homedir(), '.ssh'))
    // A new socket changes the .ssh folder but no key, so the next knock must still be answered
    // from memory: three refusals so far, one line in the log.
    const shared = createServer().listen(join(homedir(), '.ssh/shared'))
    await once(shared, 'listening')
    await expect(knock()).rejects.toMatchObject(refusal)
    shared.close()
    await expect.poll(knocks).toBe(1)
    // Also while somebody else has begun to look.
    const looking = knock()
    // Forgets the refusal while a knock is already under way. That knock still ends in a refusal,
    // but the count of 2 shows that it went to the server.
    ssh.knockAgain('box')
    await expect(looking).rejects.toMatchObject(refusal)
    await expect.poll(knocks).toBe(2)

    writeFileSync(key, allowed)
    // The server would accept the key again by now, so a refusal here can only come from memory.
    await expect(knock()).rejects.toMatchObject(refusal)
    // The new time is older than the one before, so a change in either direction has to count, not
    // just a newer file.
    utimesSync(file('user'), 1, 1)
    await knock()
    expect(knocks()).toBe(2)
    // What a command over there may not do says nothing about the keys.
    const denied = sh('echo "Permission denied (publickey)" >&2; exit 1')
    await expect(ssh.run(oneShot(own, denied))).rejects.toMatchObject({ code: 1 })
    await knock()
  })

  it('talks over a stream until the stream is closed', async () => {
    // The script sleeps on after cat has seen the end of its input, so close must end the program
    // and cannot just wait for it.
    const lease = await ssh.connect(
      dedicatedStream(route, sh(`echo ready; cat; sleep ${marker}`)),
      async (open) => {
        await open.write(Buffer.from('ping'))
        expect(await read(open, 'ready\nping'.length)).toBe('ready\nping')
        return open
      },
    )
    // One byte over the limit is refused without harm to the stream, as the next write shows.
    await expect(lease.write(Buffer.alloc(1024 * 1024 + 1))).rejects.toThrow('1 MiB write boundary')
    await lease.writeSensitive(Buffer.from('secret'))
    expect(await read(lease, 6)).toBe('secret')
    await lease.close()
    expect(lease.isRunning).toBe(false)
    await expect(lease.write(Buffer.from('late'))).rejects.toThrow('already closed')
  })

  it('that ends a stream before it is ready ends the wait too', async () => {
    // This callback never settles, so only the end of the remote program can end the wait. Even
    // code 0 is a failure before the stream is ready.
    const never = () => new Promise<never>(() => {})
    await expect(ssh.connect(dedicatedStream(route, sh('exit 0')), never)).rejects.toMatchObject({ code: 0 })
    // Here the callback watches the exit code itself, and the error it throws is the one the
    // caller gets.
    const observed = ssh.connectWithExitObservation(dedicatedStream(route, sh('exit 64')), async (lease) => {
      throw new SshExitError({ endpoint: 'box', operation: 'stream', code: await lease.exitCode })
    })
    await expect(observed).rejects.toMatchObject({ code: 64 })
  })

  it('takes a long transfer, and must end a conversation well', async () => {
    const chunks = Array.from({ length: 20 }, () => Buffer.alloc(500_000, 'a'))
    const transfer = (script: string) =>
      ssh.transfer(dedicatedStream(route, sh(script)), toStream(chunks), 20_000)
    expect((await transfer('wc -c')).stdout.trim()).toBe('10000000')
    // The script ends without reading its input. The caller must still learn the code and the
    // output so far, not merely that writing failed.
    await expect(transfer('echo half; exit 3')).rejects.toMatchObject({ code: 3, stdout: 'half\n' })
    const converse = (script: string) =>
      ssh.transact(dedicatedStream(route, sh(script)), async (lease) => {
        await lease.write(Buffer.from('question\n'))
        return read(lease, 6)
      })
    expect(await converse('read line; printf answer')).toBe('answer')
    // The answer arrives whole, yet the bad exit code afterwards turns the conversation into a
    // failure.
    await expect(converse('read line; printf answer; exit 1')).rejects.toMatchObject({ code: 1 })
  })

  it('lends a socket for as long as the forward runs', async () => {
    const remote = join(folder, 'far.sock')
    const far = createServer((socket) => socket.pipe(socket)).listen(remote)
    // As after a crash, and as long as somebody listens.
    const [abandoned, live] = ['0', '1'].map((digit) => join(folder, 'ssh', `f-${digit.repeat(32)}`))
    mkdirSync(join(folder, 'ssh'))
    const gone = createServer().listen(join(folder, 'gone.sock'))
    // Closing a server removes the path it listened on, but not a second link to the socket. What
    // remains is a socket file with nobody behind it, while the other link leads to a server that
    // still listens.
    linkSync(join(folder, 'gone.sock'), abandoned!)
    await new Promise((done) => gone.close(done))
    linkSync(remote, live!)

    const forward = await ssh.forward(unixForward(route, parseRemoteUnixSocketPath(remote)))
    // The mask 0177 that ssh is given takes all but reading and writing by the owner from the
    // socket. The folder was made above with the default mode, so forward must have narrowed it.
    expect(statSync(forward.localSocket).mode & 0o777).toBe(0o600)
    expect(statSync(join(folder, 'ssh')).mode & 0o777).toBe(0o700)
    expect([abandoned, live].map((path) => existsSync(path!))).toEqual([false, true])
    const near = connect(forward.localSocket)
    near.write('over there')
    const answer = await new Promise((done) => near.once('data', (bytes) => done(String(bytes))))
    expect(answer).toBe('over there')
    near.destroy()
    await forward.close()
    expect(existsSync(forward.localSocket)).toBe(false)
    far.close()
  })

  it('keeps a program that was handed over', async () => {
    const witness = join(folder, 'handed')
    const value = await ssh.handoff(
      daemonHandoff(route, sh(`echo > "$1"; sleep ${marker}`, witness)),
      async () => {
        // The callback decides when the program counts as handed over, here once its file exists.
        await until(() => existsSync(witness))
        return 'there'
      },
    )
    expect(value).toBe('there')
    const [pid] = runningWith(marker)
    expect(pid).toBeGreaterThan(0)
    // Nothing else ends a program that was handed over, so the test does it by hand.
    for (const one of runningWith(marker)) process.kill(one)
  })

  it('is not knocked at by more than two at once', async () => {
    const log = join(folder, 'knocks')
    writeFileSync(log, '')
    const knock = sh('echo in >> "$1"; sleep 0.3; echo out >> "$1"', log)
    await Promise.all(Array.from({ length: 5 }, () => ssh.run(oneShot(route, knock))))
    const { stdout } = await ssh.run(oneShot(route, sh('cat "$1"', log)))
    let inside = 0
    const most = Math.max(
      ...stdout
        .trim()
        .split('\n')
        .map((line) => (inside += line === 'in' ? 1 : -1)),
    )
    expect(most).toBeLessThanOrEqual(2)
    expect(inside).toBe(0)
  })
})

it('machines that never answer do not stand in the way to others', async () => {
  const permits = new DialPermits()
  // Seven holds that never settle, each under another name. If they used up what all machines
  // share, the wait below would never end.
  for (let i = 0; i < 7; i++) void permits.hold(`gone-${i}`, () => new Promise(() => {}))
  expect(await permits.hold('there', async () => 'answer')).toBe('answer')
})

/**
 * Gathers pieces until there are at least so many characters, and waits for more whenever the
 * buffer is empty. A piece is added whole, so the text can be longer than asked for.
 */
async function read(lease: SshLease, length: number): Promise<string> {
  let text = ''
  while (text.length < length) {
    const piece = lease.stdout.read() as Buffer | null
    if (piece === null) await new Promise((done) => lease.stdout.once('readable', done))
    else text += String(piece)
  }
  return text
}

async function* toStream(chunks: readonly Uint8Array[]): AsyncIterable<Uint8Array> {
  yield* chunks
}
