import { isValidStationHostId, resolveNodeHostId } from './station-hosts.ts'
import type { CanvasDoc, CanvasNode, DevevRegionDefaults, GroupNode } from './types.ts'

/** What a region offers to the nodes that are made inside it: the innermost region with a say decides. */

type HerdrDefaults = NonNullable<DevevRegionDefaults['herdr']>
type PageDefaults = NonNullable<DevevRegionDefaults['page']>
type PathDefaults = NonNullable<DevevRegionDefaults['paths']>

export function resolveHerdrSpawnDefaults(doc: CanvasDoc, x: number, y: number): HerdrDefaults | undefined {
  return innermost(doc, x, y, ({ herdr }) => stripHerdr(herdr))
}

export function resolvePageSpawnDefaults(doc: CanvasDoc, x: number, y: number): PageDefaults | undefined {
  return innermost(doc, x, y, ({ page }) => stripPage(page))
}

export function resolveRegionCwd(doc: CanvasDoc, x: number, y: number, hostId: string): string | undefined {
  const host = hostId.trim()
  if (!host) return undefined
  return innermost(doc, x, y, ({ paths }) => {
    return paths && Object.hasOwn(paths, host) ? paths[host]!.trim() || undefined : undefined
  })
}

/** Where an agent or terminal starts to work that has no folder of its own. */
export const regionFolderOf = (doc: CanvasDoc, node: CanvasNode): string | undefined =>
  resolveRegionCwd(doc, node.x + node.width / 2, node.y + node.height / 2, resolveNodeHostId(node))

function innermost<Value>(
  doc: CanvasDoc,
  x: number,
  y: number,
  take: (defaults: DevevRegionDefaults) => Value | undefined,
): Value | undefined {
  const offer = (group: GroupNode) => take(group.devev?.region?.defaults ?? {})
  const group = findInnermostGroup(doc, x, y, (candidate) => offer(candidate) !== undefined)
  return group && offer(group)
}

/** The smallest one; of equal ones the first. */
export function findInnermostGroup(
  doc: CanvasDoc,
  x: number,
  y: number,
  predicate: (group: GroupNode) => boolean,
): GroupNode | undefined {
  let found: GroupNode | undefined
  for (const node of doc.nodes) {
    if (node.type !== 'group' || !pointInGroup(node, x, y) || !predicate(node)) continue
    if (!found || node.width * node.height < found.width * found.height) found = node
  }
  return found
}

/** Borders count. */
export function pointInGroup(group: GroupNode, x: number, y: number): boolean {
  return x >= group.x && x <= group.x + group.width && y >= group.y && y <= group.y + group.height
}

export function stripEmptyRegionDefaults(defaults?: DevevRegionDefaults): DevevRegionDefaults | undefined {
  return compact({
    herdr: stripHerdr(defaults?.herdr),
    page: stripPage(defaults?.page),
    paths: stripEmptyRegionPaths(defaults?.paths),
  })
}

export function stripEmptyRegionPaths(paths?: PathDefaults): PathDefaults | undefined {
  const filled = Object.entries(paths ?? {})
    .map(([host, path]) => [host.trim(), path.trim()] as const)
    .filter(([host, path]) => host && path)
  return filled.length > 0 ? Object.fromEntries(filled) : undefined
}

/** A null session names the default unnamed one, which is not the same as naming none. */
function stripHerdr(herdr?: HerdrDefaults): HerdrDefaults | undefined {
  const host = herdr?.host.trim()
  if (!herdr || !host) return undefined
  return {
    host,
    ...(herdr.session !== undefined && { session: herdr.session }),
    ...compact({ workspaceId: herdr.workspaceId?.trim(), tabId: herdr.tabId?.trim() }),
  }
}

/** A host that no station can have would make the document unfit to be saved. */
function stripPage(page?: PageDefaults): PageDefaults | undefined {
  const host = page?.host?.trim() ?? ''
  return compact({
    url: page?.url?.trim(),
    profile: page?.profile?.trim(),
    host: isValidStationHostId(host) ? host : undefined,
  })
}

function compact<Value extends object>(record: Value): Value | undefined {
  const filled = Object.entries(record).filter(([, value]) => value)
  return filled.length > 0 ? (Object.fromEntries(filled) as Value) : undefined
}
