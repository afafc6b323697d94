import { mkdtempSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { StandInHerdr } from '../../test/harness/herdr.ts'
import { HerdrService } from './herdr-service.ts'
import { LocalMirrorTransport } from './local-mirror-transport.ts'
import { HerdrMirror } from './mirror.ts'
import type { SshTransport } from './ssh.ts'
import { createHerdrTransport } from './transport.ts'
import type { HerdrRunner } from './types.ts'

const home = mkdtempSync('/tmp/or-')
const herdr = new StandInHerdr(home)
const commands: string[] = []
/**
 * The SSH transport is an empty object, which will do because the commands that get as far as the
 * runner are all for "local".
 */
const { run: runHerdr } = createHerdrTransport({} as SshTransport)
/**
 * Only the first two words are kept, so `workspace list` with any further options is recorded as
 * "workspace list".
 */
const run: HerdrRunner = (hostId, args, ...rest) => {
  commands.push(args.slice(0, 2).join(' '))
  return runHerdr(hostId, args, ...rest)
}

beforeAll(async () => {
  vi.stubEnv('HOME', home)
  vi.stubEnv('PATH', `${join(import.meta.dirname, '../../test/stand-ins')}:${process.env.PATH}`)
  vi.stubEnv('SHELL', '/bin/sh')
  await herdr.start()
})
afterEach(() => {
  herdr.behave('')
  // Setting the length empties the very array that `run` writes to. The binding is constant and
  // could not be given a new array.
  commands.length = 0
})
afterAll(async () => {
  await herdr.stop()
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true })
})

/**
 * Without a mirror every list is a command. The starter is a mock that reports success without
 * starting anything, so tests can count its calls.
 */
function openService(mirror?: HerdrMirror) {
  const startServer = vi.fn(async () => ({ ok: true, stdout: '' }))
  const service = new HerdrService({ run, startServer, mirrorFor: () => mirror, shutdownDrainTimeoutMs: 50 })
  return { service, startServer }
}

test('a workspace, a tab and a pane are made, described and closed', async () => {
  const { service } = openService()
  const made = await service.createWorkspace('local', null, { cwd: home, label: 'site' })
  expect(made).toMatchObject({ ok: true, data: { terminalId: expect.any(String) } })
  const { workspaceId, paneId } = made.ok ? made.data : {}
  const tab = await service.createTab('local', '', { workspaceId: workspaceId!, label: 'tests' })
  const pane = await service.createPane('local', null, { paneId })
  expect([tab, pane]).toMatchObject([{ ok: true }, { ok: true }])

  // The workspace comes with one tab and one pane, the new tab brings a second of each, and the
  // split adds a third pane. That makes 2 tabs and 3 panes.
  expect(await service.listWorkspaces('local', null)).toMatchObject({
    data: [{ workspaceId, label: 'site', tabCount: 2, paneCount: 3 }],
  })
  // A workspace that does not exist gives an empty list and no error.
  expect(await service.listTabs('local', null, 'another')).toEqual({ ok: true, data: [] })
  await herdr.ask('agent.report', { pane_id: paneId, agent: 'claude', agent_status: 'done' })
  expect(await service.listAgents('local', null)).toMatchObject({ data: [{ paneId, agent: 'claude' }] })
  expect(await service.markPaneSeen('local', null, paneId!)).toEqual({
    ok: true,
    data: { paneId, agentStatus: 'idle' },
  })
  // Polled because the prompt and the process belong to a real shell that needs a moment to come
  // up.
  await expect
    .poll(() => service.getPaneMeta('local', null, paneId!))
    .toMatchObject({
      data: {
        workspaceLabel: 'site',
        tabLabel: 'shell',
        focused: true,
        preview: '$',
        processes: [{ name: 'sh' }],
      },
    })

  expect(await service.killTab('local', null, tab.ok ? tab.data.tabId! : '')).toMatchObject({ ok: true })
  expect(await service.killPane('local', null, paneId!)).toEqual({ ok: true, data: { closed: true } })
  // Closing the tab leaves two of the three panes and closing one of those leaves one. The second
  // attempt on the same pane is then answered with `not_found`.
  expect(await service.listPanes('local', null, workspaceId)).toMatchObject({ data: [{}] })
  expect(await service.killPane('local', null, paneId!)).toMatchObject({ code: 'not_found' })
  expect(await service.listSessions('local')).toEqual({
    ok: true,
    data: [{ name: 'default', default: true, running: true }],
  })
})

