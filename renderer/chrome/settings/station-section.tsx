/*
 * Shows what this machine is within the fleet, as rows of the settings page. All of it comes from
 * one slice of page state, `settings.station`, and `role` alone decides what follows the first two
 * rows. A remote shows its agent host id and who manages it, a command center gets the one switch,
 * and a machine without a role gets setup advice in place of the note on changing roles. The
 * switch stores through `setStationTopology` and keeps nothing here.
 */
import { setStationTopology } from '../../app/settings.ts'
import { usePageState } from '../../app/state.ts'
import { MachineCheck } from './check/machine-check.tsx'
import { FieldRow } from './field-row.tsx'
import { ToggleSetting } from './setting-rows.tsx'

/**
 * The empty string is a role too, that of a machine not yet set up, and the branches below compare
 * with it.
 */
const ROLES = { 'command-center': 'Ruvoded Center', remote: 'Remote', '': 'Not set yet' } as const

/** Who this machine is. That was decided when it was set up, or by the machine that it belongs to. */
export function StationSection() {
  // Taken apart outside the selector, which so returns the stored object and not a new one at each
  // call.
  const { role, hostId, agentHostId, supervisedPreferred } = usePageState((state) => state.settings.station)
  return (
    <>
      <FieldRow label="Role" hint="Chosen during setup">
        {ROLES[role]}
      </FieldRow>
      <FieldRow label="This machine's host id" hint="How this machine is identified across the fleet">
        {hostId}
      </FieldRow>
      {role === 'remote' && (
        <>
          <FieldRow label="Agent host id" hint="Hermes identity installed by the Ruvoded Center">
            {agentHostId}
          </FieldRow>
          <FieldRow label="Configuration authority" hint="Remote identity cannot be changed locally">
            <small>Managed by the paired Ruvoded Center</small>
          </FieldRow>
        </>
      )}
      {role === 'command-center' && (
        <ToggleSetting
          label="Prefer supervised runtime"
          hint="Keep this Ruvoded Center alive under the platform supervisor"
          value={supervisedPreferred}
          store={(value) => setStationTopology({ supervisedPreferred: value })}
        />
      )}
      {role === '' ? (
        <FieldRow label="Configuration" hint="This machine has no role yet">
          <small>Set this machine up as a Ruvoded Center, or enroll it from an existing one</small>
        </FieldRow>
      ) : (
        <FieldRow label="Changing role" hint="Roles can't be changed from Settings">
          <small>
            {role === 'remote'
              ? "This machine's role is managed by its paired Ruvoded Center."
              : 'Handing the Ruvoded Center role to another machine is a separate, explicit operation.'}
          </small>
        </FieldRow>
      )}
      <MachineCheck />
    </>
  )
}
