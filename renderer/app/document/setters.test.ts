/*
 * Checks what the setters store in a node's `devev` part and in its other fields, and what regions
 * offer to the things inside them. The table runs one setter on node 'n' beside an untouched
 * neighbour and compares the whole node, then undoes it. The later cases cover input that commits
 * nothing, a folder change that spreads to members, and the lookup from the innermost region
 * outwards. The first three work on a started page; the last calls the shared functions on a plain
 * document.
 */
import { expect, it } from 'vitest'
import type {
  CanvasNode,
  DevevNodeExtension,
  DevevRegionDefaults,
  GroupNode,
  LinkNode,
} from '../../../shared/canvas/types.ts'
import {
  resolveHerdrSpawnDefaults,
  resolvePageSpawnDefaults,
  resolveRegionCwd,
} from '../../../shared/canvas/region-defaults.ts'
import { canvas, note, startPage } from './page.fixture.ts'

type Page = Awaited<ReturnType<typeof startPage>>
const place = { x: 0, y: 0, width: 100, height: 100 }
/**
 * `devev` is left out when not given, because toStrictEqual tells a key holding undefined from no
 * key at all. Setters must likewise remove an emptied part and not leave it behind.
 */
const link = (devev?: DevevNodeExtension): LinkNode => ({
  id: 'n',
  type: 'link',
  url: 'https://a.test',
  ...place,
  ...(devev && { devev }),
})
const group = (fields: Partial<GroupNode> = {}): GroupNode => ({
  id: 'n',
  type: 'group',
  ...place,
  ...fields,
})
const text = (devev?: DevevNodeExtension) => note('n', devev && { devev })
/**
 * A null session is a value of its own, the unnamed session, and must survive the cleaning that
 * drops blank text.
 */
const herdr = { host: 'box', session: null }

// Each row holds a title, the node before, the edit and the node expected. Some limits in numbers:
// 4.9 minutes is too short and takes the old timer of 9 away as well, 7.5 becomes 8, and a role of
// 80 letters is cut to 64 after trimming. A value of 0 is kept, while NaN is dropped.
it.each<[string, CanvasNode, (page: Page) => void, CanvasNode]>([
  [
    'toggles the last flag off',
    text({ flags: ['parked'] }),
    (page) => page.toggleFlag('n', 'parked'),
    text(),
  ],
  [
    'appends a flag',
    text({ flags: ['parked'] }),
    (page) => page.toggleFlag('n', 'blocker'),
    text({ flags: ['parked', 'blocker'] }),
  ],
  [
    'clears flags and keeps the region',
    text({ flags: ['parked'], region: { hold: true } }),
    (page) => page.setFlagForNodes(['n'], null),
    text({ region: { hold: true } }),
  ],
  [
    'ends a hold',
    group({ devev: { region: { hold: true } } }),
    (page) => page.setRegionHold('n', false),
    group(),
  ],
  [
    'cleans region defaults',
    group(),
    (page) =>
      page.setRegionDefaults('n', {
        herdr: { host: ' ', session: null },
        page: { host: 'not a host', url: ' ' },
        paths: { ' box ': ' /srv ', local: ' ' },
      }),
    group({ devev: { region: { defaults: { paths: { box: '/srv' } } } } }),
  ],
  [
    'keeps the unnamed session',
    group({ devev: { region: { hold: true } } }),
    (page) => page.setRegionDefaults('n', { herdr }),
    group({ devev: { region: { hold: true, defaults: { herdr } } } }),
  ],
  [
    'refuses a short timer',
    text({ timer: { everyMinutes: 9 } }),
    (page) => page.setNodeTimer('n', { everyMinutes: 4.9 }),
    text(),
  ],
  [
    'rounds a timer',
    text(),
    (page) => page.setNodeTimer('n', { everyMinutes: 7.5 }),
    text({ timer: { everyMinutes: 8 } }),
  ],
  [
    'cleans a watch',
    text(),
    (page) =>
      page.setNodeWatch('n', {
        kind: 'stat_threshold',
        key: ' k ',
        stat: ' ',
        value: 0,
        flagOnUnsatisfied: false,
      }),
    text({ watch: { kind: 'stat_threshold', key: 'k', value: 0 } }),
  ],
  [
    'drops a value that cannot be stored',
    text(),
    (page) => page.setNodeWatch('n', { kind: 'stat_threshold', value: Number.NaN }),
    text({ watch: { kind: 'stat_threshold' } }),
  ],
  [
    'bounds a role',
    text(),
    (page) => page.setNodeWorkRole('n', ` ${'r'.repeat(80)}`),
    text({ workRole: 'r'.repeat(64) }),
  ],
  [
    'promotes a link with a fallback host',
    link({ entity: { kind: 'agent', name: 'x' }, flags: ['parked'] }),
    (page) => page.promoteLinkToPage('n', 'work'),
    link({
      entity: { kind: 'page' },
      flags: ['parked'],
      host: 'local',
      browser: { profile: 'work', onDelete: 'detach' },
    }),
  ],
  [
    'binds a page and keeps what its deletion does',
    link({ entity: { kind: 'page' }, browser: { profile: 'a', onDelete: 'detach' } }),
    (page) => page.setPageBinding('n', { profile: ' b ', host: ' box ' }),
    link({ entity: { kind: 'page' }, host: 'box', browser: { profile: 'b', onDelete: 'detach' } }),
  ],
  [
    'removes a background with its style',
    group({ background: 'a.png', backgroundStyle: 'cover' }),
    (page) => page.editGroupBackground('n', ' ', 'ratio'),
    group(),
  ],
  ['leaves a node of another type alone', text(), (page) => page.renameGroup('n', 'label'), text()],
])('%s', async (_case, before, edit, after) => {
  const other = note('other')
  const page = await startPage({ factory: canvas(before, other) })
  const kept = page.node('other')
  edit(page)
  expect(page.node('n')).toStrictEqual(after)
  // The same object, not an equal one: an edit may replace only the nodes that it changes.
  expect(page.node('other')).toBe(kept)
  // In the row where nothing is committed there is nothing to undo, and the node equals its first
  // state anyway.
  page.undo()
  expect(page.node('n')).toStrictEqual(before)
})