test('what the mirror knows costs no command', async () => {
  const { root_pane } = await herdr.ask('workspace.create', { cwd: home, label: 'mirrored' })
  const mirror = new HerdrMirror('local', new LocalMirrorTransport(herdr.socket))
  mirror.start()
  // Until the mirror is fresh the service falls back to commands, and the check for an empty
  // command list would fail.
  await expect.poll(() => mirror.isFresh()).toBe(true)
  const { service } = openService(mirror)
  const meta = await service.getPaneMeta('local', null, root_pane.pane_id)
  expect(meta).toMatchObject({ data: { workspaceLabel: 'mirrored', cwd: home } })
  expect(await service.listPanes('local', null)).toMatchObject({ ok: true })
  expect(await service.ensureServer('local', null)).toEqual({
    ok: true,
    data: { running: true, started: false },
  })
  expect(commands).toEqual([])
  // A named session has no mirror, so the same service now has to run a command.
  await service.listWorkspaces('local', 'another session')
  expect(commands).toEqual(['workspace list'])
  mirror.stop()
})

test('those who need a server at the same time share its start', async () => {
  const { service, startServer } = openService()
  // All three calls are made before any of them settles, so they share one status check and one
  // start, and each is told `started: true`.
  const answers = await Promise.all([1, 2, 3].map(() => service.ensureServer('local', 'new')))
  expect(answers).toEqual(Array(3).fill({ ok: true, data: { running: true, started: true } }))
  expect(startServer).toHaveBeenCalledOnce()
  expect(commands).toEqual(['status --json'])
  // The default session has its own key and its server already runs, so nothing is started.
  expect(await service.ensureServer('local', null)).toMatchObject({ data: { started: false } })
})

test.each([
  ['fail Permission denied', 'unreachable'],
  ['fail herdr: command not found', 'missing'],
])('no server is started where herdr says "%s"', async (mode, code) => {
  herdr.behave(mode)
  const { service, startServer } = openService()
  expect(await service.ensureServer('local', null)).toMatchObject({ ok: false, code })
  // Both codes differ from `failed`, which is the only failure after which the service goes on to
  // start a server.
  expect(startServer).not.toHaveBeenCalled()
})

test('what makes no sense is refused before anything runs', async () => {
  const { service } = openService()
  const refusals = await Promise.all([
    service.getPaneMeta('local', null, ''),
    service.createWorkspace('local', null, { cwd: '' }),
    service.listPanes('--help', null),
    service.ensureServer('nowhere', null),
  ])
  const messages = [
    'paneId required',
    'cwd required',
    'unknown herdr host: --help',
    'unknown herdr host: nowhere',
  ]
  // The answers keep the order of the calls, so they can be compared with the messages one by one.
  // An id like "--help" is refused before it can become an argument.
  expect(refusals).toEqual(messages.map((message) => ({ ok: false, code: 'invalid', message })))
  expect(commands).toEqual([])
})

test('a herdr that hangs holds up nobody, and is told of when the application ends', async () => {
  herdr.behave('hang')
  // The service passes no timeout for a list, so 700 ms is set here. The drain waits only 50 ms,
  // which is why it reports the command as retained while the list itself still ends with a
  // timeout later.
  const impatient: HerdrRunner = (hostId, args, session) => runHerdr(hostId, args, session, 700)
  const service = new HerdrService({
    run: impatient,
    startServer: async () => ({ ok: true, stdout: '' }),
    mirrorFor: () => undefined,
    shutdownDrainTimeoutMs: 50,
  })
  const list = service.listPanes('local', null)
  expect(await service.drainOnQuit()).toMatchObject({
    clean: false,
    retained: 1,
    causes: [{ code: 'herdr-service-operation-retained' }],
  })
  expect(await list).toEqual({
    ok: false,
    code: 'timeout',
    message: 'herdr timeout on local: adapter command timed out after 700ms',
  })
  // By now the hanging command has timed out, so a second drain finds nothing left. New requests
  // are still refused, because ending is not undone.
  expect(await service.drainOnQuit()).toMatchObject({ clean: true })
  expect(await service.listPanes('local', null)).toEqual({
    ok: false,
    code: 'failed',
    message: 'Herdr service is shutting down',
  })
})
