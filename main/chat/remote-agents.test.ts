/*
 * Lists, identifies and talks to agents of another machine through a real ssh server. `here`
 * serves as the home of this machine and `there` as that of the other. One server and one
 * transport serve all tests, while the hosts snapshot and the chat service are set anew before
 * each. A test that cuts the line, replaces the program or spies on `hermes` has to undo it, or
 * the next ones fail.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { ChatEvent } from '../../shared/ipc/records/chat.ts'
import type { RemoteHost } from '../../shared/ipc/records/hosts.ts'
import { HomeWithAgents, standIn } from '../../test/harness/agents.ts'
import { type SshServer, startSshServer } from '../../test/harness/ssh-server.ts'
import { setHostsSnapshot } from '../hosts/routing-snapshot.ts'
import { appProcessPlane } from '../process/app-process-plane.ts'
import { makeMarker, runningWith } from '../process/testing/running.ts'
import { SshTransport } from '../ssh/ssh-transport.ts'
import { fetchAgentAvatar } from './avatars.ts'
import { type ChatService, createChatService } from './chat-service.ts'
import { createHermesTransport } from './hermes-transport.ts'
import { fetchAgentIdentity } from './identities.ts'
import { fetchHermesBundle } from './profiles.ts'
import { spawnRemoteAgent } from './remote-agent.ts'

// The agents of another machine, over a real ssh to an account with a home of its own.

const KEY = 'crew:default'
/**
 * The two ids differ on purpose of the checks: agent keys begin with `crew`, while the stats of an
 * agent carry `box` as `hostId`.
 */
const BOX: RemoteHost = {
  id: 'box',
  hermesId: 'crew',
  label: 'The Box',
  kind: 'remote',
  sshEndpoint: 'box',
  capabilities: ['hermes'],
}

/**
 * The control directory of ssh lies below it, and the path of a Unix socket may have only about a
 * hundred bytes.
 */
const here = mkdtempSync('/tmp/or-')
const there = new HomeWithAgents()
const { HOME } = process.env
let server: SshServer
let ssh: SshTransport

beforeAll(async () => {
  process.env.HOME = here
  server = await startSshServer({ home: there.path })
  ssh = new SshTransport({
    controlDir: join(here, 'ssh'),
    sshExecutable: server.program,
    environment: async () => process.env,
    processes: appProcessPlane,
  })
})
afterAll(async () => {
  process.env.HOME = HOME
  // The server works in the home of `there`, so it stops before that is removed.
  await server[Symbol.asyncDispose]()
  there[Symbol.dispose]()
  rmSync(here, { recursive: true })
})
beforeEach(() => setHostsSnapshot([BOX]))

const hermes = createHermesTransport(async () => ssh)

const write = (path: string, content: string) => {
  const file = join(there.path, '.hermes', path)
  mkdirSync(dirname(file), { recursive: true })
  writeFileSync(file, content)
}

test('their profiles are listed with those of this machine', async () => {
  // The same server machine, but an account that cannot log in, so this host never answers.
  const gone: RemoteHost = { ...BOX, id: 'gone', hermesId: 'gone', sshEndpoint: 'nobody@127.0.0.1' }
  setHostsSnapshot([BOX, gone])
  const asked = vi.spyOn(hermes, 'run')
  const identity = { hostId: 'local', agentHostId: 'local' }
  // Only this machine's answer is made up; other hosts go through the real `run`. `my.own` is
  // dropped because a profile name has no dot. The same text also answers `version`, and as it
  // holds no version number, `mine` gets none.
  asked.mockImplementation(async (args, host) =>
    host === undefined ? 'Profile  Model\n◆ mine  model-x\n  my.own  model-x\n  alone' : run(args, host),
  )
  const bundle = await fetchHermesBundle(hermes, identity)
  asked.mockRestore()
  expect(bundle).toMatchObject({ ok: false, error: 'hermes host refresh failed (gone)' })
  // An empty object matches any stats, so of `research` only the key is checked.
  expect(bundle.entities.map(({ key, stats }) => [key, stats])).toMatchObject([
    ['local:mine', { hostId: 'local', model: 'model-x', gateway: 'unknown' }],
    ['crew:default', { host: 'The Box', hostId: 'box', gateway: 'gw', running: 0, version: 'v0.9.2' }],
    ['crew:research', {}],
  ])
})
/**
 * Taken while the module loads, before the test above runs and puts its spy in place, so it is the
 * real function.
 */
