/*
 * Checks how agents on canvases become actor seats, and how canvases, seats and pauses travel as
 * one text. Small canvases are built by helpers, and most failures are told apart by their reason
 * or message. The second half compiles a valid body once and then damages one thing at a time, so
 * a refusal can be traced to that change.
 */
import { describe, expect, test } from 'vitest'
import { PLAYING_CANVAS } from '../../shared/canvas/factory-pause.ts'
import type { CanvasDoc, CanvasNode, DevevNodeExtension } from '../../shared/canvas/types.ts'
import { compileActorSeatRegistry, deriveActorSeatId, validateActorSeatRegistry } from './actor-seats.ts'
import type { CanvasDocuments } from './actor-seats.ts'
import { compileStationPortfolioBody, decodeStationPortfolioBody } from './station-portfolio.ts'

/**
 * Maps a host to its installation. A host that is not in here, such as `nowhere` or `sold`, cannot
 * be placed.
 */
const here = new Map([
  ['local', 'inst-1'],
  ['box', 'inst-2'],
])

type Seat = Omit<DevevNodeExtension, 'terminal'> & { terminal?: Partial<DevevNodeExtension['terminal']> }

/**
 * Without overrides all agents share one binding, so two of them stand for the same seat unless
 * their hosts differ. Passing `terminal: undefined` still leaves the default binding, since
 * spreading `undefined` adds nothing.
 */
function agent(id: string, { terminal, ...devev }: Seat = {}): CanvasNode {
  const bound = { bindingId: 'binding-a', harness: 'claude', ...terminal }
  return {
    id,
    type: 'text',
    x: 0,
    y: 0,
    width: 1,
    height: 1,
    devev: {
      entity: { kind: 'agent', name: 'local:coder' },
      terminal: bound,
      ...devev,
    } as DevevNodeExtension,
    text: id,
  }
}

const canvas = (...nodes: CanvasNode[]): CanvasDoc => ({ nodes, edges: [] })
const canvases = (documents: Record<string, CanvasDoc>): CanvasDocuments => new Map(Object.entries(documents))

