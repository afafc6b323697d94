/*
 * Turns a free-form agent or provider name into a glyph, a display name and a hue. The name is
 * normalized, sent through the aliases and looked up in the merged glyph table. Without a hit the
 * name itself is capitalized and a hash of it picks the hue. markTileFor gathers the answers for
 * one tile and takes them from a service that callers can replace.
 */
import { DIM, HUE, INK } from '../palette.ts'
import { CURATED, DISPLAY_NAMES, PROVIDER_MARKS } from './harness-glyphs.ts'
import type { HarnessGlyph } from './harness-glyphs.ts'

export type { HarnessGlyph } from './harness-glyphs.ts'

/** What to show for the agent tool or model provider behind a free-form name. */
export interface Marks {
  readonly glyphFor: (agent?: string) => HarnessGlyph | undefined
  readonly displayNameFor: (agent?: string) => string
  readonly hueFor: (agent?: string) => string
}

/** A curated glyph replaces a provider's of the same id. */
export const GLYPHS: ReadonlyMap<string, HarnessGlyph> = new Map([
  ...Object.entries(PROVIDER_MARKS).map(([id, { paths, viewBox, fillRule }]): [string, HarnessGlyph] => [
    id,
    { d: paths, viewBox, fillRule, hex: '#000000', displayName: DISPLAY_NAMES[id] ?? capitalize(id) },
  ]),
  ...Object.entries(CURATED),
])

/**
 * Keys must have the form that normalize gives, lower case with single spaces, or they never
 * match. Only one step is followed, so a value has to be an id of GLYPHS and not another alias.
 */
const ALIASES: ReadonlyMap<string, string> = new Map([
  ['claude code', 'claude'],
  ['claude-code', 'claude'],
  ['gemini', 'googlegemini'],
  ['gemini cli', 'googlegemini'],
  ['github copilot', 'copilot'],
  ['chatgpt', 'openai'],
  ['chat gpt', 'openai'],
  ['gpt', 'openai'],
  ['open code', 'opencode'],
  ['open code go', 'opencodego'],
  ['xai', 'grok'],
  ['ampcode', 'amp'],
  ['cognition', 'devin'],
  ['hermes agent', 'hermes'],
  ['nous', 'hermes'],
  ['nous research', 'hermes'],
])

/**
 * The hash picks by position, so adding or moving a hue recolours names that have no glyph.
 */
const MONOGRAM_HUES = [HUE.amber, HUE.cyan, HUE.violet, HUE.gold, HUE.indigo, HUE.orange]

export function harnessGlyphFor(agent?: string): HarnessGlyph | undefined {
  const key = normalize(agent)
  return GLYPHS.get(ALIASES.get(key) ?? key)
}

/**
 * The `||` matters: a blank name capitalizes to an empty string, which `??` would let through
 * instead of "agent".
 */
export function harnessDisplayName(agent?: string): string {
  return harnessGlyphFor(agent)?.displayName ?? (capitalize(agent?.trim() ?? '') || 'agent')
}

export function harnessHue(agent?: string): string {
  const glyph = harnessGlyphFor(agent)
  // Black brand marks would vanish on the dark ground.
  if (glyph) return ['#000000', '#0B100F'].includes(glyph.hex) ? INK : glyph.hex
  // The hash is unsigned, so the remainder is a valid index. An empty name hashes to 2166136261,
  // and modulo 6 that is 1: cyan.
  return MONOGRAM_HUES[fnv1a(normalize(agent)) % MONOGRAM_HUES.length]!
}

export const marks: Marks = {
  glyphFor: harnessGlyphFor,
  displayNameFor: harnessDisplayName,
  hueFor: harnessHue,
}

export interface MarkTile {
  readonly glyph: HarnessGlyph | undefined
  /** Whether there is a name at all. */
  readonly known: boolean
  readonly hue: string
  readonly displayName: string
  readonly viewBox: string
  /**
   * Empty without a glyph; a glyph's single path becomes a list of one.
   */
  readonly paths: readonly string[]
  readonly fillRule: 'nonzero' | 'evenodd'
}

export function markTileFor(agent?: string, service: Marks = marks): MarkTile {
  const glyph = service.glyphFor(agent)
  // Says only that a name was given: "aider" is known and still has no glyph. Without a name the
  // hue is DIM and the service is not asked for one.
  const known = Boolean(agent?.trim())
  return {
    glyph,
    known,
    hue: known ? service.hueFor(agent) : DIM,
    displayName: service.displayNameFor(agent),
    viewBox: glyph?.viewBox ?? '0 0 24 24',
    paths: glyph ? [glyph.d].flat() : [],
    fillRule: glyph?.fillRule ?? 'nonzero',
  }
}

const normalize = (name = ''): string => name.trim().toLowerCase().replace(/\s+/g, ' ')

/**
 * GLYPHS can call this while the module is still loading, which works because function
 * declarations are hoisted; a const arrow down here would not be initialised yet.
 */
function capitalize(text: string): string {
  return text.charAt(0).toUpperCase() + text.slice(1)
}

/** 32-bit FNV-1a over the UTF-16 code units. */
function fnv1a(text: string): number {
  let hash = 0x811c9dc5
  // Math.imul keeps the low 32 bits exact, where a plain product could exceed what a number holds
  // precisely.
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 0x01000193)
  return hash >>> 0
}
