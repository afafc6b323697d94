import type { HostsErrorCode, RemoteHost } from '../../shared/ipc/records/hosts.ts'
import type { InstallationId } from '../../shared/work/types.ts'
import { RemoteHostsError } from '../hosts/index.ts'
import type { StationFleetTarget, StatusResponse } from '../station/index.ts'
import { HOW_TO_RENEW } from './failures.ts'
import { ownerOf } from './unenrolled-host.ts'

/** Every pair of host and installation that ever worked for this one. Neither is ever used for another. */
type Bound = Pick<StationFleetTarget, 'hostId' | 'stationInstallationId'>

interface Known {
  readonly own: InstallationId
  readonly bound: readonly Bound[]
  readonly hosts: readonly RemoteHost[]
}

/** Under which id a machine can be taken up. Its cards go over to it when it is another one than before. */
export interface Place {
  readonly hostId: string
  /** Known under the old id. It is gone for good, with all that was in its hands. */
  readonly gone?: InstallationId
}

/** Asked before anything is changed over there: afterwards the two belong together for ever. */
export function placeOf(
  host: RemoteHost,
  { installationId, configuration }: StatusResponse,
  { own, bound, hosts }: Known,
): Place {
  const owner = ownerOf(configuration, own)
  if (owner) throw refusal('conflict', `${host.label}: ${owner}`)
  const isFree = (id: string) =>
    !hosts.some((one) => one.id === id) &&
    !bound.some((one) => one.hostId === id && one.stationInstallationId !== installationId)

  const ofInstallation = bound.find((one) => one.stationInstallationId === installationId)?.hostId
  const known = ofInstallation ?? (configuration?.role === 'remote' ? configuration.hostId : undefined)
  const before = bound.find((one) => one.hostId === host.id)?.stationInstallationId
  const gone = before === installationId ? undefined : before
  if (known !== undefined && known !== host.id) {
    if (isFree(known)) return { hostId: known, ...(gone !== undefined && { gone }) }
    const other = hosts.find(({ id }) => id === known)?.label ?? known
    throw refusal(
      'conflict',
      `${host.label}: it has the same identity as “${other}”. If both are one machine, remove this entry: it is there already. If its disk was copied from the other, ${HOW_TO_RENEW}`,
    )
  }
  if (gone === undefined) return { hostId: host.id }
  for (let number = 2; ; number++) {
    const hostId = `${host.id.replace(/-\d+$/, '').slice(0, 56)}-${number}`
    if (isFree(hostId)) return { hostId, gone }
  }
}

const refusal = (code: HostsErrorCode, message: string) => new RemoteHostsError({ code, message })
