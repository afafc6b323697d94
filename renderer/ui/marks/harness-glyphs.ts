/**
 * Holds vector marks as plain data in tables looked up by id; nothing is drawn here. An entry of
 * `CURATED` is complete, with shape, colour and name. An entry of `PROVIDER_MARKS` has only a
 * shape, and `DISPLAY_NAMES` has the name for the same ids, so a new provider mark usually needs a
 * line in both. An id that a table does not have reads as `undefined`, which a caller has to
 * expect.
 */
type FillRule = 'nonzero' | 'evenodd'

/**
 * A glyph that can be drawn and named without another table. Code that reads `d` has to handle a
 * single string as well as a list, although `curated` always makes a list.
 */
export interface HarnessGlyph {
  /** One path or several, drawn in `viewBox`. */
  readonly d: string | readonly string[]
  /**
   * In SVG's order: left, top, width, height. The coordinates of the paths count in these units,
   * not in pixels.
   */
  readonly viewBox: string
  readonly fillRule?: FillRule
  /** "#" and six hexadecimal digits. */
  readonly hex: string
  readonly displayName: string
}

/**
 * A shape without colour or name. Unlike a glyph it always has a list of paths, even for a single
 * one.
 */
interface ProviderMark {
  readonly paths: readonly string[]
  readonly viewBox: string
  readonly fillRule?: FillRule
}

/**
 * Shared by all marks built with the two helpers below, so their paths must be drawn for a square
 * of 24 units. Changing it would rescale or crop every one of them.
 */
const BOX = '0 0 24 24'
/**
 * With "evenodd", an outline inside another within the same string cuts a hole, whichever way it
 * runs. The first path of `opencode` is a frame for that reason: a 16 by 20 block with a 9 by 13
 * opening. Its second path is a block within that opening.
 */
const drawn = (...paths: string[]): ProviderMark => ({ paths, viewBox: BOX, fillRule: 'evenodd' })
/**
 * Each further argument is a path of its own. The bars of `claude` cross in the middle; joined
 * into one string, "evenodd" would leave holes where two of them overlap, so shapes that cross
 * have to stay separate.
 */
const curated = (displayName: string, hex: string, ...d: string[]): HarnessGlyph => ({
  d,
  viewBox: BOX,
  fillRule: 'evenodd',
  hex,
  displayName,
})

/** Plain marks of our own drawing; keys are lower-case ids. */
export const CURATED: { readonly [id: string]: HarnessGlyph } = {
  claude: curated(
    'Claude',
    '#D97757',
    'M10.8 2h2.4v20h-2.4z',
    'M2 10.8h20v2.4H2z',
    'M4.1 5.8l1.7-1.7 14.1 14.1-1.7 1.7z',
    'M18.2 4.1l1.7 1.7L5.8 19.9l-1.7-1.7z',
  ),
  codex: curated(
    'Codex',
    '#000000',
    'M7.6 5l1.8 1.8L4.2 12l5.2 5.2L7.6 19l-7-7z',
    'M16.4 5l7 7-7 7-1.8-1.8 5.2-5.2-5.2-5.2z',
    'M12.6 8h2.2l-3.4 8H9.2z',
  ),
  grok: curated(
    'Grok',
    '#000000',
    'M12 3a9 9 0 0 1 5 1.5L15.2 6.300a6.5 6.5 0 0 0-8.9 8.900L4.5 17A9 9 0 0 1 12 3z',
    'M19.5 7a9 9 0 0 1-12.5 12.500l1.8-1.800a6.5 6.5 0 0 0 8.9-8.900z',
    'M20.6 1.700l1.7 1.700L3.4 22.300l-1.7-1.700z',
  ),
  hermes: curated(
    'Hermes',
    '#D4A94F',
    'M10.9 4h2.200v18h-2.200z',
    'M9.5 6C6.5 6 3.5 5 1 3c.5 5 4 8.5 8.5 9z',
    'M14.5 6c3 0 6-1 8.5-3-.5 5-4 8.5-8.5 9z',
    'M7.5 16h9v2.200h-9z',
  ),
  googlegemini: curated(
    'Gemini',
    '#6C9BF5',
    'M12 1c.9 6.2 4.8 10.1 11 11-6.2.9-10.1 4.8-11 11-.9-6.2-4.8-10.1-11-11 6.2-.9 10.1-4.8 11-11z',
  ),
  copilot: curated(
    'Copilot',
    '#000000',
    'M6 5h12a4 4 0 0 1 4 4v6a5 5 0 0 1-5 5H7a5 5 0 0 1-5-5V9a4 4 0 0 1 4-4zM6.5 8A1.5 1.5 0 0 0 5 9.500v1A1.5 1.5 0 0 0 6.5 12h3A1.5 1.5 0 0 0 11 10.500v-1A1.5 1.5 0 0 0 9.5 8zM14.5 8A1.5 1.5 0 0 0 13 9.500v1a1.5 1.5 0 0 0 1.5 1.500h3a1.5 1.5 0 0 0 1.5-1.500v-1A1.5 1.5 0 0 0 17.5 8zM8.5 14.500v3h2v-3zM13.5 14.500v3h2v-3z',
  ),
  openai: curated(
    'OpenAI',
    '#000000',
    'M12 1.500l9.1 5.250v10.500L12 22.500l-9.1-5.250V6.750zM12 4.300L5.3 8.150v7.700L12 19.700l6.7-3.850v-7.700z',
    'M12 8.200l3.3 1.900v3.800L12 15.800l-3.3-1.900v-3.800z',
  ),
  amp: curated('Amp', '#F34E3F', 'M14 1L4 13.500h6.500L9 23l11-13.500h-6.800z'),
  devin: curated(
    'Devin',
    '#4BB3A5',
    'M12 2l9 4.5-9 4.5-9-4.500z',
    'M3 10.500l9 4.5 9-4.500v2.700l-9 4.5-9-4.500z',
    'M3 15.500l9 4.5 9-4.500v2.700l-9 4.5-9-4.500z',
  ),
}

