/*
 * Runs the settings service on a temporary state engine and checks what it stores, answers and
 * tells its subscribers. Many tests write rows directly with `write`, going round the service, to
 * set up old, paired or damaged state, and then watch how the service reads it. Raw rows are
 * compared where a refusal or a second start must leave the storage untouched. Sync operations run
 * with `runSync`; expected failures go through `failure`, which yields the message.
 */
import { Effect } from 'effect'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { defaultSettings } from '../../shared/settings/defaults.ts'
import { failure, openTemporaryState, readAll, write } from './home.fixture.ts'
import { makeSettingsService, SettingsError } from './settings-service.ts'
import type { SupervisedRuntime } from '../supervision/supervised-runtime.ts'

/**
 * Everything shares one engine, so a row written through `engine` is seen by the next `get()`.
 */
function open(supervision?: SupervisedRuntime) {
  const { engine, path, close } = openTemporaryState()
  const settings = Effect.runSync(makeSettingsService(engine, supervision))
  return { engine, path, close, settings, get: () => Effect.runSync(settings.get) }
}

/**
 * A join without a condition: one row in each table gives one row, and an empty table gives none.
 */
const rows = `SELECT body, updated_at, initialized_at FROM settings_preferences, settings_initialization`
const commandCenter = { role: 'command-center', hostId: 'local', supervisedPreferred: false }
const HOME = 'installation-1'
/**
 * With these rows the installation counts as paired, which decides what roles it may take.
 */
const know = [
  `INSERT INTO station_known_installations VALUES ('${HOME}', 'now')`,
  `INSERT INTO station_pairing VALUES (1, '${HOME}', 'box', '1.0.0', 'now')`,
]

test('the first start writes the defaults, the second nothing', () => {
  const { engine, path, close, get } = open()
  expect(get()).toEqual(defaultSettings())
  const [first] = readAll(engine, rows)
  // Equal times show that the preferences and the initialization were written together.
  expect(first).toMatchObject({ updated_at: first!.initialized_at })
  const { version: _, station: __, ...preferences } = defaultSettings()
  // Compares the text itself, so the order of the keys counts as well as their values.
  expect(first!.body).toBe(JSON.stringify(preferences))
  close()
  // Opens the same file again. The row must be identical, `updated_at` included, so even rewriting
  // the same defaults would fail the test.
  const again = openTemporaryState(path).engine
  Effect.runSync(makeSettingsService(again))
  expect(readAll(again, rows)).toEqual([first])
})

/** As installations have it on their disks. It never changes; later texts may join it. */
const STORED =
  '{"appearance":{"theme":"system","density":"compact","reduceMotion":true},"canvas":{"defaultCanvas":"Alpha-1","showMinimap":true,"fitOnOpen":false},"kernel":{"pulseLogRetention":50,"debugVerbose":true},"browser":{"maxVisibleSurfaces":4,"maxWarmSessions":8},"advanced":{"openLastCanvas":false},"audio":{"muted":true,"masterVolume":0.2,"clips":{"blocked":{"enabled":false,"volume":0.1},"permission":{"enabled":false,"volume":0.1},"herdrDone":{"enabled":false,"volume":0.1},"orphan":{"enabled":false,"volume":0.1},"cycle":{"enabled":false,"volume":0.1}}},"fleet":{"ditherLevel":"coarse","remoteManagedInstalls":true}}'

test('what is stored today is read for ever; a field that it lacks has its default, a section is missed', async () => {
  const { engine, settings, get } = open()
  const store = (value: object) =>
    write(engine, 'UPDATE settings_preferences SET body = ?', [JSON.stringify(value)])
  const stored = JSON.parse(STORED)
  store(stored)
  expect(get()).toMatchObject(stored)

  // Cuts at three depths: a field of a section, a field of a clip and a whole clip. A clip is a
  // field of the audio section, so it is filled in and not reported as lost.
  const lacking = structuredClone(stored)
  delete lacking.appearance.theme
  delete lacking.audio.clips.cycle.volume
  delete lacking.audio.clips.orphan
  store(lacking)
  const { appearance, audio } = get()
  expect(appearance).toMatchObject({ ...stored.appearance, theme: 'deep-field' })
  // The cycle clip keeps its stored `enabled: false` and gets only the volume from the defaults.
  // The orphan clip is entirely default, though it was stored as disabled.
  expect(audio.clips).toMatchObject({
    blocked: stored.audio.clips.blocked,
    cycle: { enabled: false, volume: 0.18 },
    orphan: { enabled: true, volume: 0.5 },
  })

  // From here a whole section is gone, which must fail instead of turning into defaults.
  delete lacking.fleet
  store(lacking)
  expect(await failure(settings.get)).toMatch(/^stored settings preferences are invalid: /)
})