describe('actor seats', () => {
  test('are named by their installation and binding', () => {
    // A fixed value: seat ids must come out the same on all machines, so a change in how they are
    // derived has to show here.
    expect(deriveActorSeatId('inst-1', ' binding-a ')).toBe(
      'seat_4426046f8ad4f734a17acad0eb6d3f841f4d61c32a34254419fc37ca4749298d',
    )
  })

  test('are one for all canvases that show them, whatever the order of their variables', () => {
    const env = (variables: Record<string, string>) => ({
      terminal: { launch: { kind: 'harness' as const, env: variables } },
    })
    // `-` comes before `_` in code units, so `b-1` is the first reference and thereby the primary
    // one.
    const documents = canvases({
      'b-1': canvas(agent('x', env({ A: '1', B: '2' }))),
      b_1: canvas(agent('y', env({ B: '2', A: '1' }))),
    })
    expect(compileActorSeatRegistry(documents, here)).toMatchObject([
      {
        hostId: 'local',
        primaryRef: { canvasName: 'b-1', nodeId: 'x' },
        refs: [
          { canvasName: 'b-1', nodeId: 'x' },
          { canvasName: 'b_1', nodeId: 'y' },
        ],
      },
    ])
  })

  test('are two when two installations use one binding', () => {
    // Same canvas and same binding, but `local` is `inst-1` and `box` is `inst-2`. The spaces
    // around the host must not keep it from being found.
    const documents = canvases({ a: canvas(agent('x'), agent('y', { host: ' box ' })) })
    expect(compileActorSeatRegistry(documents, here)).toHaveLength(2)
  })

  test('leave out the card of an agent that has no terminal', () => {
    const card = agent('card', { terminal: undefined })
    // The terminal has to be taken out by hand, because `agent` would fill in the default one.
    const { terminal: _, ...devev } = card.devev!
    const documents = canvases({ a: canvas({ ...card, devev }, agent('x')) })
    expect(compileActorSeatRegistry(documents, here)).toHaveLength(1)
    expect(decodeStationPortfolioBody(compileStationPortfolioBody(documents, here)).documents).toEqual(
      documents,
    )
  })

  // Has the binding of a plain agent but another launch, so the two contradict each other about
  // one seat.
  const other = agent('y', { terminal: { launch: { kind: 'harness', argv: ['-v'] } } })
  // Two agents with one seat on the same canvas are a duplicate, while on two canvases they are
  // fine as long as they agree.
  test.each([
    ['invalid-actor', { a: canvas(agent('x', { terminal: { harness: undefined } })) }],
    ['unresolved-placement', { a: canvas(agent('x', { host: 'nowhere' })) }],
    ['duplicate-reference', { a: canvas(agent('x'), agent('y')) }],
    ['conflicting-descriptor', { a: canvas(agent('x')), b: canvas(other) }],
    ['invalid-reference', { A: canvas(agent('x')) }],
    ['invalid-reference', { a: canvas(agent('')) }],
    ['invalid-registry', { a: canvas(agent('x', { terminal: { sessionId: 's'.repeat(513) } })) }],
  ])('%s', (reason, documents) => {
    expect(() => compileActorSeatRegistry(canvases(documents), here)).toThrow(
      expect.objectContaining({ reason }),
    )
  })

  test('received from elsewhere must say what the canvases say', () => {
    const documents = canvases({ a: canvas(agent('x')), b: canvas(agent('y')) })
    const [seat] = compileActorSeatRegistry(documents, here)
    const [first, second] = seat!.refs
    // The unaltered seat must pass, or the faults below would prove nothing.
    expect(validateActorSeatRegistry(documents, [seat!])).toEqual([seat])

    // Each entry departs from the valid registry in its own way. The last one leaves out the
    // reference to canvas `b`, which is as wrong as naming a node that is not there.
    const faults = [
      ['unresolved-placement', []],
      ['unsorted-registry', [seat, seat]],
      ['invalid-registry', [{ ...seat, refs: [] }]],
      ['invalid-registry', [{ ...seat, primaryRef: second }]],
      ['unsorted-registry', [{ ...seat, primaryRef: second, refs: [second, first] }]],
      ['duplicate-reference', [{ ...seat, refs: [first, { ...first, nodeId: 'z' }] }]],
      ['identity-conflict', [{ ...seat, bindingId: 'b' }]],
      ['invalid-registry', [{ ...seat, refs: [first] }]],
    ] as const
    for (const [reason, registry] of faults) {
      // The reason is also the message of the assertion, so a failure in the loop names its case.
      expect(() => validateActorSeatRegistry(documents, registry as never), reason).toThrow(
        expect.objectContaining({ reason }),
      )
    }
  })
})

