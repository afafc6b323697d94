/*
 * Mounts a canvas field filled with sample tasks, requests, artifacts and mail that live in a fake
 * station instead of a real main process. The samples become nodes, the nodes are stored in the
 * station under 'factory', and read() turns that entry into the snapshot which the page gets at
 * the start, through readCanvas and after a change. The station is the shared state: agentDoes
 * changes it first and then hands the page a fresh snapshot. The location hash is read once while
 * the module loads, so another hash needs a reload. The canvas has to be stored before the first
 * read(), and the fake calls are installed before anything is shown.
 */
import '../ui/theme.css'
import { createRoot } from 'react-dom/client'
import type { CanvasNode, DevevNodeExtension } from '../../shared/canvas/types.ts'
import { CUT_MAIL } from '../../shared/work/delivery.ts'
import { withHandedInAt } from '../../shared/work/handed-in.ts'
import { makeTextParts } from '../../shared/work/messages.ts'
import { showItems, withoutThread } from '../../shared/work/without-thread.ts'
import type { ActorRef, Artifact, Message, Task, TaskState } from '../../shared/work/types.ts'
import { replaceOrlendApi } from '../app/bridge.ts'
import { showCanvas, applyWorkCanvasWrite } from '../app/document/document.ts'
import { listSubsystems } from '../app/subsystem-parts.ts'
import { listenForPageKeys } from '../app/page-keys.ts'
import { Placed } from '../app/placed.tsx'
import { state$ } from '../app/state.ts'
import { subsystems } from '../app/subsystems.ts'
import { openWorkDetail } from '../cards/card-requests.ts'
import { TooltipLayer } from '../ui/tooltip-layer.tsx'
import { AgentMessagesPane } from '../work/mail/index.ts'
import { makeFakeBridge, makeFakeStation } from './fake-bridge.ts'
import { makeFakeWork, said } from './fake-work.ts'

// The lists of work over a fake main process. "#empty" has none, "#2000" fills the board with that many.

const station = makeFakeStation()
const work = makeFakeWork(station)
// Later spreads and keys win over earlier ones, so the calls written out here replace those of the
// same name from the fake bridge and the fake work. They use read, MAIL and ARTIFACTS, which are
// declared further down. That works because the bodies run only when called; a call before those
// lines have run would fail.
replaceOrlendApi({
  ...makeFakeBridge(station),
  ...work.calls,
  readCanvas: async () => read(),
  // Whatever message is asked for, its parts are replaced by the same long text, while the other
  // fields come from MAIL. The page can thus tell the fetched message from the one in the list.
  workMail: async (_canvas, _nodeId, id) => ({
    ...MAIL.find(({ messageId }) => messageId === id)!,
    parts: makeTextParts('A long story, with its end.'),
  }),
  // Answers from the full samples, whereas the canvas carries what listed() makes of them. An
  // unknown id gives undefined.
  workArtifact: async (_canvas, _nodeId, id) => ARTIFACTS.find(({ artifactId }) => artifactId === id),
  // Matches the host name anywhere in the address. Other addresses get null, which is how this
  // fake says that there is no picture.
  browserPicture: async (url) => (url.includes('example.com') ? `data:image/png;base64,${PIXEL}` : null),
})

/**
 * Repeats one character 64 times, so seat('a') is "seat_" followed by 64 letters a. Tasks and
 * actorRefs must both build their ids here, or a claim would not lead to its node.
 */
const seat = (digit: string) => `seat_${digit.repeat(64)}`
/**
 * Seats 'a' and 'b' lead to nodes on this canvas. The currency table task is claimed by seat 'f',
 * which has no entry here, so its claimer cannot be found in this list.
 */
const actorRefs: ActorRef[] = [
  { seatId: seat('a'), canvasName: 'factory', nodeId: 'builder' },
  { seatId: seat('b'), canvasName: 'factory', nodeId: 'reviewer' },
]

