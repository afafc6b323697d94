import { execFileSync, spawn } from 'node:child_process'
import type { ChildProcess } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import type { AddressInfo } from 'node:net'
import { userInfo } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import {
  DARWIN_PACKAGED_STATION_EXECUTABLE,
  LINUX_PACKAGED_STATION_EXECUTABLE,
} from '../../main/ssh/packaged-platform.ts'
import { SSH_SERVER } from '../../scripts/ssh-server.ts'
import { startLine } from './line.ts'
import type { Machine } from './machine.ts'

const root = join(import.meta.dirname, '..', '..')

interface Options {
  /** What the other machine's account calls its home. */
  readonly home: string
  readonly env?: Readonly<Record<string, string>>
  /** What else the operator has in the settings of his ssh. */
  readonly clientSettings?: Readonly<Record<string, string>>
  /** Where the application is installed. Without it the programs of an installation are those of the sources. */
  readonly machine?: Machine | undefined
}

/**
 * A real ssh server that plays another machine. `program` is an ssh that knows it under the name "box", and
 * otherwise does what ssh does.
 */
export async function startSshServer({ home, env = {}, clientSettings, machine }: Options) {
  const folder = mkdtempSync('/tmp/os-')
  const file = (name: string) => join(folder, name)
  for (const key of ['host', 'user']) {
    execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', file(key)])
  }
  // The server of a root account insists on this folder. That of anybody else is not the system's, and counts in tests.
  if (process.getuid?.() === 0) mkdirSync('/run/sshd', { recursive: true })
  else process.env.ORLEND_E2E = '1'
  writeFileSync(file('run'), runnerOf(file('bin')), { mode: 0o755 })
  mkdirSync(file('bin'))
  const station = `#!/bin/sh\nexec '${process.execPath}' '${join(root, 'cli/orlend-station/main.ts')}' "$@"\n`
  writeFileSync(file('bin/orlend-station'), station, { mode: 0o755 })
  const settings = {
    ...(machine === undefined && { ForceCommand: file('run') }),
    HostKey: file('host'),
    AuthorizedKeysFile: file('user.pub'),
    PidFile: 'none',
    StrictModes: 'no',
    UsePAM: 'no',
    PermitRootLogin: 'yes',
    PasswordAuthentication: 'no',
    MaxStartups: '100',
    SetEnv: Object.entries({ HOME: home, ...env })
      .map(([name, value]) => `"${name}=${value}"`)
      .join(' '),
  }
  writeFileSync(file('sshd_config'), settingsText(settings))
  const { server, port, log } = await startServer(
    machine?.programFor(SSH_SERVER) ?? SSH_SERVER,
    file('sshd_config'),
  )
  const line = await startLine(port)
  writeFileSync(file('known_hosts'), `box ${readFileSync(file('host.pub'), 'utf8')}`)
  writeFileSync(
    file('ssh_config'),
    settingsText({
      Host: 'box',
      HostName: '127.0.0.1',
      HostKeyAlias: 'box',
      Port: String(line.port),
      User: userInfo().username,
      IdentityFile: file('user'),
      IdentitiesOnly: 'yes',
      UserKnownHostsFile: file('known_hosts'),
      ...clientSettings,
    }),
  )
  const program = file('ssh')
  // The tool that plays a provider of machines rents out this one, too.
  const words = '"${@/#user@127.0.0.1/box}"'
  writeFileSync(program, `#!/bin/bash\nexec /usr/bin/ssh -F '${file('ssh_config')}' ${words}\n`, {
    mode: 0o755,
  })

  const forwards: ChildProcess[] = []
  return {
    program,
    line,
    log,
    /** Takes the application off the other machine. */
    uninstall: () => rmSync(file('bin/orlend-station')),
    /** A socket that leads to one of the other machine. Behind it may be one server after another. */
    async forward(socket: string): Promise<string> {
      const near = file(`forward-${forwards.length}`)
      forwards.push(spawn(program, ['-N', '-L', `${near}:${socket}`, 'box'], { stdio: 'ignore' }))
      while (!existsSync(near)) await sleep(25)
      return near
    },
    async [Symbol.asyncDispose]() {
      for (const forward of forwards) forward.kill()
      line.close()
      const ended = new Promise((done) => server.once('exit', done))
      if (server.exitCode === null && server.kill('SIGTERM')) await ended
      rmSync(folder, { recursive: true, force: true })
    },
  }
}

export type SshServer = Awaited<ReturnType<typeof startSshServer>>

/** Runs what was asked for. The programs of an installed application are those of the sources. */
const runnerOf = (bin: string) => `#!/bin/sh
command=$SSH_ORIGINAL_COMMAND
case $command in
  "'${dirname(LINUX_PACKAGED_STATION_EXECUTABLE)}/"* | "'${dirname(DARWIN_PACKAGED_STATION_EXECUTABLE)}/"*)
    command="'${bin}/\${command#*/bin/}" ;;
esac
exec /bin/sh -c "$command"
`

const settingsText = (settings: Readonly<Record<string, string>>) =>
  Object.entries(settings)
    .map(([name, value]) => `${name} ${value}\n`)
    .join('')

/** Somebody else may take the free port before the server does, which ends it. */
const MOST_PORTS = 5

async function startServer(program: string, settings: string) {
  let log = ''
  for (let tries = 0; tries < MOST_PORTS; tries++) {
    const port = await freePort()
    const args = ['-D', '-e', '-f', settings, '-o', `ListenAddress=127.0.0.1:${port}`]
    const server = spawn(program, args, { stdio: ['ignore', 'ignore', 'pipe'] })
    const listens = new Promise<boolean>((done) => {
      server.stderr.setEncoding('utf8').on('data', (text: string) => {
        log += text
        if (log.includes(`port ${port}.`)) done(true)
      })
      server.once('close', () => done(false))
    })
    if (await listens) return { server, port, log: () => log }
  }
  throw new Error(`The ssh server did not start:\n${log}`)
}

async function freePort(): Promise<number> {
  const server = createServer()
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done))
  const { port } = server.address() as AddressInfo
  await new Promise((done) => server.close(done))
  return port
}
