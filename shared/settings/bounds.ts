/** The largest UTF-8 size of the JSON text of a whole settings record. */
export const SETTINGS_MAX_SERIALIZED_BYTES = 65_536

export const BROWSER_MAX_VISIBLE_SURFACES_HARD = 8
export const BROWSER_MAX_WARM_SESSIONS_HARD = 32
export const PULSE_LOG_RETENTION = { minimum: 5, maximum: 500 } as const

const STATION_HOST_ID = /^[A-Za-z0-9][A-Za-z0-9._-]{0,63}$/

export function isStationHostId(value: string): boolean {
  return STATION_HOST_ID.test(value)
}

const CANVAS_PREFERENCE = /^(?:[A-Za-z0-9][A-Za-z0-9_-]{0,63})?$/

/** A canvas name as an operator types it, or the empty text for no preference. */
export function isCanvasPreference(value: string): boolean {
  return CANVAS_PREFERENCE.test(value)
}
