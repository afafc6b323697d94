import { Effect } from 'effect'
import { describe, expect, test, vi } from 'vitest'
import type { LoginItems } from '../../platform/index.ts'
import type { SettingsApi } from '../../shared/ipc/page-api.ts'
import { defaultSettings } from '../../shared/settings/defaults.ts'
import { openTemporaryState } from './home.fixture.ts'
import { makeSettingsService, SettingsService } from './settings-service.ts'
import { createStartupProvider } from './startup-provider.ts'
import { StateEngine } from './state-engine.ts'
import { state } from './subsystem.ts'

/**
 * Each test opens its own state, so a setting changed in one can't show up in another.
 */
async function open() {
  const { engine } = openTemporaryState()
  const service = Effect.runSync(makeSettingsService(engine))
  const push = vi.fn()
  // Answers as if the user had closed the dialog, so an export ends before any file is written.
  const pickSavePath = vi.fn(async () => ({ canceled: true, path: undefined }))
  // Contains just the parts of the context that these tests reach, hence the cast through unknown
  // at the end.
  const { calls, start } = state.open({
    push,
    platform: { dialogs: { pickSavePath }, loginItems: { get: () => ({}), set: () => {} } },
    run: (operation: Effect.Effect<unknown, unknown, SettingsService | StateEngine>) =>
      Effect.runPromise(
        operation.pipe(
          Effect.provideService(SettingsService, service),
          Effect.provideService(StateEngine, engine),
        ),
      ),
  } as unknown as Parameters<typeof state.open>[0])
  // The start steps run one after another, and all finish before a test makes its first call.
  for (const { run } of start!) await run()
  const window = { title: 'main' }
  /** Also with what no page of ours would send. */
  const call = (key: keyof SettingsApi, ...args: unknown[]) =>
    (calls as Record<string, (...args: unknown[]) => unknown>)[key]!({ window }, ...args)
  return { call, push, pickSavePath, window }
}

describe('the settings channels', () => {
  test('answer the settings and push each change once', async () => {
    const { call, push } = await open()
    expect(await call('settingsGet')).toEqual({ ok: true, settings: defaultSettings() })
    // An empty patch succeeds but changes nothing, so no page is told.
    expect(await call('settingsPatch', {})).toMatchObject({ ok: true })
    expect(push).not.toHaveBeenCalled()
    const changed = await call('settingsPatch', { audio: { muted: true } })
    expect(changed).toMatchObject({ ok: true, settings: { audio: { muted: true } } })
    // Comparing the whole list of calls also proves that there was just one push, and that it
    // carried the settings the caller got back.
    expect(push.mock.calls).toEqual([['settingsChanged', (changed as { settings: unknown }).settings]])
    // With no section named, everything is reset. The first round undoes the muted audio; the
    // other two start from the defaults.
    for (const everything of [undefined, null, '']) {
      expect(await call('settingsReset', everything)).toEqual({
        ok: true,
        settings: defaultSettings(),
      })
    }
  })

  // 'constructor' is a name that every plain object inherits, so a section lookup that counts
  // inherited keys would wrongly accept it.
  test.each([
    ['settingsPatch', null, 'settings patch must be a plain object'],
    ['settingsPatch', [], 'settings patch must be a plain object'],
    ['settingsSetStationTopology', 7, 'station topology patch must be a plain object'],
    ['settingsSetStationTopology', {}, undefined],
    ['settingsReset', 'hosts', 'settings reset section is invalid'],
    ['settingsReset', 'constructor', 'settings reset section is invalid'],
    ['settingsReset', 'station', "This machine's role can't be changed from Settings."],
  ] as const)('%s answers %j with %s', async (channel, argument, message) => {
    expect(await (await open()).call(channel, argument)).toMatchObject(
      message === undefined ? { ok: true } : { ok: false, code: 'validation', message },
    )
  })

  test('the export asks where to, on the window that called', async () => {
    const { call, pickSavePath, window } = await open()
    const id = '6f9619ff-8b86-4011-b42d-00c04fc964ff'
    expect(await call('stateBackupExport', id)).toEqual({ outcome: 'canceled' })
    // The dialog must receive the very window that made the call, so that it opens on that one.
    expect(pickSavePath).toHaveBeenCalledWith(window, {
      title: 'Export verified Orlend state backup',
      buttonLabel: 'Export backup',
      defaultName: `orlend-state-backup-${id}.db`,
      filters: [{ name: 'SQLite database', extensions: ['db'] }],
      mustBeNew: true,
    })
  })
})

describe('opening at login', () => {
  test('is set and read back on macOS, never hidden', () => {
    let state = { openAtLogin: false, openAsHidden: false }
    // set replaces the object that get returns, so the provider reads back what it has just
    // written.
    const items: LoginItems = { get: () => state, set: (next) => void (state = next) }
    const { get, set } = createStartupProvider(items, 'darwin')
    expect(set(true)).toEqual({
      ok: true,
      provider: 'apple-login-items',
      state: { openAtLogin: true, openAsHidden: false, wasOpenedAtLogin: false, wasOpenedAsHidden: false },
    })
    expect(set('yes')).toMatchObject({ ok: false, message: 'openAtLogin must be a boolean' })
    // Replaced after the provider was created, which works because the provider looks up get at
    // the time of each call. The error has to come back as a failed result and not be thrown.
    items.get = () => {
      throw new Error('not allowed')
    }
    expect(get()).toEqual({ ok: false, provider: 'apple-login-items', message: 'not allowed' })
  })

  test.each([
    ['linux', 'systemd-supervision'],
    ['freebsd', 'unsupported'],
  ] as const)('is not offered on %s', (platform, provider) => {
    const { get, set } = createStartupProvider({} as LoginItems, platform)
    expect(get()).toMatchObject({ ok: false, provider })
    // Asking to turn it on gets the same refusal as reading it.
    expect(set(true)).toEqual(get())
  })
})
