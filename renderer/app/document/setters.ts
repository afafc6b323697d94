/*
 * Changes single fields of canvas nodes, such as text, links, flags, region settings, watches and
 * timers. A setter hands editNode or editNodes a function that makes a new node out of the old
 * one; editTyped puts a check of the node type in front of it. Nodes are not changed in place: a
 * function with nothing to change returns the node that it was given. Optional text that comes out
 * blank is passed on as undefined, not as an empty string. Some setters also refuse bad input
 * before any edit is made.
 */
import { nodeKind } from '../../../shared/canvas/kinds.ts'
import { DEFAULT_STATION_HOST_ID, isValidStationHostId } from '../../../shared/canvas/station-hosts.ts'
import type {
  CanvasNode,
  DevevFlag,
  DevevRegion,
  DevevRegionDefaults,
  DevevTimer,
  DevevWatch,
  GroupNode,
} from '../../../shared/canvas/types.ts'
import { state$ } from '../state.ts'
import { completeAddress } from './node-text.ts'
import { editNode, editNodes, nodeById, withDevev, withField } from './edit.ts'
import { regionFolderOf, stripEmptyRegionDefaults } from '../../../shared/canvas/region-defaults.ts'

export const MIN_TIMER_EVERY_MINUTES = 5
/** A longer role would make the whole document unfit to be saved. */
export const MAX_WORK_ROLE_LENGTH = 64

type OfType<Type extends CanvasNode['type']> = Extract<CanvasNode, { type: Type }>

/**
 * The type is checked inside the edit, on the node as it is then, and a node of another type comes
 * back as the same object. This check is what makes the cast to the narrower type hold.
 */
function editTyped<Type extends CanvasNode['type']>(
  type: Type,
  id: string,
  edit: (node: OfType<Type>) => CanvasNode,
): void {
  editNode(id, (node) => (node.type === type ? edit(node as OfType<Type>) : node))
}

export function editText(id: string, text: string): void {
  editTyped('text', id, (node) => {
    // Only a label that is already there follows the text; a terminal without one gets none here.
    const terminal = node.devev?.terminal
    // The card of a terminal goes by this name.
    const renamed =
      terminal?.label === undefined ? node : withDevev(node, 'terminal', { ...terminal, label: text })
    return { ...renamed, text }
  })
}

export function editFile(id: string, file: string): void {
  editTyped('file', id, (node) => ({ ...node, file }))
}

export function editFileDetails(id: string, file: string, subpath?: string): void {
  // A file node cannot do without its path, so a blank one changes nothing at all, while a blank
  // subpath is passed on as undefined.
  if (!file.trim()) return
  editTyped('file', id, (node) => withField({ ...node, file: file.trim() }, 'subpath', filled(subpath)))
}

export function editLink(id: string, url: string): void {
  editTyped('link', id, (node) => ({ ...node, url: completeAddress(url) }))
}

export function setPageBinding(
  id: string,
  binding: { readonly profile: string; readonly host: string },
): void {
  const profile = binding.profile.trim()
  const host = binding.host.trim()
  if (!profile || !isValidStationHostId(host)) return
  // Of the browser settings only the profile is replaced. The old ones are spread first, so
  // `onDelete`, for one, stays as it was.
  editTyped('link', id, (node) =>
    nodeKind(node) === 'page'
      ? { ...node, devev: { ...node.devev, host, browser: { ...node.devev?.browser, profile } } }
      : node,
  )
}

export function setNodeHost(id: string, value: string): void {
  const host = value.trim()
  const node = nodeById(state$.getState().doc, id)
  // The trimmed value is compared, so "studio " on a node that has "studio" ends here without an
  // edit.
  if (!isValidStationHostId(host) || nodeKind(node) !== 'task' || node?.devev?.host === host) return
  editNode(id, (task) => withDevev(task, 'host', host))
}

/** A promoted page survives the deletion of its node, unlike one that was made as a page. */
export function promoteLinkToPage(id: string, profile: string): void {
  // The node's own host comes first, then the one from the settings if it is valid, then the
  // default. Unlike in setPageBinding, `browser` is replaced as a whole.
  const { hostId } = state$.getState().settings.station
  const fallback = isValidStationHostId(hostId) ? hostId : DEFAULT_STATION_HOST_ID
  editTyped('link', id, (node) => ({
    ...node,
    devev: {
      ...node.devev,
      entity: { kind: 'page' },
      host: node.devev?.host || fallback,
      browser: { profile, onDelete: 'detach' },
    },
  }))
}

export function renameGroup(id: string, label: string): void {
  editTyped('group', id, (node) => withField(node, 'label', filled(label)))
}

export function editGroupBackground(
  id: string,
  background: string,
  style: GroupNode['backgroundStyle'],
): void {
  // The style goes with the picture: when the path is blank, both fields are passed on as
  // undefined, whatever style was given.
  const path = filled(background)
  editTyped('group', id, (node) =>
    withField(withField(node, 'background', path), 'backgroundStyle', path ? style : undefined),
  )
}

export function setNodeColor(id: string, color?: string): void {
  editNode(id, (node) => withField(node, 'color', color || undefined))
}

export function toggleFlag(id: string, flag: DevevFlag): void {
  editNode(id, (node) => {
    const flags = node.devev?.flags ?? []
    return withFlags(node, flags.includes(flag) ? flags.filter((other) => other !== flag) : [...flags, flag])
  })
}

