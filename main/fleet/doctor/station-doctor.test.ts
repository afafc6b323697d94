/*
 * Pins down the wording and the severity of the doctor's station row, and the verdicts of the
 * readiness trials. The first tests feed hand-made facts through `row`, which starts from a
 * healthy Ruvoded Center and lets each case replace just what it is about. The texts are compared
 * literally, so a changed separator or phrase in the assessment shows up here. The last test calls
 * `assessReadiness` directly, with trials that succeed, fail, are absent or never end.
 */
import { expect, test } from 'vitest'
import { assessSupervisedRuntime } from '../../supervision/supervised-runtime.ts'
import type { RemoteHostObservation } from '../host-check.ts'
import type { StatusResponse } from '../../station/protocol/api-records.ts'
import type { StationFacts } from '../../station/state/station-repository.ts'
import { assessReadiness, stationReadinessMetadata } from './readiness.ts'
import { assessStationDoctor } from './assess-station-doctor.ts'

const allReady = { database: true, workControl: true, simulation: true, session: true }
/**
 * Carries no `lastSeen`, which the test of deployments relies on for its `last seen never`.
 */
const receipt = {
  at: '2026-01-01',
  hostId: 'box',
  endpoint: 'ada@box',
  ok: true,
  outcome: 'ready',
  packageState: 'present',
  role: 'remote',
  version: '1.0.0',
  configurationOk: true,
  detail: '',
  stages: [],
} as const
/**
 * Has no projection: a Ruvoded Center is `ok` without one, while the same facts under a Remote's
 * configuration give a warning.
 */
const center: StationFacts = {
  installationId: 'center-1',
  configuration: { role: 'command-center', hostId: 'local', supervisedPreferred: false },
  receivedThrough: [{ eventHome: 'a', entityHome: 'b', through: '12' }],
  peerAcknowledgedThrough: [],
}

/**
 * Every Remote passed in also gets a good receipt under its own host id, so that a case about a
 * Remote is not mixed up with complaints about its deployment. `given` is spread last and replaces
 * whole arguments, including `status`.
 */
function row(
  remotes: readonly RemoteHostObservation[] = [],
  given: Partial<Parameters<typeof assessStationDoctor>[0]> = {},
) {
  return assessStationDoctor({
    facts: center,
    supervision: assessSupervisedRuntime({
      role: 'command-center',
      hostId: 'local',
      supervisedPreferred: false,
      supervisedInstalled: 'absent',
    }),
    readiness: allReady,
    kernel: { observedAt: 'now', armedRegionCount: 1, orphanedArmingCount: 0 },
    remotes,
    status: {
      version: 2,
      deployments: Object.fromEntries(remotes.map(({ hostId }) => [hostId, { ...receipt, hostId }])),
    },
    ...given,
  })
}

test('a station that works is told in short lines', () => {
  // The cursor from `a` to `b` through `12` reads `a->b:12`, and a kernel record that names no
  // last fire reads `last fire never`.
  expect(row()).toMatchObject({
    status: 'ok',
    detail:
      'installation center-1 · Ruvoded Center · host local · unsupervised preferred; LaunchAgent absent · database ready · work control ready · simulation ready · Station session ready · logical cursors a->b:12 · kernel armed 1 · last fire never',
    metadata: { trouble: '', role: 'command-center', receivedThrough: 'a->b:12' },
  })
})

test('names what is wrong with the station itself', () => {
  // Takes the key out altogether, since `configuration` is an optional field and its absence is
  // what marks a station as unconfigured.
  const { configuration: _none, ...unconfigured } = center
  // The fault holds a line break and extra spaces on purpose: it must come out as `no room`, or it
  // would tear the one-line detail apart.
  const found = row([], {
    facts: unconfigured,
    readiness: { ...allReady, workControl: false },
    kernel: { observedAt: 'now', armedRegionCount: 0, orphanedArmingCount: 2, fault: 'no\n  room' },
    undelivered: 'refused',
  })
  expect(found.status).toBe('error')
  expect(found.metadata).toMatchObject({
    trouble:
      'configuration absent · work control not ready · last report not delivered: refused · kernel fault no room · 2 orphaned armed region(s)',
  })
  for (const line of [
    'configuration absent',
    'work control not ready',
    'kernel fault no room',
    '2 orphaned armed region(s)',
  ]) {
    expect(found.detail).toContain(line)
  }
  const remote = {
    role: 'remote',
    hostId: 'box',
    agentHostId: 'box',
    commandCenterInstallationId: 'c',
  } as const
  const configuration = { ...remote, supervisedPreferred: false }
  // Still the facts of `center`, so the projection is missing; for a Remote that is worth a
  // warning, but no error.
  expect(row([], { facts: { ...center, configuration } })).toMatchObject({
    status: 'warning',
    detail: expect.stringContaining('projection absent'),
  })
})

/**
 * A Remote's own answer that agrees with the registry in every point: host `box`, paired to
 * `center-1`, all parts ready. The cases below each spoil one of these.
 */
const said: StatusResponse = {
  protocol: 'orlend/station-api/v2',
  op: 'status',
  installationId: 'box-1',
  state: 'ready',
  configuration: {
    role: 'remote',
    hostId: 'box',
    agentHostId: 'box',
    commandCenterInstallationId: 'center-1',
    supervisedPreferred: false,
  },
  projection: { generation: '4', contentSha256: 'x', receivedAt: 'now' },
  receivedThrough: [],
  peerAcknowledgedThrough: [],
  readiness: allReady,
  observedAt: 'now',
}
const compatible = { compatibility: 'compatible', negotiatedProtocol: 2, legacy: false } as const
/**
 * Has no `station`, so used alone it stands for a machine that can be reached but whose Station
 * status is not known.
 */
