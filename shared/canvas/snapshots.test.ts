/*
 * Checks which facts survive a failed refresh, and which agents a refresh has to ask for. The
 * first test feeds each result into the next attempt, so the order of its steps matters.
 */
import { expect, it } from 'vitest'
import type { SnapshotBundle } from '../ipc/records/factory.ts'
import { agent, canvas, note } from './fixtures.ts'
import { findFreshEntity, identityHints, retainLastKnownFacts } from './snapshots.ts'

const bundle = (ok: boolean, fetchedAt: string, ...keys: string[]): SnapshotBundle => ({
  source: 'hermes',
  fetchedAt,
  ok,
  entities: keys.map((key) => ({ source: 'hermes', key, kind: 'agent', stats: {}, updatedAt: fetchedAt })),
})

it('keeps what a failed attempt did not see, for display only', () => {
  const healthy = retainLastKnownFacts(undefined, bundle(true, 'day 1', 'a', 'b'))
  const partial = retainLastKnownFacts(healthy, bundle(false, 'day 2', 'b'))
  const failed = retainLastKnownFacts(partial, bundle(false, 'day 3'))
  const fresh = (kept: SnapshotBundle) =>
    ['a', 'b', 'c'].filter((key) => findFreshEntity({ bundles: [kept] }, 'hermes', key))

  expect([healthy, partial, failed].map(fresh)).toEqual([['a', 'b'], ['b'], []])
  // The time of the last success is handed on through both failures.
  expect(failed).toMatchObject({ ok: false, stale: true, fetchedAt: 'day 3', lastSuccessfulAt: 'day 1' })
  // Day 2 saw "b" and put the kept "a" behind it; day 3 saw nothing and kept that order.
  expect(failed.entities.map(({ key }) => key)).toEqual(['b', 'a'])
  // A success replaces everything, so "b" is forgotten.
  const recovered = retainLastKnownFacts(failed, bundle(true, 'day 4', 'a'))
  expect(recovered).toEqual({ ...bundle(true, 'day 4', 'a'), stale: false, lastSuccessfulAt: 'day 4' })
})

it('asks once for each agent on any canvas', () => {
  const docs = [
    canvas([agent('a'), note('n', { entity: { kind: 'page', name: 'x' } })]),
    canvas([agent('a'), agent('b')]),
  ]
  // Agent "a" is on both canvases but is asked for once, even with no bundle known yet.
  expect(identityHints(docs, { bundles: [] }).map(({ key }) => key)).toEqual(['local:a', 'local:b'])
})
