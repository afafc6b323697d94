/*
 * Checks how hosts and peers become models, colours, ids, places on the map and words, and how a
 * change of appearance is saved. Most tests hand values straight to a function and compare the
 * answer, with tables where many inputs share one expectation. The last two go through the store
 * and a bridge put in with replaceOrlendApi; in the first of them the test itself decides when
 * each save ends. beforeEach gives every test an empty list of saves, a new bridge and one host,
 * so none depends on another.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { HostsResult, RemoteHost } from '../../shared/ipc/records/hosts.ts'
import { replaceOrlendApi } from '../app/bridge.ts'
import { state$ } from '../app/state.ts'
import type { FleetProbe } from '../app/state.ts'
import { setFleetAppearance } from './appearance.ts'
import {
  FLEET_COLORS,
  fleetMachineColor,
  hostColor,
  resolveFleetMachineModel,
  resolvePeerMachineModel,
  slugifyHostId,
} from './catalog.ts'
import { fleetStatus, sshNameOf } from './fleet-overlay.tsx'
import { phaseFrom } from './machines/motion.ts'
import {
  CARD_HEIGHT,
  CARD_WIDTH,
  CENTER_WIDTH,
  discoveryBand,
  discoveryLayout,
  discoveryStart,
  firstOfEachName,
  orbitOf,
  orbitPositions,
} from './map/layout.ts'
import type { Point } from './map/layout.ts'
import { boundaryPoint } from './map/links.ts'
import { probeLabel, probePipTitle } from './probe-text.ts'

/**
 * The label follows the id unless it is overridden, so a machine name given as the id is also
 * found in the label.
 */
const host = (id: string, more: Partial<RemoteHost> = {}): RemoteHost => ({
  id,
  label: id,
  kind: 'remote',
  capabilities: ['terminal'],
  ...more,
})

// A glyph that is a known model wins, and an unknown one like star falls back to the names. The
// glyph constructor guards against a plain object lookup, which would find the inherited property.
// An @ may stand before macmini, but the underscore in my_macmini prevents the match.
test.each<[RemoteHost, string]>([
  [host('web'), 'compute-tower'],
  [host('web', { appearance: { glyph: 'watch-beacon' } }), 'watch-beacon'],
  [host('web', { label: 'studio-mac', appearance: { glyph: 'star' } }), 'watch-beacon'],
  [host('mac-studio-2', { appearance: { glyph: 'star' } }), 'mac-studio'],
  [host('web', { appearance: { glyph: 'constructor' } }), 'compute-tower'],
  [host('web', { label: 'Mac Mini' }), 'mac-mini'],
  [host('web', { sshEndpoint: 'op@macmini' }), 'mac-mini'],
  [host('my_macmini'), 'compute-tower'],
  [host('macbook-air'), 'macbook-pro'],
])('%o is drawn as a %s', (known, model) => {
  expect(resolveFleetMachineModel(known)).toBe(model)
})

// A name with spaces cannot be an ssh host, and localhost would lead back to the operator's own
// machine, so both give way to the first address.
test('a machine that was only seen is reached by its name, when that can be', () => {
  const reached = (name: string) => sshNameOf({ name, addresses: ['a.ts.net', '100.64.0.1'], online: true })
  expect(['studio', 'Ada’s MacBook Pro', 'localhost'].map(reached)).toEqual([
    'studio',
    'a.ts.net',
    'a.ts.net',
  ])
})

test('machines that were only seen are drawn by their system', () => {
  // Without a system the key is left out altogether, not set to undefined.
  const model = (os?: string) =>
    resolvePeerMachineModel({ name: 'x', addresses: [], online: true, ...(os && { os }) })
  // Spaces around the system and its capitals do not count; an unknown system and a missing one
  // end at the same model.
  expect([' macOS ', 'android', 'Linux', 'plan9', undefined].map(model)).toEqual([
    'macbook-pro',
    'terminal-dock',
    'remote-anchor',
    'relay-obelisk',
    'relay-obelisk',
  ])
})

// The three lines follow the order of precedence: a chosen colour beats the fallback, the fallback
// beats the palette, and with neither the host still gets a palette colour.
test('a colour is the chosen one, that of the machine, or one of the eight', () => {
  expect(hostColor(host('web', { appearance: { color: '#8FA3B0' } }), '#000000')).toBe('#8FA3B0')
  expect(hostColor(host('web'), fleetMachineColor('compute-tower'))).toBe('#F07438')
  expect(FLEET_COLORS).toContain(hostColor(host('a rather long name of a machine')))
})

// A run of other characters becomes one hyphen, so ö and ß together give gr-e, and hyphens at the
// ends are dropped. When nothing remains the id is host, never empty.
test.each([
  ['Mac Mini (Office)', 'mac-mini-office'],
  ['Build.Server_01', 'build.server_01'],
  ['---', 'host'],
  ['Größe', 'gr-e'],
  ['x'.repeat(70), 'x'.repeat(64)],
])('%j becomes the id %j', (label, id) => expect(slugifyHostId(label)).toBe(id))

