/*
 * Decides whether a machine can be deployed to, and passes it on to the provider for its operating
 * system. `prepare` checks the platform of this machine, the endpoint, the connection and the
 * kernel name in that order, and stops at the first failure. A target that passes is frozen and
 * noted with its provider in a WeakMap, and `dispatch` serves the targets it finds there, each one
 * time. Refusals are returned as results that carry the stages passed so far.
 */
import type { RemoteHost } from '../../shared/ipc/records/hosts.ts'
import {
  DARWIN_REMOTE_DEPLOY_DISABLED_DETAIL,
  RELEASE_CAPABILITIES,
  hostHasCapability,
} from '../hosts/index.ts'
import { oneShot, parseHostSshRoute, remoteUname } from '../ssh/index.ts'
import type { SshTransport } from '../ssh/index.ts'
import type { LinuxAdministratorCredential } from './credential.ts'
import { darwinRemoteDeploymentProvider } from './darwin/provider.ts'
import { linuxRemoteDeploymentProvider } from './linux/provider.ts'
import type {
  DeployErrorCode,
  DeploymentTarget,
  DeployPlatform,
  DeployResult,
  RemoteDeploymentProvider,
  UnsupportedTarget,
} from './deploy-result.ts'

type Preparation =
  | { readonly ok: true; readonly target: DeploymentTarget }
  | { readonly ok: false; readonly result: DeployResult }

interface Options {
  /** What this machine runs. */
  readonly commandCenterPlatform: string
  /**
   * May reject; `prepare` then refuses the machine as if there were no provider, and leaves the
   * reason out.
   */
  readonly loadProvider: (platform: DeployPlatform) => Promise<RemoteDeploymentProvider>
}

/** Finds out what a machine runs, and has it served by the one who knows such machines. */
export function makeRemoteDeploymentDispatcher({ commandCenterPlatform, loadProvider }: Options) {
  // The key is the object itself, so a target built or copied elsewhere is not admitted. Being
  // weak, the map doesn't hold on to targets that are prepared and then dropped.
  const admitted = new WeakMap<DeploymentTarget, RemoteDeploymentProvider>()

  return Object.freeze({
    async prepare(ssh: SshTransport, host: RemoteHost): Promise<Preparation> {
      const resolved = await resolveRemoteDeploymentTarget(ssh, host, commandCenterPlatform)
      if (!resolved.ok) return resolved
      const { target } = resolved
      const { platform } = target.platform
      const refuse = (detail: string, message: string) =>
        refused(`${host.label}: ${detail}`, { message, stages: target.progress })

      const provider = await loadProvider(platform).catch(() => undefined)
      // Catches three cases at once: the load failed, it gave nothing, or it gave a provider for
      // another platform.
      if (provider?.platform !== platform) {
        return refuse(
          `${platform} deployment provider is unavailable`,
          'remote deployment provider unavailable',
        )
      }
      // A host that doesn't declare the capability may be served by a provider without it.
      if (hostHasCapability(host, 'browser') && !provider.supportsBrowser) {
        return refuse(
          'deployment provider cannot satisfy the declared browser capability',
          'remote browser capability unsupported by deployment provider',
        )
      }
      // Comes after the last check, so a refused target can't be dispatched.
      admitted.set(target, provider)
      return resolved
    },

    /** A preparation is good for one time. */
    async dispatch(
      target: DeploymentTarget,
      ssh: SshTransport,
      credential?: LinuxAdministratorCredential,
    ): Promise<DeployResult> {
      const provider = admitted.get(target)
      // Removed before the deployment begins, with no `await` in between, so a second call is
      // refused even while the first is still running.
      admitted.delete(target)
      if (provider) return provider.deploy({ ssh, target, credential })
      return remoteDeploymentFailure(
        `${target.host.label}: Remote deployment target was not admitted by this dispatcher`,
      )
    },
  })
}

export type RemoteDeploymentDispatcher = ReturnType<typeof makeRemoteDeploymentDispatcher>

