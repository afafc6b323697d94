/*
 * Runs the built tool from a real shell against a work control server in this process, and checks
 * output, exit code and the changes that reached the services. A test calls `serve` first, then
 * `shell`, or `succeed` where the call has to work. They meet in `folder`, which holds the program
 * and the server's home, and in `server` and `changes`, which `serve` sets anew. For broken
 * connections `play` takes the place of `serve` with a scripted socket.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import type { Socket } from 'node:net'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterAll, afterEach, beforeAll, describe, expect, it, vi } from 'vitest'
import { buildManagedSeatInject, setSeatResourcesPath } from '../../main/harness/seat-environment.ts'
import { startWorkControlServer } from '../../main/work/control-server.ts'
import type { WorkControlLimits, WorkControlServer } from '../../main/work/control-server.ts'
import { board, factory, openControlServices } from '../../main/work/control.fixture.ts'
import { makeProcessIdentityMap } from '../../main/process/identity-map.ts'
import { buildPrograms } from '../../scripts/programs.ts'
import { task } from '../../shared/canvas/fixtures.ts'
import type { CanvasNode } from '../../shared/canvas/types.ts'

/**
 * The path has to stay short, since the path of a Unix socket has room for only about a hundred
 * bytes. It is resolved because `/tmp` is a link on some systems.
 */
const folder = realpathSync(mkdtempSync('/tmp/oc-'))
const path = (name: string) => join(folder, name)
let server: WorkControlServer | undefined
/** What the tool's calls changed. */
let changes: ReturnType<typeof openControlServices>['calls'] = []

// The program is built once for all tests, into `bin` of the folder that is then named as the
// seats' resources.
beforeAll(async () => {
  await buildPrograms(path('bin'), process.execPath)
  setSeatResourcesPath(folder)
})
afterAll(() => rmSync(folder, { recursive: true }))
// Tests that use `play` start no server, hence the `?.`. Clearing the variable keeps the next of
// them from draining an old server again.
afterEach(async () => {
  await server?.drainOnQuit()
  server = undefined
  vi.unstubAllEnvs()
})

/** The application, for which this process is the agent of node "w1". */
async function serve(limits?: WorkControlLimits, doc = board): Promise<void> {
  // Takes the variable out of this process until `afterEach` puts the environment back.
  vi.stubEnv('INVOCATION_ID', undefined)
  const { context, calls } = openControlServices({ doc })
  changes = calls
  const processMap = makeProcessIdentityMap()
  processMap.bind(process.pid, { bindingId: 'b1', canvasName: factory, nodeId: 'w1' })
  server = await startWorkControlServer({ ...context, workHome: folder, processMap }, limits)
}

/** Runs a line of shell in an agent's seat: somewhere else, with a PATH that knows no Node.js. */
async function shell(line: string, input = '') {
  // The required script does not exist, so a Node.js that heeded NODE_OPTIONS would stop before
  // its first line. The settings of a project in which an agent works must not reach the tool.
  const child = spawn('/bin/sh', ['-c', line], {
    cwd: '/',
    env: {
      ...buildManagedSeatInject({}, { PATH: '/usr/bin:/bin', ORLEND_WORK_HOME: folder }),
      HOME: folder,
      NODE_OPTIONS: '--require=./of-some-project.js',
    },
  })
  // A tool that ends without reading its input breaks the pipe; with no listener, that error would
  // bring down the test process. Ending the stream at once also gives a `-` without input an empty
  // text instead of an endless wait.
  child.stdin.on('error', () => {}).end(input)
  // Listens before the output is read: "close" may come while the texts are still awaited, and a
  // later listener would wait for ever.
  const closed = once(child, 'close')
  // Both streams are read side by side, because a child stalls once the pipe that nobody reads is
  // full.
  const [output, complaint] = await Promise.all([text(child.stdout), text(child.stderr)])
  const [code] = (await closed) as [number]
  return { code, output, complaint }
}

