import type { CanvasDoc } from '../../shared/canvas/types.ts'
import type { OrlendRendererApi } from '../../shared/ipc/page-api.ts'
import type { CanvasRead } from '../../shared/ipc/records/canvas.ts'
import { defaultSettings } from '../../shared/settings/defaults.ts'
import type { Settings } from '../../shared/settings/types.ts'

export interface FakeStation {
  readonly canvases: Map<string, { doc: CanvasDoc; revision: number }>
  settings: Settings
  /** The next calls of these names fail with this text. */
  readonly failures: Map<string, string>
}

/** A main process in a few lines, so that the page runs in any browser. */
export function makeFakeBridge(station: FakeStation): Partial<OrlendRendererApi> {
  const { canvases, failures } = station
  const failing = (call: string) => {
    const failure = failures.get(call)
    if (failure) throw new Error(failure)
  }
  const read = (name: string): CanvasRead => {
    const canvas = canvases.get(name)
    if (!canvas) throw new Error(`canvas "${name}" not found`)
    return { name, doc: canvas.doc, revision: `r${canvas.revision}`, workRevision: '0', actorRefs: [] }
  }
  const unsubscribe = () => () => undefined
  return {
    platform: 'linux',
    rendererSurfaceReady: () => undefined,
    listCanvases: async () => {
      failing('listCanvases')
      return [...canvases.keys()].toSorted().map((name) => ({ name, modifiedAt: '2026-01-01T00:00:00Z' }))
    },
    readCanvas: async (name) => read(name),
    createCanvas: async (raw) => {
      const name = raw.toLowerCase()
      if (station.settings.station.role === '') throw new Error('this station has no role yet')
      if (canvases.has(name)) throw new Error(`canvas "${name}" already exists`)
      canvases.set(name, { doc: { nodes: [], edges: [] }, revision: 1 })
      return read(name)
    },
    writeCanvas: async (name, doc) => {
      failing('writeCanvas')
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
    settingsSetStationTopology: async (patch) => {
      const message = failures.get('settingsSetStationTopology')
      if (message) return { ok: false, code: 'validation', message }
      station.settings = { ...station.settings, station: { ...station.settings.station, ...patch } }
      return { ok: true, settings: station.settings }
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
    failures: new Map(),
  }
}