test('the same machine always begins to sway at the same point', () => {
  expect(phaseFrom('')).toBe(0)
  // In JavaScript % keeps the sign of its left side, so a hash that had overflowed below zero
  // would give a negative phase.
  expect(phaseFrom('a rather long name of a machine')).toBeGreaterThanOrEqual(0)
  // Worked out: 97 * 31 + 98 = 3105, 3105 % 628 = 593, and so the phase is 5.93.
  expect(phaseFrom('ab')).toBe(((97 * 31 + 98) % 628) / 100)
})

test('no two cards overlap, whatever the number of machines', () => {
  // The counts include a full first ring (6), one more than that (7) and two full rings (18),
  // where a wrong step to the next ring would show.
  for (const count of [1, 2, 3, 4, 5, 6, 7, 18, 30, 90]) {
    const ids = Array.from({ length: count }, (_, i) => `host-${i}`)
    const places = [...orbitPositions(ids).values()]
    expect(places).toHaveLength(count)
    // Both comparisons are strict: cards that share an edge do not touch. Places are top left
    // corners, so two cards overlap when they are closer than one card on both axes.
    const touch = (a: Point, b: Point) =>
      Math.abs(a.x - b.x) < CARD_WIDTH && Math.abs(a.y - b.y) < CARD_HEIGHT
    // Looking only at later places compares each pair once and no card with itself.
    const crowded = places.filter((one, i) => places.slice(i + 1).some((other) => touch(one, other)))
    const onCenter = places.filter(
      ({ x, y }) => x < CENTER_WIDTH && x + CARD_WIDTH > 0 && Math.abs(y) < CARD_HEIGHT,
    )
    // The count stands in the expectation so that a failure tells which number of machines caused
    // it.
    expect([count, crowded, onCenter]).toEqual([count, [], []])
  }
})

test('rings of 6, 12 and 18 machines go around the Ruvoded Center, each filled before the next', () => {
  // Ring n, counted from 0, has 6 * (n + 1) slots, so the rings begin at 0, 6, 18 and 36.
  expect([0, 5, 6, 17, 18, 35, 36].map(orbitOf)).toEqual([
    { orbit: 0, slot: 0 },
    { orbit: 0, slot: 5 },
    { orbit: 1, slot: 0 },
    { orbit: 1, slot: 11 },
    { orbit: 2, slot: 0 },
    { orbit: 2, slot: 17 },
    { orbit: 3, slot: 0 },
  ])
  // With two digits the ids sort as text in the same order as their numbers; host-2 would come
  // after host-10.
  const ids = Array.from({ length: 36 }, (_, i) => `host-${String(i).padStart(2, '0')}`)
  // The place of a card whose middle lies on that of the center. Measured from there, the distance
  // between corners equals the distance between middles.
  const middle = (CENTER_WIDTH - CARD_WIDTH) / 2
  const far = [...orbitPositions(ids.toReversed()).values()].map(({ x, y }) => Math.hypot(x - middle, y))
  // A ring has sides, so what stands between its corners is a little nearer.
  for (const [ring, first, end] of [
    [1, 0, 6],
    [2, 6, 18],
    [3, 18, 36],
  ] as const) {
    // The middle of a hexagon's side is about 0.866 times as far out as its corners, so 0.86 lets
    // it pass: in the second ring about 520 against a bound of 516.
    const distances = far.slice(first, end)
    expect(Math.min(...distances)).toBeGreaterThan(300 * ring * 0.86)
    expect(Math.max(...distances)).toBeCloseTo(300 * ring)
  }
})

test('machines that were only seen stand in columns of four', () => {
  const start = discoveryStart([])
  // The names are given out of order, yet a and b must head the first column: places go by name,
  // not by order of arrival.
  const places = discoveryLayout(['e', 'b', 'a', 'd', 'c'], start)
  expect(places.get('a')).toEqual({ x: 390, y: -345 })
  expect(places.get('b')).toEqual({ x: 390, y: -115 })
  // Rows are 230 apart and centred on 0, so a full column begins at -345. The fifth machine is
  // alone in the next column and stands at 0.
  expect(places.get('e')).toEqual({ x: 620, y: 0 })
  expect(discoveryBand([...places.values()], start)).toMatchObject({ x: 354, y: -417, width: 492 })
})

test('phones of one name are one machine', () => {
  const phone = (address: string) => ({ name: 'localhost', addresses: [address], online: true })
  // The first one is kept as it is; the address of the second is not merged into it.
  expect(firstOfEachName([phone('1'), phone('2')])).toEqual([phone('1')])
})

// The middle of the card is at 100, 50. Towards the right the point is 12 inside the edge at 200,
// downwards 18 inside the edge at 100.
test('a link starts inside the outline of its card', () => {
  const center = { x: 0, y: 0, width: 200, height: 100 }
  expect(boundaryPoint(center, { ...center, x: 500 })).toEqual({ x: 188, y: 50 })
  expect(boundaryPoint(center, { ...center, y: 500 })).toEqual({ x: 100, y: 82 })
})