describe('station portfolio', () => {
  // The canvases are given out of order to show the sorting. The node id `__proto__` would get
  // lost or do harm if ids were used as keys of plain objects.
  const body = compileStationPortfolioBody(
    canvases({ b: canvas(agent('__proto__')), a_b: canvas(), 'a-b': canvas() }),
    here,
  )

  test('comes back as it was sent', () => {
    const { documents, actorSeats } = decodeStationPortfolioBody(body)
    expect([...documents.keys()]).toEqual(['a-b', 'a_b', 'b'])
    expect(actorSeats).toHaveLength(1)
    // Compiling what was decoded must give the same text to the last character.
    expect(compileStationPortfolioBody(documents, here)).toBe(body)
    // There is no `paused` key at all when everything plays, since `JSON.stringify` leaves out
    // `undefined`.
    expect(compileStationPortfolioBody(new Map(), here)).toBe(
      '{"protocol":"orlend/station-portfolio/v2","documents":[],"actorSeats":[]}',
    )
  })

  const documents = canvases({ b: canvas(), a: canvas(), c: canvas() })
  // `y` stands before `x` on purpose, so that the expected order can only come from sorting.
  const pausedBody = compileStationPortfolioBody(documents, here, (name) => ({
    ...PLAYING_CANVAS,
    playing: name === 'a',
    pausedNodes: name === 'a' ? ['y', 'x'] : [],
  }))
  test('says what does not play', () => {
    expect(decodeStationPortfolioBody(pausedBody).paused).toEqual({
      canvases: ['b', 'c'],
      nodes: ['x', 'y'].map((nodeId) => ({ canvasName: 'a', nodeId })),
      regions: [],
    })
  })

  // Parses the text anew for each case, so no change reaches another one. What `change` returns is
  // ignored, which lets the cases be bare assignments.
  const altered = (change: (portfolio: any) => void, text = body) => {
    const portfolio = JSON.parse(text)
    change(portfolio)
    return JSON.stringify(portfolio)
  }
  // The same content in another layout, which must be refused although it parses to the same
  // value.
  const indented = (text: string) => `${JSON.stringify(JSON.parse(text), null, 4)}\n`
  // Some cases need a second look. A length of 257 fills the list with `null`, but the limit is
  // what refuses it. Repeating the first canvas shows that equal names are not sorted strictly
  // enough. A pause for the unknown canvas `d` is refused because rebuilding the record drops it.
  test.each([
    ['length is out of bounds', ''],
    ['length is out of bounds', 5],
    ['is not valid JSON', '{'],
    ['violates the portfolio contract', '[]'],
    ['violates the portfolio contract', altered((portfolio) => (portfolio.more = 1))],
    ['violates the portfolio contract', altered((portfolio) => delete portfolio.actorSeats)],
    ['violates the portfolio contract', altered((portfolio) => (portfolio.documents.length = 257))],
    ['invalid canvas record', altered(({ documents }) => (documents[0].name = 'A'))],
    ['not strictly sorted', altered(({ documents }) => documents.unshift(documents[0]))],
    ['"a-b" is not valid JSON', altered(({ documents }) => (documents[0].body = '{'))],
    ['violates the canvas contract', altered(({ documents }) => (documents[0].body = '{}'))],
    [
      'is not canonical authorial content',
      altered(({ documents }) => (documents[0].body = indented(documents[0].body))),
    ],
    [
      'contains runtime work projection data',
      altered(({ documents }) => (documents[0].body = '{"nodes":[{"devev":{"tasks":null}}]}')),
    ],
    ['pause nodes: is missing', altered((portfolio) => (portfolio.paused = { canvases: [] }))],
    ['pause is not canonical', altered(({ paused }) => paused.canvases.reverse(), pausedBody)],
    ['pause is not canonical', altered(({ paused }) => paused.canvases.push('unknown'), pausedBody)],
    ['pause is not canonical', altered(({ paused }) => (paused.nodes[0].canvasName = 'd'), pausedBody)],
    ['actor registry is invalid', altered(({ actorSeats }) => (actorSeats[0].harness = 'other'))],
  ])('is refused: %s', (message, text) => {
    expect(() => decodeStationPortfolioBody(text)).toThrow(message)
  })

  test('leaves out agents that nobody runs, with their edges, so that everything else arrives', () => {
    // `gone` has a host that is not enrolled, and `twice` claims the seat that `x` already has on
    // this canvas. Both are left out, and `x` stays.
    const [x, gone, twice] = [agent('x'), agent('gone', { host: 'sold' }), agent('twice')]
    const joined = (fromNode: string, toNode: string) => ({ id: fromNode + toNode, fromNode, toNode })
    const queue = { ...agent('q'), devev: { entity: { kind: 'task' } } } as CanvasNode
    // The edge from `gone` must go as well, or it would lead from a node that is not there. The
    // one from `x` to the task stays.
    const drawn = { nodes: [x, gone, twice, queue], edges: [joined('x', 'q'), joined('gone', 'q')] }
    const sent = decodeStationPortfolioBody(compileStationPortfolioBody(canvases({ a: drawn }), here))
    expect(sent.documents.get('a')).toMatchObject({
      nodes: [{ id: 'x' }, { id: 'q' }],
      edges: [{ id: 'xq' }],
    })
    expect(sent.actorSeats).toHaveLength(1)
  })

  test('has at most 256 canvases', () => {
    // One more than the limit. The canvases can be empty, as their number is checked before their
    // contents.
    const many = new Map(Array.from({ length: 257 }, (_, index) => [`c${index}`, canvas()]))
    expect(() => compileStationPortfolioBody(many, here)).toThrow('projection exceeds 256 canvases')
  })
})
