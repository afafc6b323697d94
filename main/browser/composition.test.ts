import { once } from 'node:events'
import { mkdirSync, readFileSync, realpathSync } from 'node:fs'
import { request } from 'node:http'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { Effect } from 'effect'
import { expect, onTestFinished, test, vi } from 'vitest'
import { canvas } from '../../shared/canvas/fixtures.ts'
import type { RemoteHost } from '../../shared/ipc/records/hosts.ts'
import { defaultSettings } from '../../shared/settings/defaults.ts'
import { getProcessIdentityMap } from '../process/identity-map.ts'
import { openTemporaryState, temporaryHome } from '../state/home.fixture.ts'
import type { StationConfiguration } from '../state/station-configuration.ts'
import { ann, NODES, SHOP } from './authority/edge-grants.fixture.ts'
import { startBrowserComposition } from './composition.ts'
import { pageTarget, succeeded } from './sessions/sessions.fixture.ts'
import { fakeViews } from './testing/fake-view.ts'
import { BROWSER_UI_SESSION_OWNER } from './types.ts'

async function start(options: Partial<Parameters<typeof startBrowserComposition>[0]> = {}) {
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
    pushOverview: () => undefined,
    ...options,
  })
  const open = (nodeId: string, profile: string) =>
    succeeded(composition.sessions.openForOwner(BROWSER_UI_SESSION_OWNER, pageTarget(nodeId, { profile })))
  return { ...composition, views, steps, open, home }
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

test('agents lose their pages when their machine changes, and not when another one does', async () => {
  const machines = new Map<string, RemoteHost>([
    ['local', { id: 'local', label: 'here', kind: 'local', capabilities: [] }],
  ])
  let tellOfMachines = () => {}
  const doc = canvas(NODES, [SHOP])
  const { capabilities, home } = await start({
    findHost: (id) => machines.get(id),
    subscribeHosts: (listener) => {
      tellOfMachines = listener
      return () => undefined
    },
    readStation: async () => ({ configuration: { role: 'command-center' } as StationConfiguration }),
    canvases: {
      liveDocuments: Effect.succeed([{ canvasName: 'factory', doc }]),
      subscribeChanges: () => () => undefined,
    },
    resolvePageTarget: async () => ({ ok: true, data: pageTarget('shop') }),
  })
  getProcessIdentityMap().bind(process.pid, ann)
  onTestFinished(() => getProcessIdentityMap().unbind(process.pid))
  const folder = join(home, '.orlend/browser')
  const headers = {
    'x-orlend-token': readFileSync(join(folder, 'control.token'), 'utf8').trim(),
    'x-orlend-request-id': crypto.randomUUID(),
  }
  const asked = request({ socketPath: join(folder, 'control.sock'), path: '/pages', headers }).end()
  const [answer] = await once(asked, 'response')
  expect(await text(answer)).toContain('"shop"')
  expect(capabilities.stats().activeCapabilities).toBe(1)

  machines.set('box', { id: 'box', label: 'box', kind: 'remote', capabilities: ['browser'] })
  tellOfMachines()
  expect(capabilities.stats().activeCapabilities).toBe(1)
  machines.delete('local')
  tellOfMachines()
  expect(capabilities.stats().activeCapabilities).toBe(0)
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