/** Drawn in ink, because they have no colour of their own. */
export const PROVIDER_MARKS: { readonly [id: string]: ProviderMark } = {
  opencode: drawn('M4 2h16v20H4zM7.5 5.500v13h9v-13z', 'M9.5 10.500h5v6h-5z'),
  opencodego: drawn('M2 2h13v20H2zM5 5v14h7V5z', 'M16.5 7l5.5 5-5.5 5z'),
  crossmodel: drawn('M3 5.100L5.1 3 21 18.9 18.9 21z', 'M18.9 3L21 5.1 5.1 21 3 18.900z'),
  deepseek: drawn(
    'M2 11c0 5.5 4 9 9.5 9 5 0 8.5-3 9-7.5 1.2-.3 2.2-1.2 2.5-2.5-1.5.3-2.8 0-4-1-1-2.5-4-4-7.5-4C6.5 5 2 7 2 11zM14.5 9.500a1.5 1.5 0 1 1 0 3 1.5 1.5 0 0 1 0-3z',
  ),
  elevenlabs: drawn('M6 3h4v18H6z', 'M14 3h4v18h-4z'),
  jetbrains: drawn('M2 2h20v20H2zM5 16.500v2.200h7v-2.200z'),
  litellm: drawn('M4 3h3.200v14.800H20V21H4z', 'M11 3l9 5.5-9 5.500z'),
  llmproxy: drawn('M2 7h13V3l7 5.500L15 14v-4H2z', 'M22 17H9v3.500L3 16l6-4v2h13z'),
  minimax: drawn(
    'M2 9h2.400v6H2z',
    'M6.4 5h2.400v14H6.400z',
    'M10.8 2h2.400v20h-2.400z',
    'M15.2 5h2.400v14h-2.400z',
    'M19.6 9H22v6h-2.400z',
  ),
  openrouter: drawn('M2 10.500h5L14 5V2l8 4.8-8 4.700V8.500l-5.2 4 5.2 4v-3l8 4.700L14 23v-3l-7-6.500H2z'),
  stepfun: drawn('M2 17h6v5H2z', 'M9 10h6v12H9z', 'M16 3h6v19h-6z'),
  t3chat: drawn('M2 3h20v14h-9l-6 5v-5H2zM6 7v2h12V7zM6 11v2h8v-2z'),
  vertexai: drawn('M2 3h4l6 12 6-12h4L13.7 21h-3.400z'),
  zai: drawn('M4 3h16v3.500L9.5 17.500H20V21H4v-3.500L14.5 6.500H4z'),
}

/** Where a capital first letter alone would be wrong. */
export const DISPLAY_NAMES: { readonly [id: string]: string | undefined } = {
  opencode: 'OpenCode',
  opencodego: 'OpenCode Go',
  crossmodel: 'CrossModel',
  deepseek: 'DeepSeek',
  elevenlabs: 'ElevenLabs',
  jetbrains: 'JetBrains',
  litellm: 'LiteLLM',
  llmproxy: 'LLM Proxy',
  minimax: 'MiniMax',
  openrouter: 'OpenRouter',
  stepfun: 'StepFun',
  t3chat: 'T3 Chat',
  vertexai: 'Vertex AI',
  zai: 'Z.AI',
}