async function succeed(line: string, input?: string): Promise<unknown> {
  const { code, output, complaint } = await shell(line, input)
  // Code and complaint are compared together, so that a failing test shows what the tool
  // complained about.
  expect({ code, complaint }).toEqual({ code: 0, complaint: '' })
  return JSON.parse(output)
}

/**
 * One line is 9 characters but 14 bytes, so the text has 139,999 bytes: below the tool's limit of
 * 250,000, yet more than one chunk of a pipe. A character may be cut between two chunks and has to
 * come out whole. Quotes and line breaks test the escaping on the way.
 */
const long = '- "é" 漢字\n'.repeat(10_000).trim()

describe('in the seat of an agent', () => {
  it('shows where the agent is and what there is to do', async () => {
    await serve()
    expect(await succeed('orlend onboard')).toMatchObject({ node: { id: 'w1' }, role: 'actor' })
    expect(await succeed('orlend msg list --target=todo --task mine')).toMatchObject({ taskId: 'mine' })
    // Each item has a line of its own, so `grep` yields one whole item; the comma that parts it
    // from the next is cut off before parsing.
    const { output } = await shell('orlend tasks list --target todo | grep submitted')
    expect(JSON.parse(output.replace(/,$/m, ''))).toMatchObject({ id: 'open', state: 'submitted' })
    // `head` closes the pipe early, which must not become a complaint.
    expect(await shell('orlend tasks list --target todo | head -1')).toMatchObject({ complaint: '' })
    // A login shell reads profiles that may set PATH anew, and the tool has to be found even then.
    expect(await succeed('bash -lc "orlend doctor"')).toMatchObject({ ok: true })
  })

  // Each row holds a line, the start of the one recorded call, and the standard input if there is
  // some. The note "- --no way" shows that a value may begin with a hyphen and contain what looks
  // like an option. The row with `--json -` mixes both ways: the task comes from an option, target
  // and text from the object.
  it.each<[line: string, change: unknown[], input?: string]>([
    ['orlend tasks claim --target todo --task open', ['workTaskClaim', factory, 'todo', 'open']],
    [
      'orlend tasks update --target todo --task mine --state failed --note "- --no way"',
      ['workTaskTransition', factory, 'todo', 'mine', 'failed', '- --no way'],
    ],
    [
      'orlend msg send --target w2 --text -',
      ['workMessageAppend', factory, 'w2', null, { parts: [{ text: `[factory mail from w1] ${long}` }] }],
      long,
    ],
    [
      'orlend msg send --task mine --json -',
      ['workMessageAppend', factory, 'todo', 'mine', { taskId: 'mine' }],
      '{"target": "todo", "text": "Done?"}',
    ],
    [
      `orlend request create --target ask --brief Why? --metadata '{"title": "Doubt"}'`,
      ['workRequestCreate', factory, 'ask', 'Why?', { title: 'Doubt' }],
    ],
    ['orlend escalate --target ask --brief Why?', ['workRequestCreate', factory, 'ask', 'Why?']],
    [
      `orlend artifact publish --target results --text Look --file ${path('page.PNG')} --task mine --queue todo`,
      [
        'workArtifactPublish',
        factory,
        'results',
        {
          name: 'Look',
          parts: [
            { kind: 'text', text: 'Look' },
            { kind: 'raw', bytesBase64: '/w==', mediaType: 'image/png' },
          ],
          task: { itemId: 'mine', sink: { nodeId: 'todo' } },
        },
      ],
    ],
  ])('%s', async (line, change, input) => {
    // The single byte 255 is `/w==` in base64. The ending in capitals checks that the media type
    // is found regardless of case.
    writeFileSync(path('page.PNG'), Buffer.of(255))
    await serve()
    await succeed(line, input)
    expect(changes).toHaveLength(1)
    // Only as many arguments as the row names are compared, and objects may hold more members than
    // it lists.
    expect(changes[0]!.slice(0, change.length)).toMatchObject(change)
  })

  it('prints what became of a change, and not what was handed in', async () => {
    await serve()
    const [disposition, id] = ['applied', expect.any(String)]
    for (const [line, outcome] of [
      [
        'tasks update --target todo --task mine --state failed --note No',
        { id, state: 'failed', disposition },
      ],
      ['msg send --target w2 --text Hello', { messageId: id, disposition }],
      ['request create --target ask --brief Why?', { id, state: 'input-required', disposition }],
      ['artifact publish --target results --text Look', { artifactId: id, disposition }],
    ] as const) {
      // `toEqual` is strict about further members, so an answer that repeats the text or the note
      // fails here.
      expect(await succeed(`orlend ${line}`)).toEqual(outcome)
    }
    const { request } = (await succeed('orlend escalate --target ask --brief Why?')) as { request: object }
    expect(request).toEqual({ id, state: 'input-required' })
  })

  it('finds a place beside many others, and does everything once', async () => {
    // With 16 callers for 2 places, some find the server full and have to get in later.
    await serve({ maxActiveClients: 2 })
    // The full stop keeps the texts apart: "Number 1." does not occur in "Number 11.", while
    // "Number 1" would.
    const texts = Array.from({ length: 16 }, (_, index) => `Number ${index}.`)
    await Promise.all(texts.map((letter) => succeed(`orlend msg send --target w2 --text "${letter}"`)))
    expect(changes).toHaveLength(texts.length)
    // Together with the count of 16 this proves that no letter was lost and none was sent twice.
    for (const letter of texts) expect(JSON.stringify(changes)).toContain(letter)
  })
})

