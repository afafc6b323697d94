/*
 * Lets a real ssh server start commands that connect to a local socket, and checks whether
 * comesThroughSsh sees another machine behind each connection. The last test compares
 * programFromPs with a live child.
 */
import { spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import type { Socket } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { startSshServer } from '../../test/harness/ssh-server.ts'
import type { SshServer } from '../../test/harness/ssh-server.ts'
import { makeProcessIdentityMap } from './identity-map.ts'
import { comesThroughSsh, programFromPs } from './remote-caller.ts'

/**
 * Kept short because the path of a Unix socket may have only about a hundred bytes.
 */
const home = mkdtempSync('/tmp/rc-')
const relay = join(import.meta.dirname, '../../cli/orlend-station/main.ts')
/**
 * Each connection goes to the `judge` that has waited longest; one that nobody awaits would throw.
 */
const callers: ((socket: Socket) => void)[] = []
const server = createServer((socket) => callers.shift()!(socket.on('error', () => {})))
let machine: SshServer

beforeAll(async () => {
  mkdirSync(join(home, '.orlend/station'), { recursive: true })
  server.listen(join(home, '.orlend/station/control.sock'))
  machine = await startSshServer({ home })
})
afterAll(async () => {
  await machine[Symbol.asyncDispose]()
  server.close()
  rmSync(home, { recursive: true })
})

/** What is said of the one who comes in when another machine asks for this command. */
async function judge(command: string, map = makeProcessIdentityMap()): Promise<boolean> {
  // Queued before ssh starts, so the connection cannot arrive first. The socket stays open until
  // the verdict, since the peer's pid is read from it.
  const caller = new Promise<Socket>((resolve) => callers.push(resolve))
  const ssh = spawn(machine.program, ['box', command], { stdio: ['pipe', 'ignore', 'inherit'] })
  const socket = await caller
  try {
    return await comesThroughSsh(socket, 'orlend-station', map)
  } finally {
    socket.destroy()
    ssh.kill()
  }
}

it('another machine starts the relay', async () => {
  // Needs a server run by root, or ORLEND_E2E set to 1.
  expect(await judge(`'/opt/Orlend Ruvoded/resources/bin/orlend-station'`)).toBe(true)
})

it('an agent that another machine has started is not that machine', async () => {
  const agent = join(home, 'agent.mjs')
  // The walk goes up from the relay to `agent.mjs`, whose command line lacks `orlend-station`, and
  // stops there with false.
  const script = `import { spawn } from 'node:child_process'
    spawn(process.execPath, [${JSON.stringify(relay)}], { stdio: 'inherit' })`
  writeFileSync(agent, script)
  expect(await judge(`'${process.execPath}' '${agent}'`)).toBe(false)
})

it('an ssh server that an agent runs leads to nobody else', async () => {
  // The command is that of the first test; only this binding, found above the server, turns the
  // answer.
  const map = makeProcessIdentityMap()
  // The server of this test is a child of ours.
  map.bind(process.pid, { agentKey: 'local:claude' })
  expect(await judge(`'/opt/Orlend Ruvoded/resources/bin/orlend-station'`, map)).toBe(false)
})

it('a system that tells about processes only through a tool says the same, also of a long command', async () => {
  // `read` keeps the shell alive on its open input. The hundred letters push `orlend-station` past
  // column 79, so a cut line would fail the last check.
  const program = spawn('/bin/sh', ['-c', 'read -r line', 'x'.repeat(100), 'orlend-station'])
  // A Mac cuts its lines off at the 79th character, if it may.
  vi.stubEnv('COLUMNS', '79')
  const { name, ...told } = (await programFromPs(program.pid!))!
  vi.unstubAllEnvs()
  program.kill()
  expect(name).not.toBe('')
  expect(told).toMatchObject({ pid: program.pid, parentPid: process.pid, uid: process.getuid!() })
  expect(told.command).toMatch(/orlend-station$/)
})
