import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { PAUSED_CANVAS, PLAYING_CANVAS } from '../../../shared/canvas/factory-pause.ts'
import {
  agent,
  canvas,
  edge,
  inbox,
  note,
  queue,
  region,
  seatOf,
  task,
} from '../../../shared/canvas/fixtures.ts'
import type { CanvasDoc, DevevNodeExtension, TextNode } from '../../../shared/canvas/types.ts'
import type { PauseState } from '../../../shared/ipc/records/factory.ts'
import { AWAITS_COMMAND, SERVICE_FAILED } from '../../../shared/harness/seat-reasons.ts'
import type { SeatState } from '../../../shared/ipc/records/terminal.ts'
import { installedBrowserProbe } from '../../browser/index.ts'
import { setHostsSnapshot } from '../../hosts/routing-snapshot.ts'
import { ActiveActorRegistry } from '../active-actor-registry.ts'
import { Factory } from '../factory.ts'
import type { Task } from '../../../shared/work/types.ts'
import type { SeatTrouble } from '../../harness/index.ts'
import { HeldUpWork } from './held-up.ts'

// Only the clock of `performance` and the timeouts are faked, so a minute passes at once; `Date`
// stays real.
beforeEach(() => void vi.useFakeTimers({ toFake: ['performance', 'setTimeout', 'clearTimeout'] }))
afterEach(() => void vi.useRealTimers())

/**
 * What a case leaves out is in order: the canvas plays, seats are idle, and nothing is settled,
 * unread or out of service. The exception is `live`, without which no other machine answers.
 */
interface Case {
  /**
   * By canvas name, which also turns up in the sentences, as in “is on “shop” now”.
   */
  readonly docs: Readonly<Record<string, CanvasDoc>>
  /**
   * Laid over a playing canvas, and the same for every canvas of the case.
   */
  readonly pause?: Partial<PauseState>
  /**
   * By binding id. A text is the state of the seat, an object is its trouble.
   */
  readonly seats?: Readonly<Record<string, SeatState | SeatTrouble>>
  /** Why an agent is idle. */
  readonly reasons?: Readonly<Record<string, string>>
  /**
   * Host ids of the machines that answer and can be used.
   */
  readonly live?: readonly string[]
  /**
   * Host ids of machines that answer but cannot be used. They are not in `live` as well, and get
   * another sentence than silent ones.
   */
  readonly unusable?: readonly string[]
  /** On which machines the canvas plays, as they have told. */
  readonly playingOn?: readonly string[]
  /** How many agents on each machine have lost their cards. */
  readonly undecided?: Readonly<Record<string, { readonly agents?: number }>>
  /**
   * Names of canvases that could not be read, which therefore are not in `docs`.
   */
  readonly unread?: ReadonlySet<string>
  /** What the operator has settled, without its machine knowing. */
  readonly decided?: readonly string[]
  /**
   * Without it the station is the command center, which alone reports agents that do not run on
   * other machines.
   */
  readonly role?: 'remote'
}

/**
 * Builds the station of a case and the object under test. Nothing is looked at yet: `list` is read
 * only after `look`. `onNews` is for the one test that counts the calls.
 */
