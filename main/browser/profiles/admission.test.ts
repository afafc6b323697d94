/*
 * Covers the two checks that stand before a page: the immediate one, which compares a host id with
 * this machine, and the station's asynchronous one, which reads its facts anew. Hosts and
 * identities are constants, so a case only has to name what differs. One test puts both checks
 * over the same settings store and shows that one write opens them together. The last one lets the
 * hosts change in the middle of a read and then closes the authority.
 */
import { Effect } from 'effect'
import { expect, test } from 'vitest'
import type { RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import { openTemporaryState } from '../../state/home.fixture.ts'
import { makeSettingsService } from '../../state/settings-service.ts'
import { selectStationConfiguration } from '../../state/station-configuration.ts'
import { admitBrowserHostCapability, prepareBrowserHostCapabilityAuthority } from './host-admission.ts'
import { prepareBrowserStationAdmissionAuthority, type StationFacts } from './station-admission.ts'
import type { StationIdentity } from './types.ts'

/**
 * The local host is admitted without any declared capability, while a remote one needs 'browser'
 * in its list; 'shell' is there to fail on that.
 */
const HOSTS: readonly RemoteHost[] = [
  { id: 'local', label: 'local', kind: 'local', capabilities: [] },
  { id: 'box', label: 'Box', kind: 'remote', capabilities: ['browser'] },
  { id: 'shell', label: 'Shell', kind: 'remote', capabilities: ['terminal'] },
]
const findHost = (hostId: string) => HOSTS.find(({ id }) => id === hostId)
const center: StationIdentity = { role: 'command-center', hostId: 'local' }
const box: StationIdentity = { role: 'remote', hostId: 'box' }

// Each row is the page's host, the station's identity and the expected reason, where undefined
// means admitted. The station of the 'shell' row is that very host, so only the missing capability
// can refuse it. 'gone' is a well-formed id that HOSTS does not hold, while '-box' and the 65
// letters fail before HOSTS is searched.
test.each<[string, StationIdentity | undefined, string | undefined]>([
  ['local', center, undefined],
  ['box', center, 'physical-host-mismatch'],
  ['box', box, undefined],
  ['local', box, 'physical-host-mismatch'],
  ['local', undefined, 'station-identity-unavailable'],
  ['shell', { role: 'remote', hostId: 'shell' }, 'browser-not-declared'],
  ['gone', center, 'host-not-registered'],
  ['-box', center, 'invalid-host'],
  ['b'.repeat(65), center, 'invalid-host'],
])('a page of host %s on %o', (hostId, station, reason) => {
  const admission = admitBrowserHostCapability(hostId, { findHost, station: () => station })
  expect(admission).toMatchObject(reason ? { ok: false, reason } : { ok: true, host: { id: hostId } })
})

test('a machine gets its pages as soon as the operator has given it a role', async () => {
  const { engine } = openTemporaryState()
  const settings = Effect.runSync(makeSettingsService(engine))
  // Prepared while no role is set, so the later success has to come through the subscription and
  // not from the first read.
  const { authority, close } = await prepareBrowserHostCapabilityAuthority(settings, findHost)
  const station = prepareBrowserStationAdmissionAuthority({
    // Reads the engine on each call, so the second admit sees the role written in between.
    readStation: async () => ({ ...Effect.runSync(engine.read('test', selectStationConfiguration)) }),
    findHost,
    subscribeHosts: () => () => {},
  })
  expect(admitBrowserHostCapability('local', authority).ok).toBe(false)
  expect(await station.admit()).toEqual({ ok: false, message: 'this machine is not configured' })

  // One write serves both: the host authority hears of it, the station authority reads it.
  Effect.runSync(settings.setStationTopology({ ...center, supervisedPreferred: false }))
  expect(admitBrowserHostCapability('local', authority).ok).toBe(true)
  expect(await station.admit()).toEqual({ ok: true })
  close()
})

/**
 * Both projections below are built from this one, so they agree unless a row replaces one of them.
 */
const plan = { generation: '7', contentSha256: 'a', receivedAt: 'now' }
/**
 * Configuration, pairing and projections all fit each other here, which is the case that is
 * admitted.
 */
const remote: StationFacts = {
  configuration: {
    role: 'remote',
    hostId: 'box',
    agentHostId: 'box',
    commandCenterInstallationId: 'center' as never,
    supervisedPreferred: false,
  },
  pairing: { commandCenterInstallationId: 'center' },
  projection: plan,
  installedProjection: { ...plan, scope: 'full' },
}

// A row is spread over the facts above, so a key given as undefined takes that fact away instead
// of leaving it alone. In the row with 'later' the time of receipt alone differs, and that is
// enough to be refused.
test.each<[object, string | undefined]>([
  [{}, undefined],
  [
    { configuration: { ...remote.configuration, hostId: 'shell' } },
    'Remote browser capability is not current',
  ],
  [{ pairing: undefined }, 'Remote pairing does not match its configuration'],
  [{ projection: undefined }, 'Remote projection is absent or inconsistent'],
  [{ projection: { ...plan, receivedAt: 'later' } }, 'Remote projection is absent or inconsistent'],
  [{ installedProjection: { ...plan, scope: 'part' } }, 'Remote projection is absent or inconsistent'],
])('a Remote that knows %o', async (changed, message) => {
  const { admit } = prepareBrowserStationAdmissionAuthority({
    readStation: async () => ({ ...remote, ...changed }),
    findHost,
    subscribeHosts: () => () => {},
  })
  expect(await admit()).toMatchObject(message ? { ok: false, message } : { ok: true })
})

test('an admission that a change of the hosts overtakes is refused, and those who asked are told', async () => {
  // Does nothing until the authority subscribes; from then on it is the authority's own listener.
  let changeHosts = () => {}
  let told = 0
  const station = prepareBrowserStationAdmissionAuthority({
    readStation: async () => {
      // Runs after admit has begun and before it has its facts, so the facts returned next are
      // already overtaken.
      changeHosts()
      return remote
    },
    findHost,
    subscribeHosts: (listener) => ((changeHosts = listener), () => {}),
  })
  station.subscribe(() => told++)
  const message = 'machine state changed during browser admission'
  // The elements are evaluated from left to right, so the count is taken after the admission has
  // settled.
  expect([await station.admit(), told]).toMatchObject([{ ok: false, message }, 1])
  station.close()
  expect(await station.admit()).toEqual({ ok: false, message: 'browser admission is closed' })
})
