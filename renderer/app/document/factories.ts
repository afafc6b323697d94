import { ulid } from 'ulid'
import { DEFAULT_STATION_HOST_ID, isValidStationHostId } from '../../../shared/canvas/station-hosts.ts'
import type {
  DevevBrowser,
  DevevHerdr,
  DevevNodeExtension,
  DevevTerminalLaunch,
  FileNode,
  GroupNode,
  HarnessId,
  LinkNode,
  TextNode,
} from '../../../shared/canvas/types.ts'
import { resolveManagedLaunch } from '../../../shared/harness/launch.ts'
import { templateFor } from '../../../shared/harness/templates.ts'
import type { Size } from './placement.ts'
import { wholeNumber } from './values.ts'

// Each factory only makes a node; `addNode` puts it on the canvas.

export const NOTE = { width: 240, height: 100 }
export const SINK = { width: 240, height: 120 }
export const CARD = { width: 260, height: 110 }
export const REGION = { width: 560, height: 320 }

function placed(prefix: string, x: number, y: number, size: Size) {
  return { id: `${prefix}-${ulid()}`, x: wholeNumber(x), y: wholeNumber(y), ...size }
}

/** What a note says until somebody writes it. */
export const NEW_NOTE = 'new note'

export function makeTextNode(x: number, y: number): TextNode {
  return { ...placed('node', x, y, NOTE), type: 'text', text: NEW_NOTE }
}

export function makeFileNode(x: number, y: number): FileNode {
  return { ...placed('node', x, y, CARD), type: 'file', file: 'docs/untitled.md' }
}

export function makeLinkNode(x: number, y: number): LinkNode {
  return { ...placed('node', x, y, CARD), type: 'link', url: 'https://example.com' }
}

export function makeGroupNode(x: number, y: number, size: Partial<Size> = {}): GroupNode {
  const width = wholeNumber(size.width ?? REGION.width)
  const height = wholeNumber(size.height ?? REGION.height)
  return { ...placed('region', x, y, { width, height }), type: 'group', label: 'new region' }
}

/** Throws when the queue's host is no valid host id. */
export function makeTasksNode(x: number, y: number, queueHost: string): TextNode {
  const host = requireHostId(queueHost)
  return entityNode('task', placed('task', x, y, SINK), 'tasks', { host, tasks: { items: [] } })
}

export function makeRequestsNode(x: number, y: number): TextNode {
  return entityNode('requests', placed('requests', x, y, SINK), '0 pending', { requests: { items: [] } })
}

export function makeArtifactsNode(x: number, y: number): TextNode {
  return entityNode('artifacts', placed('artifacts', x, y, SINK), 'artifacts', { artifacts: { items: [] } })
}

export function makeTerminalNode(
  x: number,
  y: number,
  launch?: DevevTerminalLaunch,
  label = 'terminal',
  host = DEFAULT_STATION_HOST_ID,
): TextNode {
  const terminal = { bindingId: ulid(), label, ...(launch && { launch }) }
  return entityNode('terminal', placed('terminal', x, y, CARD), label, { host, terminal })
}

export function makeHerdrNode(x: number, y: number, binding: DevevHerdr, label?: string): TextNode {
  const { host, paneId } = binding
  const title = label?.trim() || binding.label?.trim() || joined(host, paneId) || 'herdr'
  return entityNode('herdr', placed('herdr', x, y, CARD), title, {
    // A document takes only station host ids here; for any other the binding's own host counts.
    ...(isValidStationHostId(host) && { host }),
    herdr: { ...binding, onDelete: binding.onDelete ?? 'detach' },
  })
}

export function makePageNode(
  x: number,
  y: number,
  url: string,
  browser: Partial<DevevBrowser> = {},
  host = DEFAULT_STATION_HOST_ID,
): LinkNode {
  return {
    ...placed('page', x, y, CARD),
    type: 'link',
    url,
    devev: {
      entity: { kind: 'page' },
      host,
      browser: {
        profile: browser.profile?.trim() || 'personal',
        onDelete: browser.onDelete ?? 'kill-session',
      },
    },
  }
}

export interface ManagedAgentOptions {
  readonly harness: HarnessId
  readonly host: string
  /** The host that runs the agent; the node's own when absent. */
  readonly agentHost?: string
  readonly profile?: string
  readonly model?: string
  readonly effort?: string
  readonly cwd?: string
  readonly label?: string
}

/** What a new agent is called. With a number it is told apart from others of its tool. */
export function agentName({ harness, profile, model, effort }: ManagedAgentOptions, number = 1): string {
  const { displayName } = templateFor(harness)
  // On a small card the end of a name is cut off.
  return joined(number > 1 ? `${displayName} ${number}` : displayName, profile, model, effort)
}

/** Starts nothing: the launch is only written down. Throws when a host is no valid host id. */
export function makeManagedAgentNode(x: number, y: number, options: ManagedAgentOptions): TextNode {
  const { harness, profile, model, effort, cwd } = options
  const host = requireHostId(options.host)
  const agentHost = requireHostId(options.agentHost ?? host)
  const { capabilityBadges } = templateFor(harness)
  const sessionId = capabilityBadges.sessionId === 'pin' ? crypto.randomUUID() : undefined
  // What the agent is told of its neighbours is worked out at each start.
  const injection = { connected: false }
  const {
    kind,
    argv,
    cwd: folder,
  } = resolveManagedLaunch(harness, {
    profile,
    model,
    effort,
    cwd,
    sessionId,
    injection,
  })
  const label = options.label?.trim() || agentName(options)
  return {
    ...placed('agent', x, y, CARD),
    type: 'text',
    text: label,
    devev: {
      entity: { kind: 'agent', name: `${agentHost}:${(harness === 'hermes' && profile) || harness}` },
      host,
      terminal: {
        bindingId: ulid(),
        label,
        harness,
        launch: { kind, argv, ...(folder && { cwd: folder }) },
        ...(sessionId && { sessionId }),
      },
    },
  }
}

function entityNode(
  kind: string,
  place: ReturnType<typeof placed>,
  text: string,
  devev: DevevNodeExtension,
): TextNode {
  return { ...place, type: 'text', text, devev: { entity: { kind }, ...devev } }
}

function joined(...parts: readonly (string | undefined)[]): string {
  return parts.filter((part) => part?.trim()).join(' · ')
}

export function requireHostId(value: string): string {
  const host = value.trim()
  if (!isValidStationHostId(host)) throw new Error(`invalid station host id: ${JSON.stringify(value)}`)
  return host
}

export function resolveAuthoredPageHost(regionHost?: string, sourceHost?: string): string {
  return regionHost?.trim() || sourceHost?.trim() || DEFAULT_STATION_HOST_ID
}
