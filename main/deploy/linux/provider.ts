/*
 * Installs a signed release on a Linux machine and turns every end of that into one deploy result.
 * The way leads from the local bundle through the preflight, the release's own authorization and
 * the administrator's credential to a hold on the terminals, and then to the release session,
 * which does the sending and installing. The order is part of the contract: a step that can refuse
 * without touching the other machine comes before the session. Steps report failure by throwing a
 * DeployFault, and `deploy` catches it and adds the stages reached so far.
 */
import { randomBytes } from 'node:crypto'
import { homedir } from 'node:os'
import { makeRemoteCommand } from '../../ssh/index.ts'
import { termPlane } from '../../terminal/index.ts'
import { linuxAdministratorCredentialMatches, takeLinuxAdministratorPasswordLine } from '../credential.ts'
import type { LinuxAdministratorCredentialBinding } from '../credential.ts'
import { DeployFault, deployFailure, orFault } from '../deploy-result.ts'
import type { DeploymentInput, DeployResult, RemoteDeploymentProvider } from '../deploy-result.ts'
import { Stages } from '../stages.ts'
import { holdTerminals } from '../terminal-hold.ts'
import type { TerminalRoutes } from '../terminal-hold.ts'
import { makeProductionLinuxArtifactAuthority } from './artifact.ts'
import type { LinuxArtifactAdmission, LinuxArtifactAuthority } from './artifact.ts'
import {
  encodeLinuxReleaseBridgeStageRequest,
  inventoryDigest,
  LINUX_RELEASE_BRIDGE_STAGE_PROTOCOL,
} from './bridge-records.ts'
import type { StageRequest } from './bridge-records.ts'
import type { InstallerRefusal } from './installer-records.ts'
import { LINUX_RELEASE_BRIDGE_PATH, preflightDetail, runPreflight } from './preflight.ts'
import type { LinuxRemotePreflight } from './preflight.ts'
import { runReleaseSession } from './release-session.ts'

interface Options {
  readonly artifacts: LinuxArtifactAuthority
  readonly terminals: TerminalRoutes
  /** A folder that stands for the root folder of the other machine. */
  readonly remoteFiles?: string
}

