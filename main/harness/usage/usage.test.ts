/*
 * Runs the usage meter against a scripted command line tool and a real state database in a folder
 * that lasts for one test. Each call of withMeter builds the meter's layers anew, while the
 * database file stays, so two calls in one test amount to a restart. Tests steer the tool through
 * a table from argument lines to answers, and judge the meter by its states and by the list of
 * runs. The last test leaves all of this out and gives parsed entries straight to the parser.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Effect, Layer } from 'effect'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import type { UsageState } from '../../../shared/ipc/records/usage.ts'
import type { AdapterResult } from '../../process/owned-file-run.ts'
import { StateEngine, makeStateEngineLive } from '../../state/state-engine.ts'
import { makeCodexbarSource, parseCodexbarUsage } from './codexbar.ts'
import { UsageCacheLive } from './usage-cache.ts'
import { UsageService, UsageServiceLive, UsageSources } from './usage-service.ts'

let home: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'usage-'))
})
afterEach(() => rmSync(home, { recursive: true }))

const entry = (provider: string, usedPercent: number, accountEmail?: string) => ({
  provider,
  usage: { primary: { usedPercent }, accountEmail, updatedAt: 'then' },
})

/** The meter over a stand-in for the tool: it answers what `printed` holds for its arguments. */
function withMeter<A>(
  printed: { [args: string]: unknown },
  use: (meter: typeof UsageService.Service, runs: string[]) => Promise<A>,
): Promise<A> {
  // Keeps every argument line in order, so that a test can count how often the tool was started.
  const runs: string[] = []
  const run = async (_: string, args: readonly string[]): Promise<AdapterResult> => {
    runs.push(args.join(' '))
    const answer = printed[args.join(' ')]
    // A missing key is a failed run. With no entry for `--version` the source counts as not
    // installed; with that entry but none for `usage --json`, this error text reaches the state as
    // lastError.
    if (answer === undefined) return { ok: false, stdout: '', error: 'no such thing' }
    // A string goes out as it is, which lets a test print text that is not JSON; anything else is
    // serialised first.
    return { ok: true, stdout: typeof answer === 'string' ? answer : JSON.stringify(answer) }
  }
  // The path is the same for every call within a test, which is how a reading outlives its meter.
  const state = makeStateEngineLive(join(home, 'state.db'))
  // Each provided layer feeds those built above it, so the state engine has to come last, where
  // the cache can reach it too.
  const layer = UsageServiceLive.pipe(
    Layer.provide(Layer.sync(UsageSources)(() => [makeCodexbarSource(run)])),
    Layer.provide(UsageCacheLive),
    Layer.provideMerge(state),
  )
  // The layers live only while this effect runs. `use` must therefore return a promise that covers
  // all its work with the meter.
  return Effect.runPromise(
    Effect.gen(function* () {
      const meter = yield* UsageService
      return yield* Effect.promise(() => use(meter, runs))
    }).pipe(Effect.provide(layer)),
  )
}

/**
 * One line per quota with the use of its first window. An account that is not known shows up as
 * the word undefined, as in 'claude undefined 40'.
 */
const usedBy = ({ snapshots }: UsageState) =>
  snapshots.flatMap(({ quotas }) =>
    quotas.map(({ provider, account, windows }) => `${provider} ${account} ${windows[0]?.usedPercent}`),
  )

