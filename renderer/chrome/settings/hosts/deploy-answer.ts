/*
 * Turns the answer to a deployment into what the page shows: a line for the card, a notice, or a
 * request that an administrator has to agree to. It also holds the rule for which passwords may be
 * sent at all.
 */
import type {
  LinuxAdministratorAuthorizationRequest,
  DeployRecoveryAction,
  HostDeployResult,
} from '../../../../shared/ipc/records/hosts.ts'
import type { SectionNotice } from '../notes.tsx'

export interface DeployPresentation {
  /** For the host's card. */
  readonly line: string
  /**
   * Absent when the answer asks for an administrator, as nothing has succeeded or failed yet.
   */
  readonly notice?: SectionNotice
  /** An administrator has to agree first. */
  readonly request?: LinuxAdministratorAuthorizationRequest
}

/** After an attempt with a password the answer's own words stay unsaid: they could tell too much about it. */
export function presentDeployResult(
  id: string,
  answer: HostDeployResult,
  authorizationAttempt = false,
): DeployPresentation {
  const { ok, detail, message, authorizationRequest: request } = answer
  // Comes before everything else, so a renewed request after an attempt with a password opens the
  // dialog again and is not reported as a refusal.
  if (request) return { line: 'Administrator authorization required.', request }
  const success: SectionNotice = { kind: 'success', message: `${id}: Remote deployed` }
  if (authorizationAttempt) {
    return ok
      ? { line: 'Remote deployed.', notice: success }
      : {
          line: 'Administrator authorization was not accepted.',
          notice: { kind: 'error', message: `${id}: administrator authorization was not accepted` },
        }
  }
  const guidance = deployRecoveryGuidance(answer.recoveryAction)
  // An empty detail counts as none. A failure with neither detail nor message gives "failed" here
  // and "deployment failed" in the notice; the recovery advice and the stages follow on lines of
  // their own.
  const lines = [
    detail || (ok ? 'deployed' : message || 'failed'),
    ...(guidance ? [`Recovery: ${guidance}`] : []),
    ...(answer.stages ?? []).map((stage) => `· ${stage}`),
  ]
  const failure: SectionNotice = {
    kind: 'error',
    message: `${id}: ${detail || message || 'deployment failed'}`,
  }
  return { line: lines.join('\n'), notice: ok ? success : failure }
}

/** What the operator can do about a deployment that stopped. */
export function deployRecoveryGuidance(action: DeployRecoveryAction | undefined): string | undefined {
  switch (action?.kind) {
    case 'close-active-orlend-terminals': {
      // The count picks the word: 1 gives "1 active Orlend terminal session", 3 gives "3 active
      // Orlend terminal sessions".
      const count = action.activeTerminalSessions
      return `Close ${count} active Orlend terminal ${count === 1 ? 'session' : 'sessions'}, then retry deployment.`
    }
    case 'restore-terminal-live-work-observation':
      return 'Restore terminal live-work observation through the deployment runbook or support, then retry deployment.'
    case 'bootstrap-linux-release-installer':
      return 'Install the current signed Linux package and helper, then retry deployment.'
    case 'repair-linux-release-transaction':
      return 'Repair the Linux release transaction through the deployment runbook or support, then retry deployment.'
    case 'retry-linux-release-install':
      return 'Retry deployment later; the current Linux release install did not complete.'
    // Also taken when the answer names no action; the card then gets no recovery line.
    default:
      return undefined
  }
}

/**
 * Shared by the input's `maxLength` and the check below, so that the field and the check agree.
 */
export const PASSWORD_MAX_LENGTH = 256

/**
 * Nothing is trimmed: a password of spaces passes, an empty one does not, and 256 characters are
 * the most.
 */
export const isValidLinuxAdministratorPassword = (password: string): boolean =>
  password.length > 0 && password.length <= PASSWORD_MAX_LENGTH && !/[\r\n\0]/.test(password)
