/*
 * Turns a raw request into the deployment of one machine and a record of how it ended. The request
 * is decoded, a credential is minted if a password came along, and the rest runs inside `alone`.
 * There a pending receipt is written first, the dispatcher installs the package, the machine is
 * enrolled, and a second receipt takes the place of the pending state. The dispatcher's result is
 * widened on the way with what is known of the package and the role.
 */
import type {
  LinuxAdministratorAuthorizationRequest,
  HostConfigureResult,
  HostDeployInput,
  HostDeployResult,
  RemoteHost,
} from '../../shared/ipc/records/hosts.ts'
import { decode, oneOf, optional, record, text } from '../../shared/work/strict-decoder.ts'
import type { SshTransport } from '../ssh/index.ts'
import { deployRecordFromResult } from '../station/index.ts'
import type { StationDeployRecord } from '../station/index.ts'
import { destroyLinuxAdministratorCredential, mintLinuxAdministratorCredential } from './credential.ts'
import type { LinuxAdministratorCredential } from './credential.ts'
import type { DeployResult } from './deploy-result.ts'
import { remoteDeploymentDispatcher } from './dispatcher.ts'
import type { RemoteDeploymentDispatcher } from './dispatcher.ts'

interface Configured extends HostConfigureResult {
  readonly stationInstallationId?: string
}

export interface DeployNeeds {
  readonly ssh: SshTransport
  /**
   * Left out, the dispatcher shared by the whole process is used.
   */
  readonly dispatcher?: RemoteDeploymentDispatcher
  /** Rejects for a machine that nobody knows. */
  readonly hostOf: (id: string) => Promise<RemoteHost>
  /** Makes the machine a Remote, and shares work with it from then on. */
  readonly enrol: (host: RemoteHost) => Promise<Configured>
  /**
   * A rejection before the install stops the deployment, while one after it merely sets
   * `statusRecorded` to false.
   */
  readonly recordDeployment: (deployment: StationDeployRecord) => Promise<void>
  /** Work on one machine waits for earlier work on it. */
  readonly alone: <T>(host: RemoteHost, work: () => Promise<T>) => Promise<T>
}

/**
 * A password is accepted only along with the binding it was given for: the machine, its endpoint
 * and the digests of one release.
 */
const deployInput = record<HostDeployInput>({
  id: text,
  authorization: optional(
    record<NonNullable<HostDeployInput['authorization']>>({
      request: record<LinuxAdministratorAuthorizationRequest>({
        kind: oneOf('linux-administrator-password'),
        hostId: text,
        endpoint: text,
        version: text,
        manifestSha256: text,
        debSha256: text,
        inventorySha256: text,
      }),
      password: text,
    }),
  ),
})

/** Installs this application on another machine and makes that one a Remote. Takes whatever the page sends. */
export async function deployRemote(request: unknown, needs: DeployNeeds): Promise<HostDeployResult> {
  const decoded = decode(deployInput, request)
  // A request that fails to decode leaves the id empty, so the check below refuses it together
  // with a request whose id is really empty.
  const { id = '', authorization } = decoded.ok ? decoded.value : {}
  // A password given for machine `b` must not be used on machine `a`, so this comes before
  // anything is minted.
  if (id === '' || (authorization && authorization.request.hostId !== id)) {
    return notStarted('invalid Remote deployment request')
  }
  // Declared outside the try blocks, so that the `finally` below can reach it.
  let credential: LinuxAdministratorCredential | undefined
  try {
    const { request: binding, password } = authorization ?? {}
    // Without an authorization the deployment goes on with no credential. The password is there
    // whenever the binding is, since the decoder asks for both.
    if (binding) credential = mintLinuxAdministratorCredential(password!, binding)
  } catch {
    // The reason is held back; the page gets these fixed words.
    return notStarted('Linux administrator authorization is invalid')
  }
  try {
    // An unknown machine makes the whole call reject, unlike the refusals above, but the
    // credential is still destroyed.
    const host = await needs.hostOf(id)
    // The `await` is needed: without it, `finally` would destroy the credential while the
    // deployment is still using it.
    return await needs.alone(host, () => deployRecorded(host, credential, needs))
  } finally {
    destroyLinuxAdministratorCredential(credential)
  }
}

const notStarted = (detail: string): HostDeployResult => ({
  ok: false,
  detail,
  code: 'validation',
  message: detail,
})

