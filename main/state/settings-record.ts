/*
 * Defines what valid settings are and converts between patches, the stored text and the whole
 * `Settings` value. A patch is decoded first, then laid over the current settings, and the result
 * is checked whole. Stored preferences are filled up with defaults before decoding, while the
 * version and the station come in as separate arguments. The decoders throw a SettingsError, with
 * code 'validation' for a caller's input and 'corrupt' for stored data, so callers must be ready
 * to catch it.
 */
import { Result, Schema, Struct } from 'effect'
import {
  BROWSER_MAX_VISIBLE_SURFACES_HARD,
  BROWSER_MAX_WARM_SESSIONS_HARD,
  isCanvasPreference,
  PULSE_LOG_RETENTION,
} from '../../shared/settings/bounds.ts'
import { defaultSection, isSettingsSectionKey } from '../../shared/settings/defaults.ts'
import { SETTINGS_VERSION, STATION_ROLES } from '../../shared/settings/types.ts'
import type { Settings, SettingsErrorCode, SettingsPatch, StationPatch } from '../../shared/settings/types.ts'
import { SettingsError } from './settings-error.ts'
import { hostId } from './station-configuration.ts'

/**
 * Both ends are included and fractions are refused: between(1, 8) takes 1 and 8, but not 9 or 7.5.
 */
const between = (minimum: number, maximum: number) => Schema.Int.check(Schema.isBetween({ minimum, maximum }))
/**
 * `Finite` keeps out NaN and the infinities; 0 and 1 are both valid.
 */
const volume = Schema.Finite.check(Schema.isBetween({ minimum: 0, maximum: 1 }))

const AppearanceSettings = Schema.Struct({
  theme: Schema.Literals(['deep-field', 'system']),
  density: Schema.Literals(['comfortable', 'compact']),
  reduceMotion: Schema.Boolean,
})
const CanvasSettings = Schema.Struct({
  defaultCanvas: Schema.String.check(
    Schema.makeFilter(isCanvasPreference, { expected: 'the name of a canvas, or nothing' }),
  ),
  showMinimap: Schema.Boolean,
  fitOnOpen: Schema.Boolean,
})
const KernelSettings = Schema.Struct({
  pulseLogRetention: between(PULSE_LOG_RETENTION.minimum, PULSE_LOG_RETENTION.maximum),
  debugVerbose: Schema.Boolean,
})
const BrowserPrefs = Schema.Struct({
  maxVisibleSurfaces: between(1, BROWSER_MAX_VISIBLE_SURFACES_HARD),
  maxWarmSessions: between(1, BROWSER_MAX_WARM_SESSIONS_HARD),
})
const AdvancedSettings = Schema.Struct({ openLastCanvas: Schema.Boolean })
const SfxClipPrefs = Schema.Struct({ enabled: Schema.Boolean, volume })
/**
 * The clip names stand only here and serve both the full and the patch schema. As unknown keys are
 * errors, any other clip name is refused in both.
 */
const clipsOf = <Clip extends Schema.Constraint>(clip: Clip) =>
  Schema.Struct({ blocked: clip, permission: clip, herdrDone: clip, orphan: clip, cycle: clip })
const AudioSettings = Schema.Struct({
  muted: Schema.Boolean,
  masterVolume: volume,
  clips: clipsOf(SfxClipPrefs),
})
/**
 * An empty role is valid and means that the machine has none yet. `optionalKey` lets `agentHostId`
 * be absent, but not present with the value undefined.
 */
const StationSettings = Schema.Struct({
  role: Schema.Literals([...STATION_ROLES, '']),
  hostId,
  agentHostId: Schema.optionalKey(hostId),
  supervisedPreferred: Schema.Boolean,
})
const FleetSettings = Schema.Struct({
  ditherLevel: Schema.Literals(['fine', 'balanced', 'coarse']),
  remoteManagedInstalls: Schema.Boolean,
})

/**
 * Shared by the stored form and the whole settings, so a field added here becomes required in
 * both. Older stored texts then depend on its default being filled in before decoding.
 */
const preferences = {
  appearance: AppearanceSettings,
  canvas: CanvasSettings,
  kernel: KernelSettings,
  browser: BrowserPrefs,
  advanced: AdvancedSettings,
  audio: AudioSettings,
}
const StoredSettingsPreferences = Schema.Struct({ ...preferences, fleet: FleetSettings })
const WholeSettings = Schema.Struct({
  version: Schema.Literal(SETTINGS_VERSION),
  ...preferences,
  station: StationSettings,
  fleet: FleetSettings,
})

/**
 * Makes keys optional on one level only, so the audio schema below applies it to the clip, to the
 * set of clips and to the section. That lets { audio: { clips: { cycle: { volume: 0 } } } }
 * through.
 */
const partial = Struct.map(Schema.optionalKey)
const StationPatchSchema = StationSettings.mapFields(partial)
const SettingsPatchSchema = Schema.Struct({
  appearance: AppearanceSettings.mapFields(partial),
  canvas: CanvasSettings.mapFields(partial),
  kernel: KernelSettings.mapFields(partial),
  browser: BrowserPrefs.mapFields(partial),
  advanced: AdvancedSettings.mapFields(partial),
  audio: Schema.Struct({
    muted: Schema.Boolean,
    masterVolume: volume,
    clips: clipsOf(SfxClipPrefs.mapFields(partial)).mapFields(partial),
  }).mapFields(partial),
  station: StationPatchSchema,
  fleet: FleetSettings.mapFields(partial),
}).mapFields(partial)

