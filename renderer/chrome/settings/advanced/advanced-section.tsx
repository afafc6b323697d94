/*
 * Stacks the rows of the advanced settings. Only the first, whether the last canvas reopens, is
 * read and stored here, as a patch that names just that field; the other rows see to their own
 * state.
 */
import { patchSettings } from '../../../app/settings.ts'
import { usePageState } from '../../../app/state.ts'
import { ToggleSetting } from '../setting-rows.tsx'
import { StartupRow } from './startup-row.tsx'
import { StateRecoveryControls } from './state-recovery.tsx'
import { UpdateCheckControls } from './update-check.tsx'

export function AdvancedSection() {
  const openLastCanvas = usePageState((state) => state.settings.advanced.openLastCanvas)
  return (
    <>
      <ToggleSetting
        label="Open last canvas"
        hint="resume the previous surface on launch"
        value={openLastCanvas}
        store={(value) => patchSettings({ advanced: { openLastCanvas: value } })}
      />
      <StartupRow />
      <UpdateCheckControls />
      <StateRecoveryControls />
    </>
  )
}
