/*
 * Calls `resolveSfxGain` with the default audio settings and with copies changed in one place: a
 * product above 0 is the loudness, while muting, a master of 0 or the cue's own switch gives
 * `undefined`, never 0.
 */
import { expect, test } from 'vitest'
import { defaultSettings } from '../../shared/settings/defaults.ts'
import { resolveSfxGain } from './alert-sounds.ts'

const { audio } = defaultSettings()

test('a cue is as loud as its own level and the master make it, or silent', () => {
  expect(resolveSfxGain('herdr-done', audio)).toBeCloseTo(0.35)
  expect(resolveSfxGain('herdr-done', { ...audio, muted: true })).toBeUndefined()
  expect(resolveSfxGain('herdr-done', { ...audio, masterVolume: 0 })).toBeUndefined()
  const off = { ...audio.clips, herdrDone: { enabled: false, volume: 1 } }
  expect(resolveSfxGain('herdr-done', { ...audio, clips: off })).toBeUndefined()
  expect(resolveSfxGain('cycle', { ...audio, clips: off })).toBeDefined()
})
