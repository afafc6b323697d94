/*
 * Pins how states, reasons, nodes and names become marks and colours. Most cases are about
 * precedence, meaning which of several inputs wins, and about the fallback when nothing matches.
 * The functions are called directly with small literals, so nothing is rendered.
 */
import { describe, expect, test } from 'vitest'
import type { CanvasNode } from '../../../shared/canvas/types.ts'
import { HUE, INK } from '../palette.ts'
import { browserActivity, chatActivity, herdrActivity, timerActivity, toolActivity } from './activity.ts'
import { GLYPHS, harnessDisplayName, harnessGlyphFor, harnessHue, markTileFor } from './harness-marks.ts'
import { identityHue, minimapFill, signalMarkForMember } from './signal-marks.ts'

describe('activity', () => {
  // Each row pairs a result with its "mode tone label". Rows with several inputs settle which one
  // wins: loading metadata over a blocked agent, a working agent over a lost connection, a lost
  // connection over an idle agent, and a metadata error over a lost connection.
  test.each([
    [herdrActivity({ metaStatus: 'loading', agentStatus: 'blocked' }), 'static cyan loading meta'],
    [herdrActivity({ agentStatus: 'working', connState: 'lost' }), 'wave cyan working'],
    [herdrActivity({ agentStatus: 'idle', connState: 'lost' }), 'static crimson lost'],
    [herdrActivity({ metaStatus: 'error', connState: 'lost' }), 'static crimson error'],
    [herdrActivity({ metaStatus: 'ok', connState: 'connected' }), 'static green connected'],
    [herdrActivity({ agentStatus: 'paused', connState: 'connected' }), 'static steel paused'],
    [browserActivity({ state: 'ready', attaching: true }), 'wave cyan attaching'],
    [timerActivity({ nextFire: 0, now: 0 }), 'wave amber pulsing'],
    [timerActivity({ nextFire: null, now: 0 }), 'static steel pending'],
    [chatActivity({ status: 'connecting', pendingPermission: true }), 'wave cyan connecting'],
    [chatActivity({ status: 'live', tools: [{ status: 'in_progress' }] }), 'wave cyan tool running'],
    [toolActivity('in_progress'), 'wave cyan in_progress'],
  ])('%j', ({ mode, tone, label }, expected) => {
    expect(`${mode} ${tone} ${label}`).toBe(expected)
  })
})

test("a member's first reason names its mark", () => {
  // Gives the whole mark, not just its label, so that the symbol can be checked too.
  const label = (...reasons: string[]) => signalMarkForMember({ severity: 'blocked', reasons })
  // The second reason is ignored, and the symbol stays that of the severity.
  expect(label('flag:blocker', 'edge:x')).toMatchObject({ label: 'blocker', symbol: '⊗' })
  expect(label('permission:pending')).toMatchObject({ label: 'awaiting permission', symbol: '?' })
  expect(label('glyph:wip:spec').label).toBe('glyph spec')
  // A reason that no rule knows falls back to the severity's label, just as having no reason does.
  expect(label('activity:working').label).toBe('blocked')
  expect(label().label).toBe('blocked')
})

test('a node has the hue of its colour, else of its kind', () => {
  // The cast lets each case name only the fields it is about.
  const node = (fields: object) => ({ id: 'n', type: 'text', text: '', ...fields }) as CanvasNode
  expect(identityHue(node({ color: '4' }))).toBe('#5FB98E')
  expect(identityHue(node({ devev: { entity: { kind: 'agent' } } }))).toBe(HUE.orange)
  // Every plain object inherits a "constructor", so a bare index into the hue table would find a
  // function here instead of falling back to amber.
  expect(identityHue(node({ devev: { entity: { kind: 'constructor' } } }))).toBe(HUE.amber)
  expect(identityHue(node({ type: 'group' }))).toBe('rgba(143,163,176,0.45)')
  // A severity other than idle covers even a colour set on the node itself.
  expect(minimapFill(node({ color: '4' }), 'blocked')).toBe(HUE.crimson)
  expect(minimapFill(node({ color: '4' }), 'idle')).toBe('#5FB98E')
})

describe('harness marks', () => {
  test('names are found in any case, spacing and form', () => {
    const claude = harnessGlyphFor('claude')
    expect(claude).toBeDefined()
    // `toBe` compares identity: each spelling must lead to the very same glyph object, not to one
    // that looks alike.
    for (const name of ['  CLAUDE   Code ', 'claude-code']) expect(harnessGlyphFor(name)).toBe(claude)
    expect(harnessGlyphFor('xai')).toBe(GLYPHS.get('grok'))
    expect(harnessGlyphFor(' nous  Research')).toBe(GLYPHS.get('hermes'))
  })

  test('unknown names keep one monogram hue', () => {
    expect(harnessDisplayName(' aider ')).toBe('Aider')
    // The hash runs over the normalized name, so case and doubled spaces do not change the hue.
    expect(harnessHue('Zed  Pro')).toBe(harnessHue('zed pro'))
    // A blank name and a missing one both normalize to the empty string, whose hash picks the
    // second monogram hue.
    expect([harnessDisplayName(' '), harnessHue()]).toEqual(['agent', HUE.cyan])
  })

  test('black marks are drawn in ink', () => {
    expect([harnessHue('zai'), harnessDisplayName('zai')]).toEqual([INK, 'Z.AI'])
    // An empty string counts as no name.
    expect(markTileFor('').known).toBe(false)
  })
})