/**
 * The title is written twice, as the first message of the history and in the metadata, and the
 * thread follows it. Optional values are spread in only when they are set, so a missing one leaves
 * no key at all instead of a key holding undefined.
 */
const task = (
  id: string,
  state: TaskState,
  title: string,
  {
    by,
    role,
    details,
    thread = [],
  }: { by?: string; role?: string; details?: string; thread?: Message[] } = {},
): Task => ({
  id,
  state,
  ...(by && { claimedBy: seat(by) }),
  history: [said('user', title), ...thread],
  metadata: { title, ...(role && { workRole: role }), ...(details && { details }) },
})

const TASKS: Task[] = [
  task('01K5A1', 'working', 'Port the cart totals to integer cents', {
    by: 'a',
    role: 'backend',
    details: 'Rounding happens per line, tax per basket.\n\nDone when both failing orders add up.',
    thread: [
      said('agent', 'Half of the tests pass.'),
      said('agent', 'All but the two failing orders add up.'),
    ],
  }),
  task('01K5A2', 'input-required', 'Choose the rounding rule for refunds', {
    by: 'b',
    thread: [
      said(
        'agent',
        'The old system rounds half to even, the bank expects half up. Which one do refunds follow? Both pass the current tests.',
      ),
    ],
  }),
  task('01K5A3', 'submitted', 'Write the migration notes', { role: 'writer' }),
  task(
    '01K5A4',
    'submitted',
    'Measure the basket page with 400 lines and find out what takes so long when a voucher is removed',
  ),
  task('01K5A5', 'auth-required', 'Run the migration on staging', {
    by: 'b',
    role: 'operations',
    thread: [said('agent', 'Needs `db:migrate` on staging. It locks the orders table for about 40 s.')],
  }),
  task('01K5A6', 'working', 'Update the currency table', { by: 'f' }),
  task('01K5A7', 'completed', 'Reproduce both failing orders', { by: 'a', thread: [said('agent', 'Done.')] }),
  task('01K5A8', 'canceled', 'Rewrite the voucher parser'),
  task('01K5A9', 'failed', 'Upgrade the payment client', {
    by: 'b',
    thread: [said('agent', 'The sandbox refuses the new key.')],
  }),
]

/**
 * Unlike task(), this puts the title in the history alone: metadata exists only when there are
 * details, and then holds nothing else. Seat 'a' is the claimer of each request, and further
 * messages follow the question in the order given.
 */
const request = (
  id: string,
  state: TaskState,
  title: string,
  details?: string,
  ...more: Message[]
): Task => ({
  id,
  state,
  claimedBy: seat('a'),
  history: [said('user', title), ...more],
  ...(details && { metadata: { details } }),
})

const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/** The head of a picture with 20,000 times 20,000 pixels: 1.6 GB, should the browser draw it. */
const ENDLESS_SHEET =
  'iVBORw0KGgoAAAANSUhEUgAATiAAAE4gAQAAAADLC3uUAAAAGUlEQVR42u3BAQ0AAADCoPdPbQ43oAAAuDMJxQABvZFkag=='

/** Ten times ten times ten… the same line: a browser that draws it does nothing else any more. */
const ENDLESS_DRAWING = btoa(
  `<svg xmlns="http://www.w3.org/2000/svg"><defs><path id="g0" d="M0 0h9"/>${Array.from(
    { length: 9 },
    (_, n) => `<g id="g${n + 1}">${`<use href="#g${n}" x="1"/>`.repeat(10)}</g>`,
  ).join('')}</defs><use href="#g9"/></svg>`,
)