describe('a patch', () => {
  // Each row holds a patch, a selector for the part it touches and the value expected there.
  // Several sit on a limit, such as volumes of 0 and 1 or 8 visible surfaces. The first two also
  // show that a neighbouring field is kept.
  test.each<[object, (settings: ReturnType<typeof defaultSettings>) => unknown, unknown]>([
    [
      { audio: { clips: { cycle: { volume: 0 } } } },
      (s) => s.audio.clips.cycle,
      { enabled: true, volume: 0 },
    ],
    [{ audio: { masterVolume: 1 } }, (s) => [s.audio.masterVolume, s.audio.muted], [1, false]],
    [{ kernel: { pulseLogRetention: 500 } }, (s) => s.kernel.pulseLogRetention, 500],
    [{ browser: { maxVisibleSurfaces: 8, maxWarmSessions: 32 } }, (s) => s.browser.maxWarmSessions, 32],
    [{ canvas: { defaultCanvas: 'Alpha-1' } }, (s) => s.canvas.defaultCanvas, 'Alpha-1'],
    [{ fleet: { ditherLevel: 'coarse' } }, (s) => s.fleet.ditherLevel, 'coarse'],
  ])('%j is stored and told once', (patch, select, value) => {
    const { settings, get } = open()
    const told = vi.fn()
    settings.subscribe(told)
    const answer = Effect.runSync(settings.patch(patch))
    expect(select(answer)).toEqual(value)
    expect(get()).toEqual(answer)
    // The same patch again changes nothing, so the subscriber must still have exactly one call.
    Effect.runSync(settings.patch(patch))
    expect(told.mock.calls).toEqual([[answer]])
  })

  // Some values lie just past a limit: 9 surfaces, 33 sessions, a name of 65 characters. Others
  // are of the wrong kind, like 20.5 for a whole number or a key that is present but undefined.
  // The last two use an unknown section and an unknown clip.
  test.each([
    { audio: { masterVolume: 1.2 } },
    { audio: { masterVolume: Number.NaN } },
    { kernel: { pulseLogRetention: 4 } },
    { kernel: { pulseLogRetention: 20.5 } },
    { browser: { maxVisibleSurfaces: 9 } },
    { browser: { maxWarmSessions: 33 } },
    { canvas: { defaultCanvas: '_alpha' } },
    { canvas: { defaultCanvas: 'a b' } },
    { canvas: { defaultCanvas: 'a'.repeat(65) } },
    { appearance: { theme: 'dark' } },
    { appearance: { theme: undefined } },
    { theme: 'system' },
    { audio: { clips: { bell: { volume: 1 } } } },
  ])('%j is refused', async (patch) => {
    const { engine, settings } = open()
    // The raw row includes `updated_at`, so a refused patch may not even touch the time.
    const before = readAll(engine, rows)
    expect(await failure(settings.patch(patch))).toMatch(/^settings patch invalid: /)
    expect(readAll(engine, rows)).toEqual(before)
  })

  test('leaves the machine role alone', async () => {
    const { settings } = open()
    // An empty station section is already refused: its presence counts, not its content. The
    // retired field gets its own message because it is checked while the patch is decoded.
    expect(await failure(settings.patch({ station: {} }))).toMatch('the machine role is protected')
    expect(await failure(settings.patch({ station: { topologyIntegrity: 1 } }))).toBe(
      'settings patch invalid: topologyIntegrity is retired and must not be supplied',
    )
  })

  test('reaches the other subscribers when one fails, and none that has left', () => {
    const log = vi.spyOn(console, 'error').mockImplementation(() => {})
    onTestFinished(() => log.mockRestore())
    const { settings } = open()
    const [left, told] = [vi.fn(), vi.fn()]
    // The failing subscriber comes first, so the later one is reached only if its error is caught
    // for it alone.
    settings.subscribe(() => {
      throw new Error('no page')
    })
    // `subscribe` returns the function that ends the subscription, and it is called at once.
    settings.subscribe(left)()
    settings.subscribe(told)
    Effect.runSync(settings.patch({ audio: { muted: true } }))
    expect(told).toHaveBeenCalledOnce()
    expect(left).not.toHaveBeenCalled()
    expect(log).toHaveBeenCalledWith('[orlend:settings] subscriber failed', expect.any(Error))
  })
})

