/*
 * Offers the operator's settings as an Effect service on top of the state engine. Building the
 * service first makes sure that the database holds settings. After that a change reads, computes,
 * compares and stores inside one transaction, and listeners hear of it once that has committed.
 * Expected failures leave as SettingsError, except from the doctor, which reports them as a
 * status. The station section goes its own way: a patch or a reset may not touch it, and
 * setStationTopology stores it through a writer of its own.
 */
import { isDeepStrictEqual } from 'node:util'
import { Context, Effect, Layer } from 'effect'
import type { DoctorResult } from '../../shared/ipc/records/application.ts'
import { defaultSection, defaultSettings } from '../../shared/settings/defaults.ts'
import type { Settings, SettingsSectionKey } from '../../shared/settings/types.ts'
import { Subscribers } from '../base/subscribers.ts'
import { supervisedRuntime } from '../supervision/index.ts'
import type { SupervisedRuntime } from '../supervision/index.ts'
import { SettingsError } from './settings-error.ts'
import { applyAndValidatePatch, decodePatchInput, decodeStationTopologyPatch } from './settings-record.ts'
import { readSettings, writeFirstSettings, writeSettings } from './settings-store.ts'
import { StateEngine } from './state-engine.ts'
import type { StateEngineError, StateEngineShape, StateWriter } from './state-engine.ts'
import { writeStationConfiguration } from './station-configuration.ts'
import { topologyRefusal } from './station-topology.ts'

export { SettingsError } from './settings-error.ts'

export interface SettingsServiceShape {
  readonly get: Effect.Effect<Settings, SettingsError>
  readonly patch: (input: unknown) => Effect.Effect<Settings, SettingsError>
  readonly setStationTopology: (input: unknown) => Effect.Effect<Settings, SettingsError>
  /** Without a section everything but the station returns to its default. */
  readonly reset: (section?: SettingsSectionKey) => Effect.Effect<Settings, SettingsError>
  readonly doctor: Effect.Effect<DoctorResult>
  /** Called after every committed change, before the change is answered. Answers the way out. */
  readonly subscribe: (listener: (settings: Settings) => void) => () => void
}

/** The only way to read and change the operator's settings. Every call reads the database anew. */
export class SettingsService extends Context.Service<SettingsService, SettingsServiceShape>()(
  '@orlend/SettingsService',
) {}

export const SettingsLive = Layer.effect(SettingsService)(
  StateEngine.use((state) => makeSettingsService(state)),
)