function open(
  {
    docs,
    pause,
    seats = {},
    reasons = {},
    live = [],
    unusable = [],
    playingOn = [],
    undecided = {},
    unread = new Set(),
    decided = [],
    role,
  }: Case,
  onNews = () => {},
) {
  const factory = new Factory(() => ({ ...PLAYING_CANVAS, ...pause }))
  const homes = new Map([
    ['local', 'center-1'],
    ['box', 'box-1'],
    ['rented', 'rented-1'],
  ])
  // Three kinds of absent machine come from this line and the homes above. `box` has a home and is
  // a known host, so without an answer it “does not answer”. `rented` has a home but is no known
  // host, so it “is stopped”. `attic` has neither, so it “is not enrolled”.
  setHostsSnapshot([{ id: 'box', label: 'box', kind: 'remote', capabilities: ['terminal'] }])
  factory.station = { installationId: 'center-1', hostId: 'local', role: role ?? 'command-center', homes }
  // Ids of tasks. Of the two waiting on `attic`, `2` is settled, and so the row counts one task.
  factory.decided = new Set(decided)
  for (const [name, doc] of Object.entries(docs)) factory.docs.set(name, doc)
  // Every node gets a reference, not only the agents, and each under its own canvas. So a seat
  // that holds a task in `factory` can be found on `shop`.
  const refs = Object.entries(docs).flatMap(([name, { nodes }]) => nodes.map(({ id }) => seatOf(id, name)))
  factory.actors = new ActiveActorRegistry(refs)
  // Undefined for a seat that the case does not name; the functions below then choose what it is.
  const known = (bindingId: string) => seats[bindingId]
  return new HeldUpWork(
    {
      factory,
      seats: {
        stateOf: (id) => {
          const seat = known(id)
          // A seat in trouble counts as idle too, unless it is the busy one, which works in every
          // case that includes it.
          return typeof seat === 'string' ? seat : id === 'busy' ? 'working' : 'idle'
        },
        reasonOf: (id) => reasons[id],
        troubleOf: (id) => {
          const seat = known(id)
          // A state given as a text is no trouble.
          return typeof seat === 'object' ? seat : undefined
        },
      },
      outages: {
        // Follows from the reason, so a case need not name an outage separately. The time is given
        // for an agent on `box` as well, yet the row for that agent is expected without “until
        // 2030”.
        of: (id) =>
          reasons[id] === SERVICE_FAILED
            ? { of: 'service', triesAt: Date.UTC(2030), isLong: false }
            : undefined,
      },
      remotes: {
        // Asked with the home as well, but here the host alone decides.
        isLive: (hostId) => live.includes(hostId),
        isUnusable: (hostId) => unusable.includes(hostId),
        // Goes by installation and not by host: a case says `box-1`, not `box`.
        plays: (installationId) => playingOn.includes(installationId),
        // `agents: 2` gives a row with the number. An empty entry stands for a machine that has
        // not told, and gives “may have agents at work”. `attic`, which is not enrolled, is
        // expected to give no row at all.
        undecided: () => new Map(Object.entries(undecided)),
      },
      unread,
    },
    onNews,
  )
}

/**
 * The binding has the same id as the node, so `seats` and `reasons` can name an agent by its card.
 * What is passed in `devev` comes last and wins, so `{ host: 'box' }` moves the agent to another
 * machine. An `agent` without this terminal is one that chats.
 */
const seat = (id: string, devev: DevevNodeExtension = {}) =>
  agent(id, { host: 'local', terminal: { bindingId: id, harness: 'claude' }, ...devev })
/**
 * Shared by many cases, and taken by nobody. It is the task `1` that the rows call “1 task”.
 */
const waiting = task('1', 'submitted')

/**
 * Moves any node to a machine and keeps the rest of its extension, such as the tasks of a queue.
 */
const on = (host: string, node: TextNode): TextNode => ({ ...node, devev: { ...node.devev, host } })
/** One busy agent silences nobody else. */
const besides = {
  nodes: [seat('busy'), queue('other', [task('0', 'working', 'busy')])],
  edges: [edge('busy', 'other')],
}
/**
 * Adds to the busy agent and its queue, which must never give a row themselves.
 */
const beside = (nodes: CanvasDoc['nodes'], edges: CanvasDoc['edges'] = []) =>
  canvas([...besides.nodes, ...nodes], [...besides.edges, ...edges])
/**
 * The usual setup: Scout, connected to the queue `q`. Without tasks the queue gets the waiting
 * one. `& object` takes a possible undefined out of the type, since rest parameters need a list.
 */
const served = (devev?: DevevNodeExtension, ...tasks: Parameters<typeof queue>[1] & object) =>
  beside([seat('Scout', devev), queue('q', tasks.length > 0 ? tasks : [waiting])], [edge('Scout', 'q')])

/** The page would take minutes to draw it whole. */
const endless = task('1', 'input-required', 'Scout')
/**
 * One letter with 59,999 accents on it, which a reader sees as a single character. Counting
 * visible characters would therefore not shorten it; the case expects a cut after 300 code units,
 * the letter and 299 accents, and then the ellipsis.
 */
const marks: Task = {
  ...endless,
  history: [{ ...endless.history[0]!, parts: [{ kind: 'text', text: 'e'.padEnd(60_000, '\u0301') }] }],
}