const { run } = hermes

test('they are known by the files over there, until another machine stands behind their name', async () => {
  // Only blanks follow the colon, so the name has to come from the other brief.
  write('assets/identity-brief.md', '# Brief\nDisplay name/code:  \n')
  // The tab within the name must turn into a space, since tabs separate the fields of a printed
  // row. Quotes and `$HOME` must arrive as they are, without the remote shell expanding them, and
  // only the first of the two names counts.
  write('identity-brief.md', '- Display name/code: \tZoë "the\tEye" $HOME \n- Display name/code: other\n')
  // The carriage return must not end up in the user, and a room of blanks counts as none.
  write('.env', 'A=1\nMATRIX_USER_ID=@zoe:example.test\r\nMATRIX_HOME_ROOM_NAME= \n')
  write('profiles/work/assets/profile-picture.png', 'PNG')
  // A plain file among the profile folders is not a profile.
  write('profiles/notes.txt', '')
  const ask = vi.spyOn(hermes, 'identityBatch')
  const identity = (key: string) => fetchAgentIdentity(key, 'local', hermes)

  // Asked at the same time, both wait for one look at the host.
  const [zoe, work] = await Promise.all([identity(KEY), identity('crew:work')])
  const displayName = 'Zoë "the Eye" $HOME'
  expect(zoe).toEqual({ key: KEY, displayName, matrixUserId: '@zoe:example.test', hasAvatar: false })
  expect(work).toEqual({ key: 'crew:work', hasAvatar: true })
  expect(await identity('crew:notes.txt')).toBeNull()
  expect(await identity('crew:claude')).toBeNull()
  const avatar = () => fetchAgentAvatar('crew:work', 'local', hermes)
  expect(await avatar()).toBe('data:image/png;base64,UE5H')
  expect(await fetchAgentAvatar(KEY, 'local', hermes)).toBeNull()
  // Four identities were asked for so far, two of them unknown, and one run of the remote program
  // answered them all.
  expect(ask).toHaveBeenCalledOnce()
  const kept = () => readdirSync(join(here, '.orlend/cache/avatars')).length
  expect(kept()).toBe(1)

  // Same name, other endpoint: what was read before must not be shown any more, although it is
  // still fresh.
  setHostsSnapshot([{ ...BOX, sshEndpoint: 'nobody@127.0.0.1' }])
  expect([await identity(KEY), await identity('crew:work'), await avatar()]).toEqual([null, null, null])
  // A machine that does not answer is not asked for each of its agents.
  expect(ask).toHaveBeenCalledTimes(2)
  setHostsSnapshot([])
  // A host that is no longer configured has no authority, and its kept picture is deleted as well.
  expect([await identity(KEY), await avatar(), kept()]).toEqual([null, null, 0])
  ask.mockRestore()
})

let events: ChatEvent[]
let chat: ChatService
// A new service for each test, so no conversation or event carries over from the one before.
beforeEach(() => {
  events = []
  chat = createChatService({
    isRemote: () => true,
    workingDirectory: () => here,
    startAgent: (target) => spawnRemoteAgent(async () => ssh, target),
    tell: (event) => events.push(event),
  })
})
afterEach(async () => expect(await chat.closeAll()).toEqual([]))

