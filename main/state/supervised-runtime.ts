/*
 * Separates the question whether a supervisor is installed from the judgement of it: probe finds
 * the state asynchronously, and assess takes that state as input and answers at once. The
 * implementation here has nothing to ask, so it judges by the preference alone.
 */
import type { StationSettings } from '../../shared/settings/types.ts'

export type SupervisedInstallState = 'installed' | 'absent' | 'unknown'

/** What the settings need to know of the platform's supervisor. */
export interface SupervisedRuntime {
  readonly probe: () => Promise<SupervisedInstallState>
  readonly assess: (
    input: Pick<StationSettings, 'role' | 'hostId' | 'supervisedPreferred'> & {
      readonly supervisedInstalled: SupervisedInstallState
    },
  ) => {
    readonly status: 'ok' | 'warning'
    readonly detail: string
    readonly metadata: Readonly<Record<string, string>>
  }
}

/** For a process that has no supervisor to ask. */
export const unobservedRuntime: SupervisedRuntime = {
  probe: async () => 'unknown',
  // With supervisedPreferred true the status is a warning and supervisedAligned is "false"; with
  // false it is ok and "true". An empty role is shown as "unset", and the flags become strings
  // because metadata holds strings.
  assess: ({ role, hostId, supervisedPreferred, supervisedInstalled }) => ({
    status: supervisedPreferred ? 'warning' : 'ok',
    detail: supervisedPreferred
      ? 'supervised preferred but LaunchAgent state unknown'
      : 'supervised not preferred; LaunchAgent state unknown',
    metadata: {
      role: role || 'unset',
      hostId,
      supervisedPreferred: String(supervisedPreferred),
      supervisedInstalled,
      supervisedAligned: String(!supervisedPreferred),
    },
  }),
}
