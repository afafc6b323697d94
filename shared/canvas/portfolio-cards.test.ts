/*
 * Checks where new agent cards land and which agents get one. Both tests look only at the nodes
 * after the old ones, so they rely on the merge appending its cards.
 */
import { expect, it } from 'vitest'
import type { Entity, SnapshotState } from '../ipc/records/factory.ts'
import { decodeCanvasDoc } from './decode-canvas.ts'
import { canvas, note } from './fixtures.ts'
import { mergePortfolioInto } from './portfolio-cards.ts'

const hermes = (...agents: (Partial<Entity> & { key: string })[]): SnapshotState => ({
  bundles: [
    {
      source: 'hermes',
      fetchedAt: '',
      ok: true,
      entities: agents.map((agent) => ({
        source: 'hermes',
        kind: 'agent',
        stats: {},
        updatedAt: '',
        ...agent,
      })),
    },
  ],
})

it('lays new agents out in rows of six below what is there', () => {
  const agents = hermes(...Array.from({ length: 7 }, (_, index) => ({ key: `k${index}` })))
  // Columns are 280 apart, a width of 220 plus a gap of 60. The seventh card starts a row 154
  // lower, a height of 84 plus a gap of 70.
  const places = (originY: number) => [0, 280, 560, 840, 1120, 1400].map((x) => [x, originY])
  const cards = (doc = canvas([])) =>
    mergePortfolioInto(doc, agents)
      .nodes.slice(doc.nodes.length)
      .map(({ x, y }) => [x, y])
  expect(cards()).toEqual([...places(0), [0, 154]])
  expect(cards(canvas([note('n', {}, { y: 450 })]))).toEqual([...places(620), [0, 774]])
  // This note ends above 0, so the cards start at the margin of 120 alone.
  expect(cards(canvas([note('n', {}, { y: -450 })]))).toEqual([...places(120), [0, 274]])
})

it('adds each agent once, and adds nothing the second time', () => {
  const agents = hermes(
    { key: ' Known ' },
    { key: 'Scout One', title: 'Scout', stats: { host: 'mini', hostId: 'box-2' } },
    { key: 'scout-one' },
    { key: '::', stats: { host: 'mini', hostId: '-x' } },
    { key: 'a host', kind: 'host' },
  )
  const before = canvas([note('n', { entity: { kind: 'page', name: 'known' } })])
  const after = mergePortfolioInto(before, agents)
  // "Scout One" and "scout-one" are different names but give the same id, so the second card is
  // dropped. It had already used the place at x 280, which is why the next card stands at 560.
  expect(after.nodes.slice(1).map(({ id, x, devev }) => [id, x, devev])).toEqual([
    ['agent-scout-one', 0, { entity: { kind: 'agent', name: 'Scout One' }, host: 'box-2' }],
    ['agent-agent', 560, { entity: { kind: 'agent', name: '::' }, host: 'local' }],
  ])
  expect(after.nodes.slice(1)).toMatchObject([{ text: 'Scout · mini' }, { text: ':: · mini' }])
  // In the second merge "scout-one" is still not a known name; only its taken id holds it back.
  expect(mergePortfolioInto(after, agents)).toEqual(after)
  expect(decodeCanvasDoc(after)).toEqual({ ok: true, value: after })
})
