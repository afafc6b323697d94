/*
 * Decides which silhouette, label and colour a machine gets on the fleet map. The catalog is the
 * one source for machine ids: the type, the list and the lookup set are derived from it. A choice
 * stored with the host comes first, then what can be read from its names or system, then a fixed
 * default, so the resolvers always return a model that can be drawn. Nothing here keeps state;
 * results depend on the arguments and the tables alone.
 */
import { ownValue } from '../../shared/canvas/own-value.ts'
import type { DiscoveredPeer, RemoteHost } from '../../shared/ipc/records/hosts.ts'
import { GREEN, HUE } from '../ui/palette.ts'

/** Every kind of machine that the map can draw, as the silhouette choices list them. */
export const FLEET_MACHINE_CATALOG = [
  { id: 'command-core', label: 'Ruvoded Core', color: HUE.amber },
  { id: 'compute-tower', label: 'Compute Tower', color: HUE.orange },
  { id: 'relay-obelisk', label: 'Relay Obelisk', color: HUE.violet },
  { id: 'terminal-dock', label: 'Terminal Dock', color: HUE.cyan },
  { id: 'artifact-vault', label: 'Artifact Vault', color: HUE.gold },
  { id: 'browser-lens', label: 'Browser Lens', color: HUE.indigo },
  { id: 'watch-beacon', label: 'Watch Beacon', color: HUE.cyan },
  { id: 'chrono-drum', label: 'Chrono Drum', color: HUE.violet },
  { id: 'request-gate', label: 'Request Gate', color: HUE.gold },
  { id: 'task-foundry', label: 'Task Foundry', color: HUE.orange },
  { id: 'agent-tavik', label: 'Agent Tavik', color: HUE.indigo },
  { id: 'remote-anchor', label: 'Remote Anchor', color: GREEN },
  { id: 'mac-mini', label: 'Mac mini', color: HUE.steel },
  { id: 'mac-studio', label: 'Mac Studio', color: HUE.cyan },
  { id: 'macbook-pro', label: 'MacBook Pro', color: HUE.indigo },
] as const

/**
 * A union of the literal ids, which "as const" preserves. Removing a machine from the catalog
 * makes the tables below fail the type check wherever they still name it.
 */
export type FleetMachineModel = (typeof FLEET_MACHINE_CATALOG)[number]['id']

export const FLEET_MACHINE_MODELS: readonly FleetMachineModel[] = FLEET_MACHINE_CATALOG.map(({ id }) => id)

/**
 * Typed as strings so that has() accepts any id, including one read from a stored record.
 */
const MODEL_IDS: ReadonlySet<string> = new Set(FLEET_MACHINE_MODELS)

export const isFleetMachineModel = (id: string | undefined): id is FleetMachineModel =>
  MODEL_IDS.has(id ?? '')

/**
 * Order and length count: hostColor() picks by index, so a change here gives other colours to
 * machines that have none chosen.
 */
export const FLEET_COLORS = [
  HUE.amber,
  HUE.cyan,
  HUE.violet,
  GREEN,
  HUE.gold,
  HUE.orange,
  HUE.indigo,
  HUE.steel,
] as const

/** What older host records carry in place of a machine's id. */
const LEGACY_GLYPH_MODELS: Record<string, FleetMachineModel> = {
  server: 'compute-tower',
  laptop: 'terminal-dock',
  cpu: 'task-foundry',
  satellite: 'relay-obelisk',
  rocket: 'agent-tavik',
  globe: 'browser-lens',
  star: 'watch-beacon',
  orbit: 'chrono-drum',
  radar: 'remote-anchor',
}

/**
 * Keys must be lower case, because the peer's system name is lowered before the lookup.
 */
const PEER_MODELS: Record<string, FleetMachineModel> = {
  macos: 'macbook-pro',
  ios: 'terminal-dock',
  android: 'terminal-dock',
  linux: 'remote-anchor',
  windows: 'compute-tower',
}

export const CAPABILITY_TONE = {
  terminal: 'cyan',
  browser: 'violet',
  herdr: 'amber',
  hermes: 'green',
} as const

