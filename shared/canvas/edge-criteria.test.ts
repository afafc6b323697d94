/*
 * Covers how an edge is judged and how the proofs and approvals behind that judgement are
 * recorded. The first group runs `evaluateEdge` on tasks edges and compares phase and detail as
 * one string. The second fills a single `StampRuntime` while the tests are being collected, and
 * its cases then read views of that runtime. Because they share it, a case that recorded something
 * new would alter what the others see.
 */
import { describe, expect, it } from 'vitest'
import { evaluateEdge, executionGraphContextFromActorRefs } from './edge-criteria.ts'
import { agent, edge, inbox, note, queue, seatOf, task } from './fixtures.ts'
import { artifactPublishAuthority, clearingStampsForDoc, extractProofStamp } from './proof-stamps.ts'
import type { ProofStamp } from './proof-stamps.ts'
import { StampRuntime } from './stamp-runtime.ts'
import type { CanvasNode, EdgeCriteria } from './types.ts'

const context = executionGraphContextFromActorRefs('factory', [seatOf('a')])
/**
 * Makes open tasks claimed by seat "a", the one seat that the shared context can resolve.
 */
const waiting = (...ids: string[]) => ids.map((id) => task(id, 'input-required', 'a'))

describe('a tasks edge', () => {
  // `refs` lets a case swap the resolver, and `itemIds` is left off the criteria unless given.
  const verdict = (from: CanvasNode | undefined, to: CanvasNode, itemIds?: string[], refs = context) => {
    const criteria = { mode: 'tasks', ...(itemIds && { itemIds }) } as const
    const { phase, detail } = evaluateEdge(edge('s', 'a', { criteria }), from, to, refs)
    return `${phase}: ${detail}`
  }

  // The rows go from nothing to judge, through open items that do not concern the actor, to real
  // blocks. With four tasks waiting the count says 4 but three are named. In the last row the
  // request claimed by "b" is open as well, yet only the two of "a" are counted.
  it.each([
    [queue('s'), 'relates: no open tasks'],
    [inbox('s'), 'relates: no pending requests'],
    [undefined, 'relates: no open tasks'],
    [
      queue('s', [task('1', 'submitted'), task('2', 'working', 'a')]),
      'relates: 2/2 tasks clear (no attention)',
    ],
    [inbox('s', [task('1', 'completed', 'a')]), 'relates: 1/1 requests resolved'],
    [queue('s', [task('1', 'auth-required', 'b')]), "relates: 1 need input · not this actor's wait"],
    [queue('s', waiting('1', '2', '3', '4')), 'blocks: 4 need input · Do 1, Do 2, Do 3'],
    [inbox('s', [...waiting('1', '2'), task('3', 'auth-required', 'b')]), 'blocks: 2 pending · Do 1, Do 2'],
  ])('from %j %s', (from, expected) => expect(verdict(from, agent('a'))).toBe(expected))

  it('looks only at the items that it names', () => {
    expect(verdict(queue('s', waiting('1', '2')), agent('a'), ['2', 'gone'])).toBe(
      'blocks: 1 need input · Do 2',
    )
    // An id that matches nothing leaves an empty selection. It must not fall back to all items, or
    // the waiting task would block.
    expect(verdict(queue('s', waiting('1')), agent('a'), ['gone'])).toBe('relates: no open tasks')
  })

  // Each case offers a task that would block seat "a", then spoils the identity: a note as target,
  // two equal seats in the projection, a resolver that answers with another seat, and a malformed
  // seat id. The empty `itemIds` in three of them means all items, so the task is not filtered
  // away.
  it('never blocks whose seat is unknown', () => {
    const unresolved = 'relates: 1 need input · actor identity unresolved'
    const from = queue('s', waiting('1'))
    expect(verdict(from, note('a'))).toBe(unresolved)
    const twice = executionGraphContextFromActorRefs('factory', [seatOf('a'), seatOf('a')])
    expect(verdict(from, agent('a'), [], twice)).toBe(unresolved)
    const elsewhere = { ...context, resolveActorRef: () => seatOf('b') }
    expect(verdict(from, agent('a'), [], elsewhere)).toBe(unresolved)
    const malformed = { ...context, resolveActorRef: () => ({ ...seatOf('a'), seatId: 'seat_1' }) }
    expect(verdict(from, agent('a'), [], malformed)).toBe(unresolved)
  })
})

