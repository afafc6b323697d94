import { mkdirSync, realpathSync } from 'node:fs'
import { join } from 'node:path'
import { Effect } from 'effect'
import { expect, onTestFinished, test, vi } from 'vitest'
import { defaultSettings } from '../../shared/settings/defaults.ts'
import { openTemporaryState, temporaryHome } from '../state/home.fixture.ts'
import { startBrowserComposition } from './composition.ts'
import { pageTarget, succeeded } from './sessions/sessions.fixture.ts'
import { fakeViews } from './testing/fake-view.ts'
import { BROWSER_UI_SESSION_OWNER } from './types.ts'

async function start() {
  const home = realpathSync(temporaryHome())
  vi.stubEnv('ORLEND_BROWSER_DIR', join(home, 'browser'))
  onTestFinished(() => void vi.unstubAllEnvs())
  const { adapter, views } = fakeViews()
  const steps: string[] = []
  const folder = join(home, 'partition')
  mkdirSync(folder)
  const partition = {
    isPersistent: () => true,
    storagePath: () => folder,
    flush: async () => void steps.push('flush'),
    clear: async () => void steps.push('clear'),
  }
  const composition = await startBrowserComposition({
    state: openTemporaryState(join(home, 'state.db')).engine,
    settings: {
      get: Effect.succeed({
        ...defaultSettings(),
        station: { ...defaultSettings().station, role: 'command-center' },
      }),
      subscribe: () => () => undefined,
    },
    canvases: { liveDocuments: Effect.succeed([]), subscribeChanges: () => () => undefined },
    resolvePageTarget: async () => ({ ok: false, code: 'not_found', message: 'no page' }),
    readStation: async () => ({}),
    findHost: (id) => ({ id, label: id, kind: 'local', capabilities: [] }),
    subscribeHosts: () => () => undefined,
    isRuntimeHealthy: () => true,
    controlHome: home,
    viewAdapter: adapter,
    storagePlatform: {
      roots: () => ({ userDataPath: home, sessionDataPath: home }),
      fromPartition: () => partition,
    },
    push: () => undefined,
  })
  const open = (nodeId: string, profile: string) =>
    succeeded(composition.sessions.openForOwner(BROWSER_UI_SESSION_OWNER, pageTarget(nodeId, { profile })))
  return { ...composition, views, steps, open }
}

test('the pages of a profile are gone before its storage is emptied, and all others stay', async () => {
  const { sessions, views, steps, open } = await start()
  await open('a', 'personal')
  await open('b', 'work')
  views[1]!.endsAtOnce = false
  const wipe = sessions.wipeProfile('work')
  await expect.poll(() => views[1]!.isDestroyed).toBe(true)
  expect(steps).toEqual([])
  views[1]!.end()
  expect(await succeeded(wipe)).toMatchObject({ status: 'complete' })
  expect(steps).toEqual(['flush', 'clear'])
  expect(views[0]!.isDestroyed).toBe(false)
  expect((await succeeded(sessions.listProfiles())).map(({ id }) => id)).toEqual(['personal'])
})

test('a quit says when a page is still there, and can be tried again', async () => {
  const { drainOnQuit, views, open } = await start()
  await open('a', 'personal')
  const [view] = views
  view!.endsAtOnce = false
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const first = drainOnQuit('quit')
  await vi.advanceTimersByTimeAsync(50_000)
  expect(await first).toEqual({ clean: false, timedOut: false })
  view!.end()
  expect(await drainOnQuit('quit')).toEqual({ clean: true, timedOut: false })
})