// Each row holds the end of the title, the case, and all lines that are expected, in their order.
// An empty list is a check too: such work must not be reported. A line reads who, what, perhaps a
// year, and after the dot what to do. Neighbouring cases often differ in one field only, and that
// field is what changes the sentence: Scout with a task in work “has stopped” when idle, “waits
// for a command” with that reason, and “is paused” when its node is.
test.each<[string, Case, readonly string[]]>([
  ['goes on by itself', { docs: { factory: besides } }, []],
  [
    'is a question on another canvas',
    {
      docs: {
        factory: besides,
        shop: canvas([seat('Scout'), inbox('ask', [task('1', 'input-required', 'Scout')])]),
      },
    },
    ['Scout asks: Do 1 · Answer it.'],
  ],
  [
    'is an endless question',
    { docs: { factory: beside([seat('Scout'), inbox('ask', [marks])]) } },
    [`Scout asks: ${'e'.padEnd(300, '\u0301')}… · Answer it.`],
  ],
  [
    'is a task that needs input, also while its canvas rests',
    { docs: { factory: served({}, task('1', 'input-required', 'Scout')) }, pause: PAUSED_CANVAS },
    ['Scout needs input for “Do 1” · Answer it.'],
  ],
  [
    'ends at each start',
    {
      docs: { factory: served() },
      seats: { Scout: { kind: 'ends-at-start', lastLine: 'No network', runs: 3 } },
    },
    ['Scout ends at each start: “No network” · Look at its terminal. It is started again by itself.'],
  ],
  [
    'cannot start in its folder',
    {
      docs: { factory: served() },
      seats: { Scout: { kind: 'cannot-start', why: 'native: working directory does not exist: /shpo' } },
    },
    ['Scout cannot start: there is no folder /shpo · Give its region a folder that is there.'],
  ],
  [
    'asks on its screen',
    {
      docs: { factory: served() },
      seats: { Scout: { kind: 'needs-operator', reason: 'rule:x', question: 'Yes?' } },
    },
    ['Scout asks: Yes? · Answer in its terminal.'],
  ],
  [
    'is on a rented machine that is stopped',
    { docs: { factory: beside([seat('Scout', { host: 'rented' })]) } },
    ['rented is stopped: Scout cannot go on · Resume it under “Box” in the fleet.'],
  ],
  [
    'is on a machine that does not answer',
    { docs: { factory: beside([seat('Scout', { host: 'box' }), seat('Miner', { host: 'box' })]) } },
    ['box does not answer: Scout and 1 more cannot go on · See the fleet for the reason.'],
  ],
  [
    'is on a machine that was away when the canvas was paused, and goes on there',
    {
      docs: { factory: canvas([seat('Scout', { host: 'box' }), seat('Miner', { host: 'rented' })]) },
      pause: { playing: false },
      playingOn: ['box-1', 'rented-1'],
    },
    [
      'box has not heard that “factory” is paused: its agents go on there · They pause as soon as it answers.',
    ],
  ],
  [
    'is on a machine that answers, and was restored from a backup',
    { docs: { factory: beside([seat('Scout', { host: 'box' })]) }, unusable: ['box'] },
    [
      'box answers, but cannot be used as it is: Scout cannot go on · Test its link in the fleet, which says what to do.',
    ],
  ],
  [
    'has lost its card here, and works on elsewhere',
    {
      docs: { factory: beside([queue('q', [task('1', 'working', 'Lost')])]) },
      undecided: { box: { agents: 2 }, rented: {}, attic: { agents: 1 } },
    },
    [
      'box has 2 agents at work whose cards are missing here, as after a restore · Nothing ends there until you decide.',
      'rented may have agents at work whose cards are missing here, as after a restore, and does not tell · Nothing ends there until you decide. If it does not tell soon, update Orlend there.',
    ],
  ],
  [
    'is on a machine that was removed',
    {
      docs: { factory: canvas([on('attic', queue('q', [waiting, task('2', 'submitted')]))]) },
      decided: ['2'],
    },
    [
      'attic is not enrolled: its tasks cannot go on · Enrol it in the fleet, or place them elsewhere.',
      '1 task waits: no agent is connected · Connect an agent.',
    ],
  ],
  [
    'was settled after its machine had been removed',
    { docs: { factory: canvas([on('attic', queue('q', [waiting]))]) }, decided: [waiting.id] },
    [],
  ],
  ['is on a machine that answers', { docs: { factory: served({ host: 'box' }) }, live: ['box'] }, []],
  [
    'is a task that its agent has left',
    { docs: { factory: served({}, task('1', 'working', 'Scout')) } },
    ['Scout has stopped, and “Do 1” is not done · Tell it to go on, or settle the task.'],
  ],
  [
    'is a task that its agent on a Remote has left',
    { docs: { factory: served({}, task('1', 'working', 'Scout')) }, role: 'remote' },
    [
      'Scout has stopped, and “Do 1” is not done · Tell it to go on, or settle the task on the Ruvoded Center.',
    ],
  ],
  [
    'is a task whose agent has lost its service',
    { docs: { factory: served({}, task('1', 'working', 'Scout')) }, reasons: { Scout: SERVICE_FAILED } },
    ['Scout waits for its service until 2030 · It goes on by itself when that is back.'],
  ],
  [
    'is a task whose agent has lost its service on another machine',
    {
      docs: { factory: served({ host: 'box' }, task('1', 'working', 'Scout')) },
      reasons: { Scout: SERVICE_FAILED },
      live: ['box'],
    },
    ['Scout waits for its service · It goes on by itself when that is back.'],
  ],
  [
    'was interrupted by a service, and is no task',
    { docs: { factory: beside([seat('Scout')]) }, reasons: { Scout: SERVICE_FAILED } },
    ['Scout got no answer from its service · Tell it again what it was to do.'],
  ],
  [
    'is a task whose agent waits for a command',
    { docs: { factory: served({}, task('1', 'working', 'Scout')) }, reasons: { Scout: AWAITS_COMMAND } },
    [
      'Scout waits for a command in the background, with “Do 1” in work · It goes on by itself when that ends.',
    ],
  ],
  [
    'is a task whose agent does not run',
    { docs: { factory: served({}, task('1', 'working', 'Scout')) }, seats: { Scout: 'gone' } },
    ['Scout has stopped, and “Do 1” is not done · Tell it to go on, or settle the task.'],
  ],
  [
    'is for an agent that does not come up on its machine',
    { docs: { factory: served({ host: 'box' }) }, live: ['box'], seats: { Scout: 'gone' } },
    ['Scout does not run on box · Look at its terminal. It may be paused there, or not come up.'],
  ],
  [
    'is a task whose agent is gone',
    { docs: { factory: served({}, { ...task('1', 'working'), claimedBy: 'seat_gone' }) } },
    ['“Do 1” is in work, and its agent is gone · Settle the task.'],
  ],
  [
    'is a task whose agent is paused',
    { docs: { factory: served({}, task('1', 'working', 'Scout')) }, pause: { pausedNodes: ['Scout'] } },
    ['Scout is paused, with “Do 1” in work · Resume “Scout”.'],
  ],
  [
    'is a task whose agent rests with its region',
    {
      docs: {
        factory: beside([
          region('r', { label: 'Yard' }),
          seat('Scout'),
          queue('q', [task('1', 'working', 'Scout')]),
        ]),
      },
      pause: { pausedRegions: ['r'] },
    },
    ['Scout is paused, with “Do 1” in work · Resume the region “Yard”.'],
  ],
  [
    'is a task whose agent has gone to another canvas',
    {
      docs: { factory: canvas([queue('q', [task('1', 'working', 'Scout')])]), shop: canvas([seat('Scout')]) },
    },
    ['“Do 1” is in work, and its agent is on “shop” now · Settle the task.'],
  ],
  [
    'is on a machine where no agent is connected',
    {
      docs: { factory: beside([seat('Scout'), on('box', queue('q', [waiting]))], [edge('Scout', 'q')]) },
      live: ['box'],
    },
    ['1 task waits: no agent on box is connected · Connect an agent that runs on box.'],
  ],
  [
    'is on a canvas that cannot be read',
    { docs: {}, unread: new Set(['shop']) },
    ['“shop” cannot be read, and nobody works on it · Settings → Advanced lists the backups.'],
  ],
  [
    'is a queue without an agent',
    { docs: { factory: beside([queue('q', [waiting, task('2', 'submitted')])]) } },
    ['2 tasks wait: no agent is connected · Connect an agent.'],
  ],
  [
    'is a queue of another role',
    {
      docs: {
        factory: beside(
          [
            seat('Scout', { workRole: 'joiner' }),
            { ...queue('q', [waiting]), devev: { ...queue('q', [waiting]).devev, workRole: 'painter' } },
          ],
          [edge('Scout', 'q')],
        ),
      },
    },
    ['1 task waits: no connected agent has the role “painter” · Give an agent this role.'],
  ],
  [
    'is a queue beside an agent that chats',
    { docs: { factory: beside([agent('Scout'), queue('q', [waiting])], [edge('Scout', 'q')]) } },
    ['1 task waits: only agents that chat are connected · Connect an agent with a terminal.'],
  ],
  [
    'is a queue whose edge lets nobody take tasks',
    {
      docs: {
        factory: beside(
          [
            seat('Scout', { workRole: 'painter' }),
            { ...queue('q', [waiting]), devev: { ...queue('q', [waiting]).devev, workRole: 'painter' } },
          ],
          [edge('Scout', 'q', { ports: ['tasks.list'] })],
        ),
      },
    },
    ['1 task waits: no connected agent may take them · Allow “tasks.claim” on an edge.'],
  ],
  [
    'is a queue that nobody serves',
    { docs: { factory: served() } },
    ['1 task waits: no agent takes them · Look at the connected agents.'],
  ],
  ['waits for an agent at work', { docs: { factory: served() }, seats: { Scout: 'working' } }, []],
  [
    'rests with its region',
    {
      docs: {
        factory: beside(
          [region('r', { label: 'Yard' }), seat('Scout'), queue('q', [waiting])],
          [edge('Scout', 'q')],
        ),
      },
      pause: { pausedRegions: ['r'] },
    },
    ['1 task waits: the region “Yard” is paused · Resume the region “Yard”.'],
  ],
])('work that %s', (_, known, lines) => {
  // One look is enough: rows that need a minute come up by a timer, without a second look.
  const work = open(known)
  work.look()
  // Exactly the minute after which the last rows appear, so that the list holds early and late
  // ones together.
  vi.advanceTimersByTime(60_000)
  // Read in UTC, because the start of 2030 would still be 2029 in time zones west of it.
  const when = (at: number | undefined) => (at ? ` until ${new Date(at).getUTCFullYear()}` : '')
  expect(
    work.list!.map(({ who, what, triesAt, todo }) => `${who} ${what}${when(triesAt)} · ${todo}`),
  ).toEqual(lines)
})

