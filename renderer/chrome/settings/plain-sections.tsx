/*
 * Three settings pages, each a list of rows bound to one branch of the stored settings. A row gets
 * its current value from the page state and a store callback that sends a patch to patchSettings.
 * The promise from that call tells the row whether the value was stored. No page keeps state of
 * its own; the rows handle the change and its outcome. Each page ends with the note that its
 * values have no effect yet.
 */
import { PULSE_LOG_RETENTION } from '../../../shared/settings/bounds.ts'
import { patchSettings } from '../../app/settings.ts'
import { usePageState } from '../../app/state.ts'
import { Unused } from './notes.tsx'
import { ChoiceSetting, NumberSetting, TextSetting, ToggleSetting } from './setting-rows.tsx'

export function AppearanceSection() {
  // A patch names only the field that changed. Choosing 'system' sends { appearance: { theme:
  // 'system' } } without density and reduceMotion, so it cannot overwrite them with older copies
  // from this render.
  const { theme, density, reduceMotion } = usePageState((state) => state.settings.appearance)
  // The option texts are the stored values as well as what is shown, so rewording one changes what
  // gets stored.
  return (
    <>
      <ChoiceSetting
        label="Theme"
        hint="deep-field is the house look"
        options={['deep-field', 'system']}
        value={theme}
        store={(value) => patchSettings({ appearance: { theme: value } })}
      />
      <ChoiceSetting
        label="Density"
        hint="spacing of chrome and cards"
        options={['comfortable', 'compact']}
        value={density}
        store={(value) => patchSettings({ appearance: { density: value } })}
      />
      <ToggleSetting
        label="Reduce motion"
        hint="honor reduced motion for UI chrome"
        value={reduceMotion}
        store={(value) => patchSettings({ appearance: { reduceMotion: value } })}
      />
      <Unused />
    </>
  )
}

/**
 * The default canvas is free text: nothing here checks that a canvas of that name exists, and an
 * empty text is handed on like any other.
 */
export function CanvasSection() {
  const { defaultCanvas, showMinimap, fitOnOpen } = usePageState((state) => state.settings.canvas)
  return (
    <>
      <TextSetting
        label="Default canvas"
        hint="opened when no last-canvas preference applies"
        placeholder="e.g. factory"
        value={defaultCanvas}
        store={(value) => patchSettings({ canvas: { defaultCanvas: value } })}
      />
      <ToggleSetting
        label="Show minimap"
        hint="reserved for future canvas chrome"
        value={showMinimap}
        store={(value) => patchSettings({ canvas: { showMinimap: value } })}
      />
      <ToggleSetting
        label="Fit on open"
        hint="frame the full graph when a canvas loads"
        value={fitOnOpen}
        store={(value) => patchSettings({ canvas: { fitOnOpen: value } })}
      />
      <Unused />
    </>
  )
}

/**
 * The limits come from the shared bounds, but the hint spells them out by hand. Whoever changes
 * PULSE_LOG_RETENTION must change the hint too.
 */
export function KernelSection() {
  const { pulseLogRetention, debugVerbose } = usePageState((state) => state.settings.kernel)
  return (
    <>
      <NumberSetting
        label="Pulse log retention"
        hint="entries kept in kernel debug dump (5–500)"
        min={PULSE_LOG_RETENTION.minimum}
        max={PULSE_LOG_RETENTION.maximum}
        value={pulseLogRetention}
        store={(value) => patchSettings({ kernel: { pulseLogRetention: value } })}
      />
      <ToggleSetting
        label="Verbose debug"
        hint="extra kernel detail in doctor/debug paths"
        value={debugVerbose}
        store={(value) => patchSettings({ kernel: { debugVerbose: value } })}
      />
      <Unused />
    </>
  )
}
