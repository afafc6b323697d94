import type { HarnessId } from '../../../shared/canvas/types.ts'
import { templateFor } from '../../../shared/harness/templates.ts'
import type { RemoteHost } from '../../../shared/ipc/records/hosts.ts'
import type { HermesProfileRow, ManagedModelEntry } from '../../../shared/ipc/records/terminal.ts'
import { hostLabel, sortHosts, terminalHosts } from '../../cards/host-options.ts'
import type { HostOption } from '../../cards/host-options.ts'

export interface ActorHostChoice extends HostOption {
  /** The host key that names the agent. */
  readonly agentHost: string
}

/** The configured host is always there, also when it is not enrolled. */
export function actorHostChoicesFromEnrollment(
  hosts: readonly RemoteHost[],
  configured: ActorHostChoice,
): ActorHostChoice[] {
  const choices = sortHosts(
    terminalHosts(hosts).map((host) => ({
      id: host.id,
      agentHost: host.hermesId || host.id,
      label: hostLabel(host),
    })),
  )
  return choices.some(({ id }) => id === configured.id) ? choices : [configured, ...choices]
}

/** What the lists of a harness offer at one moment; a list that still loads is absent. */
export interface CascadeLists {
  readonly models?: readonly ManagedModelEntry[]
  /** For models that name none of their own. */
  readonly efforts: readonly string[]
  /** Why there are no models. */
  readonly error?: string
}

/** A profile's own model comes first, also when the list does not know it. */
export function modelChoices(
  { models = [] }: CascadeLists,
  profile: HermesProfileRow | undefined,
): readonly ManagedModelEntry[] {
  if (!profile?.model) return models
  const own = models.find(({ id }) => id === profile.model) ?? { id: profile.model, label: profile.model }
  return [own, ...models.filter(({ id }) => id !== own.id)]
}

export function effortsOf(
  harness: HarnessId,
  { efforts }: CascadeLists,
  model: ManagedModelEntry | undefined,
): readonly string[] {
  if (!model) return []
  return [model.efforts, efforts].find((list) => list?.length) ?? templateFor(harness).efforts
}

const MENU_WIDTH = 184
/** Below this width names are of no use. */
const MIN_MENU_WIDTH = 130
const MENU_GAP = 3
const MENU_MAX_HEIGHT = 288
const MARGIN = 8
const RISE = 5

export interface CascadePlace {
  readonly top: number
  readonly left?: number
  readonly right?: number
  readonly direction: 'row' | 'row-reverse' | 'column'
  /** Of each column, when there is no room for the usual one. */
  readonly width?: number
}

/**
 * Beside the row, on the side with room; the first column is always the one next to it. Where neither side has enough,
 * the columns get narrower, and then stand one below the other.
 */
export function positionFor(
  anchor: Pick<Element, 'getBoundingClientRect'>,
  columnCount: number,
  { innerWidth, innerHeight }: { readonly innerWidth: number; readonly innerHeight: number } = window,
): CascadePlace {
  const row = anchor.getBoundingClientRect()
  const gaps = Math.max(0, columnCount - 1) * MENU_GAP
  const width = columnCount * MENU_WIDTH + gaps
  const rooms = { right: innerWidth - row.right - MARGIN, left: row.left - MARGIN }
  const atRight = rooms.right >= width || (rooms.left < width && rooms.right > rooms.left)
  const room = atRight ? rooms.right : rooms.left

  const narrow = Math.floor((room - MENU_GAP - gaps) / columnCount)
  const isStacked = room < width && narrow < MIN_MENU_WIDTH
  // A stack moves up by itself as far as it must.
  const lowest = isStacked ? innerHeight : innerHeight - MENU_MAX_HEIGHT - MARGIN
  return {
    top: Math.max(MARGIN, Math.min(row.top - RISE, lowest)),
    ...(atRight ? { left: row.right + MENU_GAP } : { right: innerWidth - row.left + MENU_GAP }),
    direction: isStacked ? 'column' : atRight ? 'row' : 'row-reverse',
    ...(room < width && { width: isStacked ? Math.min(MENU_WIDTH, room - MENU_GAP) : narrow }),
  }
}