export function makeLinuxRemoteDeploymentProvider({
  artifacts,
  terminals,
  remoteFiles = '',
}: Options): RemoteDeploymentProvider {
  /** Everything up to the release session leaves the other machine as it is. */
  async function install(
    { ssh, target, credential }: DeploymentInput,
    stages: Stages,
    onVersion: (version: string) => void,
  ): Promise<string> {
    const { host, endpoint, sshTarget } = target
    // Resolved for each deployment, so a bundle that has changed since the last one is noticed.
    const candidate = await artifacts.resolve().catch((error: Error) => {
      throw new DeployFault(`exact signed Linux release bundle unavailable — ${error.message}`, 'not_found')
    })
    // Told to the caller at once, so that a failure further on can still name the version it was
    // about.
    onVersion(candidate.version)
    stages.add(`signed artifact admitted version=${candidate.version}`)

    // Used twice: for the decision here, and again under the terminal hold to see whether the
    // machine is still empty.
    const look = () => runPreflight(ssh, sshTarget, candidate, remoteFiles)
    const preflight = await look().catch(
      orFault('fixed Ubuntu package preflight failed before transfer', 'io'),
    )
    if (!preflight.ok) {
      // `malformed` means that the answer could not be read, so it counts as a transport failure.
      // The other reasons are clear answers that this machine or release does not qualify.
      const code = preflight.reason === 'malformed' ? 'io' : 'validation'
      throw new DeployFault(preflightDetail(preflight.reason), code)
    }
    const { installedVersion } = preflight
    // This deployment cannot put these two in place itself, since it needs them to do its work.
    if (!preflight.helperInstalled || !preflight.bridgeInstalled) {
      throw new DeployFault(
        'the fixed root-owned Linux release installer and unprivileged bridge must be bootstrapped by an operator',
        'auth_required',
        { recoveryAction: { kind: 'bootstrap-linux-release-installer' } },
      )
    }

    // Promise.try also turns an error thrown at once into a rejection, so one catch covers both
    // ways of failing. A downgrade is refused here: 1.2.9 over an installed 1.2.10 ends as
    // `validation`.
    const admission = await Promise.try(candidate.authorize, preflight).catch((error: Error) => {
      throw new DeployFault(error.message || 'signed Linux release authorization failed', 'validation')
    })
    // Built before the credential is looked at, because the binding needs the inventory digest
    // that is worked out here.
    const stage = stageRequest(host.id, preflight, admission)
    const { version, manifestSha256, debSha256, inventorySha256 } = stage.candidate
    // What the password is given for: this host and endpoint, and this exact release. The random
    // transaction id is left out, otherwise a request from one call could not match in the next.
    const binding: LinuxAdministratorCredentialBinding = {
      hostId: host.id,
      endpoint,
      version,
      manifestSha256,
      debSha256,
      inventorySha256,
    }
    // A missing credential and one for another target or release end alike: the request goes back
    // to the caller, who must return it with the password.
    if (credential === undefined || !linuxAdministratorCredentialMatches(credential, binding)) {
      throw new DeployFault(
        'fresh administrator authorization is required for this exact Linux target and signed release',
        'auth_required',
        { authorizationRequest: { kind: 'linux-administrator-password', ...binding } },
      )
    }
    stages.add(`preflight ok current=${installedVersion ?? 'none'} helper=exact bridge=exact`)

    // From here until the release in `finally` nobody can open a terminal on that host. With a
    // package installed, live sessions are counted and one is enough to refuse.
    const hold = await holdTerminals(terminals, {
      hostId: host.id,
      endpoint,
      isInstalled: installedVersion !== undefined,
      // For a machine without a package, absence is checked by a second preflight, since a package
      // could have been installed after the first. A refused preflight counts as not proven.
      proveAbsence: async () => {
        const now = await look()
        return now.ok && now.installedVersion === undefined && now.helperInstalled && now.bridgeInstalled
      },
      busy: (count) => `package activation refused because ${count} Orlend terminal sessions are active`,
    })
    // Even the stage line stands inside the try, so an error while progress is reported also gives
    // the hold back.
    try {
      stages.add(`terminal route cut held observation=${hold.observationId}`)
      const bridge = makeRemoteCommand(remoteFiles + LINUX_RELEASE_BRIDGE_PATH)
      const outcome = await runReleaseSession(ssh, sshTarget, bridge, {
        stage,
        admission,
        installedVersion,
        // Passed as a function, so the password line is taken when the session asks for it and not
        // before.
        takePasswordLine: () => takeLinuxAdministratorPasswordLine(credential, binding),
      }).catch(
        orFault(
          'the staged Linux release did not produce exact cleanup, readiness, or forward-repair evidence',
          'conflict',
          { disposition: 'indeterminate', recoveryAction: { kind: 'repair-linux-release-transaction' } },
        ),
      )
      // A wrong password has an outcome of its own. An error from the session is different: nobody
      // knows then how far the installer came, so it is marked indeterminate with a repair as the
      // next step.
      if (outcome.kind === 'authorization-failed') {
        throw new DeployFault(
          'the one-shot Linux administrator password was not accepted; the exact staged payload was removed',
          'auth_required',
        )
      }
      if (outcome.kind === 'refused') throw refusalFailure(outcome.receipt)
      const { transactionId, operation, readiness } = outcome.receipt
      stages.add(`root-owned transaction ${transactionId} committed operation=${operation}`)
      stages.add(`systemd generation ${readiness.generation} work control ready`)
      return version
    } finally {
      // Runs after success, refusal and error alike; without it the host's terminals would stay
      // closed.
      hold.release()
    }
  }

  return {
    platform: 'linux',
    supportsBrowser: true,
    async deploy(input): Promise<DeployResult> {
      const { host, progress } = input.target
      const stages = new Stages(progress)
      let version: string | undefined
      try {
        // The callback sets the version early. If install throws, the assignment on the left never
        // happens, and the catch below still finds the admitted version.
        version = await install(input, stages, (admitted) => void (version = admitted))
        return {
          ok: true,
          detail: `${host.label}: Linux Remote ${version} installed from the signed bundle and structurally ready`,
          stages: stages.lines,
          disposition: 'ready',
          version,
        }
      } catch (error) {
        // Any other error is taken as an `io` failure, so the caller gets a result and not a
        // rejection.
        const fault = error instanceof DeployFault ? error : new DeployFault((error as Error).message, 'io')
        return { ...deployFailure(host, fault, stages.lines), ...(version !== undefined && { version }) }
      }
    },
  }
}

