/*
 * Puts the application on a remote Mac over SSH and reports the outcome together with the stages
 * it reached. deploy resolves the artifact; install then reads the remote home, closes the
 * terminals, streams the artifact into the installer and looks for its ready line. The terminals
 * are held before the script starts and released whether it succeeds or fails, and the artifact is
 * disposed of last. A failed transfer carries a disposition that tells whether the machine was
 * left as it was, and in doubt that is indeterminate.
 */
import { createReadStream } from 'node:fs'
import { text } from 'node:stream/consumers'
import { REMOTE_UPDATE_IDLE_PRODUCT_COPY } from '../../../shared/station/remote-update.ts'
import { appProcessPlane } from '../../process/index.ts'
import { within } from '../../base/deadlines.ts'
import {
  SshExitError,
  SshTransferExitError,
  deploymentStream,
  homeDirectoryLookup,
  makeRemoteCommand,
  oneShot,
} from '../../ssh/index.ts'
import type { SshRoute, SshTransport } from '../../ssh/index.ts'
import { termPlane } from '../../terminal/index.ts'
import { DeployFault, deployFailure, orFault } from '../deploy-result.ts'
import type { DeploymentInput, DeployResult, RemoteDeploymentProvider } from '../deploy-result.ts'
import { Stages } from '../stages.ts'
import { holdTerminals } from '../terminal-hold.ts'
import type { TerminalRoutes } from '../terminal-hold.ts'
import { makeProductionDarwinArtifactAuthority } from './artifact.ts'
import type { DarwinArtifactAuthority, DarwinDeployArtifact } from './artifact.ts'
import {
  buildRemoteDeployScript,
  compileDarwinRemoteDeployScript,
  PRODUCTION_DEPLOY_SCRIPT_RUNTIME,
} from './installer-script.ts'
import type { DeployScriptRuntime } from './installer-script.ts'
import { PRODUCT_NAME, RELEASE_MAKER } from '../../base/product.ts'
import type { Maker } from '../../base/product.ts'

const DEPLOY_TIMEOUT_MS = 20 * 60_000
const SOURCE_CLOSE_GRACE_MS = 2000
const MAX_DIAGNOSTIC = 900

/** What the installer says with its exit code. Nobody knows how any other one has left the machine. */
const DISPOSITIONS: Readonly<Record<number, DeployResult['disposition']>> = {
  3: 'not-started',
  10: 'ready',
  12: 'not-started',
}

interface Options {
  readonly artifacts: DarwinArtifactAuthority
  readonly terminals: TerminalRoutes
  readonly maker: Maker
  readonly runtime?: DeployScriptRuntime
}

export function makeDarwinRemoteDeploymentProvider({
  artifacts,
  terminals,
  maker,
  runtime = PRODUCTION_DEPLOY_SCRIPT_RUNTIME,
}: Options): RemoteDeploymentProvider {
  async function install(
    { ssh, target }: DeploymentInput,
    { localApp, archive }: DarwinDeployArtifact,
    stages: Stages,
  ): Promise<void> {
    const { host, endpoint, sshTarget } = target
    const remoteHome = await readRemoteHome(ssh, sshTarget)
    stages.add(`remote home ${remoteHome}`)

    const executable = `${runtime.appPath}/Contents/MacOS/${PRODUCT_NAME}`
    // The first probe tells whether there is an installed application whose terminals may be busy.
    // proveAbsence probes again instead of reusing that answer, which may be out of date by then.
    // A probe that times out counts as installed.
    const hold = await holdTerminals(terminals, {
      hostId: host.id,
      endpoint,
      isInstalled: !(await isAbsent(ssh, sshTarget, executable)),
      proveAbsence: () => isAbsent(ssh, sshTarget, executable),
      busy: (count) =>
        `package activation deferred — ${count} Orlend terminal session(s) active. ${REMOTE_UPDATE_IDLE_PRODUCT_COPY}`,
    })
    // The try begins only once the hold is taken, so a refused hold leaves nothing to release.
    try {
      stages.add(`terminal route cut held observation=${hold.observationId}`)
      const script = buildRemoteDeployScript({
        remoteHome,
        cdHash: localApp.cdHash,
        transfer: archive
          ? { kind: 'release-zip', expectedArchiveSha256: archive.sha256 }
          : { kind: 'app-tar' },
        maker,
        runtime,
      })
      const program = deploymentStream(sshTarget, compileDarwinRemoteDeployScript(script))
      // The source must match the transfer kind above: the ZIP file for release-zip, a tar of the
      // bundle for app-tar.
      const source = archive ? createReadStream(archive.zipPath) : packed(localApp.appPath)
      const { stdout } = await ssh.transfer(program, source, DEPLOY_TIMEOUT_MS).catch(transferFailed)
      // A transfer that ends without error is not enough. A whole line must match, such as
      // 'STATION_READY pid=4001 term=1 browser=1'; with browser=0 or pid=0 the result is
      // indeterminate, because the script has already run.
      if (!/^STATION_READY pid=[1-9]\d* term=1 browser=1$/m.test(stdout)) {
        throw new DeployFault(
          'remote install did not prove a fresh launchd process generation and control socket',
          'io',
          { disposition: 'indeterminate' },
        )
      }
      stages.add(READY)
    } finally {
      hold.release()
    }
  }

  return {
    platform: 'darwin',
    supportsBrowser: true,
    async deploy(input): Promise<DeployResult> {
      const { host, endpoint, progress } = input.target
      const stages = new Stages(progress)
      let artifact: DarwinDeployArtifact | undefined
      try {
        // This comes before any contact with the machine, and the code not_found tells it from the
        // io faults of a later step.
        artifact = await artifacts.resolve().catch((error: Error) => {
          throw new DeployFault(`deploy artifact unavailable — ${error.message}`, 'not_found')
        })
        const { localApp, archive } = artifact
        stages.add(`${archive ? 'release ZIP' : 'local bundle'} admitted version=${localApp.version}`)
        await install(input, artifact, stages)
        return {
          ok: true,
          detail: `${host.label} (${endpoint}): ${READY}`,
          stages: stages.lines,
          disposition: 'ready',
          version: localApp.version,
        }
      } catch (error) {
        const fault = error instanceof DeployFault ? error : new DeployFault((error as Error).message, 'io')
        // The version is known only after the artifact was resolved; a failure before that has no
        // version field at all.
        const version = artifact?.localApp.version
        return { ...deployFailure(host, fault, stages.lines), ...(version !== undefined && { version }) }
      } finally {
        // The artifact must outlive the transfer, which reads from it until the end. A failing
        // cleanup is swallowed, so that it cannot replace the result of the deploy.
        await artifact?.dispose().catch(() => {})
      }
    },
  }
}

