import type { HerdrApi } from '../../shared/ipc/page-api.ts'
import type { CallsOf } from '../ipc/calls.ts'
import { spawnEnvSettled } from '../process/index.ts'
import type { HerdrPlane } from './herdr-plane.ts'
import type { StreamOwners } from './stream-owners.ts'

/** What the page may ask of herdr. */
export function herdrCalls(plane: HerdrPlane, owners: StreamOwners): CallsOf<HerdrApi> {
  const { service, mirrors, observePool, serviceMap, serveCatalog } = plane
  const catalogOf = async (hostId: string) =>
    ({ ok: true, data: await serveCatalog.refresh(hostId) }) as const

  return {
    herdrHosts: () => service.hosts(),
    herdrEnsureServer: (_page, ...args) => service.ensureServer(...args),
    herdrListSessions: (_page, ...args) => service.listSessions(...args),
    herdrListWorkspaces: (_page, ...args) => service.listWorkspaces(...args),
    herdrListTabs: (_page, ...args) => service.listTabs(...args),
    herdrListPanes: (_page, ...args) => service.listPanes(...args),
    herdrListAgents: (_page, ...args) => service.listAgents(...args),
    herdrMarkPaneSeen: (_page, ...args) => service.markPaneSeen(...args),
    herdrCreateWorkspace: (_page, ...args) => service.createWorkspace(...args),
    herdrCreateTab: (_page, ...args) => service.createTab(...args),
    herdrCreatePane: (_page, ...args) => service.createPane(...args),
    herdrKillPane: (_page, ...args) => service.killPane(...args),
    herdrKillTab: (_page, ...args) => service.killTab(...args),
    herdrMirrorState: () => mirrors.states(),
    herdrGetMeta: async (_page, hostId, session, paneId) => {
      const meta = await service.getPaneMeta(hostId, session, paneId)
      if (!meta.ok) return meta
      serviceMap.observeProcesses({ hostId, session, paneId }, meta.data.processes)
      const known = serviceMap.get(hostId, session, paneId)
      return known ? { ok: true, data: { ...meta.data, service: known } } : meta
    },

    // A terminal is watched by a program that may be in a place that only the operator's shell knows.
    herdrStreamOpen: async (page, input) => {
      await spawnEnvSettled()
      return owners.open(page, input)
    },
    herdrStreamInput: (page, id, data) =>
      owners.use(page, id, (sessions) => sessions.inputBytesProduct(id, data)),
    herdrStreamPasteImage: async (page, id, extension, data) =>
      owners.use(page, id, (sessions) => sessions.pasteImageProduct(id, extension, data)),
    herdrStreamResize: (page, id, cols, rows) =>
      owners.use(page, id, (sessions) => sessions.resizeProduct(id, cols, rows)),
    herdrStreamScroll: (page, id, delta, at) =>
      owners.use(page, id, (sessions) => sessions.scrollProduct(id, delta, at)),
    herdrStreamClose: (page, id) => owners.use(page, id, (sessions) => sessions.closeProduct(id)),
    herdrObserveTouch: async (_page, input) => {
      await spawnEnvSettled()
      return observePool.ensureObserve(input)
    },
    herdrObserveRetained: (_page, terminalId) => observePool.retainedFrames(terminalId),

    herdrServiceMapGet: (_page, hostId, session, paneId) => ({
      ok: true,
      data: serviceMap.get(hostId, session, paneId) ?? null,
    }),
    herdrServiceMapProbe: async (_page, hostId, session, paneId) => {
      await serveCatalog.refresh(hostId)
      return { ok: true, data: serviceMap.requestProbe({ hostId, session, paneId }) }
    },
    herdrServeCatalogGet: (_page, hostId) => catalogOf(hostId),
    herdrServeCatalogRefresh: (_page, hostId) => catalogOf(hostId),
  }
}