const REQUESTS: Task[] = [
  request(
    '01K6B1',
    'completed',
    'May I delete the old migrations?',
    undefined,
    said('user', 'Yes, all before 2024.'),
  ),
  request(
    '01K6B2',
    'input-required',
    'Which of the two schemas is right?',
    'They differ in the type of `total`.',
    {
      messageId: 'with-parts',
      role: 'agent',
      parts: [
        { kind: 'url', url: 'https://example.com/schemas/diff' },
        { kind: 'data', data: { orders: { total: ['numeric(12,2)', 'integer'] } } },
      ],
    },
  ),
  request('01K6B3', 'input-required', 'Is a shorter session timeout fine for admins?'),
  request('01K6B4', 'rejected', 'Can I open a port to the outside?', undefined, said('user', 'No.')),
]

/**
 * The order matters, because handedIn() dates an artifact by its index. Between them the entries
 * cover text, raw, url and data parts, a name of blanks only, and a raw part without a media type.
 */
const ARTIFACTS: Artifact[] = [
  {
    artifactId: '01K7C1',
    name: 'Why totals drift',
    parts: [
      {
        kind: 'text',
        text: 'Rounding happens per line, tax per basket.\n\nTwo orders fail because of it: 1042 and 1077.',
      },
    ],
    task: { kind: 'task', itemId: '01K5A7', sink: { canvasName: 'factory', nodeId: 'tasks' } },
    metadata: { commit: '4f2a91c', tests: 212, flags: ['slow'] },
  },
  {
    artifactId: '01K7C2',
    name: 'Basket page',
    parts: [
      { kind: 'raw', bytesBase64: PIXEL, mediaType: 'image/png' },
      { kind: 'raw', bytesBase64: 'AAEC', mediaType: 'application/zip' },
      { kind: 'url', url: 'javascript:document.title="hurt"' },
      { kind: 'url', url: 'https://example.com/pull/12' },
    ],
  },
  {
    artifactId: '01K7C4',
    name: 'Sketches',
    parts: [
      { kind: 'raw', bytesBase64: ENDLESS_DRAWING, mediaType: 'image/svg+xml' },
      { kind: 'url', url: 'http://127.0.0.1:8080/restart?as=.png' },
      { kind: 'url', url: 'https://example.com/basket.png' },
      { kind: 'raw', bytesBase64: ENDLESS_SHEET, mediaType: 'image/png' },
    ],
  },
  { artifactId: '01K7C3', name: '  ', parts: [{ kind: 'data', data: { orders: [1042, 1077], ok: false } }] },
  { artifactId: '01K7C5', name: 'totals.csv', parts: [{ kind: 'raw', bytesBase64: 'YSxiCg==' }] },
]

/**
 * Makes the copy that goes on the canvas: text and raw parts lose their content but keep their
 * kind and other fields, url and data parts stay as they are. ARTIFACTS itself is not changed, so
 * workArtifact can still deliver the content by id.
 */
const listed = (artifact: Artifact): Artifact => ({
  ...artifact,
  parts: artifact.parts.map((part) => {
    if (part.kind === 'text') return { ...part, text: '' }
    return part.kind === 'raw' ? { ...part, bytesBase64: '' } : part
  }),
})

/** The first is the newest. */
const handedIn = (artifact: Artifact, index: number) =>
  withHandedInAt(artifact, 1_750_000_000_000 - index * 86_400_000)

/**
 * The first message carries a delivery time and the last one the CUT_MAIL mark; the two between
 * them have no metadata added here.
 */
const MAIL: Message[] = [
  { ...said('user', 'The parser is ready for you.'), metadata: { deliveredAt: 1_750_000_000_000 } },
  said('agent', 'Thanks, I take it.'),
  said('user', 'Also look at the tests.'),
  { ...said('user', 'A long story'), metadata: CUT_MAIL },
]

/** The first has a long history. */
const many = (count: number): Task[] =>
  Array.from({ length: count }, (_, index) => {
    // This one task gets 500 agent messages after its title, so its history has 501 entries.
    if (index === 0) {
      const thread = Array.from({ length: 500 }, (_, step) =>
        said('agent', `Step ${step} is done.\nAll tests pass.`),
      )
      return task('thread', 'working', 'Go through all orders', { by: 'a', thread })
    }
    // Walks round the nine samples: index 1 takes the second, index 9 the first again. The deep
    // copy keeps tasks from sharing history or metadata, and the new id keeps them apart in the
    // list.
    const example = TASKS[index % TASKS.length]!
    return { ...structuredClone(example), id: `task-${index}` }
  })

