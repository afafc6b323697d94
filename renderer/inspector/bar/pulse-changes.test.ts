/*
 * Tests how two snapshots are compared and how new pulses are picked from a log. The functions
 * take a before and an after and return a list, so no store or clock is needed.
 */
import { expect, test } from 'vitest'
import type { Entity, PulseRecord, SnapshotState } from '../../../shared/ipc/records/factory.ts'
import { comparePulse, freshPulses } from './pulse-changes.ts'

/**
 * One bundle; each entity starts as the agent "scout" and the given fields override that.
 */
const hermes = (ok: boolean, ...entities: readonly Partial<Entity>[]): SnapshotState => ({
  bundles: [
    {
      source: 'hermes',
      fetchedAt: '',
      ok,
      entities: entities.map((entity) => ({
        source: 'hermes',
        kind: 'agent',
        key: 'scout',
        stats: {},
        updatedAt: '',
        ...entity,
      })),
    },
  ],
})
const texts = (before: SnapshotState, after: SnapshotState) =>
  comparePulse(before, after, 1).map(({ text }) => text)

test('says which sources come and go and which numbers move', () => {
  const before = hermes(true, {
    title: 'Scout',
    stats: { open: '7 tasks', done: 2, status: 'idle', same: 1 },
  })
  // "7 tasks" counts as 7, so open moves by 4 - 7 = -3. No line comes for status, which began as a
  // text without a number, for same, which stays, or for added, which has no earlier value.
  const after = hermes(true, { title: 'Scout', stats: { open: 4, done: 5, status: 3, same: 1, added: 1 } })
  expect(texts(before, after)).toEqual(['Scout · open -3', 'Scout · done +3'])
  // A stale source reports only that: done going to 9 is left out.
  expect(texts(before, hermes(false, { stats: { done: 9 } }))).toEqual(['hermes went stale'])
  expect(texts(hermes(false), hermes(true))).toEqual(['hermes back online'])
  expect(texts({ bundles: [] }, after)).toEqual([])
})

test('a pulse that waits for its agents is told once, and again when it arrives', () => {
  const record = (id: string, summary: string): PulseRecord => ({
    id,
    summary,
    at: 0,
    sourceNodeId: 'timer',
    kind: 'timer',
    delivered: [],
    dry: true,
    canvasName: 'factory',
  })
  const log = [
    record('1', 'hourly'),
    record('2', 'hourly (delivery pending)'),
    record('3', 'hourly (delivery pending)'),
    record('4', 'hourly'),
  ]
  const ids = (before: readonly PulseRecord[], after: readonly PulseRecord[]) =>
    freshPulses(before, after).map(({ id }) => id)
  // Record 3 repeats the pending summary of 2 and is dropped; 4 has arrived and is told.
  expect(ids(log.slice(0, 1), log)).toEqual(['2', '4'])
  expect(ids(log.slice(0, 2), log.slice(0, 3))).toEqual([])
  // The log drops old records as new ones come.
  expect(ids(log.slice(0, 3), log.slice(1))).toEqual(['4'])
})
