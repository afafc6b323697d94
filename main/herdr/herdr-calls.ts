/*
 * Connects the calls of a page with the herdr services, and translates host ids on the way. A page
 * names hosts as the canvases do, the services by machine; ids are translated inward before a
 * service is asked, and outward in lists of hosts and states. Calls on panes, tabs and sessions go
 * through `there`, which refuses a host that has no machine here. Streams are opened, fed and
 * closed through `owners`, together with the page that asks.
 */
import { hostOfMachine, machineOfHost, whereItRuns, type Station } from '../../shared/canvas/station-hosts.ts'
import type { HerdrApi } from '../../shared/ipc/page-api.ts'
import type { HerdrOpResult, HerdrSession } from '../../shared/ipc/records/herdr.ts'
import type { CallsOf } from '../ipc/calls.ts'
import { spawnEnvSettled } from '../process/index.ts'
import type { HerdrPlane } from './herdr-plane.ts'
import type { StreamOwners } from './stream-owners.ts'

/** What the page may ask of herdr. It calls machines what the canvases call them. */
export function herdrCalls(
  plane: HerdrPlane,
  owners: StreamOwners,
  station: () => Promise<Station | undefined>,
): CallsOf<HerdrApi> {
  const { service, mirrors, observePool, serviceMap, serveCatalog } = plane
  // Asks for the station on each call, so a change of station takes effect with the next one.
  const machineOf = async (hostId: string) => machineOfHost(hostId, await station())
  /** Asks on the machine that is meant, if that can be reached from here. */
  const there =
    <Rest extends readonly unknown[], Data>(
      ask: (machine: string, ...rest: Rest) => Promise<HerdrOpResult<Data>>,
    ) =>
    async (_page: unknown, hostId: string, ...rest: Rest): Promise<HerdrOpResult<Data>> => {
      // The page is dropped and the host id replaced; all other arguments go on as they came.
      // Without a machine nothing is asked, and the answer is 'invalid' with a text on where the
      // host runs.
      const machine = await machineOf(hostId)
      if (machine === undefined) return { ok: false, code: 'invalid', message: whereItRuns(hostId) }
      return ask(machine, ...rest)
    }
  // Both catalogue calls below end here, so even the plain get refreshes.
  const catalogOf = async (hostId: string) =>
    ({ ok: true, data: await serveCatalog.refresh(hostId) }) as const

  return {
    herdrHosts: async () => {
      const here = await station()
      // A machine without a host on the canvases is left out, as the page would have no name for
      // it.
      return service.hosts().flatMap(({ id, label }) => {
        const host = hostOfMachine(id, here)
        return host === undefined ? [] : { id: host, label }
      })
    },
    herdrEnsureServer: there((...args) => service.ensureServer(...args)),
    herdrListSessions: there((...args) => service.listSessions(...args)),
    herdrListWorkspaces: there((...args) => service.listWorkspaces(...args)),
    herdrListTabs: there((...args) => service.listTabs(...args)),
    herdrListPanes: there((...args) => service.listPanes(...args)),
    herdrListAgents: there((...args) => service.listAgents(...args)),
    herdrMarkPaneSeen: there((...args) => service.markPaneSeen(...args)),
    herdrCreateWorkspace: there((...args) => service.createWorkspace(...args)),
    herdrCreateTab: there((...args) => service.createTab(...args)),
    herdrCreatePane: there((...args) => service.createPane(...args)),
    herdrKillPane: there((...args) => service.killPane(...args)),
    herdrKillTab: there((...args) => service.killTab(...args)),
    // Reads the station once, so that all states in one answer are translated alike.
    herdrMirrorState: async () => {
      const here = await station()
      return mirrors.states().flatMap((state) => asOnCanvases(state, here))
    },
    herdrGetMeta: there(async (hostId, session: HerdrSession, paneId: string) => {
      const meta = await service.getPaneMeta(hostId, session, paneId)
      if (!meta.ok) return meta
      // The processes just read are handed over before the lookup, so the service in this answer
      // can already reflect them. A failed read returns earlier and leaves the service map
      // untouched.
      serviceMap.observeProcesses({ hostId, session, paneId }, meta.data.processes)
      const known = serviceMap.get(hostId, session, paneId)
      return known ? { ok: true, data: { ...meta.data, service: known } } : meta
    }),

    // A terminal is watched by a program that may be in a place that only the operator's shell knows.
    herdrStreamOpen: async (page, input) => {
      await spawnEnvSettled()
      const hostId = await machineOf(input.hostId)
      // Stream results carry only a message, not a code, so `there` does not fit here and the
      // check is repeated.
      if (hostId === undefined) return { ok: false, message: whereItRuns(input.hostId) }
      return owners.open(page, { ...input, hostId })
    },
    // From here to the close, the calls reach the sessions only through `owners.use`, with the
    // page and the stream id. No host is translated, since the stream was bound to its machine
    // when it opened.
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
      const hostId = await machineOf(input.hostId)
      // An unknown host is no error here; the page just learns that nothing is pooled.
      return hostId === undefined ? { pooled: false } : observePool.ensureObserve({ ...input, hostId })
    },
    herdrObserveRetained: (_page, terminalId) => observePool.retainedFrames(terminalId),

    herdrServiceMapGet: there(async (hostId, session: HerdrSession, paneId: string) => ({
      ok: true,
      data: serviceMap.get(hostId, session, paneId) ?? null,
    })),
    // Wraps `there` by hand because the answer needs the page's own name for the host, while the
    // inner function sees only the machine.
    herdrServiceMapProbe: async (page, host, ...pane) => {
      const probe = there(async (hostId, session: HerdrSession, paneId: string) => {
        await serveCatalog.refresh(hostId)
        // The catalogue is refreshed before the probe is requested. `hostId: host` must stand
        // behind the spread, or the machine's id would win.
        return { ok: true, data: { ...serviceMap.requestProbe({ hostId, session, paneId }), hostId: host } }
      })
      return probe(page, host, ...pane)
    },
    // These are asked for in the settings, which list the machines that this station knows.
    herdrServeCatalogGet: (_page, hostId) => catalogOf(hostId),
    herdrServeCatalogRefresh: (_page, hostId) => catalogOf(hostId),
  }
}

/** Nothing for a machine that stands on no canvas. */
export function asOnCanvases<Told extends { readonly hostId: string }>(
  told: Told,
  station: Station | undefined,
): readonly Told[] {
  // Gives a list of one or none, for use with flatMap. The new hostId comes after the spread and
  // so replaces the machine's.
  const hostId = hostOfMachine(told.hostId, station)
  return hostId === undefined ? [] : [{ ...told, hostId }]
}
