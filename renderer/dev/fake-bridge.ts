/*
 * Answers the page's calls from a plain station object in memory, so a page can run with no main
 * process behind it. Calls read or change that object directly, and whoever holds the same station
 * can set it up beforehand and sees the results at once. Texts in the failures map make the calls
 * that look there throw or answer with a refusal. Changes are not announced: the subscriptions
 * accept a listener and drop it. The station comes first, from makeFakeStation, and the bridge is
 * then built around it.
 */
import type { CanvasDoc } from '../../shared/canvas/types.ts'
import type { OrlendRendererApi } from '../../shared/ipc/page-api.ts'
import { PAUSED_CANVAS } from '../../shared/canvas/factory-pause.ts'
import type { CanvasRead } from '../../shared/ipc/records/canvas.ts'
import type { PauseState } from '../../shared/ipc/records/factory.ts'
import type { RemoteHost } from '../../shared/ipc/records/hosts.ts'
import { defaultSettings } from '../../shared/settings/defaults.ts'
import type { Settings } from '../../shared/settings/types.ts'

export interface FakeStation {
  readonly canvases: Map<string, { doc: CanvasDoc; revision: number; work?: number }>
  settings: Settings
  hosts: readonly RemoteHost[]
  readonly pauses: Map<string, PauseState>
  /** The next calls of these names fail with this text. */
  readonly failures: Map<string, string>
}

/** A main process in a few lines, so that the page runs in any browser. */
export function makeFakeBridge(station: FakeStation): Partial<OrlendRendererApi> {
  // Only the two maps are taken out, since their fields are readonly. Settings and hosts get
  // reassigned, so they have to be read through station each time; a copy made here would go
  // stale.
  const { canvases, failures } = station
  // The entry stays in the map, so a call keeps failing until someone takes it out.
  const failing = (call: string) => {
    const failure = failures.get(call)
    if (failure) throw new Error(failure)
  }
  const read = (name: string): CanvasRead => {
    const canvas = canvases.get(name)
    if (!canvas) throw new Error(`canvas "${name}" not found`)
    const { doc, revision, work = 0 } = canvas
    return { name, doc, revision: `r${revision}`, workRevision: `${work}`, actorRefs: [] }
  }
  const unsubscribe = () => () => undefined
  // For calls whose answer carries an ok flag: the failure comes back as a value, where failing
  // would reject the promise.
  const refusal = (call: string) => {
    const message = failures.get(call)
    return message === undefined ? undefined : ({ ok: false, code: 'validation', message } as const)
  }
  const pauseOf = (name: string) => station.pauses.get(name) ?? PAUSED_CANVAS
  return {
    platform: 'linux',
    rendererSurfaceReady: () => undefined,
    listCanvases: async () => {
      failing('listCanvases')
      return [...canvases.keys()].toSorted().map((name) => ({ name, modifiedAt: '2026-01-01T00:00:00Z' }))
    },
    readCanvas: async (name) => read(name),
    createCanvas: async (raw) => {
      // With "plan" present, asking for "Plan" counts as a duplicate.
      const name = raw.toLowerCase()
      if (station.settings.station.role === '') throw new Error('this station has no role yet')
      if (canvases.has(name)) throw new Error(`canvas "${name}" already exists`)
      canvases.set(name, { doc: { nodes: [], edges: [] }, revision: 1 })
      return read(name)
    },
    writeCanvas: async (name, doc) => {
      failing('writeCanvas')
      // A name not seen before counts from 0, so its first write answers r1; after revision 4
      // comes r5.
      const revision = (canvases.get(name)?.revision ?? 0) + 1
      canvases.set(name, { doc, revision })
      return { revision: `r${revision}` }
    },
    deleteCanvas: async (name) => {
      canvases.delete(name)
      return { name }
    },
    getSnapshots: async () => ({ bundles: [] }),
    refreshSnapshots: async () => ({ bundles: [] }),
    settingsGet: async () => {
      failing('settingsGet')
      return { ok: true, settings: station.settings }
    },
    settingsPatch: async (patch) => {
      const refused = refusal('settingsPatch')
      if (refused) return refused
      // Object.assign merges one level deep. Clips lie one level further down, so they are split
      // off and merged one by one; otherwise a patch for a single clip would replace the whole
      // clips object.
      const { audio = {}, ...sections } = patch
      const { clips = {}, ...levels } = audio
      // Working on a clone leaves settings handed out earlier as they were, and a key that the
      // settings lack throws before anything is stored.
      const next = structuredClone(station.settings) as unknown as Record<string, object>
      for (const [key, fields] of Object.entries({ ...sections, audio: levels }))
        Object.assign(next[key]!, fields)
      const ownClips = (next.audio as { clips: Record<string, object> }).clips
      for (const [key, clip] of Object.entries(clips)) Object.assign(ownClips[key]!, clip)
      station.settings = next as unknown as Settings
      return { ok: true, settings: station.settings }
    },
    settingsReset: async (section) => {
      if (section === 'station') {
        const message = "This machine's role can't be changed from Settings."
        return { ok: false, code: 'validation', message }
      }
      station.settings = { ...station.settings, ...(section && { [section]: defaultSettings()[section] }) }
      return { ok: true, settings: station.settings }
    },
    settingsSetStationTopology: async (patch) => {
      const refused = refusal('settingsSetStationTopology')
      if (refused) return refused
      station.settings = { ...station.settings, station: { ...station.settings.station, ...patch } }
      return { ok: true, settings: station.settings }
    },
    factoryPauseState: async (name) => pauseOf(name),
    factoryPauseSet: async (name, _scope, paused) => {
      const error = failures.get('factoryPauseSet')
      if (error) return { ok: false, error }
      const before = pauseOf(name)
      // Once everPlayed is true it stays so: play and then pause leaves playing false and
      // everPlayed true.
      const state = { ...before, playing: !paused, everPlayed: before.everPlayed || !paused }
      station.pauses.set(name, state)
      return { ok: true, state }
    },
    hostsList: async () => ({ ok: true, hosts: station.hosts }),
    hostsUpsert: async (host) => {
      // Replaces by id and moves to the end: a, b, c with a new b becomes a, c, b.
      station.hosts = [...station.hosts.filter(({ id }) => id !== host.id), host]
      return refusal('hostsUpsert') ?? { ok: true, hosts: station.hosts }
    },
    hostsDiscoverPeers: async () => ({ ok: true, peers: [] }),
    onSettingsChanged: unsubscribe,
    onCanvasChanged: unsubscribe,
  }
}

export function makeFakeStation(role: Settings['station']['role'] = 'command-center'): FakeStation {
  const settings = defaultSettings()
  return {
    canvases: new Map(),
    settings: { ...settings, station: { ...settings.station, role } },
    hosts: [{ id: 'local', label: 'local', kind: 'local', capabilities: ['terminal', 'browser'] }],
    pauses: new Map(),
    failures: new Map(),
  }
}
