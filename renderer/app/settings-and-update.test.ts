/*
 * Drives the settings and update bridges against stubbed main-process calls and reads the results
 * back from their stores. Each test installs just the calls it needs with `replaceOrlendApi`;
 * where a listener is registered, the stub captures it as `push`, so the test can play the main
 * process. The settings bridge keeps module-level state between tests, so a started bridge has to
 * be stopped before it can be started again.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { UpdatePhase, UpdateStatus } from '../../shared/ipc/records/application.ts'
import { defaultSettings } from '../../shared/settings/defaults.ts'
import type { Settings, SettingsOpResult } from '../../shared/settings/types.ts'
import { replaceOrlendApi } from './bridge.ts'
import { patchSettings, setStationTopology, startSettingsBridge } from './settings.ts'
import { EMPTY_SETTINGS, state$ } from './state.ts'
import { checkForUpdates, restartAndInstallUpdate, startUpdateBridge, updateState$ } from './update.ts'

let stop: (() => void) | undefined
// `startSettingsBridge` answers undefined while an earlier start is still in force, so the bridge
// is stopped here, and the shared store is put back by hand.
afterEach(() => {
  stop?.()
  state$.setState({ settings: EMPTY_SETTINGS, settingsError: '' })
})

const refused: SettingsOpResult = { ok: false, code: 'io', message: 'disk full' }

test('the settings follow reads and pushes, and a push clears an old error', async () => {
  let push: (settings: Settings) => void = () => undefined
  const onSettingsChanged = vi.fn((listener: typeof push) => {
    push = listener
    return () => undefined
  })
  replaceOrlendApi({ settingsGet: async () => refused, onSettingsChanged })
  stop = startSettingsBridge()
  // The loading flag goes up before the read is awaited, so it can be seen here without waiting.
  expect(state$.getState().settingsLoading).toBe(true)
  expect(startSettingsBridge()).toBeUndefined()
  expect(onSettingsChanged).toHaveBeenCalledTimes(1)
  // The flag falls only after the answer has been applied, so the error text is already in the
  // store once this passes.
  await vi.waitFor(() => expect(state$.getState().settingsLoading).toBe(false))
  expect(state$.getState()).toMatchObject({ settings: EMPTY_SETTINGS, settingsError: 'disk full' })

  const settings = defaultSettings()
  push(settings)
  expect(state$.getState()).toMatchObject({ settings, settingsError: '' })
})

test('every refused change ends as a message', async () => {
  // The second message loses its prefix and everything from the line break before "at [". The
  // third claims success but brings no settings, so it counts as refused and gets the fallback
  // text.
  const answers: [() => Promise<SettingsOpResult>, string][] = [
    [async () => refused, 'disk full'],
    [
      async () => ({
        ...refused,
        message:
          'settings patch invalid: Expected a value between 5 and 500\n  at ["kernel"]["pulseLogRetention"]',
      }),
      'Expected a value between 5 and 500',
    ],
    [async () => ({ ok: true }) as SettingsOpResult, 'patch failed'],
    [() => Promise.reject(new Error('no answer')), 'no answer'],
  ]
  for (const [settingsPatch, message] of answers) {
    replaceOrlendApi({ settingsPatch })
    expect(await patchSettings({})).toBe(false)
    expect(state$.getState().settingsError).toBe(message)
  }
  // The stub in place offers `settingsPatch` alone, so this ends before any call is made.
  expect(await setStationTopology({})).toBe(false)
  expect(state$.getState().settingsError).toBe('station topology API unavailable')
})

test('the update controls are busy while something runs, and stay so before a restart', async () => {
  const status = (phase: UpdatePhase): UpdateStatus => ({ phase, currentVersion: '1.0.0', canInstall: false })
  let push: (next: UpdateStatus) => void = () => undefined
  replaceOrlendApi({
    updateGetState: async () => status('idle'),
    onUpdateStateChanged: (listener) => {
      push = listener
      return () => undefined
    },
    updateCheck: () => Promise.reject(new Error('offline')),
    updateRestartAndInstall: async () => status('installing'),
  })
  stop = startUpdateBridge()
  const busyIn = (phase: UpdatePhase) => {
    push(status(phase))
    return updateState$.getState().busy
  }
  // The array is evaluated left to right, so "downloading" is pushed and read before "ready"
  // replaces it.
  expect([busyIn('downloading'), busyIn('ready')]).toEqual([true, false])

  // The failure reaches the caller, and the controls must still be released afterwards.
  await expect(checkForUpdates()).rejects.toThrow('offline')
  expect(updateState$.getState().busy).toBe(false)
  await restartAndInstallUpdate()
  expect(updateState$.getState().busy).toBe(true)
})
