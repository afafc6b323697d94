/*
 * Tests RemoteTerminals against a real session host, control server and ssh server, all on this
 * computer. Between them lies a small relay that can swallow answers or break off, which
 * reachFarTerminals builds and takes down again. The tests cover a line that breaks during a
 * write, a very long text followed at once by a release, and a connection that is ready only after
 * its successor.
 */
import { hash } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createConnection, createServer } from 'node:net'
import type { Socket } from 'node:net'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import type { TermHostEvent } from '../../shared/ipc/records/terminal.ts'
import { startSshServer } from '../../test/harness/ssh-server.ts'
import { createAppProcessPlane } from '../process/app-process-plane.ts'
import { until } from '../process/testing/running.ts'
import { TermControlClient } from './control-client.ts'
import { startTermControlServer } from './control-server.ts'
import { RemoteTerminals } from './remote-terminals.ts'
import { LocalSessionHost } from './session-host.ts'

/** The terminals of another machine, on a line that can lose what comes back and can be cut. */
async function reachFarTerminals() {
  const home = mkdtempSync('/tmp/tr-')
  const processes = createAppProcessPlane({ termGraceMs: 300 })
  const host = new LocalSessionHost({ processes, killGraceMs: 100 })
  const server = await startTermControlServer(host, { home })
  const machine = await startSshServer({ home })
  const door = await machine.forward(server.socketPath)
  const ends: Socket[] = []
  let isDeaf = false
  const line = createServer((near) => {
    const far = createConnection(door)
    near.pipe(far)
    // Only the way back can go deaf. What is typed still reaches the terminal, so a write can
    // arrive without its sender ever hearing of it.
    far.on('data', (bytes) => isDeaf || near.write(bytes))
    // An error event without a listener would end the test process, and cutting a connection may
    // cause one at its other end.
    for (const end of [near, far]) ends.push(end.on('error', () => {}))
  }).listen(join(home, 'line'))
  const far = new RemoteTerminals()
  // Takes the place of the way over ssh that the app uses. The token is read anew for each
  // connection, and the client is led through the relay.
  far.connect = async () => {
    const token = readFileSync(join(home, '.orlend/term/token'), 'utf8').trim()
    const client = await TermControlClient.connect({ socketPath: join(home, 'line'), token })
    return { client, close: async () => client.close() }
  }
  // Taken down from the near end to the far one: first the clients, then the relay and the
  // servers, then the sessions and their processes. The folder comes last, since the sockets and
  // the token lie in it.
  onTestFinished(async () => {
    await far.closeAll()
    line.close()
    await server.drainOnQuit()
    await machine[Symbol.asyncDispose]()
    await host.shutdownAll()
    await processes.drainOnQuit()
    rmSync(home, { recursive: true })
  })
  return {
    far,
    host,
    loseAnswers: () => (isDeaf = true),
    cut: () => {
      isDeaf = false
      // Emptying the list as it goes leaves only later connections for the next cut.
      for (const end of ends.splice(0)) end.destroy()
    },
  }
}

it('a line that breaks is told to whoever looks at a terminal, and what was typed counts as unknown', async () => {
  const { far, host, loseAnswers, cut } = await reachFarTerminals()
  const events: TermHostEvent[] = []
  far.events.add((event) => events.push(event))
  host.create({ bindingId: 'b', launch: { kind: 'command', argv: ['/bin/cat'] } })
  const attached = await far.attach('box', { bindingId: 'b', mode: 'control' })
  if (!attached.ok) throw new Error(attached.message)
  const { leaseId, epoch } = attached.lease

  loseAnswers()
  const writing = far.write('box', leaseId, 'once\r')
  // The write fails while the test is still waiting for something else. This keeps the rejection
  // from counting as unhandled, and the expectation below still sees it.
  writing.catch(() => {})
  const printed = () => host.attach({ bindingId: 'b', mode: 'observe' }, 'journal')
  // The text is at the program before the line is cut, so the failed write does not mean that
  // nothing arrived.
  await until(() => JSON.stringify(printed()).includes('once'))
  cut()
  await expect(writing).rejects.toThrow('term control socket closed')
  await until(() => events.some(({ type }) => type === 'lost'))
  expect(events.at(-1)).toEqual({ type: 'lost', bindingId: 'b', epoch, leaseId })

  // A write opens no line. The old one is gone, so the answer is false and nothing is sent.
  expect(await far.write('box', leaseId, 'into nothing')).toBe(false)
  // Attaching does open a new line, and the same epoch shows that the program has outlived the old
  // one.
  expect(await far.attach('box', { bindingId: 'b', mode: 'control' })).toMatchObject({ lease: { epoch } })
})

it('types a text of any length, and stays on the line', async () => {
  const { far, host } = await reachFarTerminals()
  // That makes 4,800,001 bytes, four for each emoji. The x in front moves each surrogate pair to
  // an odd index, so a cut at an even one would go through the middle of a character.
  const text = `x${'😀'.repeat(1_200_000)}`
  const print = `process.stdin.pipe(crypto.createHash('sha1')).setEncoding('hex').pipe(process.stdout)`
  const count = Buffer.byteLength(text)
  // In raw mode the terminal passes the bytes on unchanged and without a limit on the length of a
  // line. "ready" comes after that switch, so nothing is typed too early. The last read keeps the
  // shell going once the hash is printed.
  const script = `stty raw -echo; echo ready; head -c ${count} | "${process.execPath}" -e "${print}"; read x`
  host.create({ bindingId: 'b', launch: { kind: 'command', argv: ['/bin/sh', '-c', script] } })
  const printed = () => JSON.stringify(host.attach({ bindingId: 'b', mode: 'observe' }, 'journal'))
  await until(() => printed().includes('ready'))
  const attached = await far.attach('box', { bindingId: 'b', mode: 'control' })
  if (!attached.ok) throw new Error(attached.message)
  const { leaseId } = attached.lease
  // What comes after it stays after it, also when the view closes at once.
  const writes = [far.write('box', leaseId, text.slice(0, -2)), far.write('box', leaseId, text.slice(-2))]
  // Neither write has been awaited yet, and still both have to answer true although the lease is
  // given back right behind them.
  await far.current('box')!.release(leaseId)
  expect(await Promise.all(writes)).toEqual([true, true])
  // The hash fits only if each byte arrived once and in order, with the last emoji behind the
  // rest.
  await until(() => printed().includes(hash('sha1', text)))
})

it('a line that comes up too late does not take the place of its successor', async () => {
  const { far, host } = await reachFarTerminals()
  host.create({ bindingId: 'b', launch: { kind: 'command', argv: ['/bin/cat'] } })
  const { connect } = far
  const delay = Promise.withResolvers<void>()
  // Holds the first connection back until the second is in use. list starts it, drop gives it up,
  // and attach then opens its successor with the plain connect.
  far.connect = (hostId) => delay.promise.then(() => connect(hostId))
  const late = far.list('box').catch(() => {})
  far.drop('box')
  far.connect = connect
  const attached = await far.attach('box', { bindingId: 'b', mode: 'control' })
  if (!attached.ok) throw new Error(attached.message)
  delay.resolve()
  await late
  // Only the current line knows this lease. If the late one had taken its place, or had removed it
  // when it closed, the write would not answer true.
  expect(await far.write('box', attached.lease.leaseId, 'still here')).toBe(true)
})