describe('proofs and approvals', () => {
  // Ties what is recorded to sink "s" of this canvas, so proofs are later found under that node's
  // id.
  const authority = artifactPublishAuthority({
    canvasName: 'factory',
    seat: 'a',
    occupant: 'agent:a@pid:1',
    sinkNodeId: 's',
  })
  const stamp = (step: string, inputsHash: string): ProofStamp => ({
    step,
    inputsHash,
    seat: 'a',
    occupant: authority.occupant,
    evidenceRefs: [],
    ts: 0,
  })
  const runtime = new StampRuntime()
  runtime.recordStamp(authority, stamp('test', 'h1'))
  runtime.recordStamp(authority, stamp('test', 'h2'))
  // Has the same step and inputs as the first stamp, so it replaces that one and moves behind
  // "h2".
  runtime.recordStamp(authority, { ...stamp('test', 'h1'), ts: 9 })
  runtime.recordApproval({ kind: 'operator-human-grant' }, 'factory', { step: 'ship', principal: 'human' })
  // The views are taken after all the recording above, so the cases do not depend on whether a
  // view follows later changes.
  const trusted = {
    ...context,
    stamps: runtime.stampView('factory'),
    approvals: runtime.approvalView('factory'),
  }

  // Steps match after trimming, and a blank step relates where one might expect a block.
  // "constructor" is a name that plain objects inherit, so it shows that a lookup finds recorded
  // approvals and nothing else.
  it.each<[EdgeCriteria, string]>([
    [{ mode: 'proof', step: ' test ' }, 'relates: proof step "test" stamped'],
    [{ mode: 'proof', step: 'test', inputsHash: 'h2' }, 'relates: proof step "test" stamped'],
    [{ mode: 'proof', step: 'test', inputsHash: 'h3' }, 'blocks: missing proof step "test" (inputsHash=h3)'],
    [{ mode: 'proof', step: 'lint' }, 'blocks: missing proof step "lint"'],
    [{ mode: 'proof', step: ' ' }, 'relates: proof criteria missing step'],
    [{ mode: 'approval', step: ' ship ' }, 'relates: approval step "ship" granted'],
    [{ mode: 'approval', step: 'constructor' }, 'blocks: missing human approval for step "constructor"'],
    [{ mode: 'approval', step: '' }, 'relates: approval criteria missing step'],
  ])('%j %s', (criteria, expected) => {
    const { phase, detail } = evaluateEdge(edge('s', 'a', { criteria }), note('s'), agent('a'), trusted)
    expect(`${phase}: ${detail}`).toBe(expected)
  })

  it('keeps one stamp for each step and inputs, the latest last', () => {
    expect(trusted.stamps.get('s')).toEqual([stamp('test', 'h2'), { ...stamp('test', 'h1'), ts: 9 }])
  })

  it('clears only the edges of the sink that holds the proof', () => {
    const criteria = { mode: 'proof', step: 'test' } as const
    const edges = [
      edge('s', 'a', { criteria }),
      edge('t', 'a', { criteria }),
      edge('s', 't', { criteria: { ...criteria, step: ' test' } }),
    ]
    // The edge from "t" gets no entry, since the proof lies under "s". The criteria name no
    // inputs, and the stamp reported is "h2", the first one held, not the later "h1" with its time
    // of 9.
    expect(clearingStampsForDoc({ nodes: [note('s'), note('t')], edges }, trusted.stamps)).toEqual([
      { edgeId: 's>a', stamp: stamp('test', 'h2') },
    ])
  })

  it.each([
    [
      'stamp seat/occupant must match',
      () => runtime.recordStamp(authority, { ...stamp('x', 'h'), seat: 'b' }),
    ],
    ['stamp step and inputsHash required', () => runtime.recordStamp(authority, stamp(' ', 'h'))],
    [
      'approval step required',
      () =>
        runtime.recordApproval({ kind: 'operator-human-grant' }, 'factory', {
          step: ' ',
          principal: 'human',
        }),
    ],
  ])('refuses to record: %s', (message, record) => {
    // Comparing snapshots shows that a refused record leaves nothing half written.
    const before = runtime.snapshot()
    expect(record).toThrow(message)
    expect(runtime.snapshot()).toEqual(before)
  })

  // Evidence is trimmed, and blanks and non-strings are dropped, but repeats stay. The artifact's
  // own id is appended unless already listed: " e ", 3, "e" and "" become "e", "e", "art". A null
  // `proofStep` falls back to `step`, while a number there yields no stamp, as do missing inputs.
  it.each([
    [{ proofStep: ' test ', inputsHash: ' h ', evidenceRefs: [' e ', 3, 'e', ''] }, ['e', 'e', 'art']],
    [{ proofStep: null, step: 'test', inputsHash: 'h', evidenceRefs: ['art', 'e'] }, ['art', 'e']],
    [{ proofStep: 3, step: 'test', inputsHash: 'h' }, undefined],
    [{ step: 'test' }, undefined],
    [undefined, undefined],
  ])('takes from an artifact with %j the evidence %j', (metadata, evidenceRefs) => {
    const expected = evidenceRefs && { ...stamp('test', 'h'), evidenceRefs, ts: 5 }
    expect(extractProofStamp(authority, { artifactId: 'art', metadata }, 5)).toEqual(expected)
  })
})