/**
 * "#2000" gives 2000 and no hash gives 0. "#mail" and "#empty" give NaN, which is as falsy as 0,
 * so the board then falls back to TASKS.
 */
const size = Number(location.hash.slice(1))
const isEmpty = location.hash === '#empty'
/**
 * The comma in <Item,> is needed in a .tsx file, where <Item> alone would be read as the start of
 * an element. With "#empty" each list built through this is empty, the mail too.
 */
const items = <Item,>(list: readonly Item[]) => ({ items: isEmpty ? [] : list })

const node = (id: string, x: number, y: number, devev: DevevNodeExtension, text = id): CanvasNode => ({
  id,
  type: 'text',
  text,
  x,
  y,
  width: 300,
  height: 130,
  devev,
})
/**
 * The position of 'builder' matters, as the render below takes it as nodes[3]. Artifacts are dated
 * before they are reversed: index 0 gets 1,750,000,000,000 and index 4 four days less,
 * 1,749,654,400,000, so the stored list runs from the oldest to the newest.
 */
const nodes: CanvasNode[] = [
  node('tasks', 0, 0, {
    entity: { kind: 'task' },
    workRole: 'backend',
    tasks: items(size ? many(size) : TASKS),
  }),
  node('requests', 340, 0, { entity: { kind: 'requests' }, requests: items(REQUESTS) }),
  node('artifacts', 680, 0, {
    entity: { kind: 'artifacts' },
    artifacts: items(ARTIFACTS.map(listed).map(handedIn).toReversed()),
  }),
  node('builder', 0, 180, { entity: { kind: 'agent' }, messages: items(MAIL) }, 'Builder'),
  node('reviewer', 340, 180, { entity: { kind: 'agent' }, workRole: 'reviewer' }, 'Reviewer'),
]
station.canvases.set('factory', { doc: { nodes, edges: [] }, revision: 1 })

/** As the page reads it after a notice. */
const read = () => {
  // The entry must exist, since its absence is not checked. A canvas without a work count reads as
  // 0, so the first snapshot has the revisions "r1" and "0". The document is cloned before
  // showItems gets it, which keeps the station's own nodes out of the page's reach.
  const { doc, revision, work = 0 } = station.canvases.get('factory')!
  return {
    name: 'factory',
    doc: showItems(structuredClone(doc), withoutThread),
    revision: `r${revision}`,
    workRevision: `${work}`,
    actorRefs,
  }
}
showCanvas(read())

/** An agent does something with the tasks or requests, and the page learns of it. */
const agentDoes = (
  edit: (items: readonly Task[]) => readonly Task[],
  lane: 'tasks' | 'requests' = 'tasks',
) => {
  // The lane is passed twice because the nodes 'tasks' and 'requests' have the same names as the
  // lists they hold. The change comes before read(), or the page would be given the old state
  // again.
  work.change('factory', lane, lane, edit)
  applyWorkCanvasWrite(read())
}
// Puts these on window so that the console or a script can drive the page: agentDoes((items) =>
// items.slice(1)) takes the first task off the board.
Object.assign(window, { state$, station, agentDoes, openWorkDetail, said })

listSubsystems(subsystems)
listenForPageKeys()
// "#mail" adds the messages of the builder to the field. The pane gets the node straight from
// nodes, not from a snapshot made by read().
createRoot(document.getElementById('root')!).render(
  <main style={{ position: 'relative', height: '100%' }}>
    <Placed at="field" />
    {location.hash === '#mail' && <AgentMessagesPane node={nodes[3]!} />}
    <TooltipLayer />
  </main>,
)
