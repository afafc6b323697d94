/*
 * Checks the texts that a herdr card derives from its node and from what is known of its pane:
 * title, place, last line and service badge. The title cases share one pane and vary the name and
 * the meta, while the badge cases are a table of service states.
 */
import { expect, test } from 'vitest'
import type { DevevHerdr } from '../../shared/canvas/types.ts'
import type { HerdrPaneMeta, HerdrServiceProjection } from '../../shared/ipc/records/herdr.ts'
import { cardText, serviceBadge } from './card-text.ts'

const PANE: DevevHerdr = { host: 'devbox', paneId: 'p-7', workspaceId: 'w1', tabId: 'w1:t3' }

const textOf = (name: string, meta?: Partial<HerdrPaneMeta>, herdr = PANE) =>
  cardText(name, herdr, { status: 'ok', ...(meta && { meta: { paneId: 'p-7', ...meta } }) })

// None of these counts as a given name: blank, "herdr" in any case, the bare pane id, or the host
// or agent before that id. The title then falls back to the workspace label, the last folder of
// `cwd`, and the agent's display name, in that order.
test.each(['', ' HERDR ', 'p-7', 'devbox · p-7', 'claude · p-7'])('"%s" is no name of its own', (name) => {
  const meta = { agent: 'claude', cwd: '/work/shop/' }
  expect(textOf(name, { ...meta, workspaceLabel: 'billing' }).title).toBe('billing')
  expect(textOf(name, meta).title).toBe('shop')
  expect(textOf(name, { agent: 'claude' }).title).toBe('Claude')
})

test('a name that came with the pane is one of its own, unless it only stands before the id', () => {
  const herdr = { ...PANE, label: 'codex' }
  expect(textOf('codex', { workspaceLabel: 'billing' }, herdr).title).toBe('codex')
  expect(textOf('codex · p-7', { workspaceLabel: 'billing' }, herdr).title).toBe('billing')
})

test('a card says where its pane is, and what came out of it last', () => {
  const text = textOf('api server', { cwd: '/work/shop', preview: '3 tests failed' })
  expect(text).toMatchObject({
    title: 'api server',
    place: 'devbox › w1 › t3',
    placeIds: 'devbox › w1 › w1:t3',
    folder: 'shop',
    line: '3 tests failed',
    lineTip: '/work/shop — 3 tests failed',
  })
  // With no meta and no pane id, the placeholder is all that is left to show.
  expect(textOf('', undefined, { host: 'devbox' }).line).toBe('no meta yet')
  // An error takes the place of the line even though the folder is known.
  const failed = cardText('', PANE, {
    status: 'error',
    error: 'no answer',
    meta: { paneId: 'p-7', cwd: '/a' },
  })
  expect(failed.line).toBe('no answer')
})

const ports = [3000, 3001].map((port) => ({ port, protocol: 'tcp' as const }))
const processes = [{ name: 'node' }]

// A joined service shows its label instead of ports, and a dead one shows its error before "no
// port". Without a program, a dead service has no badge.
test.each<[string, Partial<HerdrServiceProjection> | undefined, string]>([
  ['api · node', { health: 'live', serveJoined: true, serveLabel: 'api', processes, ports }, 'api · node'],
  ['without a label', { health: 'live', processes, ports }, 'node · :3000,3001'],
  ['stale', { health: 'stale', processes, ports }, 'node · :3000,3001 · stale'],
  ['pending', { health: 'pending', processes: [{ cmdline: 'vite --host' }] }, 'vite · port…'],
  ['dead', { health: 'dead', processes }, 'node · no port'],
  ['never found', { health: 'unknown', processes, error: 'no lsof' }, 'node · no lsof'],
  ['no longer found', { health: 'dead', processes, error: 'no lsof' }, 'node · no lsof'],
  ['dead without a program', { health: 'dead' }, ''],
  ['none', undefined, ''],
])('a service: %s', (_name, service, badge) => {
  const whole =
    service && ({ hostId: 'devbox', paneId: 'p-7', interesting: true, ...service } as HerdrServiceProjection)
  expect(serviceBadge({ service: whole })).toBe(badge)
})
