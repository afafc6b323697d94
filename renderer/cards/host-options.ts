import { useEffect, useEffectEvent } from 'react'
import { DEFAULT_STATION_HOST_ID } from '../../shared/canvas/station-hosts.ts'
import type { RemoteHost } from '../../shared/ipc/records/hosts.ts'
import { getOrlendApi } from '../app/bridge.ts'

export const LOCAL_HOST_ID = DEFAULT_STATION_HOST_ID
export const TERMINAL_HOST_CAPABILITY = 'terminal'

export interface HostOption {
  readonly id: string
  readonly label: string
}

export const THIS_MACHINE: HostOption = { id: LOCAL_HOST_ID, label: 'this machine' }

/** This machine first, the others by label. */
export function sortHosts<Host extends HostOption>(hosts: readonly Host[]): Host[] {
  const rank = ({ id }: HostOption) => (id === LOCAL_HOST_ID ? 0 : 1)
  return hosts.toSorted((a, b) => rank(a) - rank(b) || a.label.localeCompare(b.label))
}

export const hostLabel = ({ id, label, kind }: RemoteHost): string =>
  `${label || id}${kind === 'remote' ? ' (remote)' : ''}`

/** The first record of each id. */
export function distinctHosts(hosts: readonly RemoteHost[]): RemoteHost[] {
  const byId = new Map(hosts.toReversed().map((host) => [host.id, host]))
  return hosts.filter((host) => host.id && byId.get(host.id) === host)
}

/** Where a terminal can run. */
export const terminalHosts = (hosts: readonly RemoteHost[]): RemoteHost[] =>
  distinctHosts(hosts.filter(({ capabilities }) => capabilities.includes(TERMINAL_HOST_CAPABILITY)))

/** Asks once for the enrolled hosts, and again for another `key`. Silent when there is no answer. */
export function useHostList(onHosts: (hosts: readonly RemoteHost[]) => void, key = ''): void {
  const take = useEffectEvent(onHosts)
  useEffect(() => {
    let current = true
    void getOrlendApi()
      ?.hostsList?.()
      .then(
        (answer) => current && answer.ok && take(answer.hosts),
        () => undefined,
      )
    return () => {
      current = false
    }
  }, [key])
}
