import { ownValue } from '../../shared/canvas/own-value.ts'
import type { AudioSettings, SfxClipsSettings } from '../../shared/settings/types.ts'
import { state$ } from './state.ts'

export const ALERT_SFX_IDS = ['blocked', 'permission', 'herdr-done', 'orphan', 'cycle'] as const
export type AlertSfxId = (typeof ALERT_SFX_IDS)[number]

export const SFX_LABELS: { readonly [Id in AlertSfxId]: string } = {
  blocked: 'Blocked',
  permission: 'Permission pending',
  'herdr-done': 'Herdr done',
  orphan: 'Orphaned arm',
  cycle: 'Cycle / next alert',
}

export const sfxIdToClipKey = (id: AlertSfxId): keyof SfxClipsSettings =>
  id === 'herdr-done' ? 'herdrDone' : id

/** Nothing when the cue has to stay silent. */
export function resolveSfxGain(
  id: AlertSfxId,
  { muted, masterVolume, clips }: AudioSettings = state$.getState().settings.audio,
): number | undefined {
  const clip = clips[sfxIdToClipKey(id)]
  const gain = masterVolume * clip.volume
  return muted || !clip.enabled || !(gain > 0) ? undefined : Math.min(1, gain)
}

/** Each note's pitch in Hz. What asks for help falls, what is good news rises. */
const NOTES: { readonly [Id in AlertSfxId]: readonly number[] } = {
  blocked: [392, 294],
  permission: [523, 784],
  'herdr-done': [523, 659, 784],
  orphan: [330, 247, 247],
  cycle: [988],
}
const NOTE_S = 0.09
const RING_S = 0.28

let context: AudioContext | undefined
let ringing = 0

/** Some systems take seconds to open their sound device. Called early, so that the first cue sounds on time. */
export function openSoundDevice(): void {
  try {
    context ??= new AudioContext()
  } catch {
    // This system has no sound device.
  }
}

/** Sounds may overlap. Where the page cannot play any, nothing happens. */
export function playAlert(id: string): void {
  const notes = ownValue<readonly number[]>(NOTES, id)
  const gain = notes && resolveSfxGain(id as AlertSfxId)
  if (!gain) return
  try {
    context ??= new AudioContext()
    context.resume().catch(() => undefined)
    notes.forEach((pitch, index) => playNote(context!, pitch, context!.currentTime + index * NOTE_S, gain))
  } catch {
    // No sound device.
  }
}

function playNote(audio: AudioContext, pitch: number, start: number, gain: number): void {
  const tone = new OscillatorNode(audio, { type: 'triangle', frequency: pitch })
  const level = new GainNode(audio, { gain: 0 })
  level.gain.setValueAtTime(0, start)
  level.gain.linearRampToValueAtTime(gain, start + 0.008)
  level.gain.exponentialRampToValueAtTime(0.0001, start + RING_S)
  tone.connect(level).connect(audio.destination)
  ringing++
  // A context that runs keeps the sound device awake.
  tone.onended = () => {
    if (--ringing === 0) audio.suspend().catch(() => undefined)
  }
  tone.start(start)
  tone.stop(start + RING_S)
}
