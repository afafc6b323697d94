/*
 * Checks what `placeOf` says about a node's machine, from the Ruvoded Center and from a Remote.
 * Each row combines the station's own settings, the links it knows and the host set on the node,
 * which together decide the answer.
 */
import { expect, test } from 'vitest'
import { agent } from '../../shared/canvas/fixtures.ts'
import type { MachineLink } from '../../shared/ipc/records/hosts.ts'
import { defaultSettings } from '../../shared/settings/defaults.ts'
import { placeOf } from './machines.ts'

const station = (role: 'command-center' | 'remote', hostId: string) => {
  const settings = defaultSettings()
  return { ...settings, station: { ...settings.station, role, hostId } }
}
/**
 * The center's own id is `local`, the Remote's is `box`. From the Remote, the link to `local` is
 * therefore the other machine.
 */
const center = station('command-center', 'local')
const remote = station('remote', 'box')
const box: MachineLink = { hostId: 'box', label: 'Box', state: 'connected' }
const away = { since: '2027-01-01T10:00:00Z', reason: 'Timeout' }

// The columns are title, settings, links, host of the node and expected place. An undefined host
// leaves the node without one, which leads to `local` from either side: here for the center,
// elsewhere for the Remote.
test.each([
  ['nothing is said while there is one machine', center, [], undefined, undefined],
  ['this machine', center, [box], undefined, { machine: 'this machine', isHere: true }],
  ['another one', center, [box], 'box', { machine: 'Box', isHere: false }],
  ['one that is lost', center, [{ ...box, state: 'away', away }], 'box', { trouble: 'out of reach' }],
  [
    'one that answers, and needs the operator',
    center,
    [{ ...box, state: 'away', away: { ...away, isUnusable: true } }],
    'box',
    { trouble: 'cannot be used', why: 'It answers, but cannot be used as it is. Timeout' },
  ],
  ['a rented one that rests', center, [{ ...box, state: 'stopped' }], 'box', { trouble: 'stopped' }],
  ['one that is not set up', center, [{ ...box, state: 'not-set-up' }], 'box', { trouble: 'not set up' }],
  ['one that was removed', center, [], 'old', { machine: 'old', trouble: 'not in your fleet' }],
  [
    'the Ruvoded Center, seen from a Remote',
    remote,
    [{ ...box, hostId: 'local', label: 'Ruvoded Center' }],
    undefined,
    { machine: 'Ruvoded Center', isHere: false },
  ],
  ['the Remote itself', remote, [{ ...box, hostId: 'local' }], 'box', { isHere: true }],
  [
    'another Remote, seen from a Remote',
    remote,
    [{ ...box, hostId: 'local' }],
    'attic',
    { machine: 'attic' },
  ],
] as const)('%s', (_, settings, machineLinks, host, place) => {
  const found = placeOf({ settings, machineLinks }, agent('a', host ? { host } : {}))
  // A partial match, so a row names only the fields it is about.
  if (place) expect(found).toMatchObject(place)
  else expect(found).toBeUndefined()
})
