import { stripEmptyRegionPaths } from '../../../shared/canvas/region-defaults.ts'
import { getFolderApi } from '../../app/bridge.ts'
import { state$ } from '../../app/state.ts'
import type { RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import { distinctHosts, hostLabel, LOCAL_HOST_ID, sortHosts, THIS_MACHINE } from '../../cards/host-options.ts'
import type { HostOption } from '../../cards/host-options.ts'

/** The working folders that a region gives to new terminals, by host id. */
export type RegionPaths = { readonly [host: string]: string }

export interface PathRow {
  readonly key: string
  readonly host: string
  readonly path: string
}

let rowCount = 0
const newRow = (host: string, path: string): PathRow => ({ key: `path-row-${++rowCount}`, host, path })

export function rowsFromPaths(paths: RegionPaths | undefined): PathRow[] {
  return Object.entries(stripEmptyRegionPaths(paths) ?? {}).map(([host, path]) => newRow(host, path))
}

/** What keeps agents from starting in a folder, as far as it can be told from here. */
export async function folderProblem({ host, path }: PathRow): Promise<string | undefined> {
  const folder = path.trim()
  if (!folder) return undefined
  if (!/^(\/|~(\/|$))/.test(folder)) return `Write the whole path of “${folder}”, such as ~/${folder}.`
  const ownIds = [LOCAL_HOST_ID, state$.getState().settings.station.hostId]
  if (!ownIds.includes(host.trim())) return undefined
  return getFolderApi()
    ?.readDirectory?.(folder)
    .then(
      () => undefined,
      () => `There is no folder “${folder}” on this machine.`,
    )
}

/** Of two rows for one host the later one counts. */
export function pathsFromRows(rows: readonly PathRow[]): RegionPaths | undefined {
  const complete = rows.filter(({ host, path }) => host.trim() && path.trim())
  return stripEmptyRegionPaths(Object.fromEntries(complete.map(({ host, path }) => [host.trim(), path])))
}

/** Equal for maps that say the same. */
export const pathsFingerprint = (paths: RegionPaths = {}): string =>
  Object.entries(paths)
    .map((entry) => entry.join('\0'))
    .toSorted()
    .join('\n')

export function hostOptions(hosts: readonly RemoteHost[], stored: RegionPaths = {}): HostOption[] {
  const known = distinctHosts(hosts).map((host) => ({
    id: host.id,
    label: host.id === LOCAL_HOST_ID && !host.label ? THIS_MACHINE.label : hostLabel(host),
  }))
  const options = known.length > 0 ? known : [THIS_MACHINE]
  const gone = Object.keys(stored).filter((id) => !options.some((option) => option.id === id))
  return sortHosts([...options, ...gone.map((id) => ({ id, label: id }))])
}

/** What the other rows have not taken, and the row's own host in any case. */
export function optionsForRow(
  row: PathRow,
  rows: readonly PathRow[],
  options: readonly HostOption[],
): HostOption[] {
  const own = row.host.trim()
  const taken = new Set(rows.filter((other) => other !== row).map(({ host }) => host.trim()))
  const free = options.filter(({ id }) => id === own || !taken.has(id))
  return own && !free.some(({ id }) => id === own) ? [{ id: own, label: own }, ...free] : free
}

export function addRow(rows: readonly PathRow[], options: readonly HostOption[]): PathRow[] {
  const taken = new Set(rows.map(({ host }) => host.trim()))
  const free = options.find(({ id }) => !taken.has(id)) ?? options[0] ?? THIS_MACHINE
  return [...rows, newRow(free.id, '')]
}
