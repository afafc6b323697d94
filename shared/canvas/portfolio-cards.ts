/*
 * Turns the agents in the Hermes bundles of a snapshot into text cards and appends them to a
 * canvas. Agents whose names are present are left out before the grid is laid out, cards whose ids
 * are taken only after it, so just the second filter leaves gaps. Each card stores the agent's key
 * as its entity name, which is how the next merge recognises it.
 */
import type { Entity, SnapshotState } from '../ipc/records/factory.ts'
import { DEFAULT_STATION_HOST_ID, isValidStationHostId } from './station-hosts.ts'
import type { CanvasDoc, TextNode } from './types.ts'

const NODE_W = 220
const NODE_H = 84
const GAP_X = 60
const GAP_Y = 70
const COLUMNS = 6
const TOP_MARGIN = 120

/** Adds a card for every Hermes agent that the canvas does not show yet, below all that is there. */
export function mergePortfolioInto(
  doc: CanvasDoc,
  snapshots: SnapshotState,
  _options: { readonly all?: boolean } = {},
): CanvasDoc {
  // Names count whatever the kind of the node, so a page called "known" also keeps out an agent of
  // that name.
  const present = new Set(
    doc.nodes.map(({ devev }) => normalised(devev?.entity?.name ?? '')).filter((name) => name !== ''),
  )
  // Starting from 0 keeps nodes that lie wholly above the origin from pulling the new cards up
  // there.
  const bottom = doc.nodes.reduce((lowest, { y, height }) => Math.max(lowest, y + height), 0)
  const originY = doc.nodes.length === 0 ? 0 : bottom + TOP_MARGIN

  const taken = new Set(doc.nodes.map(({ id }) => id))
  // The set grows while the filter runs, so it also catches two new agents with the same id: the
  // first one stays.
  const added = agentNodes(snapshots, present, originY).filter(({ id }) => {
    const isFree = !taken.has(id)
    taken.add(id)
    return isFree
  })
  return { nodes: [...doc.nodes, ...added], edges: doc.edges }
}

/** `present` holds names trimmed and in lower case. */
export const agentNodes = (
  { bundles }: SnapshotState,
  present: ReadonlySet<string>,
  originY: number,
): readonly TextNode[] =>
  bundles
    .filter(({ source }) => source === 'hermes')
    .flatMap(({ entities }) => entities)
    .filter(({ kind, key }) => kind === 'agent' && !present.has(normalised(key)))
    .map((agent, index) => ({
      id: `agent-${slug(agent.key)}`,
      type: 'text',
      x: (index % COLUMNS) * (NODE_W + GAP_X),
      y: originY + Math.floor(index / COLUMNS) * (NODE_H + GAP_Y),
      width: NODE_W,
      height: NODE_H,
      text: cardText(agent),
      devev: { entity: { kind: 'agent', name: agent.key }, host: hostOf(agent) },
    }))

function cardText({ title, key, stats }: Entity): string {
  const host = stats['host']
  return (title ?? key) + (typeof host === 'string' && host !== '' ? ` · ${host}` : '')
}

function hostOf({ stats }: Entity): string {
  const host = stats['hostId']
  return typeof host === 'string' && isValidStationHostId(host) ? host : DEFAULT_STATION_HOST_ID
}

/**
 * Different keys can share a slug: "Scout One" and "scout-one" both give "scout-one", and any key
 * without ASCII letters or digits gives "agent".
 */
const slug = (key: string): string =>
  key
    .replace(/[^A-Za-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .toLowerCase() || 'agent'

const normalised = (name: string): string => name.trim().toLowerCase()