// An idle agent with a task in work may only be between two turns, so its row must wait a full
// minute.
test('what may still go on by itself is told when it has not', () => {
  const onNews = vi.fn()
  const work = open({ docs: { factory: served({}, task('1', 'working', 'Scout')) } }, onNews)
  work.look()
  vi.advanceTimersByTime(59_000)
  // One second short of the minute.
  expect(work.list).toEqual([])
  vi.advanceTimersByTime(1000)
  expect(work.list).toMatchObject([{ who: 'Scout', nodeId: 'Scout' }])
  // The list changed once, when the row came up. The first look left it empty and was no news.
  expect(onNews).toHaveBeenCalledTimes(1)
})

// A cause that gives way to another one starts a new minute: the time spent waiting for the
// command does not count towards having stopped.
test('an agent whose command has just ended has not stopped yet', () => {
  const reasons = { Scout: AWAITS_COMMAND }
  const work = open({ docs: { factory: served({}, task('1', 'working', 'Scout')) }, reasons })
  // Lets the time pass first and looks then, as a later cycle of the kernel would.
  const kinds = (seconds: number) => {
    vi.advanceTimersByTime(seconds * 1000)
    work.look()
    return work.list!.map(({ kind }) => kind)
  }
  // The first look, from which the minute counts.
  kinds(0)
  expect(kinds(60)).toEqual(['waits'])
  // The command has ended, and the seat is idle without a reason.
  reasons.Scout = ''
  // The old row is gone at once, and the new one is not due yet.
  expect(kinds(1)).toEqual([])
  // 60 seconds after the look that first saw the agent without its command.
  expect(kinds(60)).toEqual(['stands'])
})

test('agents whose web pages are refused are told of, and nobody else is', () => {
  // A card for a web page, which concerns an agent only through an edge.
  const page = note('page', { entity: { kind: 'page' } })
  const withPage = canvas([seat('Scout'), page], [edge('Scout', 'page')])
  // Builds everything anew for each call and reads the list straight after the look, so this row
  // must come without the minute's delay.
  const told = (doc: CanvasDoc, isReviewed: boolean) => {
    // The probe is one object for the whole module, so the answer set here holds until it is
    // replaced or deleted.
    installedBrowserProbe.isReviewed = () => isReviewed
    const work = open({ docs: { factory: doc } })
    work.look()
    return work.list!.map(({ nodeId }) => nodeId)
  }
  // The row points to the page and not to the agent.
  expect(told(withPage, false)).toEqual(['page'])
  expect(told(withPage, true)).toEqual([])
  // The page is still refused, but without the edge no agent would open it.
  expect(told({ ...withPage, edges: [] }, false)).toEqual([])
  // Takes the answer off the shared probe again, so that it does not reach other tests.
  delete installedBrowserProbe.isReviewed
})