export const makeSettingsService = Effect.fnUntraced(function* (
  state: StateEngineShape,
  supervision: SupervisedRuntime = supervisedRuntime,
): Effect.fn.Return<SettingsServiceShape, SettingsError> {
  // Runs before the service exists, so a failure here fails the layer. Because of it, later calls
  // can treat missing rows as corruption and not as a first start.
  yield* state.transaction('settings.initialize', initialize).pipe(Effect.mapError(toSettingsError))

  const subscribers = new Subscribers<Settings>('[orlend:settings] subscriber failed')

  /** Stores and publishes what `next` makes of the settings, unless it is what they are already. */
  const change = (
    operation: string,
    next: (current: Settings) => Settings,
    store: (db: StateWriter, next: Settings, current: Settings) => void = writeSettings,
  ): Effect.Effect<Settings, SettingsError> =>
    state
      .transaction(operation, (db) => {
        // Reading within the transaction keeps another write from coming between this state and
        // the one stored from it. Whatever is thrown in here rolls everything back.
        const current = readSettings(db)
        if (!current) throw corrupt('canonical settings rows are missing')
        const settings = next(current)
        // Setting a value to what it already is ends here: nothing is written, the stored time
        // stays as it was and no listener is called. The comparison goes by content, since `next`
        // may build new objects.
        if (isDeepStrictEqual(settings, current)) return { settings: current, changed: false }
        store(db, settings, current)
        return { settings, changed: true }
      })
      .pipe(
        Effect.mapError(toSettingsError),
        Effect.map(({ settings, changed }) => {
          // This step runs after the transaction has succeeded, so listeners don't hear of
          // settings that were rolled back.
          if (changed) subscribers.tell(settings)
          return settings
        }),
      )

  const get = state
    .read('settings.get', (db) => {
      // Initialization has already succeeded at this point, so missing rows mean that something
      // removed them. The defaults are not silently put in their place.
      const settings = readSettings(db)
      if (!settings) throw corrupt('canonical settings rows disappeared after initialization')
      return settings
    })
    .pipe(Effect.mapError(toSettingsError))

  return {
    get,
    patch: (input) =>
      decoded(() => {
        const patch = decodePatchInput(input)
        // Refused while decoding, before a transaction starts. A patch that mixes the station with
        // other sections is therefore refused as a whole.
        if (patch.station) {
          throw invalid(
            'the machine role is protected — use settingsSetStationTopology to establish or update the local Ruvoded Center',
          )
        }
        return patch
      }).pipe(
        Effect.flatMap((patch) =>
          change('settings.patch', (current) => applyAndValidatePatch(current, patch)),
        ),
      ),
    // The station passes the same validation as a patch, but establishCommandCenter replaces
    // writeSettings as the store. Only the station configuration is written then, and the
    // preferences row stays untouched.
    setStationTopology: (input) =>
      decoded(() => decodeStationTopologyPatch(input)).pipe(
        Effect.flatMap((station) =>
          change(
            'settings.setStationTopology',
            (current) => applyAndValidatePatch(current, { station }),
            establishCommandCenter,
          ),
        ),
      ),
    // With a section, only that key is replaced and the rest of the current settings stays.
    // Without one, the current station is spread last so that it wins over the default station.
    reset: (section) =>
      section === 'station'
        ? Effect.fail(invalid("This machine's role can't be changed from Settings."))
        : change('settings.reset', (current) =>
            section
              ? { ...current, [section]: defaultSection(section) }
              : { ...defaultSettings(), station: current.station },
          ),
    doctor: Effect.gen(function* () {
      // A failed read ends in the catch below, just as a failed probe does, so the doctor answers
      // with status 'error' and the message instead of failing.
      const { version, station } = yield* get
      const supervisedInstalled = yield* Effect.tryPromise({
        try: supervision.probe,
        catch: (error) =>
          new SettingsError({ code: 'io', message: `supervisor probe failed: ${(error as Error).message}` }),
      })
      const assessment = supervision.assess({ ...station, supervisedInstalled })
      return {
        ...doctorHead,
        status: assessment.status,
        detail: `orlend.db · settings v${version} · ${assessment.detail}`,
        metadata: { version: String(version), ...assessment.metadata },
      }
    }).pipe(
      Effect.catch((error) =>
        Effect.succeed({ ...doctorHead, status: 'error' as const, detail: error.message }),
      ),
    ),
    subscribe: (listener) => subscribers.add(listener),
  }
})

const doctorHead = { id: 'settings', label: 'User Settings' }

function initialize(db: StateWriter): void {
  // Makes the call repeatable: settings that exist are left alone. A half-written aggregate makes
  // readSettings throw, so the defaults don't overwrite it either.
  if (readSettings(db)) return
  writeFirstSettings(db, defaultSettings())
  // Reads the rows back through the normal decoding while the transaction is still open, so
  // defaults that cannot be read again are rolled back.
  if (!readSettings(db)) throw corrupt('canonical settings initialization did not persist')
}

function establishCommandCenter(db: StateWriter, { station }: Settings, current: Settings): void {
  // The query answers undefined when there is no pairing row, so the bare existence of the row
  // counts and not its content.
  const isPaired = db.get('SELECT 1 FROM station_pairing WHERE singleton = 1') !== undefined
  const refusal = topologyRefusal(current.station, station, isPaired)
  if (refusal) throw invalid(refusal)
  // Only these two values come from the caller. The role is fixed below, whatever role the
  // validated station carries.
  const { hostId, supervisedPreferred } = station
  writeStationConfiguration(
    db,
    { role: 'command-center', hostId, supervisedPreferred },
    new Date().toISOString(),
  )
}

const invalid = (message: string) => new SettingsError({ code: 'validation', message })
const corrupt = (message: string) => new SettingsError({ code: 'corrupt', message })

/**
 * The cast converts nothing, so `decode` has to throw SettingsError and nothing else.
 */
const decoded = <A>(decode: () => A): Effect.Effect<A, SettingsError> =>
  Effect.try({ try: decode, catch: (error) => error as SettingsError })

/**
 * The engine keeps what a transaction body threw as the cause. A 'validation' or 'corrupt' error
 * raised inside a body thus comes out unchanged, and everything else becomes 'io'.
 */
function toSettingsError({ operation, message, cause }: StateEngineError): SettingsError {
  if (cause instanceof SettingsError) return cause
  return new SettingsError({ code: 'io', message: `settings ${operation} failed: ${message}` })
}