describe('says what went wrong and what to do', () => {
  const missing = path('nothing')
  // Columns are the line, the exit code, the kind and the list of what would have been accepted,
  // undefined where the failure carries none. `constructor` is a name that plain objects inherit,
  // so a careless lookup in the command table would find something.
  it.each([
    ['orlend tasks', 2, 'InputError', ['tasks list', 'tasks claim', 'tasks update']],
    ['orlend constructor', 2, 'InputError', expect.arrayContaining(['onboard'])],
    ['orlend tasks list --target ""', 2, 'InputError', ['--target', '--settled']],
    ['orlend tasks list --target todo --targt x', 2, 'InputError', ['--target', '--settled']],
    ['orlend tasks claim --target --task open', 2, 'InputError', ['--target', '--task']],
    [`orlend tasks list --json '{"tagret": "todo"}'`, 2, 'InputError', ['--target', '--settled']],
    [`orlend artifact publish --target results --file ${missing}`, 2, 'InputError', undefined],
    ['orlend artifact publish --target results --text a --task mine', 2, 'InputError', undefined],
    ['orlend tasks list --target far', 3, 'ScopeError', undefined],
    ['orlend msg list --target todo --task none', 4, 'UnknownTarget', undefined],
    ['orlend tasks update --target todo --task theirs --state failed', 5, 'ClaimConflict', undefined],
    [`ORLEND_WORK_SOCKET=${missing}/control.sock orlend doctor`, 9, 'RuntimeDown', undefined],
  ])('%s', async (line, code, error, expected) => {
    await serve()
    const result = await shell(line)
    // Standard output stays empty on failure, so a program further down the pipe never takes a
    // complaint for an answer.
    expect(result).toMatchObject({ code, output: '' })
    const complaint = JSON.parse(result.complaint)
    expect(complaint).toMatchObject({ error, next_step: expect.stringMatching(/\w/) })
    expect(complaint.expected).toEqual(expected)
    // A refused call must leave nothing behind, not even a part of its change.
    expect(changes).toEqual([])
  })

  it('to one that has to wait for the operator', async () => {
    await serve()
    // This open request is what blocks the next call; even a list, which changes nothing, then
    // ends with code 8.
    await succeed('orlend escalate --target ask --brief Why?')
    const { code, complaint } = await shell('orlend tasks list --target todo')
    expect({ code, ...JSON.parse(complaint) }).toMatchObject({ code: 8, error: 'Blocked', requestId: 'r1' })
  })
})