/** Whatever happens, there is a receipt that something was begun. */
async function deployRecorded(
  host: RemoteHost,
  credential: LinuxAdministratorCredential | undefined,
  needs: DeployNeeds,
): Promise<HostDeployResult> {
  // A host without an SSH endpoint is recorded with an empty one.
  const place = { hostId: host.id, endpoint: host.sshEndpoint ?? '' }
  const keep = async (result: Parameters<typeof deployRecordFromResult>[0]) =>
    needs.recordDeployment(deployRecordFromResult(result))
  try {
    // Written before the machine is touched. If this process dies during the install, the receipt
    // that stays behind says that the end is unknown.
    await keep({
      ...place,
      ok: false,
      outcome: 'indeterminate',
      packageState: 'previous',
      role: 'previous',
      configurationOk: false,
      detail: `${host.label}: deployment admitted; completion receipt pending`,
      stages: ['durable deployment admission recorded'],
    })
  } catch (error) {
    const detail = `${host.label}: deployment did not start because its durable admission receipt could not be persisted — ${(error as Error).message}`
    // With `not-started`, `failed` reports package and role as the previous ones, which holds
    // because nothing was sent yet.
    return failed({ ok: false, detail, code: 'io', stages: [], disposition: 'not-started' })
  }

  // A rejection is not caught here. This relies on providers never rejecting, or the pending
  // receipt would remain the last one.
  const result = await deployConfiguredRemoteHost(host, credential, needs)
  const { ok, outcome, packageState, role, version, lastSeen, detail, stages } = result
  try {
    await keep({
      ...place,
      ok,
      outcome,
      packageState,
      role,
      ...(version !== undefined && { version }),
      ...(lastSeen !== undefined && { lastSeen }),
      configurationOk: ok,
      detail,
      stages,
    })
    return { ...result, statusRecorded: true }
  } catch (error) {
    const lost = ` · local deployment receipt could not be persisted: ${(error as Error).message}`
    const message = result.message + lost
    // A lost receipt doesn't turn a finished install into a failure: `ok` and the outcome stay,
    // and the texts and `statusRecorded` tell of the loss.
    return { ...result, detail: detail + lost, message, statusRecorded: false }
  }
}

/** Installs this application on the machine, and nothing more. Never rejects. */
export async function deployRemoteHost(
  ssh: SshTransport,
  host: RemoteHost,
  credential?: LinuxAdministratorCredential,
  dispatcher: RemoteDeploymentDispatcher = remoteDeploymentDispatcher,
): Promise<DeployResult> {
  const prepared = await dispatcher.prepare(ssh, host)
  // The target must be passed on as the very object that `prepare` returned, because the
  // dispatcher knows it by identity.
  return prepared.ok ? dispatcher.dispatch(prepared.target, ssh, credential) : prepared.result
}

/**
 * These fields are optional for the page, but a receipt can't be written without them.
 */
type Outcome = HostDeployResult &
  Required<Pick<HostDeployResult, 'message' | 'stages' | 'outcome' | 'packageState' | 'role'>>

async function deployConfiguredRemoteHost(
  host: RemoteHost,
  credential: LinuxAdministratorCredential | undefined,
  { ssh, dispatcher, enrol }: DeployNeeds,
): Promise<Outcome> {
  const deployed = await deployRemoteHost(ssh, host, credential, dispatcher)
  // Enrolment needs a station that was proved running, so `ok` with another disposition counts as
  // a failure too.
  if (!deployed.ok || deployed.disposition !== 'ready') return failed(deployed)

  // A rejection is given the shape of a refusal, so that both end in the last return. An error
  // without a code becomes a `conflict`.
  const configured = await enrol(host).catch((error: Error & { readonly code?: string }) => ({
    ok: false,
    detail: error.message,
    code: error.code ?? 'conflict',
  }))
  const facts = told(deployed)
  if (configured.ok) {
    const detail = `${deployed.detail} · ${configured.detail}`
    const lastSeen = new Date().toISOString()
    return {
      ...facts,
      detail,
      message: detail,
      outcome: 'ready',
      packageState: 'present',
      role: 'remote',
      lastSeen,
    }
  }
  // The package is known to be installed, but enrolment may have stopped halfway, so the role is
  // `unknown` and not `previous`.
  return {
    ...facts,
    ok: false,
    detail: `${host.label}: package is present, but Station API configuration was not proven — ${configured.detail}`,
    code: configured.code ?? 'conflict',
    message: configured.detail,
    outcome: 'indeterminate',
    packageState: 'present',
    role: 'unknown',
  }
}

/** The station is not asked as long as its package may be another one. */
const failed = (deployed: DeployResult): Outcome => ({
  ...told(deployed),
  ok: false,
  role: 'previous',
  ...(deployed.disposition === 'not-started'
    ? { outcome: 'failed', packageState: 'previous' }
    : { outcome: 'indeterminate', packageState: 'unknown' }),
})

/** What the operator gets to know of it. */
function told({ disposition: _disposition, unsupportedTarget: _target, message, ...facts }: DeployResult) {
  // The disposition and the unsupported target are dropped. A missing message is replaced by the
  // detail, as an Outcome must have one.
  return { ...facts, message: message ?? facts.detail }
}
