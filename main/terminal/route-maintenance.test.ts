/*
 * Checks how a cut on one machine is taken, refused, revoked and given back, with faked lines to
 * that machine. Each test builds its own cuts, so no reservation passes on to the next. They share
 * the hosts snapshot, which must hold the remote machine before a cut is asked for, and the clock,
 * which one test replaces.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { makeLocalHost } from '../hosts/host-record.ts'
import { setHostsSnapshot } from '../hosts/routing-snapshot.ts'
import type { TermControlClient } from './control-client.ts'
import { mintMaintenanceObservation } from './maintenance.ts'
import { ROUTER_MAINTENANCE_DEADLINE_MS, RouteMaintenanceCuts } from './route-maintenance.ts'
import type { BootstrapAbsenceReceipt } from './route-maintenance.ts'

const studio = {
  id: 'studio',
  label: 'Studio',
  kind: 'remote',
  sshEndpoint: 'box',
  capabilities: ['terminal'],
} as const
beforeEach(() => setHostsSnapshot([makeLocalHost(), studio]))
afterEach(() => {
  setHostsSnapshot([makeLocalHost()])
  vi.useRealTimers()
})

const granted = async () => ({ acquired: true, evidence: mintMaintenanceObservation(0) })
const cutsOver = ({ ask = granted as () => Promise<unknown>, close = async () => {} } = {}) =>
  new RouteMaintenanceCuts({
    open: async () => ({ acquireMaintenance: ask }) as unknown as TermControlClient,
    close,
  })

it('closes a machine once, and only one that is far away', async () => {
  const cuts = cutsOver()
  const hold = await cuts.acquire(' studio ')
  await expect(cuts.acquire('studio')).rejects.toThrow('terminal route maintenance unavailable')
  await expect(cuts.acquire('local')).rejects.toThrow('terminal route maintenance requires a remote host')
  // Shutdown empties the map, so the lease finds its cut gone and gives false. The stop is checked
  // before the duplicate, hence the other message.
  cuts.beginShutdown()
  expect(hold.acquired && hold.lease.release()).toBe(false)
  await expect(cuts.acquire('studio')).rejects.toThrow('terminal router is stopping')
})

it('gives a machine back that is reached in another way by now, or does not answer', async () => {
  // The change comes after the grant but before the lease, so #hold throws and frees the cut.
  const changed = cutsOver({ close: async () => changed.routeChanged('studio') })
  await expect(changed.acquire('studio')).rejects.toThrow('terminal route maintenance target changed')
  const silent = cutsOver({ ask: () => Promise.reject(new Error('term control socket closed')) })
  await expect(silent.acquire('studio')).rejects.toThrow('term control socket closed')
  expect([changed.has('studio'), silent.has('studio')]).toEqual([false, false])
})

it('never opens a machine again to which an old line may still lead', async () => {
  vi.useFakeTimers()
  const cuts = cutsOver({ close: () => new Promise(() => {}) })
  // The expectation is attached before the clock moves, or the rejection would come with nobody to
  // handle it.
  const late = expect(cuts.acquire('studio')).rejects.toThrow('terminal remote route retirement timed out')
  await vi.advanceTimersByTimeAsync(ROUTER_MAINTENANCE_DEADLINE_MS)
  await late
  // A grant whose closing fails leaves acquire without a release.
  expect(cuts.has('studio')).toBe(true)
})

it('believes that nothing is installed only when that is said of this very machine', async () => {
  const cuts = cutsOver()
  const receipt: BootstrapAbsenceReceipt = {
    hostId: 'studio',
    endpoint: 'box',
    packageState: 'absent',
    unitState: 'not-found',
  }
  // The comparison is deep and strict: another endpoint fails, and so does one extra key. Each
  // denial frees the cut, without which the next round would end as unavailable.
  for (const wrong of [
    { ...receipt, endpoint: 'other' },
    { ...receipt, more: 1 },
  ]) {
    const denied = cuts.acquireBootstrap('studio', { prove: async () => wrong })
    await expect(denied).rejects.toThrow('remote bootstrap absence proof was denied')
  }
  const lease = await cuts.acquireBootstrap('studio', { prove: async () => receipt })
  expect([lease.release(), lease.release()]).toEqual([true, false])
})
