/*
 * Edits the audio settings: a master mute, a master volume and one row per alert clip. Values are
 * read from the page state and written as patches that name only the changed field. For the
 * volumes and the clip switches useStored sits in between and gives the value to show, a change
 * function and the outcome for the row. The mute reaches down: while it is on, the master volume
 * and the controls of the clips are disabled.
 */
import type { CSSProperties } from 'react'
import type { AudioPatch } from '../../../shared/settings/types.ts'
import { ALERT_SFX_IDS, playAlert, SFX_LABELS, sfxIdToClipKey } from '../../app/alert-sounds.ts'
import type { AlertSfxId } from '../../app/alert-sounds.ts'
import { patchSettings } from '../../app/settings.ts'
import { usePageState } from '../../app/state.ts'
import { Button } from '../../ui/button.tsx'
import { Toggle } from '../../ui/toggle.tsx'
import css from './audio-section.module.css'
import { FieldRow } from './field-row.tsx'
import { Note } from './notes.tsx'
import { ToggleSetting } from './setting-rows.tsx'
import { useStored } from './use-stored.ts'

const patchAudio = (audio: AudioPatch) => patchSettings({ audio })

/** How loud the alerts are. */
export function AudioSection() {
  const { muted, masterVolume } = usePageState((state) => state.settings.audio)
  const master = useStored(masterVolume, (value) => patchAudio({ masterVolume: value }))
  return (
    <>
      <Note>
        Space / ` cycles the attention queue (permission → blocked → herdr done → orphan). Each clip can be
        muted or leveled independently.
      </Note>
      <ToggleSetting
        label="Mute all alerts"
        hint="master mute for the RTS SFX pack"
        value={muted}
        store={(value) => patchAudio({ muted: value })}
      />
      <FieldRow label="Master volume" hint="scales every clip (0–100%)" outcome={master.outcome}>
        <Volume label="Master volume" level={master.value} disabled={muted} onChange={master.change} />
      </FieldRow>
      {ALERT_SFX_IDS.map((id) => (
        <ClipRow key={id} id={id} />
      ))}
    </>
  )
}

function ClipRow({ id }: { id: AlertSfxId }) {
  // The settings are kept under the clip key, while the label and the playback go by the id.
  const key = sfxIdToClipKey(id)
  const label = SFX_LABELS[id]
  const muted = usePageState((state) => state.settings.audio.muted)
  const clip = usePageState((state) => state.settings.audio.clips[key])
  // The switch and the volume are stored separately, each with its own outcome. The row joins the
  // two, and a refusal of the switch is shown before one of the volume.
  const enabled = useStored(clip.enabled, (value) => patchAudio({ clips: { [key]: { enabled: value } } }))
  const volume = useStored(clip.volume, (value) => patchAudio({ clips: { [key]: { volume: value } } }))
  // Disables the volume and the play button of a clip that is off. Its switch looks at the master
  // mute alone, or the clip could not be turned on again.
  const isSilent = muted || !enabled.value
  return (
    <FieldRow
      label={label}
      hint={id === 'cycle' ? 'played on Space / `' : `rising-edge · ${id}`}
      outcome={{
        isStored: enabled.outcome.isStored || volume.outcome.isStored,
        refusal: enabled.outcome.refusal || volume.outcome.refusal,
      }}
    >
      <span className={css.enabled}>
        <Toggle
          aria-label={`Enable ${label}`}
          checked={enabled.value}
          disabled={muted}
          onChange={({ target }) => void enabled.change(target.checked)}
        />
        on
      </span>
      <Volume label={`${label} volume`} level={volume.value} disabled={isSilent} onChange={volume.change} />
      <Button size="xs" disabled={isSilent} onClick={() => playAlert(id)}>
        play
      </Button>
    </FieldRow>
  )
}

interface VolumeProps {
  label: string
  /** From 0 to 1. */
  level: number
  disabled: boolean
  onChange: (level: number) => Promise<void>
}

function Volume({ label, level, disabled, onChange }: VolumeProps) {
  // Rounding hides float noise: 0.29 * 100 gives 28.999999999999996, shown as 29. The slider works
  // in whole percents and hands back a fraction, so 37 is passed on as 0.37.
  const percent = Math.round(level * 100)
  return (
    <>
      <input
        type="range"
        className={css.slider}
        style={{ '--level': `${percent}%` } as CSSProperties}
        aria-label={label}
        min={0}
        max={100}
        value={percent}
        disabled={disabled}
        onChange={({ target }) => void onChange(Number(target.value) / 100)}
      />
      <span className={css.percent}>{percent}%</span>
    </>
  )
}