test('a conversation outlives the line', async () => {
  const opened = await chat.open(KEY)
  if (!opened.ok) throw new Error(opened.error)
  const reply = 'The file has one line.'
  // The prompt has over 1.5 million characters, so the input is tested with far more than a usual
  // message.
  expect(await chat.agentMessage(KEY, `/tool ${'x'.repeat(1_500_000)}`)).toEqual({ ok: true, reply })

  // Not awaited, so that the turn is still open when the line is cut.
  const turn = chat.prompt(KEY, '/late 60000')
  const error = 'the connection to The Box was lost'
  server.line.cut()
  // The program had already spoken, so the error tells of a lost connection and not of a machine
  // out of reach.
  expect(await turn).toEqual({ ok: false, error })
  expect(events.slice(-2)).toEqual([
    { agentKey: KEY, kind: 'error', payload: { message: error } },
    { agentKey: KEY, kind: 'status', payload: { status: 'closed' } },
  ])
  // The line is still cut. This new program never gets to print anything, which makes it a
  // refusal.
  expect(await chat.open(KEY, opened.sessionId)).toMatchObject({
    ok: false,
    error: expect.stringMatching(/^The Box cannot be reached: /),
  })
  server.line.mend()
  // The session was kept over there, so the same id continues it after the line is back.
  expect(await chat.open(KEY, opened.sessionId)).toMatchObject({ ok: true, resumed: true })
  expect(await chat.agentMessage(KEY, '/say and on')).toEqual({ ok: true, reply: 'and on' })
  // Code 3 is neither that of a missing program nor that of ssh, so only the number is told.
  expect(await chat.prompt(KEY, '/die 3')).toEqual({ ok: false, error: 'ACP child exited (code 3)' })
})

test('what an agent runs over there ends with the conversation, or with the line, once it has saved its work', async () => {
  const [shared, saved] = [makeMarker(), join(there.path, 'saved')]
  // The background sleeps are meant to outlive the conversations, so they have to be killed here.
  onTestFinished(() => runningWith(shared).forEach((pid) => process.kill(pid)))
  there.replaceTool(
    'hermes',
    `bash -c 'exec -a "/opt/claude daemon run" sleep ${shared}' >/dev/null 2>&1 &
    { cat; echo saved >>"${saved}"; } | "${standIn('hermes')}" "$@"`,
  )
  const end = { close: () => chat.close(KEY), cut: async () => server.line.cut() }
  for (const how of [end.close, end.cut]) {
    events = []
    await chat.open(KEY)
    // This prompt is not awaited because it only ends with the conversation.
    void chat.prompt(KEY, '/run 600')
    // The last event carries the process id as its text. Until it arrives this is NaN or 0, and
    // the poll goes on.
    const pid = () => Number((events.at(-1)?.payload as { content?: { text: string } })?.content?.text)
    await expect.poll(pid).toBeGreaterThan(0)
    // Kept now, since events that follow the end would change what `pid()` reads.
    const program = pid()
    await how()
    // Signal 0 does not touch a process, it only asks whether it exists; ESRCH means it is gone.
    await vi.waitFor(() => expect(() => process.kill(program, 0)).toThrow('ESRCH'), 20_000)
  }
  server.line.mend()
  there.replaceTool('hermes')
  // One line for each way to end, so closing and a cut line both let the work be saved.
  expect(readFileSync(saved, 'utf8')).toBe('saved\nsaved\n')
  // One background process from each of the two starts is still running.
  expect(runningWith(shared)).toHaveLength(2)
})

test('what keeps an agent from answering is said', async () => {
  // 127 is what a shell gives for a command it cannot find.
  there.replaceTool('hermes', 'exit 127')
  expect(await chat.open(KEY)).toEqual({ ok: false, error: 'hermes was not found on The Box' })
  there.replaceTool('hermes')
  const opening = chat.open(KEY)
  // Closing while the opening is still under way succeeds, and the opening then answers that it
  // was superseded.
  expect(await chat.close(KEY)).toEqual({ ok: true, clean: true })
  expect(await opening).toEqual({ ok: false, error: 'chat open superseded' })
  setHostsSnapshot([])
  const error = 'hermes host crew is not a configured remote endpoint'
  // `spawnRemoteAgent` throws this before any connection is tried, and the chat hands it on as its
  // answer.
  expect(await chat.open(KEY)).toEqual({ ok: false, error })
  expect(existsSync(join(here, '.stand-in-sessions'))).toBe(false)
})