/** null takes all flags away. */
export function setFlagForNodes(ids: readonly string[], flag: DevevFlag | null): void {
  if (ids.length === 0) return
  editNodes(new Set(ids), (node) => {
    const flags = node.devev?.flags ?? []
    if (flag === null) return withFlags(node, [])
    // A node that has the flag already is returned as it is, so that no flag is listed twice.
    return flags.includes(flag) ? node : withFlags(node, [...flags, flag])
  })
}

function withFlags(node: CanvasNode, flags: readonly DevevFlag[]): CanvasNode {
  // Taking away the last flag leaves no empty array behind.
  return withDevev(node, 'flags', flags.length > 0 ? flags : undefined)
}

export function setRegionHold(id: string, hold: boolean): void {
  editNode(id, (node) => withRegion(node, 'hold', hold || undefined))
}

/** What the region's agents are told when it pulses. */
export function commitRegionInstruction(id: string, instruction: string): void {
  editTyped('group', id, (node) => withRegion(node, 'instruction', filled(instruction)))
}

export function setRegionDefaults(id: string, defaults?: DevevRegionDefaults): void {
  editTyped('group', id, (node) => withRegion(node, 'defaults', stripEmptyRegionDefaults(defaults)))
}

/** Agents and terminals that have their folder from the region get the new one; it counts from their next start on. */
export function setRegionPaths(id: string, paths: DevevRegionDefaults['paths']): void {
  const { doc } = state$.getState()
  // Used twice: to build the document as it will be, and for the nodes whose launch folder stays.
  // Only `paths` is replaced among the region's defaults.
  const edit = (node: CanvasNode) => {
    if (node.id !== id) return node
    const defaults = stripEmptyRegionDefaults({ ...node.devev?.region?.defaults, paths })
    return withRegion(node, 'defaults', defaults)
  }
  const next = { ...doc, nodes: doc.nodes.map(edit) }
  // All nodes are visited, because a new region folder also concerns nodes other than the region.
  // If the folder goes from /a to /b, an agent with /a as its `cwd` moves to /b, and one with /c
  // stays. The folders before and after are worked out from two whole documents, since a node does
  // not say itself which region gives it one.
  editNodes(new Set(doc.nodes.map((node) => node.id)), (node) => {
    const terminal = node.devev?.terminal
    const [before, after] = [regionFolderOf(doc, node), regionFolderOf(next, node)]
    // An agent that was given a folder of its own keeps it.
    if (!terminal?.launch || before === after || terminal.launch.cwd !== before) return edit(node)
    const launch = withField(terminal.launch, 'cwd', after)
    return withDevev(node, 'terminal', { ...terminal, launch })
  })
}

function withRegion<Name extends keyof DevevRegion>(
  node: CanvasNode,
  name: Name,
  value: DevevRegion[Name] | undefined,
): CanvasNode {
  // A node without a region starts from an empty one.
  return withDevev(node, 'region', withField(node.devev?.region ?? {}, name, value))
}

export function setNodeWorkRole(id: string, role?: string): void {
  // The order matters. Trimming first keeps leading blanks from using up the 64 places. The cut
  // can leave a blank at the end, which trimEnd removes, or half of a surrogate pair, which
  // toWellFormed replaces.
  const text = role?.trim().slice(0, MAX_WORK_ROLE_LENGTH).trimEnd().toWellFormed()
  editNode(id, (node) => withDevev(node, 'workRole', text || undefined))
}

export function setNodeWatch(id: string, watch: DevevWatch | null): void {
  editNode(id, (node) => withDevev(node, 'watch', watch ? stripEmptyWatch(watch) : undefined))
}

export function stripEmptyWatch(watch: DevevWatch): DevevWatch {
  // Blank ids are dropped; the others are kept untrimmed.
  const glyphIds = watch.glyphIds?.filter((id) => id.trim())
  // undefined marks a field that the filter below drops together with its key. A `value` of 0
  // therefore stays, while a `flagOnUnsatisfied` of false goes.
  const fields = {
    kind: watch.kind,
    project: filled(watch.project),
    orbit: filled(watch.orbit),
    glyphIds: glyphIds?.length ? glyphIds : undefined,
    state: filled(watch.state),
    source: watch.source || undefined,
    key: filled(watch.key),
    stat: filled(watch.stat),
    op: watch.op || undefined,
    // An emptied number field gives a value that no document can hold.
    value: Number.isFinite(watch.value) ? watch.value : undefined,
    flagOnUnsatisfied: watch.flagOnUnsatisfied || undefined,
  }
  return Object.fromEntries(
    Object.entries(fields).filter(([, value]) => value !== undefined),
  ) as unknown as DevevWatch
}

/** Anything below the shortest interval takes the timer away. */
export function setNodeTimer(id: string, timer?: DevevTimer): void {
  const minutes = timer?.everyMinutes ?? 0
  // The limit is checked before rounding: 4.6 gives no timer although it would round to 5, and 5.4
  // is stored as 5. A missing timer counts as 0 minutes and is removed the same way.
  const valid = Number.isFinite(minutes) && minutes >= MIN_TIMER_EVERY_MINUTES
  editNode(id, (node) => withDevev(node, 'timer', valid ? { everyMinutes: Math.round(minutes) } : undefined))
}

/**
 * " a " gives "a"; blank or missing text gives undefined.
 */
function filled(text: string | undefined): string | undefined {
  return text?.trim() || undefined
}
