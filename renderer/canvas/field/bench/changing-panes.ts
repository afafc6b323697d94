/*
 * Supplies herdr cards and a fake host behind them for the benchmark. withPanes turns the cards
 * nearest to a centre into herdr cards, and makePaneHost builds a bridge whose events and metadata
 * use the same host name and pane ids. The caller switches between rest and change through
 * host.isChanging; at rest the timers run on but tell nothing.
 */
import type { CanvasDoc, CanvasNode } from '../../../../shared/canvas/types.ts'
import type { HerdrMirrorEvent, HerdrServiceProjection } from '../../../../shared/ipc/records/herdr.ts'
import type { PageBridge } from '../../../app/bridge.ts'

const HOST = 'box'
const PANES = 40
/** As often as the main process tells of a host that never rests. */
const EVENT_MS = 100
const STATES = ['working', 'blocked', 'done', 'idle']

const paneId = (index: number) => `w1:p${index}`

/** Turns the cards in the middle into herdr cards. */
export function withPanes(doc: CanvasDoc, centre: { readonly x: number; readonly y: number }): CanvasDoc {
  // 110 and 42 are half of the benchmark's cards of 220 by 84, so the distance is taken from their
  // middle. Height counts 1.4 times, which makes the chosen patch wider than tall.
  const distance = ({ x, y }: CanvasNode) => Math.hypot(x + 110 - centre.x, (y + 42 - centre.y) * 1.4)
  const middle = doc.nodes.toSorted((one, other) => distance(one) - distance(other)).slice(0, PANES)
  const nodes = doc.nodes.map((node): CanvasNode => {
    // The rank by distance becomes the pane number: the nearest card is w1:p0. indexOf works
    // because sorting copies the array but not the nodes.
    const index = middle.indexOf(node)
    if (index < 0) return node
    // The id and the place stay, so the edges still find their ends; the rest of the old node is
    // dropped.
    const { id, x, y, width, height } = node
    const herdr = { host: HOST, paneId: paneId(index), workspaceId: 'w1', tabId: 'w1:t1' }
    return { id, x, y, width, height, type: 'text', text: id, devev: { entity: { kind: 'herdr' }, herdr } }
  })
  return { ...doc, nodes }
}

/** A herdr host whose panes print and change all the time, or rest. */
export function makePaneHost() {
  const host = { isChanging: false }
  // Shared by service events and metadata reads, and counted up by both while the host is
  // changing.
  let changes = 0
  const serviceOf = (index: number): HerdrServiceProjection => ({
    hostId: HOST,
    paneId: paneId(index),
    health: 'live',
    interesting: true,
    processes: [{ name: `server ${changes}` }],
    ports: [{ port: 3000 + index, protocol: 'tcp' }],
  })
  const everyChange = (tell: () => void) => {
    const timer = setInterval(() => host.isChanging && tell(), EVENT_MS)
    return () => clearInterval(timer)
  }
  const bridge: PageBridge = {
    herdrMirrorState: async () => [{ hostId: HOST, fresh: true }],
    onHerdrMirrorEvent: (listener) =>
      everyChange(() => listener({ hostId: HOST, kind: 'change', fresh: true } satisfies HerdrMirrorEvent)),
    // The argument is worked out before serviceOf runs, so the pane comes from the old count and
    // the process name from the new one: at 41 the event is for w1:p1 and says 'server 42'.
    onHerdrServiceMapEvent: (listener) => everyChange(() => listener(serviceOf(changes++ % PANES))),
    herdrGetMeta: async (_host, _session, id) => ({
      ok: true,
      data: {
        paneId: id,
        agent: 'claude',
        agentStatus: STATES[host.isChanging ? changes++ % STATES.length : 0],
        cwd: '/work/shop',
        preview: `line ${host.isChanging ? changes : 0}`,
      },
    }),
  }
  return { host, bridge }
}
