import { CANVAS_NAME_INPUT_PATTERN } from '../canvas/canvas-name.ts'

export { isValidStationHostId as isStationHostId } from '../canvas/station-hosts.ts'

/** The largest UTF-8 size of the JSON text of a whole settings record. */
export const SETTINGS_MAX_SERIALIZED_BYTES = 65_536

export const BROWSER_MAX_VISIBLE_SURFACES_HARD = 8
export const BROWSER_MAX_WARM_SESSIONS_HARD = 32
export const PULSE_LOG_RETENTION = { minimum: 5, maximum: 500 } as const

/** A canvas name as an operator types it, or the empty text for no preference. */
export function isCanvasPreference(value: string): boolean {
  return value === '' || CANVAS_NAME_INPUT_PATTERN.test(value)
}
