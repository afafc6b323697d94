/*
 * Edits a region's pulse briefing, arms or disarms the region and sends pulses by hand. The
 * briefing belongs to the document and is saved through a setter, whereas arming and pulsing are
 * requests to the kernel that can fail. ArmSwitch and PulseButtons therefore each keep their own
 * error text, so a failure of one does not hide the other's.
 */
import { useState } from 'react'
import { useStore } from 'zustand'
import { ownValue } from '../../../shared/canvas/own-value.ts'
import type { GroupNode } from '../../../shared/canvas/types.ts'
import { messageOf } from '../../../shared/message-of.ts'
import { commitRegionInstruction } from '../../app/document/setters.ts'
import { armRegion, kernel$, pulseRegion } from '../../app/kernel.ts'
import { Button } from '../../ui/button.tsx'
import { DraftField } from './draft-field.tsx'
import css from './form.module.css'
import { Section } from './section.tsx'
import { ToggleButton } from './toggle-button.tsx'

/** What the agents of a region are told when it pulses, and whether that reaches them. */
export function RegionPulseControl({ node: { id, devev } }: { node: GroupNode }) {
  const instruction = devev?.region?.instruction ?? ''
  return (
    <Section label="pulse briefing">
      <DraftField
        multiline
        caption="every agent inside receives this"
        aria-label="Region pulse briefing"
        placeholder="what should agents inside this region do when it pulses?"
        stored={instruction}
        onCommit={(text) => commitRegionInstruction(id, text)}
      />
      <div className={css.line}>
        <ArmSwitch regionId={id} />
      </div>
      <PulseButtons regionId={id} />
    </Section>
  )
}

/** Shows what the kernel says, not what was pressed. */
function ArmSwitch({ regionId }: { regionId: string }) {
  // There is no optimistic state here: after a press the switch changes once the kernel's store
  // does. A refused request so leaves it where it was.
  const armed = useStore(kernel$, (kernel) => ownValue(kernel.armed, regionId) === true)
  const [refusal, setRefusal] = useState('')
  const flip = async () => {
    setRefusal('')
    // A rejected promise is turned into the same shape as a refusal, so that the check below
    // covers both.
    const answer = await armRegion(regionId, !armed).catch((cause: unknown) => ({
      ok: false as const,
      error: messageOf(cause),
    }))
    // An empty error text would leave refusal falsy and the failure unseen, hence the fixed
    // wording as a fallback.
    if (!answer.ok) setRefusal(answer.error || 'arming did not save')
  }
  return (
    <>
      <ToggleButton tone="amber" aria-label="Arm region" pressed={armed} onClick={flip}>
        {armed ? 'armed' : 'disarmed'}
      </ToggleButton>
      {refusal ? (
        <button
          type="button"
          className={css.refusal}
          aria-label="Dismiss arming error"
          data-tooltip="dismiss"
          onClick={() => setRefusal('')}
        >
          {refusal}
        </button>
      ) : (
        <span className={css.note}>armed pulses spend real agent turns</span>
      )}
    </>
  )
}

function PulseButtons({ regionId }: { regionId: string }) {
  const [failure, setFailure] = useState('')
  const pulse = (dry: boolean) => {
    // Clears the last failure before trying again, so a message on screen belongs to the latest
    // press. Real and dry pulses share this path and differ only in the dry flag; a rejected call
    // puts its message in the alert below.
    setFailure('')
    pulseRegion(regionId, { dry }).catch((cause: unknown) => setFailure(messageOf(cause)))
  }
  return (
    <>
      <div className={css.line}>
        <Button onClick={() => pulse(false)}>pulse now</Button>
        <Button onClick={() => pulse(true)}>dry pulse</Button>
      </div>
      {failure && (
        <p role="alert" className={css.refusal}>
          {failure}
        </p>
      )}
    </>
  )
}