/** The size is that of one cell, in pixels of the page. */
export const FLEET_DITHER_LEVELS = [
  { id: 'fine', label: 'fine', size: 0.75 },
  { id: 'balanced', label: 'balanced', size: 1.25 },
  { id: 'coarse', label: 'coarse', size: 2 },
] as const

export type FleetDitherLevel = (typeof FLEET_DITHER_LEVELS)[number]['id']

/**
 * A current id wins. After it a Mac's name beats an older glyph: a host labelled "Mac mini" with
 * the glyph 'server' becomes 'mac-mini', while one labelled "build" becomes 'compute-tower'.
 */
export function resolveFleetMachineModel(host: RemoteHost): FleetMachineModel {
  const glyph = host.appearance?.glyph
  if (isFleetMachineModel(glyph)) return glyph
  return detectedAppleModel(host) ?? ownValue(LEGACY_GLYPH_MODELS, glyph ?? '') ?? 'compute-tower'
}

/**
 * " macOS " is trimmed and lowered to "macos" and gives 'macbook-pro'. A missing or unknown system
 * gives 'relay-obelisk'.
 */
export function resolvePeerMachineModel(peer: DiscoveredPeer): FleetMachineModel {
  return ownValue(PEER_MODELS, peer.os?.trim().toLowerCase() ?? '') ?? 'relay-obelisk'
}

/** A Mac's kind, when one of the host's own names tells it. */
export function detectedAppleModel({ id, label, sshEndpoint, hermesId }: RemoteHost) {
  const names = [id, label, sshEndpoint, hermesId].filter(Boolean).join(' ').toLowerCase()
  // Blanks, dots, underscores and dashes may stand between the words, or nothing at all:
  // "mac-studio.local" and "MacStudio" both match. The word boundary in front keeps "imac" from
  // counting as "mac".
  if (/\bmac[\s._-]*studio\b/.test(names)) return 'mac-studio'
  if (/\bmac[\s._-]*mini\b/.test(names)) return 'mac-mini'
  // "macbook" or "mbp" alone is enough; "pro" need not follow.
  if (/\b(macbook([\s._-]*pro)?|mbp)\b/.test(names)) return 'macbook-pro'
  return undefined
}

const entryOf = (id: string) => FLEET_MACHINE_CATALOG.find((entry) => entry.id === id)

export const fleetMachineLabel = (id: string): string => entryOf(id)?.label ?? id

/**
 * An unknown id gets amber, just as fleetMachineLabel() shows such an id as it stands.
 */
export const fleetMachineColor = (id: string): string => entryOf(id)?.color ?? HUE.amber

/**
 * The last resort stays the same for an id: "ab" hashes to 3105, and 3105 % 8 is 1, which is cyan.
 */
export function hostColor(host: RemoteHost, automaticColor?: string): string {
  return host.appearance?.color || automaticColor || FLEET_COLORS[hashId(host.id) % FLEET_COLORS.length]!
}

export function hashId(id: string): number {
  let hash = 0
  // Math.imul keeps the product within 32 bits, and >>> 0 makes the sum unsigned. A negative hash
  // would give a negative index and no colour.
  for (let i = 0; i < id.length; i++) hash = (Math.imul(hash, 31) + id.charCodeAt(i)) >>> 0
  return hash
}

export function ditherPixelSize(level: string): number {
  // An unknown level counts as the first one, 0.75 pixels.
  return (FLEET_DITHER_LEVELS.find(({ id }) => id === level) ?? FLEET_DITHER_LEVELS[0]).size
}

/** A host id made from what the operator calls the machine. */
export function slugifyHostId(label: string): string {
  // "Build Box #2!" becomes "build-box-2-" and then "build-box-2". Different labels can meet in
  // one id, as "Build Box" and "build-box" do, so this does not make ids unique.
  const slug = label
    .toLowerCase()
    .replace(/[^a-z0-9._-]+/g, '-')
    .replace(/^[^a-z0-9]+/, '')
    .replace(/-+$/, '')
  // A label without any plain letter or digit leaves nothing over and becomes "host".
  return slug.slice(0, 64) || 'host'
}