describe('the machine role', () => {
  test('is established once, and then only supervision may change', async () => {
    const { settings, get } = open()
    const told = vi.fn()
    settings.subscribe(told)
    const set = (station: object) => settings.setStationTopology(station)
    expect(Effect.runSync(set(commandCenter)).station).toEqual(commandCenter)
    // Repeating the same topology succeeds without telling anyone, so the three successful calls
    // make two notices.
    Effect.runSync(set(commandCenter))
    expect(Effect.runSync(set({ supervisedPreferred: true })).station.supervisedPreferred).toBe(true)
    expect(told).toHaveBeenCalledTimes(2)
    // Each value differs from the established one, and each is tried alone so that the message
    // names its field.
    for (const [field, value] of [
      ['role', ''],
      ['hostId', 'other'],
      ['agentHostId', 'box'],
    ]) {
      expect(await failure(set({ [field!]: value }))).toBe(
        `Established Ruvoded Center topology freezes ${field} — only supervisedPreferred may change`,
      )
    }
    expect(get().station).toEqual({ ...commandCenter, supervisedPreferred: true })
  })

  // Each row gives a patch, a part of the message and the statements that prepare the state. The
  // plain command center patch succeeds in the test above; here the pairing rows alone make it
  // fail.
  test.each<[object, string, string[]]>([
    [{ supervisedPreferred: true }, 'An unset station is represented by no configuration', []],
    [{ role: 'remote' }, 'Remote topology requires Ruvoded Center pairing', []],
    [{ ...commandCenter, agentHostId: 'box' }, 'cannot carry Remote-only identity fields', []],
    [commandCenter, 'A paired installation cannot become Ruvoded Center', know],
    [{ hostId: '-x' }, 'station topology patch invalid: ', []],
    [{ hostId: 'x'.repeat(65) }, 'station topology patch invalid: ', []],
    [{ topologyIntegrity: 1 }, 'topologyIntegrity is retired and must not be supplied', []],
    [[], 'station topology patch must be a plain object', []],
    [
      { supervisedPreferred: true },
      'Remote topology is configured only by the paired Ruvoded Center through the Station API',
      [
        ...know,
        `INSERT INTO station_configuration VALUES (1, 'remote', 'box', 'hermes', '${HOME}', 0, 'now')`,
      ],
    ],
  ])('%j is refused: %s', async (station, message, statements) => {
    const { engine, settings, get } = open()
    for (const statement of statements) write(engine, statement)
    // Read after the statements have run, so it describes the prepared state and not the defaults.
    const before = get()
    expect(await failure(settings.setStationTopology(station))).toMatch(message)
    expect(get()).toEqual(before)
  })
})

test('a reset keeps the machine role', async () => {
  const { settings } = open()
  Effect.runSync(settings.setStationTopology(commandCenter))
  Effect.runSync(settings.patch({ audio: { muted: true }, kernel: { debugVerbose: true } }))
  // Resetting one section puts `muted` back to false and leaves `debugVerbose`, set by the same
  // patch, at true.
  const { audio, kernel } = Effect.runSync(settings.reset('audio'))
  expect([audio.muted, kernel.debugVerbose]).toEqual([false, true])
  expect(Effect.runSync(settings.reset())).toEqual({ ...defaultSettings(), station: commandCenter })
  const told = vi.fn()
  settings.subscribe(told)
  // Everything is at its default already, so this reset succeeds without a notice.
  Effect.runSync(settings.reset())
  expect(told).not.toHaveBeenCalled()
  expect(await failure(settings.reset('station'))).toBe("This machine's role can't be changed from Settings.")
})

// Each statement damages one part of the stored state: a missing row, missing sections, an unknown
// key or an invalid host id.
test.each([
  ['DELETE FROM settings_initialization', 'canonical settings aggregate is incomplete'],
  ['DELETE FROM settings_preferences', 'canonical settings aggregate is incomplete'],
  [`UPDATE settings_preferences SET body = '{}'`, 'stored settings preferences are invalid: '],
  [
    `UPDATE settings_preferences SET body = json_set(body, '$.extra', 1)`,
    'stored settings preferences are invalid: ',
  ],
  [
    `INSERT INTO station_configuration VALUES (1, 'command-center', '-x', NULL, NULL, 0, 'now')`,
    'canonical station configuration is invalid: ',
  ],
])('never guesses after %s', async (statement, message) => {
  const { engine, settings } = open()
  write(engine, statement)
  // The empty patch and the full reset must fail too: neither may cover damaged data with
  // defaults.
  for (const operation of [settings.get, settings.patch({}), settings.reset()]) {
    // `flip` swaps failure and success, so the error object itself can be examined. An operation
    // that succeeded would reject here and fail the test.
    const error = await Effect.runPromise(Effect.flip(operation))
    expect(error).toBeInstanceOf(SettingsError)
    expect(error).toMatchObject({ code: 'corrupt', message: expect.stringContaining(message) })
  }
  // The doctor doesn't fail on damaged state; it succeeds with a report whose status is 'error'.
  expect(await Effect.runPromise(settings.doctor)).toMatchObject({ id: 'settings', status: 'error' })
})

test('says which state operation failed', async () => {
  const { close, settings } = open()
  // With the engine closed, the message must carry both the operation's name and the cause.
  close()
  expect(await failure(settings.patch({}))).toBe('settings settings.patch failed: state engine is closed')
})

test('the doctor reports the supervised runtime', async () => {
  const assess = vi.fn<SupervisedRuntime['assess']>(() => ({
    status: 'warning',
    detail: 'not loaded',
    metadata: { role: 'unset' },
  }))
  // The probe's 'absent' must reach `assess` as `supervisedInstalled`, next to the station fields
  // of an untouched state.
  const { settings } = open({ probe: async () => 'absent', assess })
  // The status is taken over from the assessment, its detail is appended to the service's own
  // text, and its metadata is merged with the version, which is a string here.
  expect(await Effect.runPromise(settings.doctor)).toEqual({
    id: 'settings',
    label: 'User Settings',
    status: 'warning',
    detail: 'orlend.db · settings v1 · not loaded',
    metadata: { version: '1', role: 'unset' },
  })
  expect(assess).toHaveBeenCalledWith({
    role: '',
    hostId: 'local',
    supervisedPreferred: false,
    supervisedInstalled: 'absent',
  })
})
