/*
 * Plays one long session with herdr over a real ssh connection to a server on this machine: start
 * the herdr server, create a workspace, observe its terminal, take it over, type, paste a picture,
 * probe for a service and quit. The steps build on each other, so their order matters. Since most
 * effects arrive later, the test polls for them instead of expecting them at once. At the end the
 * plane must be drained while the herdr server still runs.
 */
import { mkdtempSync, readdirSync, readFileSync, rmdirSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { HerdrStreamEvent } from '../../shared/ipc/records/herdr.ts'
import { startSshServer } from '../../test/harness/ssh-server.ts'
import { hostsSnapshot, setHostsSnapshot } from '../hosts/routing-snapshot.ts'
import { appProcessPlane } from '../process/app-process-plane.ts'
import { oneShot } from '../ssh/programs.ts'
import { remoteHerdrCli } from '../ssh/remote-commands.ts'
import { parseSshRoute } from '../ssh/route.ts'
import { SshTransport } from '../ssh/ssh-transport.ts'
import { createHerdrPlane } from './herdr-plane.ts'
import { listHerdrHosts } from './known-hosts.ts'
import { herdrOverSsh } from './over-ssh.ts'

/**
 * Stands first in the PATH of the ssh server, so programs in this folder win over installed ones
 * of the same name.
 */
const standIns = join(import.meta.dirname, '../../test/stand-ins')

test('panes on another machine are followed, taken over, and live on', async () => {
  // The path is kept short because the ssh control folder lies below it, and Unix sockets allow
  // only about a hundred characters.
  const home = mkdtempSync('/tmp/oh-')
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }))
  await using server = await startSshServer({ home, env: { PATH: `${standIns}:${process.env.PATH}` } })
  const ssh = new SshTransport({
    controlDir: join(home, 'ssh'),
    sshExecutable: server.program,
    environment: async () => process.env,
    processes: appProcessPlane,
  })
  // The host list is shared by the whole module, so the former one is put back when the test ends.
  const hosts = hostsSnapshot()
  onTestFinished(() => setHostsSnapshot(hosts))
  const far = { hostId: 'far', session: null }
  const host = {
    id: 'far',
    label: 'far',
    kind: 'remote',
    sshEndpoint: 'box',
    capabilities: ['herdr'],
  } as const
  setHostsSnapshot([...hosts, host])

  const events: HerdrStreamEvent[] = []
  const { service, mirrors, observePool, sessions, serviceMap, serveCatalog, start, drainOnQuit } =
    createHerdrPlane(herdrOverSsh(async () => ssh))
  // The sink has to be set before a stream opens, or its first frames would be missing from
  // `events`.
  sessions.setFrameSink((event) => events.push(event))
  // `started: true` shows that no server ran before and that this call brought it up.
  expect(await service.ensureServer('far', null)).toEqual({
    ok: true,
    data: { running: true, started: true },
  })
  // Gets the server's pid over ssh, past the plane. The server outlives the plane, so the test
  // must end it itself.
  const status = await ssh.run(
    oneShot(parseSshRoute({ endpoint: 'box' }), remoteHerdrCli(['status', '--json'])),
  )
  const { pid } = JSON.parse(status.stdout).server
  onTestFinished(() => void process.kill(pid))

  start()
  // Waits for a first full view of the machine, so that the pane awaited below arrives as a change
  // to it.
  await expect.poll(() => mirrors.mirrorFor('far')?.isFresh()).toBe(true)
  const made = await service.createWorkspace('far', null, { cwd: home })
  if (!made.ok) throw new Error(made.message)
  const terminalId = made.data.terminalId!
  const paneId = made.data.paneId!
  await expect.poll(() => mirrors.mirrorFor('far')?.listPanes()).toHaveLength(1)

  // The terminal is first only observed, and then opened for input while that observer exists.
  expect(observePool.ensureObserve({ ...far, terminalId })).toEqual({ pooled: true })
  await expect.poll(() => observePool.retainedFrames(terminalId).frames.length).toBeGreaterThan(0)
  const opened = sessions.openProduct({ ...far, terminalId })
  if (!opened.ok) throw new Error(opened.message)
  // Joins all frames before the search, as a text may be split over several of them.
  const screen = () =>
    events
      .map((event) => (event.type === 'frame' ? Buffer.from(event.bytes, 'base64').toString() : ''))
      .join('')
  const type = (text: string) =>
    sessions.inputBytesProduct(opened.streamId, Buffer.from(text).toString('base64'))
  // Keeps running but opens no port. Its command line still reads like a server, with both 'node'
  // and 'server' in it.
  writeFileSync(join(home, 'idle-server.mjs'), `console.log('idle'); setInterval(() => {}, 1e6)`)
  type('node idle-server.mjs\r')
  // The line break matters: the echo of the typed command holds 'idle' too, but followed by
  // '-server'.
  await expect.poll(screen).toContain('idle\r\n')
  const staged = await sessions.pasteImageProduct(
    opened.streamId,
    'png',
    Buffer.from('a picture').toString('base64'),
  )
  if (!staged.ok) throw new Error(staged.error)
  // The other machine shares this file system, so the picture can be read back directly.
  expect(readFileSync(staged.path, 'utf8')).toBe('a picture')
  rmSync(staged.path)
  // Another user of this machine could make no picture in it.
  const folder = dirname(staged.path)
  if (readdirSync(folder).length === 0) rmdirSync(folder)
  await expect.poll(screen).toContain(staged.path)

  serviceMap.requestProbe({ ...far, paneId })
  // The listing's exit code says that nobody listens.
  await expect.poll(() => serviceMap.get('far', null, paneId)?.health).toBe('dead')

  // A quit waits two seconds for what was begun, and a busy machine may need more to log in over ssh.
  await Promise.all(listHerdrHosts().map(({ id }) => serveCatalog.refresh(id)))
  expect(await drainOnQuit()).toMatchObject({ clean: true, causes: [] })
  // The quit must reach the open stream as its last event.
  expect(events.at(-1)).toMatchObject({ type: 'closed', reason: 'app_quit' })
  // Signal 0 only asks whether the process exists, so this proves that the server survived the
  // quit.
  expect(() => process.kill(pid, 0)).not.toThrow()
})