export const remoteDeploymentDispatcher = makeRemoteDeploymentDispatcher({
  commandCenterPlatform: process.platform,
  loadProvider: async (platform) => {
    if (platform === 'linux') return linuxRemoteDeploymentProvider
    // Reaches the operator as `darwin deployment provider is unavailable`, because `prepare`
    // catches it.
    if (!RELEASE_CAPABILITIES.darwinRemoteDeploy) throw new Error(DARWIN_REMOTE_DEPLOY_DISABLED_DETAIL)
    return darwinRemoteDeploymentProvider
  },
})

/**
 * The checks that need no network come first, so their refusals list no stages.
 */
async function resolveRemoteDeploymentTarget(
  ssh: SshTransport,
  host: RemoteHost,
  commandCenterPlatform: string,
): Promise<Preparation> {
  const { id, label, sshEndpoint } = host
  // The same array goes into a refusal or becomes the target's progress. Nothing is added once it
  // has been handed out.
  const stages: string[] = []
  if (commandCenterPlatform !== 'darwin') {
    return refused('Deploy Remote must run from a macOS Ruvoded Center (local .app source)')
  }
  if (host.kind !== 'remote' || sshEndpoint === undefined) {
    return refused(`host ${id} is not a remote SSH endpoint`)
  }

  let sshTarget: DeploymentTarget['sshTarget']
  try {
    sshTarget = parseHostSshRoute(host)
  } catch (error) {
    return refused(`Invalid endpoint: ${(error as Error).message}`)
  }
  stages.push('endpoint ok')
  try {
    // Connecting is a step of its own, so that a failed connection can be told from a machine that
    // is reached but doesn't answer the probe.
    await ssh.warm(sshTarget)
  } catch {
    const detail = `${label}: SSH connection failed — check SSH config, VPN, and keys`
    return refused(detail, { code: 'io', stages })
  }
  stages.push('ssh warm ok')
  let uname: string
  try {
    uname = (await ssh.run(oneShot(sshTarget, remoteUname(), { budget: 'short' }))).stdout
  } catch {
    return refused(`${label}: remote OS probe failed`, { code: 'io', stages })
  }

  // Accepts one word of up to 32 characters and exactly one newline: `Linux\n` gives `Linux`,
  // while `Linux\n\n` or a line printed before it by the login shell gives undefined. Without the
  // m flag, `$` matches at the very end alone, so a second newline isn't overlooked.
  const kernelName = /^([A-Za-z][A-Za-z0-9._-]{0,31})\n$/.exec(uname)?.[1]
  // Noted for an unsupported kernel too, so that its refusal shows what the machine said.
  if (kernelName !== undefined) stages.push(`remote uname ${kernelName}`)
  // Case counts: `linux` would be reported as an unsupported kernel.
  const platform = kernelName === 'Darwin' ? 'darwin' : kernelName === 'Linux' ? 'linux' : undefined
  if (kernelName !== undefined && platform !== undefined) {
    const target = {
      host,
      endpoint: sshEndpoint,
      sshTarget,
      platform: { platform, kernelName },
      progress: stages,
    } as const
    // The freeze keeps the fields from being exchanged between `prepare` and `dispatch`; it
    // doesn't reach into the nested objects.
    return { ok: true, target: Object.freeze(target) }
  }
  const kind = 'unsupported-target'
  return kernelName === undefined
    ? refused(`${label}: remote OS evidence is malformed — Deploy Remote refused the target`, {
        message: 'remote platform evidence malformed',
        stages,
        unsupportedTarget: { kind, evidence: 'malformed' },
      })
    : refused(`${label}: remote OS is ${kernelName} — full-app Deploy is macOS-only`, {
        message: 'remote not Darwin',
        stages,
        unsupportedTarget: { kind, evidence: 'unsupported', reportedKernel: kernelName },
      })
}

interface Failure {
  readonly code?: DeployErrorCode
  readonly message?: string
  readonly stages?: readonly string[]
  readonly unsupportedTarget?: UnsupportedTarget
}

/**
 * The given fields are spread last and win over the defaults, so a failed connection is `io` while
 * a plain refusal stays `validation`.
 */
const remoteDeploymentFailure = (
  detail: string,
  { stages = [], ...failure }: Failure = {},
): DeployResult => ({
  ok: false,
  detail,
  code: 'validation',
  stages,
  disposition: 'not-started',
  ...failure,
})

const refused = (detail: string, failure?: Failure): Preparation => ({
  ok: false,
  result: remoteDeploymentFailure(detail, failure),
})
