/*
 * Makes the default settings, for one section or for the whole record. A single table holds a
 * function for each section, and the same table decides which strings count as section keys. As
 * the functions build their objects anew on each call, two callers never share one, not even the
 * nested audio clips.
 */
import { DEFAULT_STATION_HOST_ID } from '../canvas/station-hosts.ts'
import { SETTINGS_VERSION } from './types.ts'
import type { Settings, SettingsSectionKey } from './types.ts'

/**
 * The mapped type makes the compiler ask for an entry for every section of Settings, with a result
 * of that section's own type.
 */
const sections: { readonly [Key in SettingsSectionKey]: () => Settings[Key] } = {
  appearance: () => ({ theme: 'deep-field', density: 'comfortable', reduceMotion: false }),
  canvas: () => ({ defaultCanvas: '', showMinimap: false, fitOnOpen: true }),
  kernel: () => ({ pulseLogRetention: 20, debugVerbose: false }),
  browser: () => ({ maxVisibleSurfaces: 2, maxWarmSessions: 3 }),
  advanced: () => ({ openLastCanvas: true }),
  audio: () => ({
    muted: false,
    masterVolume: 0.7,
    clips: {
      blocked: { enabled: true, volume: 0.55 },
      permission: { enabled: true, volume: 0.55 },
      herdrDone: { enabled: true, volume: 0.5 },
      orphan: { enabled: true, volume: 0.5 },
      cycle: { enabled: true, volume: 0.18 },
    },
  }),
  station: () => ({ role: '', hostId: DEFAULT_STATION_HOST_ID, supervisedPreferred: false }),
  fleet: () => ({ ditherLevel: 'fine', remoteManagedInstalls: false }),
}

/**
 * Looks at own keys only: 'audio' passes, while 'toString', which the table merely inherits, and
 * 'version', which is no section, are refused.
 */
export function isSettingsSectionKey(value: unknown): value is SettingsSectionKey {
  return typeof value === 'string' && Object.hasOwn(sections, value)
}

export function defaultSection<Key extends SettingsSectionKey>(key: Key): Settings[Key] {
  return sections[key]()
}

/**
 * Names each section once more, so a new one must be added here as well as to the table.
 */
export function defaultSettings(): Settings {
  return {
    version: SETTINGS_VERSION,
    appearance: sections.appearance(),
    canvas: sections.canvas(),
    kernel: sections.kernel(),
    browser: sections.browser(),
    advanced: sections.advanced(),
    audio: sections.audio(),
    station: sections.station(),
    fleet: sections.fleet(),
  }
}