// Writing to this device fails with ENOSPC, as on a full disk. Systems without it skip the test.
it.runIf(existsSync('/dev/full'))('says when the answer cannot be written', async () => {
  await serve()
  expect(await shell('orlend onboard > /dev/full')).toMatchObject({
    code: 1,
    complaint: expect.stringContaining('ENOSPC'),
  })
})

/** What a server does with each request, in the order in which they come. */
async function play(line: string, ...acts: ((socket: Socket) => void)[]) {
  // The token and the socket lie where the tool looks for those of the real server, so it cannot
  // tell the difference.
  writeFileSync(path('token'), 'token\n')
  const asked: string[] = []
  const scripted = createServer((socket) => {
    socket.on('data', (request) => {
      asked.push((JSON.parse(request.toString()) as { op: string }).op)
      // Each request uses up one act. One request more than there are acts finds nothing to call
      // and throws.
      acts.shift()!(socket)
    })
  }).listen(path('control.sock'))
  const result = await shell(line)
  // Closing also removes the socket file, which lets the next `play` listen on the same path.
  scripted.close()
  return { ...result, asked }
}

it('shows of a long history what is open and what was over last, and says how to see all', async () => {
  const old = Array.from({ length: 1500 }, (_, n) => `old-${n}`)
  const settled = old.map((id) => task(id, 'completed'))
  const tasks = { items: [task('open', 'submitted'), ...settled, task('mine', 'working', 'w1')] }
  const letter = { role: 'user', parts: [] } as const
  // The time of delivery makes a letter count as over; the one called `new` has none and so stays
  // open.
  const delivered = old.map((messageId) => ({ messageId, ...letter, metadata: { deliveredAt: 1 } }))
  const messages = { items: [...delivered, { messageId: 'new', ...letter }] }
  const full = (node: CanvasNode): CanvasNode => {
    if (node.id === 'todo') return { ...node, devev: { ...node.devev, tasks } }
    return node.id === 'w2' ? { ...node, devev: { ...node.devev, messages } } : node
  }
  await serve({}, { ...board, nodes: board.nodes.map(full) })

  // These are old-1495 to old-1499. They keep their place between the open entries, as the
  // expected orders show.
  const newest = old.slice(-5)
  for (const [line, shown] of [
    ['orlend tasks list --target todo', ['open', ...newest, 'mine']],
    ['orlend msg list --target w2', [...newest, 'new']],
  ] as const) {
    const list = async (line: string) =>
      (await succeed(line)) as { items: { id?: string; messageId?: string }[]; left_out?: string }
    const { items, left_out } = await list(line)
    expect(items.map(({ id, messageId }) => id ?? messageId)).toEqual(shown)
    expect(left_out).toMatch(/^1495 older/)
    // The hint holds a command between backquotes, and that very command is run. For the tasks it
    // has to list 7 + 1495 = 1502 entries, for the letters 6 + 1495 = 1501.
    expect((await list(/`(.*)`/.exec(left_out!)![1]!)).items).toHaveLength(shown.length + 1495)
  }
})

describe('when the application goes away in the middle', () => {
  const leave = (socket: Socket) => void socket.destroy()
  const answer = (socket: Socket) => void socket.write('{"ok":true,"data":{}}\n')

  it('asks again for what changes nothing', async () => {
    // Two connections are lost and the third is answered. Asking again is harmless here, since
    // `onboard` only reads.
    const asked = ['onboard', 'onboard', 'onboard']
    expect(await play('orlend onboard', leave, leave, answer)).toMatchObject({ code: 0, asked })
  })

  it('makes no change a second time', async () => {
    const letter = 'orlend msg send --target w2 --text Hello'
    // The first ping is lost and repeated, the second is answered, and only then does the letter
    // go out. When that connection breaks, nobody knows whether the letter arrived, so it is not
    // sent again.
    const { code, complaint, asked } = await play(letter, leave, answer, leave)
    expect(asked).toEqual(['ping', 'ping', 'msg.send'])
    expect({ code, ...JSON.parse(complaint) }).toMatchObject({
      code: 9,
      next_step: expect.stringContaining('it may have been done or not'),
    })
  })
})
