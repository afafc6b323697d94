/**
 * Declares the settings record, its sections and the patches that change parts of it. The section
 * keys are derived from Settings, so a section added there joins them by itself, while
 * SettingsPatch names its sections by hand and needs its own entry. Most patches loosen a section
 * by one level, and the audio patch goes deeper to reach a single clip.
 */
export const SETTINGS_VERSION = 1

export interface Settings {
  /**
   * The literal type 1 and not any number, so a record with another version does not fit Settings
   * without a check or a cast.
   */
  readonly version: typeof SETTINGS_VERSION
  readonly appearance: AppearanceSettings
  readonly canvas: CanvasSettings
  readonly kernel: KernelSettings
  readonly browser: BrowserPrefs
  readonly advanced: AdvancedSettings
  readonly audio: AudioSettings
  readonly station: StationSettings
  readonly fleet: FleetSettings
}

export type SettingsSectionKey = Exclude<keyof Settings, 'version'>

export interface AppearanceSettings {
  readonly theme: 'deep-field' | 'system'
  readonly density: 'comfortable' | 'compact'
  readonly reduceMotion: boolean
}

export interface CanvasSettings {
  /** Empty when there is no preference. */
  readonly defaultCanvas: string
  readonly showMinimap: boolean
  readonly fitOnOpen: boolean
}

export interface KernelSettings {
  /**
   * A plain number to the compiler, which accepts -1 or 0.5 as well; a range can only be kept by a
   * check at run time.
   */
  readonly pulseLogRetention: number
  readonly debugVerbose: boolean
}

export interface BrowserPrefs {
  readonly maxVisibleSurfaces: number
  readonly maxWarmSessions: number
}

export interface AdvancedSettings {
  readonly openLastCanvas: boolean
}

export interface AudioSettings {
  readonly muted: boolean
  readonly masterVolume: number
  readonly clips: SfxClipsSettings
}

export interface SfxClipsSettings {
  readonly blocked: SfxClipPrefs
  readonly permission: SfxClipPrefs
  readonly herdrDone: SfxClipPrefs
  readonly orphan: SfxClipPrefs
  readonly cycle: SfxClipPrefs
}

export interface SfxClipPrefs {
  readonly enabled: boolean
  readonly volume: number
}

/**
 * Without "as const" the elements would widen to string, and so would StationRole, which is read
 * off this array.
 */
export const STATION_ROLES = ['command-center', 'remote'] as const
export type StationRole = (typeof STATION_ROLES)[number]

export interface StationSettings {
  /** Empty until the operator picks a role. */
  readonly role: StationRole | ''
  readonly hostId: string
  /** Only on a Remote: the host prefix of the agents that run there. */
  readonly agentHostId?: string
  readonly supervisedPreferred: boolean
}

export interface FleetSettings {
  readonly ditherLevel: 'fine' | 'balanced' | 'coarse'
  readonly remoteManagedInstalls: boolean
}

/**
 * Has no version, so a patch that names one does not fit the type.
 */
export interface SettingsPatch {
  readonly appearance?: Partial<AppearanceSettings>
  readonly canvas?: Partial<CanvasSettings>
  readonly kernel?: Partial<KernelSettings>
  readonly browser?: Partial<BrowserPrefs>
  readonly advanced?: Partial<AdvancedSettings>
  readonly audio?: AudioPatch
  readonly station?: StationPatch
  readonly fleet?: Partial<FleetSettings>
}

/**
 * Partial<AudioSettings> would still want all five clips, each of them whole, as soon as clips is
 * given. Here { clips: { cycle: { volume: 0.3 } } } is a complete patch.
 */
export interface AudioPatch {
  readonly muted?: boolean
  readonly masterVolume?: number
  readonly clips?: { readonly [Clip in keyof SfxClipsSettings]?: Partial<SfxClipPrefs> }
}

export type StationPatch = Partial<StationSettings>

export type SettingsErrorCode = 'validation' | 'io' | 'corrupt' | 'unsupported'

/** What the page gets for every settings call. */
export type SettingsOpResult =
  | { readonly ok: true; readonly settings: Settings }
  | { readonly ok: false; readonly code: SettingsErrorCode; readonly message: string }