// ' box ' is the present host once trimmed, '-bad' is no valid host, and the others have blank
// text or no nodes. An unchanged canUndo shows that none of them left an empty step in the
// history.
it('commits nothing for input that cannot be used', async () => {
  const task = note('n', { devev: { entity: { kind: 'task' }, host: 'box' } })
  const page = await startPage({ factory: canvas(task) })
  page.setNodeHost('n', ' box ')
  page.setNodeHost('n', '-bad')
  page.setPageBinding('n', { profile: ' ', host: 'box' })
  page.editFileDetails('n', ' ')
  page.setFlagForNodes([], 'parked')
  expect(page.state().canUndo).toBe(false)
  // A valid host does go in, so the node itself was not the reason for the refusals.
  page.setNodeHost('n', 'box-2')
  expect(page.node('n').devev?.host).toBe('box-2')
})

it('gives a corrected folder to all in the region that have theirs from it', async () => {
  // `cwd` is left out when there is none. The host matters, as a region keeps one folder for each
  // host.
  const seat = (id: string, cwd?: string, host = 'local') =>
    note(id, {
      devev: { host, terminal: { bindingId: id, launch: { kind: 'shell', ...(cwd && { cwd }) } } },
    })
  const yard = group({
    id: 'yard',
    width: 900,
    height: 900,
    devev: { region: { defaults: { paths: { local: '/old' } } } },
  })
  const page = await startPage({
    factory: canvas(yard, seat('old', '/old'), seat('own', '/own'), seat('far', '/old', 'box')),
  })
  const folders = () => ['old', 'own', 'far'].map((id) => page.node(id).devev!.terminal!.launch!.cwd)
  page.setRegionPaths('yard', { local: '/new' })
  // Only 'old' had its folder from the region. 'own' differs from the old path, and 'far' has the
  // same path but on the host 'box', which the change to `local` does not touch.
  expect(folders()).toEqual(['/new', '/own', '/old'])
  // The region and its members change in one step, so one undo brings the folders back too.
  page.undo()
  expect(folders()).toEqual(['/old', '/own', '/old'])
})

it('takes what a region offers from the innermost one that has it', () => {
  const region = (id: string, size: number, defaults: DevevRegionDefaults) =>
    group({ id, width: size, height: size, devev: { region: { defaults } } })
  // Both regions start at 0, 0, so the small one lies in the corner of the large one and is the
  // innermost up to 100.
  const doc = canvas(
    region('large', 500, {
      herdr,
      paths: { local: '/large', box: ' ' },
      page: { url: ' https://a.test ', profile: ' ' },
    }),
    region('small', 100, { herdr: { host: ' ' }, paths: { local: ' /small ' } }),
  )
  // The small region's host is blank and counts as no offer, so the large one answers.
  expect(resolveHerdrSpawnDefaults(doc, 100, 100)).toEqual(herdr)
  // The URL comes trimmed, and the blank profile is left out of the answer.
  expect(resolvePageSpawnDefaults(doc, 50, 50)).toEqual({ url: 'https://a.test' })
  expect(resolveRegionCwd(doc, 50, 50, ' local ')).toBe('/small')
  // 101 is just outside the small region, and 501 below is outside both.
  expect(resolveRegionCwd(doc, 101, 50, 'local')).toBe('/large')
  // A blank path is no offer either, and no other region names 'box'.
  expect(resolveRegionCwd(doc, 50, 50, 'box')).toBeUndefined()
  expect(resolveRegionCwd(doc, 501, 50, 'local')).toBeUndefined()
})
