/*
 * Compares the operator's wish for a supervised run with what the system reports.
 * `probeSupervisedRuntime` reduces the supervisor's five observations to three install states, and
 * `assessSupervisedRuntime` sets one of these against the preference to get a status, a sentence
 * and string metadata. The assessment itself does no I/O, so the caller probes first and passes
 * the result in.
 */
import type { StationSettings } from '../../shared/settings/types.ts'
import { loadStationSupervisor } from './load-supervisor.ts'
import type { StationSupervisor } from './supervisor.ts'

export type SupervisedInstallState = 'installed' | 'absent' | 'unknown'

/** Whether the application runs as a service, and whether the operator wants that. */
export interface SupervisedRuntime {
  readonly probe: () => Promise<SupervisedInstallState>
  /**
   * Only the type leaves out `aligned`; the object returned still carries it.
   */
  readonly assess: (input: Input) => Omit<SupervisedAssessment, 'aligned'>
}

export const supervisedRuntime: SupervisedRuntime = {
  probe: () => probeSupervisedRuntime(),
  assess: assessSupervisedRuntime,
}

export async function probeSupervisedRuntime(
  supervisor: Pick<StationSupervisor, 'observe'> = loadStationSupervisor(),
): Promise<SupervisedInstallState> {
  const state = await supervisor.observe()
  if (state === 'unknown') return 'unknown'
  // Only a service with a running process counts as installed; one that is loaded but stopped
  // becomes 'absent'.
  return state === 'current' || state === 'other' ? 'installed' : 'absent'
}

type Input = Pick<StationSettings, 'role' | 'hostId' | 'supervisedPreferred'> & {
  readonly supervisedInstalled: SupervisedInstallState
}

export function assessSupervisedRuntime({
  role,
  hostId,
  supervisedPreferred,
  supervisedInstalled,
}: Input): SupervisedAssessment {
  const isInstalled = supervisedInstalled === 'installed'
  // 'unknown' counts as not installed. With the preference on this gives a warning; with it off
  // the result is aligned and 'ok'.
  const aligned = supervisedPreferred === isInstalled
  return {
    aligned,
    status: supervisedPreferred && !aligned ? 'warning' : 'ok',
    detail: detailOf(supervisedPreferred, supervisedInstalled, role),
    metadata: {
      role: role || 'unset',
      hostId,
      supervisedPreferred: String(supervisedPreferred),
      supervisedInstalled,
      supervisedAligned: String(aligned),
    },
  }
}

export interface SupervisedAssessment {
  readonly aligned: boolean
  readonly status: 'ok' | 'warning'
  readonly detail: string
  readonly metadata: Readonly<Record<string, string>>
}

function detailOf(isPreferred: boolean, installed: SupervisedInstallState, role: string): string {
  if (installed === 'unknown') {
    return isPreferred
      ? 'supervised preferred but LaunchAgent state unknown'
      : 'supervised not preferred; LaunchAgent state unknown'
  }
  if (installed === 'installed') {
    return isPreferred
      ? 'supervised preferred and LaunchAgent loaded'
      : 'LaunchAgent loaded; preference is unsupervised'
  }
  if (!isPreferred) return 'unsupervised preferred; LaunchAgent absent'
  return role === 'remote'
    ? `Remote prefers supervised runtime — run ${START_SERVICE}`
    : `supervised preferred but LaunchAgent not loaded — ${START_SERVICE}`
}

/**
 * Initialised after the functions that use it, which works because they read it only when called,
 * once the module has loaded.
 */
const START_SERVICE =
  process.platform === 'darwin'
    ? 'launchctl load -w ~/Library/LaunchAgents/brannoc.orlendcommand.plist'
    : 'systemctl --user enable --now orlend-remote.service'