const box = { hostId: 'box', endpoint: 'ada@box', reachability: 'reachable', protocol: compatible } as const
const elsewhere = {
  ...said.configuration!,
  commandCenterInstallationId: 'other',
} as typeof said.configuration

// Each case gives the observation, the state expected for that Remote, a piece of the detail, and
// the status of the whole row. The two differ: a `fleet-blind` Remote makes the row a `warning`,
// whereas an unreachable one makes it an `error`.
test.each([
  [{ ...box, station: said }, 'ok', 'errors none', 'ok'],
  [
    { ...box, reachability: 'unreachable', failure: 'ssh:\n timed out' },
    'error',
    'fleet-blind: ssh: timed out',
    'error',
  ],
  [{ ...box, reachability: 'unknown' }, 'fleet-blind', 'Station API status unavailable', 'warning'],
  [
    { ...box, protocol: { compatibility: 'update-required' } },
    'fleet-blind',
    'protocol update-required · projection absent · received 0 · peer-acked 0 · errors running locally — update required',
    'warning',
  ],
  [
    { ...box, station: said, protocol: { ...compatible, legacy: true } },
    'warning',
    'Station protocol 2 uses legacy preface',
    'warning',
  ],
  [{ ...box, hostId: 'attic', station: said }, 'error', 'does not match registry', 'error'],
  [
    { ...box, station: { ...said, configuration: elsewhere } },
    'error',
    'names another Ruvoded Center',
    'error',
  ],
  [
    { ...box, station: { ...said, readiness: { ...allReady, session: false } } },
    'warning',
    'not ready: session',
    'warning',
  ],
] as [RemoteHostObservation, string, string, string][])('a Remote %#', (remote, state, text, status) => {
  const found = row([remote])
  expect(found.metadata).toMatchObject({ [`remote.${remote.hostId}.state`]: state })
  expect(found.detail).toContain(text)
  expect(found.status).toBe(status)
})

test('compares the receipts of deployments with the machines that are there', () => {
  // The same observation under three names, all with the endpoint `ada@box`, so that differences
  // in the result come from the receipts.
  const remotes = ['attic', 'box', 'new'].map((hostId) => ({ ...box, hostId }))
  // Four receipts for three machines. `gone` has no machine and `new` was deployed to another
  // endpoint, so both are stale; `attic` and `box` still count.
  const deployments = {
    attic: { ...receipt, hostId: 'attic', outcome: 'indeterminate', packageState: 'unknown' },
    box: { ...receipt, at: '2026-02-02', lastSeen: '2026-01-01T00:00:00Z' },
    gone: { ...receipt, hostId: 'gone' },
    new: { ...receipt, hostId: 'new', endpoint: 'ada@old' },
  } as const
  const { detail, metadata } = row(remotes, { status: { version: 2, deployments } })
  for (const text of [
    'Remote gone: stale deployment receipt (host no longer registered)',
    'Remote new: stale deployment receipt (registered endpoint changed)',
    'errors deploy indeterminate (last seen never); package state unknown; fleet-blind',
    'errors deployment observation stale; fleet-blind',
    'errors registered but no managed deployment receipt; fleet-blind',
  ]) {
    expect(detail).toContain(text)
  }
  // Two receipts hold and two are stale. Of the two that hold, the one of `box` has the later
  // `at`, which makes it the last deployment.
  expect(metadata).toMatchObject({ deploymentCount: '2', staleDeploymentCount: '2', lastDeployHostId: 'box' })
})

test('readiness waits for no trial that hangs, and tells it to stop', async () => {
  const facts = {
    configuration: center.configuration,
    isSupervisorAligned: true,
    hasProjection: false,
    isWorkControlReady: true,
    isSimulationReady: true,
  }
  const works = async () => undefined
  // An empty `browser` offers no `probe`, which is reported as `unsupported` and not as a failure.
  // The missing projection does no harm here, because the role is that of a Ruvoded Center.
  const unsupported = await assessReadiness(facts, { terminal: works, browser: {} })
  expect(unsupported.state).toBe('unsupported')

  let reason: unknown
  // Never settles, not even when it is aborted; it merely notes the reason. The assessment
  // therefore has to end by its own deadline and cannot wait for the trial to give in.
  const probe = (signal?: AbortSignal) =>
    new Promise<never>(() => signal!.addEventListener('abort', () => (reason = signal!.reason)))
  // With a deadline of 50 ms the terminal's result is kept as `ready`, and just the hanging part
  // turns `failed`.
  const late = await assessReadiness(facts, { terminal: works, browser: { probe } }, 50)
  expect(late).toMatchObject({ state: 'failed', components: { terminal: 'ready', display: 'failed' } })
  expect(reason).toEqual(new Error('station readiness deadline'))

  // Without a configuration it cannot be known that no projection is needed, so both count as
  // `degraded`.
  const { configuration: _none, ...unconfigured } = facts
  const broken = async () => ({ code: 'native_probe_exit', detail: '' }) as const
  // Brings three kinds of trouble together: `failed` from the terminal outranks `degraded` and
  // `unsupported` in the overall state.
  const report = await assessReadiness(unconfigured, { terminal: broken, browser: {} })
  expect(stationReadinessMetadata(report)).toMatchObject({
    readinessState: 'failed',
    'readiness.configuration': 'degraded',
    'readiness.projection': 'degraded',
    'readiness.terminal': 'failed',
    'readiness.browserTransport': 'unsupported',
  })
})
