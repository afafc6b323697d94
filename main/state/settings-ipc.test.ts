/*
 * Exercises the settings channels end to end, with a real service on a temporary state engine and
 * fakes for the platform around it. `register` collects the handlers in a map, and `call` invokes
 * them as a page would, so argument checks, service answers and pushes are tested together. The
 * startup provider is also tested directly, with its platform passed in, so the outcome doesn't
 * depend on the machine that runs the tests.
 */
import { Effect } from 'effect'
import { describe, expect, test, vi } from 'vitest'
import type { ChannelHandler, LoginItems } from '../../platform/index.ts'
import { IPC_CHANNELS } from '../../shared/ipc/channels.ts'
import { defaultSettings } from '../../shared/settings/defaults.ts'
import { openTemporaryState } from './home.fixture.ts'
import { registerSettingsIpc } from './settings-ipc.ts'
import { makeSettingsService, SettingsService } from './settings-service.ts'
import { createStartupProvider } from './startup-provider.ts'

function register() {
  const service = Effect.runSync(makeSettingsService(openTemporaryState().engine))
  const handlers = new Map<string, ChannelHandler>()
  const broadcast = vi.fn()
  // Every dialog is cancelled, so an export ends at the question and no file is written.
  const pickSavePath = vi.fn(async () => ({ canceled: true, path: undefined }))
  registerSettingsIpc({
    channels: { handle: (channel, handler) => void handlers.set(channel, handler) },
    broadcast,
    dialogs: { pickSavePath },
    loginItems: { get: () => ({}), set: () => {} },
    run: (operation) => Effect.runPromise(Effect.provideService(operation, SettingsService, service)),
  })
  const window = { title: 'main' }
  // The event carries just the sender's window, the one part that the handlers read. An
  // unregistered channel throws here, because the map has no handler for it.
  const call = (channel: string, ...args: unknown[]) =>
    handlers.get(channel)!({ sender: { window } } as never, ...args)
  return { call, broadcast, pickSavePath, window }
}

describe('the settings channels', () => {
  test('answer the settings and push each change once', async () => {
    const { call, broadcast } = register()
    expect(await call(IPC_CHANNELS.settingsGet)).toEqual({ ok: true, settings: defaultSettings() })
    expect(await call(IPC_CHANNELS.settingsPatch, {})).toMatchObject({ ok: true })
    // An empty patch succeeds but changes nothing, so nothing may be pushed.
    expect(broadcast).not.toHaveBeenCalled()
    const changed = await call(IPC_CHANNELS.settingsPatch, { audio: { muted: true } })
    expect(changed).toMatchObject({ ok: true, settings: { audio: { muted: true } } })
    expect(broadcast.mock.calls).toEqual([
      [IPC_CHANNELS.settingsChanged, (changed as { settings: unknown }).settings],
    ])
    // The first round undoes the muted audio from above; the other two reset settings that are
    // already at their defaults and must still succeed.
    for (const everything of [undefined, null, '']) {
      expect(await call(IPC_CHANNELS.settingsReset, everything)).toEqual({
        ok: true,
        settings: defaultSettings(),
      })
    }
  })

  // An undefined message marks the row that must succeed. 'constructor' is a name that plain
  // objects inherit, so a careless key lookup would accept it. 'station' is a real section key: it
  // passes the channel's check and is refused by the service.
  test.each([
    [IPC_CHANNELS.settingsPatch, null, 'settings patch must be a plain object'],
    [IPC_CHANNELS.settingsPatch, [], 'settings patch must be a plain object'],
    [IPC_CHANNELS.settingsSetStationTopology, 7, 'station topology patch must be a plain object'],
    [IPC_CHANNELS.settingsSetStationTopology, {}, undefined],
    [IPC_CHANNELS.settingsReset, 'hosts', 'settings reset section is invalid'],
    [IPC_CHANNELS.settingsReset, 'constructor', 'settings reset section is invalid'],
    [IPC_CHANNELS.settingsReset, 'station', "This machine's role can't be changed from Settings."],
  ])('%s answers %j with %s', async (channel, argument, message) => {
    expect(await register().call(channel, argument)).toMatchObject(
      message === undefined ? { ok: true } : { ok: false, code: 'validation', message },
    )
  })

  test('the export asks where to, on the window that called', async () => {
    const { call, pickSavePath, window } = register()
    const id = '6f9619ff-8b86-4011-b42d-00c04fc964ff'
    expect(await call(IPC_CHANNELS.stateBackupExport, id)).toEqual({ outcome: 'canceled' })
    expect(pickSavePath).toHaveBeenCalledWith(window, {
      title: 'Export verified Orlend state backup',
      buttonLabel: 'Export backup',
      defaultName: `orlend-state-backup-${id}.db`,
      filters: [{ name: 'SQLite database', extensions: ['db'] }],
    })
  })
})

describe('opening at login', () => {
  test('is set and read back on macOS, never hidden', () => {
    // `set` replaces the whole object and `get` reads the variable anew, so the provider's answer
    // shows what was really written.
    let state = { openAtLogin: false, openAsHidden: false }
    const items: LoginItems = { get: () => state, set: (next) => void (state = next) }
    const { get, set } = createStartupProvider(items, 'darwin')
    expect(set(true)).toEqual({
      ok: true,
      provider: 'apple-login-items',
      state: { openAtLogin: true, openAsHidden: false, wasOpenedAtLogin: false, wasOpenedAsHidden: false },
    })
    expect(set('yes')).toMatchObject({ ok: false, message: 'openAtLogin must be a boolean' })
    // The provider already exists when `get` is swapped, so this works only while it looks the
    // method up on `items` at each call. The thrown error must come back as a message.
    items.get = () => {
      throw new Error('not allowed')
    }
    expect(get()).toEqual({ ok: false, provider: 'apple-login-items', message: 'not allowed' })
  })

  test.each([
    ['linux', 'systemd-supervision'],
    ['freebsd', 'unsupported'],
  ] as const)('is not offered on %s', (platform, provider) => {
    // The login items object is empty, so the answer has to come from the platform name alone.
    const { get, set } = createStartupProvider({} as LoginItems, platform)
    expect(get()).toMatchObject({ ok: false, provider })
    expect(set(true)).toEqual(get())
  })
})