const READY = 'app installed; term + browser control sockets ready'

export const darwinRemoteDeploymentProvider = makeDarwinRemoteDeploymentProvider({
  artifacts: makeProductionDarwinArtifactAuthority({ maker: RELEASE_MAKER, environment: process.env }),
  terminals: termPlane.router,
  maker: RELEASE_MAKER,
})

async function readRemoteHome(ssh: SshTransport, route: SshRoute): Promise<string> {
  const { stdout } = await ssh
    .run(homeDirectoryLookup(route))
    .catch(orFault('remote home lookup failed', 'io'))
  const home = decodeRemoteHomeDirectoryOutput(stdout)
  if (home === undefined) throw new DeployFault('remote home is not a canonical absolute path', 'io')
  return home
}

export function decodeRemoteHomeDirectoryOutput(output: string): string | undefined {
  // This cuts the last character whatever it is, so the line break has to be checked on output
  // itself. '/Users/a' without a break becomes '/Users/' and is refused.
  const home = output.slice(0, -1)
  // The pattern wants a slash and a name for each part, so '//' and a slash at the end fail.
  // '/Users/./a' gets past it and is stopped by the check for dot parts.
  const isSafe =
    output.endsWith('\n') &&
    home.trim() === home &&
    /^(?:\/[^/\0-\x1f\x7f]+)+$/.test(home) &&
    !home.split('/').some((part) => part === '.' || part === '..')
  return isSafe ? home : undefined
}

/** Only a clear “no” counts: a machine that does not answer may be at work. */
const isAbsent = (ssh: SshTransport, route: SshRoute, path: string): Promise<boolean> =>
  ssh.run(oneShot(route, makeRemoteCommand('/bin/test', ['-f', path]), { budget: 'short' })).then(
    () => false,
    (error: unknown) => error instanceof SshExitError && error.code === 1,
  )

/** The application as one stream, which ends well only when all of it was read. */
async function* packed(appPath: string): AsyncGenerator<Uint8Array> {
  const tar = appProcessPlane.spawnChild({
    source: 'hosts.deploy-remote.tar',
    purpose: 'stream app bundle to remote host',
    command: '/usr/bin/tar',
    args: ['-C', appPath, '-cf', '-', '.'],
  })
  // Reading starts before the output is consumed, so that a tar with many complaints cannot block
  // on a full pipe.
  const complaints = text(tar.io.stderr).catch(() => '')
  try {
    yield* tar.io.stdout as AsyncIterable<Buffer>
    const { code } = await tar.io.closed
    if (code !== 0) throw new Error(`local tar failed: ${await complaints}`)
  } finally {
    // This also runs when the receiver stops reading early, while tar may still be writing. The
    // wait is limited to 2000 ms, so a child that does not close cannot hold up the deploy.
    appProcessPlane.forceTerminate(tar, 'deploy artifact stream scope finalized')
    await within(tar.io.closed, SOURCE_CLOSE_GRACE_MS)
  }
}

function transferFailed(error: unknown): never {
  if (!(error instanceof SshTransferExitError)) {
    // Without an exit code from the script there is no telling how far it got.
    throw new DeployFault((error as Error).message, 'io', { disposition: 'indeterminate' })
  }
  const { code, stdout, stderr, message } = error
  // The reason stands at the end.
  const diagnostic = (stderr || stdout).trim().slice(-MAX_DIAGNOSTIC)
  const described = diagnostic.includes('REMOTE_NOT_DARWIN')
    ? 'remote host is not macOS — full-app Deploy Remote is Darwin-only (a Linux station has a track of its own)'
    : diagnostic || message
  // Exit code 12 becomes not-started, while 8 and 13 have no entry and become indeterminate.
  throw new DeployFault(described, 'io', { disposition: DISPOSITIONS[code] ?? 'indeterminate' })
}
