/*
 * Checks `placeOf` against one fixed fleet: which id a machine gets, which installation is given
 * up for it, and when it is refused. Each row pairs a host id and a reported status with the
 * expected place or error text.
 */
import { expect, it } from 'vitest'
import type { RemoteHost } from '../../shared/ipc/records/hosts.ts'
import type { StatusResponse } from '../station/index.ts'
import { placeOf } from './known-machines.ts'

const host = (id: string): RemoteHost => ({ id, label: id, kind: 'remote', capabilities: ['terminal'] })
/**
 * “sold” is bound but missing from the hosts below, which makes it a removed machine whose id only
 * its own installation may take again.
 */
const bound = [
  { hostId: 'box', stationInstallationId: 'first' },
  { hostId: 'sold', stationInstallationId: 'second' },
]
/**
 * “box-2” is listed so that the search for a free number has to go on: “box” with a new disk
 * becomes “box-3”.
 */
const known = { own: 'center', bound, hosts: [host('box'), host('new'), host('box-2')] }

/** The installation of a machine, and as what it was configured by whom. */
const status = (installationId: string, hostId?: string, commandCenterInstallationId = 'center') =>
  ({
    installationId,
    ...(hostId && { configuration: { role: 'remote', hostId, commandCenterInstallationId } }),
  }) as unknown as StatusResponse

it.each([
  ['a fresh machine', 'new', status('fresh'), { hostId: 'new' }],
  ['one that comes back', 'box', status('first', 'box'), { hostId: 'box' }],
  ['one with a new disk', 'box', status('fresh'), { hostId: 'box-3', gone: 'first' }],
  ['one that was removed under another name', 'new', status('second', 'sold'), { hostId: 'sold' }],
  [
    'one that was removed, in the place of another',
    'box',
    status('second', 'sold'),
    { hostId: 'sold', gone: 'first' },
  ],
  ['one that only it remembers', 'new', status('fresh', 'lost'), { hostId: 'lost' }],
  ['a copied disk', 'new', status('first'), /^new: it has the same identity as “box”.*~\/\.orlend\/state/],
  ['a copied disk that was in use', 'new', status('fresh', 'box'), /same identity as “box”/],
  ['the machine of somebody else', 'new', status('fresh', 'new', 'other'), /^new: it belongs to another/],
])('%s', (_, id, answer, place) => {
  // Kept as a function because `toThrow` has to make the call itself.
  const look = () => placeOf(host(id), answer, known)
  if (place instanceof RegExp) expect(look).toThrow(place)
  else expect(look()).toEqual(place)
})
