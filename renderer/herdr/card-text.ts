import type { DevevHerdr } from '../../shared/canvas/types.ts'
import type { HerdrPaneMeta, HerdrServiceProjection } from '../../shared/ipc/records/herdr.ts'
import { oneLine } from '../../shared/one-line.ts'
import { cwdBaseOf } from '../ui/card-helpers.ts'
import { harnessDisplayName } from '../ui/marks/harness-marks.ts'
import type { HerdrMetaCacheEntry } from './herdr-store.ts'

/** Where a pane sits, from the outside in. */
const PLACE_SEPARATOR = ' › '

/** All texts of a card. `name` is what the operator, or nobody, has called the node. */
export function cardText(name: string, herdr: DevevHerdr, entry: HerdrMetaCacheEntry | undefined) {
  const { host, session, workspaceId, tabId, paneId } = herdr
  const { meta, error } = entry ?? {}
  const agent = meta?.agent ?? herdr.label
  const folder = cwdBaseOf(meta?.cwd)
  const place = [
    host,
    session,
    meta?.workspaceLabel || workspaceId,
    meta?.tabLabel || tabId?.split(':').at(-1),
  ]
  const preview = meta?.preview
  const about = folder ? joined(' — ', meta?.cwd, preview) : preview || paneId || 'no meta yet'
  return {
    agent,
    program: harnessDisplayName(agent),
    title: paneTitle(name, herdr, meta),
    place: joined(PLACE_SEPARATOR, ...place),
    placeIds: joined(PLACE_SEPARATOR, host, session, workspaceId, tabId),
    service: serviceBadge(meta),
    folder,
    /** The last that came out of the pane, or what else there is to say. */
    line: error ?? (folder ? preview : about),
    lineTip: error ?? joined('\n', meta?.service?.url, about),
  }
}

/** The name that somebody gave it, or else what it is best known by. */
export function paneTitle(name: string, herdr: DevevHerdr, meta: HerdrPaneMeta | undefined): string {
  const isNamed = !isAutoDerivedLabel(name, herdr, meta?.agent)
  const known = meta?.workspaceLabel || cwdBaseOf(meta?.cwd) || harnessDisplayName(meta?.agent ?? herdr.label)
  return oneLine(isNamed ? name : known)
}

/** Whether the label is only a stand-in for a name. */
export function isAutoDerivedLabel(label: string, herdr: DevevHerdr, liveAgent?: string): boolean {
  const text = label.trim()
  const { host, paneId, label: known } = herdr
  if (!text || text.toLowerCase() === 'herdr') return true
  if (!paneId) return false
  const places = [host, liveAgent, known].flatMap((name) => (name ? `${name} · ${paneId}` : []))
  return [paneId, ...places].includes(text)
}

/** The program of a pane and the ports on which it listens. */
export function serviceBadge({ service, processes }: Partial<HerdrPaneMeta> = {}): string {
  const [first] = service?.processes ?? []
  const program = first?.name || first?.cmdline?.trim().split(/\s+/, 1)[0] || processes?.[0]?.name
  switch (service?.health) {
    case 'live':
    case 'stale': {
      const tag = service.serveJoined && (service.serveLabel || 'svc')
      return joined(
        ' · ',
        tag || '',
        program,
        tag ? '' : portLine(service),
        service.health === 'stale' && 'stale',
      )
    }
    case 'pending':
      return joined(' · ', program, 'port…')
    case 'dead':
      return program ? `${program} · ${service.error ?? 'no port'}` : ''
    default:
      return joined(' · ', program, program && service?.error)
  }
}

function portLine({ ports = [] }: HerdrServiceProjection): string {
  return ports.length > 0 ? `:${ports.map(({ port }) => port).join(',')}` : ''
}

const joined = (separator: string, ...parts: readonly (string | false | null | undefined)[]): string =>
  parts.filter(Boolean).join(separator)