// A latency of 0 must still be shown, so it may not be taken for a missing one. The reason for a
// failure appears only in the title.
test.each<[FleetProbe | undefined, string, string]>([
  [undefined, 'route untested', 'link untested'],
  [{ status: 'probing' }, 'checking route', 'probing link'],
  [{ status: 'reachable', latencyMs: 0 }, 'reachable · 0 ms', 'reachable · 0 ms'],
  [{ status: 'reachable' }, 'reachable', 'reachable'],
  [{ status: 'unreachable', detail: 'refused' }, 'unreachable', 'unreachable — refused'],
  [
    { status: 'reachable', protocol: { compatibility: 'update-required' } },
    'update required',
    'reachable — Station update required',
  ],
  [
    { status: 'reachable', protocol: { compatibility: 'compatible', negotiatedProtocol: 2, legacy: true } },
    'protocol 2 legacy',
    'reachable — protocol 2 legacy',
  ],
])('%o says %j', (probe, label, title) => {
  expect([probeLabel(probe), probePipTitle(probe)]).toEqual([label, title])
})

test('the header counts the routes', () => {
  const reachable = { status: 'reachable' } as const
  const unreachable = { status: 'unreachable' } as const
  const status = (fleetProbe: Record<string, FleetProbe>, fleetLoading = false) =>
    fleetStatus({
      ...state$.getState(),
      fleetHosts: ['a', 'b'].map((id) => host(id)),
      fleetPeers: [{ name: 'x', addresses: [], online: true }],
      fleetProbe,
      fleetLoading,
    })
  expect(status({})).toBe('2 enrolled · routes untested · 1 discovered')
  expect(status({ a: reachable, b: unreachable })).toBe('2 enrolled · 1/2 reachable · 1 discovered')
  expect(status({ a: reachable, b: { status: 'probing' } })).toContain('scanning routes')
  // Here b has no probe at all; loading alone is enough for the header to say that it scans.
  expect(status({ a: reachable }, true)).toContain('scanning routes')
})

/**
 * Each save waits here with the function that ends it, so a test can make choices while a save is
 * still open.
 */
const saves: { readonly sent: RemoteHost; readonly answer: (result: HostsResult) => void }[] = []
const onError = vi.fn<(message: string) => void>()

beforeEach(() => {
  // Emptied in place, since the tests and the bridge share this one array.
  saves.length = 0
  onError.mockClear()
  replaceOrlendApi({
    hostsUpsert: (sent) => new Promise((answer) => saves.push({ sent, answer })),
  })
  state$.setState({ fleetHosts: [host('a')] })
})

const DONE: HostsResult = { ok: true, hosts: [] }
const REFUSED: HostsResult = { ok: false, code: 'io', message: 'disk full' }

// While the first save is open, the second colour is replaced by the third and never sent.
test('of quick choices for one machine the first and the last are saved', async () => {
  const { fleetHosts } = state$.getState()
  for (const color of FLEET_COLORS.slice(0, 1)) setFleetAppearance(fleetHosts[0]!, { color }, onError)
  await vi.waitFor(() => expect(saves).toHaveLength(1))
  for (const color of FLEET_COLORS.slice(1, 3)) setFleetAppearance(fleetHosts[0]!, { color }, onError)
  // The store shows the latest choice at once, before any save has been answered.
  expect(state$.getState().fleetHosts[0]!.appearance).toEqual({ color: FLEET_COLORS[2] })
  // Its endpoint changes before the second save.
  state$.setState({ fleetHosts: [host('a', { sshEndpoint: 'new' })] })
  // This refusal belongs to a choice already replaced, so it is not told, and it must not hold up
  // the next save.
  saves[0]!.answer(REFUSED)
  await vi.waitFor(() => expect(saves).toHaveLength(2))
  // The host handed over above still lacks the new endpoint. The save has to take the rest of the
  // host from the store when it is sent, or it would undo that change.
  expect(saves[1]!.sent).toMatchObject({ sshEndpoint: 'new', appearance: { color: FLEET_COLORS[2] } })
  saves[1]!.answer(DONE)
  expect(onError).not.toHaveBeenCalled()
})

test('a refused choice is told, and the registry is read again', async () => {
  const hostsList = vi.fn(async () => ({ ok: true, hosts: [host('a')] }) as const)
  replaceOrlendApi({ hostsList, hostsUpsert: async () => REFUSED })
  setFleetAppearance(state$.getState().fleetHosts[0]!, { color: FLEET_COLORS[0] }, onError)
  await vi.waitFor(() => expect(onError).toHaveBeenCalledWith('disk full'))
  // The colour was already shown, and it goes away because the list read again has a host without
  // an appearance.
  await vi.waitFor(() => expect(state$.getState().fleetHosts[0]!.appearance).toBeUndefined())
})