/**
 * The provider for real use: bundle under the user's home, the app's own terminal router, and no
 * file root, so remote paths start at `/`.
 */
export const linuxRemoteDeploymentProvider = makeLinuxRemoteDeploymentProvider({
  artifacts: makeProductionLinuxArtifactAuthority(homedir()),
  terminals: termPlane.router,
})

function stageRequest(
  stationId: string,
  { uid, gid, host }: LinuxRemotePreflight,
  { version, manifestSha256, sha256: debSha256, bundleBytes: totalBytes, files }: LinuxArtifactAdmission,
): StageRequest {
  // The digest covers version, both hashes, total size and file list, so a change in any of them
  // makes an earlier authorization useless.
  const inventorySha256 = inventoryDigest({ version, manifestSha256, debSha256, totalBytes, files })
  const request: StageRequest = {
    schema: LINUX_RELEASE_BRIDGE_STAGE_PROTOCOL,
    kind: 'stage',
    transactionId: randomBytes(16).toString('hex'),
    providerNonce: randomBytes(16).toString('hex'),
    target: { uid, gid, host, stationId },
    candidate: { version, manifestSha256, debSha256, inventorySha256 },
    totalBytes,
    files,
  }
  try {
    // The bytes are thrown away. This is a trial to find a request that cannot be encoded now,
    // before the user is asked for a password and terminals are closed.
    encodeLinuxReleaseBridgeStageRequest(request)
    return request
  } catch {
    throw new DeployFault(
      'the admitted Linux release inventory could not be framed into one bounded transaction',
      'validation',
    )
  }
}

/**
 * These refusals are the installer's own clear answers, so none is marked indeterminate, unlike a
 * session that breaks off.
 */
function refusalFailure({ action }: InstallerRefusal): DeployFault {
  // There is no default branch, so a new action in the type shows up as a type error here.
  switch (action) {
    case 'invoke-with-fixed-sudo-command':
      return new DeployFault(
        'the fixed root-owned Linux release installer or its sudo authority must be bootstrapped by an operator',
        'auth_required',
        { recoveryAction: { kind: 'bootstrap-linux-release-installer' } },
      )
    case 'repair-root-installer-state-manually':
    case 'repair-installed-package-manually':
      return new DeployFault(
        'the root-owned Linux release transaction state requires bounded operator repair before retry',
        'conflict',
        { recoveryAction: { kind: 'repair-linux-release-transaction' } },
      )
    case 'retry-after-current-installer':
      return new DeployFault('another root-owned Linux release transaction is active', 'conflict', {
        recoveryAction: { kind: 'retry-linux-release-install' },
      })
    // Both mean that the installer turned the release down before it changed anything. No recovery
    // action is given.
    case 'send-a-new-bounded-frame':
    case 'obtain-a-valid-signed-release':
      return new DeployFault(
        'the privileged installer refused the framed signed release before mutation',
        'validation',
      )
  }
}