/** Only valid values reach the record: the patch is checked by itself, and its result as a whole again. */
export function applyAndValidatePatch(current: Settings, patch: SettingsPatch): Settings {
  return decodeAs(
    WholeSettings,
    applySettingsPatch(current, patch),
    'validation',
    'settings after patch invalid',
  )
}

function applySettingsPatch(current: Settings, patch: SettingsPatch): Settings {
  const { audio } = current
  // Takes `clips` out of the audio patch, because spreading it with the levels would replace all
  // clips by the few in the patch. With a current cycle of { enabled: true, volume: 0.18 }, a
  // patch of { volume: 0 } gives { enabled: true, volume: 0 }.
  const { clips = {}, ...levels } = patch.audio ?? {}
  // One spread per section is enough where the fields are plain values. A section missing from the
  // patch spreads undefined, which adds nothing. `current` itself is not changed.
  return {
    version: current.version,
    appearance: { ...current.appearance, ...patch.appearance },
    canvas: { ...current.canvas, ...patch.canvas },
    kernel: { ...current.kernel, ...patch.kernel },
    browser: { ...current.browser, ...patch.browser },
    advanced: { ...current.advanced, ...patch.advanced },
    audio: {
      ...audio,
      ...levels,
      clips: {
        blocked: { ...audio.clips.blocked, ...clips.blocked },
        permission: { ...audio.clips.permission, ...clips.permission },
        herdrDone: { ...audio.clips.herdrDone, ...clips.herdrDone },
        orphan: { ...audio.clips.orphan, ...clips.orphan },
        cycle: { ...audio.clips.cycle, ...clips.cycle },
      },
    },
    station: { ...current.station, ...patch.station },
    fleet: { ...current.fleet, ...patch.fleet },
  }
}

export function decodePatchInput(raw: unknown): SettingsPatch {
  const label = 'settings patch invalid'
  // Runs before the decoding, which would refuse the field as well but only as an unknown key. The
  // optional chaining lets null and undefined pass on to the decoder for a proper error.
  refuseRetired((raw as { readonly station?: unknown } | null | undefined)?.station, label)
  return decodeAs(SettingsPatchSchema, raw, 'validation', label)
}

export function decodeStationTopologyPatch(raw: unknown): StationPatch {
  if (!isRecord(raw)) {
    throw new SettingsError({ code: 'validation', message: 'station topology patch must be a plain object' })
  }
  const label = 'station topology patch invalid'
  refuseRetired(raw, label)
  return decodeAs(StationPatchSchema, raw, 'validation', label)
}

function refuseRetired(station: unknown, label: string): void {
  // The presence of the key counts, not its value, so undefined is refused too. Anything that
  // isn't an object is left for the decoder.
  if (typeof station !== 'object' || station === null || !Object.hasOwn(station, 'topologyIntegrity')) return
  throw new SettingsError({
    code: 'validation',
    message: `${label}: topologyIntegrity is retired and must not be supplied`,
  })
}

export function decodeStoredSettings(version: unknown, stored: unknown, station: unknown): Settings {
  // A strict comparison with no conversion of other versions: a different number, or the right
  // number as a string, counts as corrupt.
  if (version !== SETTINGS_VERSION) {
    throw new SettingsError({ code: 'corrupt', message: `stored settings version is invalid: ${version}` })
  }
  const sections = decodeAs(
    StoredSettingsPreferences,
    withLaterFields(stored),
    'corrupt',
    'stored settings preferences are invalid',
  )
  return {
    version,
    ...sections,
    station: decodeAs(
      StationSettings,
      station,
      'corrupt',
      'canonical station configuration projects invalid settings',
    ),
  }
}

/** A field that a later version has brought has its default. A whole section that is missing was lost. */
function withLaterFields(stored: unknown): unknown {
  if (!isRecord(stored)) return stored
  // Goes through the stored keys only, so a lost section stays missing and fails in the decoder.
  // Unknown keys are handed on unchanged and fail there as well.
  const sections = Object.entries(stored).map(([key, section]) => [
    key,
    isSettingsSectionKey(key) ? laidOver(defaultSection(key), section) : section,
  ])
  return Object.fromEntries(sections)
}

/**
 * Fills gaps at any depth. Defaults { enabled: true, volume: 0.18 } over a stored { enabled: false
 * } give { enabled: false, volume: 0.18 }. A stored value of the wrong kind is returned as it is,
 * so that the schema refuses it and no default hides it.
 */
function laidOver(defaults: unknown, stored: unknown): unknown {
  if (!isRecord(defaults) || !isRecord(stored)) return stored
  const known = Object.entries(defaults).map(([key, value]) => [
    key,
    Object.hasOwn(stored, key) ? laidOver(value, stored[key]) : value,
  ])
  // The spread of `stored` keeps keys that the defaults don't know; without it they would vanish
  // unnoticed instead of being refused.
  return { ...stored, ...Object.fromEntries(known) }
}

export const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** The stored form: the version stands beside it, and the station is kept in its own configuration. */
export function encodeStoredSettings(settings: Settings): string {
  // A new section has to be named here too, or it is not written and the next read misses it.
  const { appearance, canvas, kernel, browser, advanced, audio, fleet } = settings
  return JSON.stringify({ appearance, canvas, kernel, browser, advanced, audio, fleet })
}

function decodeAs<A>(
  schema: Schema.ConstraintDecoder<A>,
  value: unknown,
  code: SettingsErrorCode,
  label: string,
): A {
  // By default a schema drops unknown keys silently. Here they are errors, so a misspelt field is
  // refused rather than ignored.
  const result = Schema.decodeUnknownResult(schema, { onExcessProperty: 'error' })(value)
  if (Result.isSuccess(result)) return result.success
  throw new SettingsError({ code, message: `${label}: ${result.failure.message}` })
}
