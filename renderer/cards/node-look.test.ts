/*
 * Pins the order of precedence in two steps: first how a clue about an occupant becomes one
 * occupancy, then how flags, a blocked graph and a live agent status become the look of a frame.
 * The clock is passed in as a number throughout, so no result depends on when the tests run.
 */
import { describe, expect, test } from 'vitest'
import { agent, note } from '../../shared/canvas/fixtures.ts'
import type { DevevFlag } from '../../shared/canvas/types.ts'
import { nodeLook } from './node-look.ts'
import { deriveOccupancy } from './occupancy.ts'
import type { OccupancyClue } from './occupancy.ts'

const DAY = 86_400_000
/**
 * Last seen `age` milliseconds before the moment of two days that the table below uses as now.
 */
const seat = (harness: 'working' | 'attention' | 'blocked', age = 0): OccupancyClue => ({
  hasOccupant: true,
  activity: { harness },
  lastSeenAtMs: 2 * DAY - age,
})
const flags = (...names: DevevFlag[]) => ({
  flags: { parked: names.includes('parked'), attention: names.includes('attention') },
})

describe('occupancy', () => {
  // Rows with several claims show which one wins: parked beats blocked, and blocked beats the
  // attention flag. An attention seat of two days does not stall. Exactly one day of silence still
  // counts as working; one millisecond more is stalled.
  test.each<[string, OccupancyClue]>([
    ['empty', { hasOccupant: false, ...flags('attention') }],
    ['gone', { hasOccupant: false, lastSeenAtMs: 1 }],
    ['parked', { ...seat('blocked'), ...flags('parked', 'attention') }],
    ['activity_blocked', { ...seat('blocked'), ...flags('attention') }],
    ['attention', seat('attention', 2 * DAY)],
    ['working', seat('working', DAY)],
    ['stalled', seat('working', DAY + 1)],
    ['idle', { hasOccupant: true }],
  ])('%s', (expected, clue) => {
    expect(deriveOccupancy({ ...clue, nowMs: 2 * DAY })).toBe(expected)
  })
})

describe('the frame', () => {
  const look = (node = note('n'), more: Partial<Parameters<typeof nodeLook>[0]> = {}) =>
    nodeLook({ node, graphBlocked: false, nowMs: 0, ...more })
  // Without `lastSeenAtMs` this seat can't stall, whatever the clock says.
  const waiting: OccupancyClue = { hasOccupant: true, activity: { harness: 'attention' } }

  test('a node that others hold up is painted blocked but is no blocker itself', () => {
    expect(look(agent('a'), { graphBlocked: true })).toMatchObject({
      shellBlocked: true,
      isBlocker: false,
      primaryFlag: undefined,
      attention: 'fire',
    })
  })

  test('only a herdr pane can block by its own status', () => {
    expect(look(note('n'), { herdrAgentStatus: 'blocked' }).isBlocker).toBe(false)
    expect(look(note('n', { entity: { kind: 'herdr' } }), { herdrAgentStatus: 'blocked' })).toMatchObject({
      primaryFlag: 'blocker',
      liveHerdrBlocked: true,
      shellBlocked: true,
    })
  })

  test('the most urgent flag colours it, whatever the order', () => {
    // Both lists name the weaker flag first, so taking the first entry would fail here.
    expect(look(note('n', { flags: ['parked', 'attention'] })).primaryFlag).toBe('attention')
    expect(look(note('n', { flags: ['attention', 'blocker'] })).primaryFlag).toBe('blocker')
    expect(look(note('n', { flags: ['parked'] })).primaryFlag).toBe('parked')
  })

  test('a waiting seat counts as attention until the operator has flagged it', () => {
    expect(look(agent('a'), { clue: waiting })).toMatchObject({ seatWaits: true, primaryFlag: 'attention' })
    expect(look(agent('a', { flags: ['attention'] }), { clue: waiting }).seatWaits).toBe(false)
  })
})
