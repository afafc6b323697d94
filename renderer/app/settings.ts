/*
 * Carries settings between the main process and the page's store. Reads and changes all pass
 * through `applyAnswer`, which either stores the returned record or turns the failure into a
 * message; pushed records enter through `takeSettings` directly. Callers get true or false, and
 * the reason for a false lies in `settingsError`. Taking a record clears that error, while a
 * refusal leaves the last known settings as they were.
 */
import type {
  Settings,
  SettingsOpResult,
  SettingsPatch,
  SettingsSectionKey,
} from '../../shared/settings/types.ts'
import type { StationPatch } from '../../shared/settings/types.ts'
import { messageOf } from '../../shared/message-of.ts'
import { getOrlendApi } from './bridge.ts'
import { plainReason } from './document/values.ts'
import { state$ } from './state.ts'

let started = false

/** Keeps `state$.settings` equal to the main process's record. Answers nothing while it runs already. */
export function startSettingsBridge(): (() => void) | undefined {
  const api = getOrlendApi()
  if (started || !api?.settingsGet) return undefined
  started = true
  const unsubscribe = api.onSettingsChanged?.(takeSettings)
  state$.setState({ settingsLoading: true })
  // `applyAnswer` turns a rejected read into false instead of throwing, so the loading flag falls
  // after a failure too.
  void applyAnswer(api.settingsGet(), 'failed to load settings').then(() =>
    state$.setState({ settingsLoading: false }),
  )
  return () => {
    unsubscribe?.()
    started = false
  }
}

export function openSettings(): void {
  state$.setState({ settingsOpen: true })
}

export function closeSettings(): void {
  state$.setState({ settingsOpen: false })
}

export async function patchSettings(patch: SettingsPatch): Promise<boolean> {
  const call = getOrlendApi()?.settingsPatch
  return call ? applyAnswer(call(patch), 'patch failed') : refuse('settings API unavailable')
}

export async function resetSettings(section?: SettingsSectionKey | ''): Promise<boolean> {
  const call = getOrlendApi()?.settingsReset
  return call ? applyAnswer(call(section), 'reset failed') : refuse('settings API unavailable')
}

export async function setStationTopology(station: StationPatch): Promise<boolean> {
  const call = getOrlendApi()?.settingsSetStationTopology
  return call
    ? applyAnswer(call(station), 'topology update failed')
    : refuse('station topology API unavailable')
}

async function applyAnswer(answer: Promise<SettingsOpResult>, fallback: string): Promise<boolean> {
  try {
    const { ok, settings, message } = (await answer) as {
      readonly ok: boolean
      readonly settings?: Settings
      readonly message?: string
    }
    // Success without a record is refused as well, since there would be nothing to store. An empty
    // message gives way to the fallback.
    if (!ok || !settings) return refuse(message || fallback)
    takeSettings(settings)
    return true
  } catch (cause) {
    return refuse(messageOf(cause))
  }
}

function takeSettings(settings: Settings): void {
  state$.setState({ settings, settingsError: '' })
}

function refuse(reason: string): false {
  // "settings patch invalid: Expected a value between 5 and 500", followed by a line with the
  // path, is cut to "Expected a value between 5 and 500".
  state$.setState({ settingsError: plainReason(withoutPlace(reason)) })
  return false
}

/** What is allowed, without the field of the record that it is about: the operator has it before him. */
const withoutPlace = (reason: string) => reason.replace(/^settings patch invalid: |\n +at \[[^]*$/g, '')

/** For a change of section: the refusal is about a setting of the old one. */
export function forgetRefusal(): void {
  state$.setState({ settingsError: '' })
}