describe('the usage meter', () => {
  const installed = { '--version': '1' }

  it('shows the last good reading after a restart, until there is a new one', async () => {
    await withMeter({ ...installed, 'usage --json': [entry('claude', 40)] }, async (meter, runs) => {
      expect(await Effect.runPromise(meter.current)).toEqual({ snapshots: [] })
      // Both refreshes start before either has ended. They must share one run of the tool and
      // resolve to the very same object, hence toBe rather than toEqual.
      const states = [meter.refresh(), meter.refresh()].map((refresh) => Effect.runPromise(refresh))
      const [first, second] = await Promise.all(states)
      expect(first).toBe(second)
      expect(runs.filter((args) => args === 'usage --json')).toHaveLength(1)
      expect(first).toMatchObject({ stale: false, lastLiveAt: expect.any(String) })
      expect(await Effect.runPromise(meter.doctor)).toMatchObject({ detail: 'codexbar · 1 providers' })
    })
    // This tool answers nothing at all, so the 40 percent can only come from the database that the
    // first meter wrote.
    await withMeter({}, async (meter) => {
      const restored = await Effect.runPromise(meter.current)
      expect([usedBy(restored), restored.stale]).toEqual([['claude undefined 40'], true])
      // A failed refresh keeps the restored snapshots and their stale mark, and adds only the
      // error.
      const failed = await Effect.runPromise(meter.refresh())
      expect(failed).toMatchObject({ ...restored, lastError: 'codexbar CLI not found on PATH' })
      expect(await Effect.runPromise(meter.doctor)).toMatchObject({ status: 'warning' })
    })
  })

  it('adds all accounts of Codex when they are known', async () => {
    const printed = {
      ...installed,
      'usage --json': [entry('codex', 1, 'a'), entry('claude', 2)],
      'usage --json --provider codex --all-accounts': [entry('Codex', 3, 'a'), entry('codex', 4, 'b')],
    }
    await withMeter(printed, async (meter) => {
      // Three states are due: the empty one on subscribing, the plain reading, and the one with
      // all accounts. The last may come after refresh has resolved, so the test waits for the
      // third push.
      const heard: UsageState[] = []
      const enriched = Promise.withResolvers<void>()
      await Effect.runPromise(
        meter.subscribe((state) => {
          if (heard.push(state) === 3) enriched.resolve()
        }),
      )
      await Effect.runPromise(meter.refresh())
      await enriched.promise
      // The enriched entries replace the plain one of Codex instead of joining it: 'codex a 1' is
      // gone, and a and b stand behind claude. The provider matches although one entry spells it
      // with a capital.
      expect(heard.map(usedBy)).toEqual([
        [],
        ['codex a 1', 'claude undefined 2'],
        ['claude undefined 2', 'Codex a 3', 'codex b 4'],
      ])
      // The second account stays in sight while everything is read anew.
      await Effect.runPromise(meter.refresh())
      expect(heard.map(usedBy).slice(3)).toEqual([['claude undefined 2', 'Codex a 3', 'codex b 4']])
    })
  })

  // The three cases differ in the error alone. An object is valid JSON, so it yields no error, yet
  // no snapshot either, and the state stays stale.
  it.each<[string, unknown, string | undefined]>([
    ['text', 'oops', 'codexbar returned non-JSON output'],
    ['an object', {}, undefined],
    ['nothing', undefined, 'no such thing'],
  ])('has nothing to show when the tool prints %s', async (_, output, lastError) => {
    await withMeter({ ...installed, 'usage --json': output }, async (meter) => {
      const state = await Effect.runPromise(meter.refresh())
      expect([state.snapshots, state.stale, state.lastError]).toEqual([[], true, lastError])
    })
  })

  it('ignores a stored reading that it does not understand', async () => {
    // The column holds valid JSON whose element lacks the fields of a snapshot. The meter must
    // start as if the table were empty.
    const row = `INSERT INTO usage_state VALUES (1, '[{"source":"codexbar","new":1}]', 'x', 'x')`
    const write = StateEngine.pipe(Effect.flatMap((state) => state.transaction('test', (db) => db.run(row))))
    // The engine runs alone here and is released before the meter opens the same file. It also has
    // to have created the table, or the insert would fail.
    await Effect.runPromise(write.pipe(Effect.provide(makeStateEngineLive(join(home, 'state.db')))))
    await withMeter({}, async (meter) => {
      expect(await Effect.runPromise(meter.current)).toEqual({ snapshots: [] })
    })
  })
})

it('reads what the tool prints, and leaves out what it does not', () => {
  // Each gap in this input has its counterpart below: the primary window has no usedPercent and
  // disappears, a null resetsAt is left out, the extra window 'none' has no window, and an entry
  // without a provider is dropped. Entries with an error or without usage stay as errors, with
  // 'auto' as their source. 'now' fills in where the tool gives no time.
  const quotas = parseCodexbarUsage(
    [
      {
        provider: 'codex',
        source: 'oauth',
        version: '1',
        pace: { secondary: { stage: 'ahead', deltaPercent: 3 }, tertiary: { stage: 'x', deltaPercent: 1 } },
        credits: { remaining: 5 },
        usage: {
          primary: { windowMinutes: 300 },
          secondary: { usedPercent: 10, windowMinutes: 10080, resetsAt: null },
          extraRateWindows: [{ id: 'spark', title: 'Spark', window: { usedPercent: 1 } }, { id: 'none' }],
          identity: { accountEmail: 'a@b', loginMethod: 'pro' },
        },
      },
      { provider: 'claude', error: { message: 'rate limited' } },
      { provider: 'grok' },
      { source: 'nobody' },
    ],
    'now',
  )
  expect(quotas).toEqual([
    {
      provider: 'codex',
      source: 'oauth',
      status: 'ok',
      account: 'a@b',
      plan: 'pro',
      windows: [
        {
          label: 'secondary',
          usedPercent: 10,
          windowMinutes: 10080,
          pace: { stage: 'ahead', deltaPercent: 3 },
        },
        { label: 'extra', id: 'spark', title: 'Spark', usedPercent: 1 },
      ],
      creditsRemaining: 5,
      extras: { version: '1' },
      updatedAt: 'now',
    },
    {
      provider: 'claude',
      source: 'auto',
      status: 'error',
      windows: [],
      error: 'rate limited',
      updatedAt: 'now',
    },
    {
      provider: 'grok',
      source: 'auto',
      status: 'error',
      windows: [],
      error: 'unparseable entry: no usage payload',
      updatedAt: 'now',
    },
  ])
})
